import { overridesOf } from '../../../shared/calendar-overrides.ts'
import { type JsonObject, object, text, whole } from '../../../shared/json.ts'
import type { Failure } from '../../jmap/failure.ts'
import type { CalendarActions, Snapshot } from '../calendars/calendar-actions.ts'

const PAGE = 50

/**
 * All that an account holds of an event, in one state: some servers keep single dates as objects of their own. Throws
 * `changed` for more than `most`, and when anything changes meanwhile.
 */
export async function storedCopies(
  actions: CalendarActions,
  uid: unknown,
  most: number,
  changed: () => Failure,
): Promise<Snapshot> {
  const { state } = await actions.snapshot()
  const ids = new Set<string>()
  let queryState: unknown
  for (;;) {
    const page = { position: ids.size, limit: Math.min(PAGE, most + 1 - ids.size), calculateTotal: true }
    const args = { filter: { uid }, expandRecurrences: false, ...page }
    const found = await actions.calendars.call('CalendarEvent/query', args)
    const isSame = text(found.queryState) && (queryState ?? found.queryState) === found.queryState
    if (!Array.isArray(found.ids) || !isSame || Number(found.total) > most) throw changed()
    for (const id of found.ids) {
      if (!text(id) || ids.has(id) || ids.size === most) throw changed()
      ids.add(id)
    }
    queryState = found.queryState
    if (found.ids.length === 0 || (whole(found.total) && ids.size >= found.total)) break
  }
  const snapshot = await actions.snapshot(...ids)
  const isWhole = snapshot.list.length === ids.size && snapshot.list.every((event) => event.uid === uid)
  if (snapshot.state !== state || !isWhole) throw changed()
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
