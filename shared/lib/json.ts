import { hasControlCharacters } from './plain-text.ts'

export type JsonObject = Record<string, unknown>

/** Whether a JSON value is an object, not null and not an array. */
export function isObject(value: unknown): value is JsonObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** Returns the value if it is an object, otherwise an empty object. */
export function objectOf(value: unknown): JsonObject {
  return isObject(value) ? value : {}
}

/** The keys whose value is true. In JMAP, sets such as the keywords of a message are objects of this form. */
export function trueKeys(set: unknown): string[] {
  return isObject(set) ? Object.keys(set).filter((key) => set[key] === true) : []
}

export function isNonEmptyString(value: unknown, maxLength = Number.MAX_SAFE_INTEGER): value is string {
  return typeof value === 'string' && value !== '' && value.length <= maxLength
}

/** Whether a value is an integer between `min` and `max`. */
export function isWholeNumber(value: unknown, min = 0, max = Number.MAX_SAFE_INTEGER): value is number {
  return Number.isSafeInteger(value) && (value as number) >= min && (value as number) <= max
}

/** Whether a value is a non-empty string without control characters. */
export function isNonEmptyLine(value: unknown, maxLength?: number): value is string {
  return isNonEmptyString(value, maxLength) && !hasControlCharacters(value)
}
