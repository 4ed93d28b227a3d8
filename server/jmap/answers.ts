import { type JsonObject, object, text } from '../../shared/lib/json.ts'
import { Failure } from '../lib/failure.ts'

const LONGEST_TEXT = 1000

export function invalidAnswer(message: string): Failure {
  return new Failure(502, 'INVALID_RESPONSE', message)
}

/** The objects that a get has found; an answer without a list is refused in the words given. */
export function foundObjects<T = JsonObject>(answer: JsonObject, complaint: string): T[] {
  if (!Array.isArray(answer.list)) throw invalidAnswer(complaint)
  return answer.list.filter(object) as T[]
}

/** The object with this id, if a get has found it. */
export function foundObject(answer: JsonObject, id: string): JsonObject | undefined {
  return Array.isArray(answer.list) ? answer.list.filter(object).find((each) => each.id === id) : undefined
}

/** The ids that a query has found. */
export function foundIds(answer: JsonObject, complaint: string): string[] {
  if (!isIdList(answer.ids)) throw invalidAnswer(complaint)
  return answer.ids
}

export function isIdList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every((id) => text(id))
}

/** Puts objects into the order of their ids, without those that are missing. */
export function inOrder<T extends { id?: unknown }>(ids: string[], list: T[]): T[] {
  const byId = new Map(list.map((item) => [item.id, item]))
  return ids.flatMap((id) => byId.get(id) ?? [])
}

/** What the answer of a set call says of one object; nothing when it does not list it there. */
export function outcomeOf(
  answer: JsonObject,
  outcome: 'created' | 'updated' | 'notCreated' | 'notUpdated' | 'notDestroyed',
  id: string,
): { value: unknown } | undefined {
  const objects = answer[outcome]
  return object(objects) && Object.hasOwn(objects, id) ? { value: objects[id] } : undefined
}

/** Text that the page can show, empty where there is none: a mail server may hold any length. */
export function shortText(value: unknown, longest = LONGEST_TEXT): string {
  if (typeof value !== 'string') return ''
  // What is only cut off keeps the whole text in memory, however long, for as long as a list is remembered.
  return value.length > longest ? structuredClone(value.slice(0, longest)) : value
}
