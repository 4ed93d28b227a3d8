import { isObject, type JsonObject } from '../../../shared/lib/json.ts'

/** Whether a setting is an object with no other keys than these. Misspelled settings must not be ignored. */
export function hasOnlyKeys(value: unknown, names: readonly string[]): value is JsonObject {
  return isObject(value) && Object.keys(value).every((name) => names.includes(name))
}

export function isOptionalBoolean(value: unknown): value is boolean | undefined {
  return value === undefined || typeof value === 'boolean'
}
