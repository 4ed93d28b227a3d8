import { isNonEmptyString, isObject, type JsonObject } from '../../shared/lib/json.ts'
import { Failure } from '../lib/failure.ts'

const DEFAULT_TEXT_LIMIT = 1000

export function invalidResponse(message: string): Failure {
  return new Failure(502, 'INVALID_RESPONSE', message)
}

/** The objects in the response to a `/get`. Throws a failure with the message if it has no list. */
export function objectsIn<T = JsonObject>(response: JsonObject, message: string): T[] {
  if (!Array.isArray(response.list)) throw invalidResponse(message)
  return response.list.filter(isObject) as T[]
}

/** The object with an id in the response to a `/get`. */
export function objectIn(response: JsonObject, id: string): JsonObject | undefined {
  return Array.isArray(response.list) ? response.list.filter(isObject).find((object) => object.id === id) : undefined
}

/** The ids in the response to a `/query`. Throws a failure with the message if it has none. */
export function idsIn(response: JsonObject, message: string): string[] {
  if (!isIdList(response.ids)) throw invalidResponse(message)
  return response.ids
}

export function isIdList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every((id) => isNonEmptyString(id))
}

/** Sorts objects by a list of ids. Ids without an object are skipped. */
export function orderByIds<T extends { id?: unknown }>(ids: string[], objects: T[]): T[] {
  const byId = new Map(objects.map((object) => [object.id, object]))
  return ids.flatMap((id) => byId.get(id) ?? [])
}

/**
 * What the response to a `/set` contains about an object. The value may be null (RFC 8620, section 5.3), so it is
 * wrapped. Undefined if the object isn't listed under this outcome.
 */
export function outcomeOf(
  response: JsonObject,
  outcome: 'created' | 'updated' | 'notCreated' | 'notUpdated' | 'notDestroyed',
  id: string,
): { value: unknown } | undefined {
  const objects = response[outcome]
  return isObject(objects) && Object.hasOwn(objects, id) ? { value: objects[id] } : undefined
}

/** Shortens a text for the page, since mail servers accept any length. Returns an empty string for any other value. */
export function shortText(value: unknown, maxLength = DEFAULT_TEXT_LIMIT): string {
  if (typeof value !== 'string') return ''
  // V8 keeps the whole text in memory while a slice of it exists, so the slice is copied. `structuredClone` would
  // return the slice itself.
  return value.length > maxLength ? JSON.parse(JSON.stringify(value.slice(0, maxLength))) : value
}
