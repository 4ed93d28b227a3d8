import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { isIdList } from '../../jmap/responses.ts'
import type { Failure } from '../../lib/failure.ts'
import type { CalendarActions, Snapshot } from './calendar-actions.ts'

const PAGE_SIZE = 50

/** Reads all objects with the uid of an event. Some servers store single occurrences as objects of their own. */
export async function readStoredCopies(
  actions: CalendarActions,
  uid: unknown,
  maxCopies: number,
  changedError: () => Failure,
): Promise<Snapshot> {
  const ids = new Set<string>()
  for (let position = 0; ; ) {
    const args = { filter: { uid }, expandRecurrences: false, position, limit: PAGE_SIZE, calculateTotal: true }
    const page = await actions.calendars.call('CalendarEvent/query', args)
    if (!isIdList(page.ids)) throw changedError()
    for (const id of page.ids) ids.add(id)
    if (ids.size > maxCopies) throw changedError()
    position += page.ids.length
    if (page.ids.length === 0 || (isWholeNumber(page.total) && position >= page.total)) break
  }
  const snapshot = await actions.snapshot(...ids)
  if (snapshot.list.length < ids.size || !snapshot.list.every((event) => event.uid === uid)) throw changedError()
  return snapshot
}

/** Returns an event without members that the server sets, and without nulls, which mean the same as missing members. */
export function withoutMembers<T>(value: T, names: readonly string[]): T
export function withoutMembers(value: unknown, names: readonly string[]): unknown {
  if (Array.isArray(value)) return value.map((each) => withoutMembers(each, names))
  if (!isObject(value)) return value
  const kept = Object.entries(value).filter(([name, member]) => member !== null && !names.includes(name))
  return Object.fromEntries(kept.map(([name, member]) => [name, withoutMembers(member, names)])) as JsonObject
}

/** Returns the recurrenceIds of all exceptions, including empty ones, which add an occurrence. */
export function exceptionIdsOf(event: JsonObject): string[] {
  return Object.keys(overridesOf(event)).sort()
}
