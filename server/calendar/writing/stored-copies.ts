import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, object, whole } from '../../../shared/lib/json.ts'
import { isIdList } from '../../jmap/answers.ts'
import type { Failure } from '../../lib/failure.ts'
import type { CalendarActions, Snapshot } from './calendar-actions.ts'

const PAGE = 50

/** All that an account holds of an event: some servers keep single dates as objects of their own. */
export async function storedCopies(
  actions: CalendarActions,
  uid: unknown,
  most: number,
  changed: () => Failure,
): Promise<Snapshot> {
  const ids = new Set<string>()
  for (let position = 0; ; ) {
    const args = { filter: { uid }, expandRecurrences: false, position, limit: PAGE, calculateTotal: true }
    const found = await actions.calendars.call('CalendarEvent/query', args)
    if (!isIdList(found.ids)) throw changed()
    for (const id of found.ids) ids.add(id)
    if (ids.size > most) throw changed()
    position += found.ids.length
    if (found.ids.length === 0 || (whole(found.total) && position >= found.total)) break
  }
  const snapshot = await actions.snapshot(...ids)
  if (snapshot.list.length < ids.size || !snapshot.list.every((event) => event.uid === uid)) throw changed()
  return snapshot
}

/** An event without members that its server writes itself, and without nulls, which say no more than their absence. */
export function withoutMembers<T>(value: T, names: readonly string[]): T
export function withoutMembers(value: unknown, names: readonly string[]): unknown {
  if (Array.isArray(value)) return value.map((each) => withoutMembers(each, names))
  if (!object(value)) return value
  const kept = Object.entries(value).filter(([name, member]) => member !== null && !names.includes(name))
  return Object.fromEntries(kept.map(([name, member]) => [name, withoutMembers(member, names)])) as JsonObject
}

/** Which dates a series has exceptions for; one that says nothing still adds its date. */
export function datesOf(event: JsonObject): string[] {
  return Object.keys(overridesOf(event)).sort()
}
