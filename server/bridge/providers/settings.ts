import { type JsonObject, object } from '../../../shared/lib/json.ts'

/** Whether a configured value is an object without members beside these: a misspelt setting must not pass in silence. */
export function onlyMembers(value: unknown, names: readonly string[]): value is JsonObject {
  return object(value) && Object.keys(value).every((name) => names.includes(name))
}

export function optionalFlag(value: unknown): value is boolean | undefined {
  return value === undefined || typeof value === 'boolean'
}
