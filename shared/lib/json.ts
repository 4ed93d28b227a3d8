import { hasControls } from './plain-text.ts'

export type JsonObject = Record<string, unknown>

/** Whether a parsed JSON value is an object: not null, not a list. */
export function object(value: unknown): value is JsonObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** The value when it is an object, else an empty one. */
export function objectOf(value: unknown): JsonObject {
  return object(value) ? value : {}
}

/** The keys whose value is true: mail servers write sets so, such as the keywords of a message. */
export function trueKeys(set: unknown): string[] {
  return object(set) ? Object.keys(set).filter((key) => set[key] === true) : []
}

/** Whether a value is text with something in it, of at most `longest` UTF-16 units. */
export function text(value: unknown, longest = Number.MAX_SAFE_INTEGER): value is string {
  return typeof value === 'string' && value !== '' && value.length <= longest
}

/** Whether a value is a whole number within `least` and `most`. */
export function whole(value: unknown, least = 0, most = Number.MAX_SAFE_INTEGER): value is number {
  return Number.isSafeInteger(value) && (value as number) >= least && (value as number) <= most
}

/** Whether a value is text as above without control characters. */
export function line(value: unknown, longest?: number): value is string {
  return text(value, longest) && !hasControls(value)
}
