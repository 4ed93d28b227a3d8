import type { JsonObject } from '../../../shared/lib/json.ts'
import { destroyObject } from '../../jmap/object-write.ts'
import { same } from '../../lib/revision.ts'
import type { CalendarActions } from '../writing/calendar-actions.ts'
import { EVENT_WRITE_FAILURES } from '../writing/event-failures.ts'

/**
 * Removes meetings that the calendar of a guest has twice. Whoever is invited at two addresses, or personally and by a
 * mailing list, gets two messages at the same moment, and Stalwart sometimes adds the meeting for each of them. Later
 * changes only reach one copy, so the other one would stay at the old time, even after the meeting was canceled.
 */
export async function removeExtraCopies(actions: CalendarActions, events: JsonObject[]): Promise<void> {
  const meetings = events.filter(({ isOrigin }) => isOrigin === false)
  const copiesByUid = Map.groupBy(meetings, ({ uid }) => uid)
  for (const copies of copiesByUid.values()) if (copies.length > 1) await keepLatest(actions, copies)
}

async function keepLatest(actions: CalendarActions, copies: JsonObject[]): Promise<void> {
  const ids = copies.map(({ id }) => String(id))
  const { list, state } = await actions.snapshot(...ids)
  // Somebody who is only invited to some dates of a series has an event for each of them.
  const [latest, ...others] = list.filter(({ recurrenceId }) => !recurrenceId).toSorted(latestFirst)
  // In another calendar, it is a copy that the user has made.
  const extra = others.filter(({ calendarIds }) => same(calendarIds, latest?.calendarIds))
  let currentState = state
  for (const { id } of extra) {
    const target = actions.writeTarget({ list, state: currentState }, { sendSchedulingMessages: false })
    const removal = { ...target, basis: { ids } }
    const result = await destroyObject(actions.calendars.connection, removal, String(id), EVENT_WRITE_FAILURES)
    currentState = String(result.state)
  }
}

/** A reply of the guest only changes the time of the last update. */
function latestFirst(a: JsonObject, b: JsonObject): number {
  return versionOf(b) - versionOf(a) || String(b.updated).localeCompare(String(a.updated))
}

/** Stalwart removes the sequence of a meeting that the organizer has canceled. */
function versionOf({ status, sequence }: JsonObject): number {
  return status === 'cancelled' ? Number.MAX_VALUE : Number(sequence ?? 0)
}
