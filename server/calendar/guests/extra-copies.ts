import type { JsonObject } from '../../../shared/lib/json.ts'
import { destroyObject } from '../../jmap/object-write.ts'
import { same } from '../../lib/revision.ts'
import type { CalendarActions } from '../writing/calendar-actions.ts'
import { EVENT_WRITE_FAILURES, eventChanged } from '../writing/event-failures.ts'
import { readStoredCopies } from '../writing/stored-copies.ts'

const MAX_COPIES = 20

/**
 * Removes meetings that the calendar of a guest has twice. Whoever is invited at two addresses, or personally and by a
 * mailing list, gets two messages at the same moment, and Stalwart sometimes adds the meeting for each of them. Later
 * changes only reach the first copy, so the other one would stay at the old time, even after the meeting was canceled.
 */
export async function removeExtraCopies(actions: CalendarActions, events: JsonObject[]): Promise<void> {
  const meetings = events.filter(({ isOrigin }) => isOrigin === false)
  for (const [uid, copies] of Map.groupBy(meetings, (meeting) => meeting.uid))
    if (copies.length > 1) await keepFirst(actions, uid)
}

async function keepFirst(actions: CalendarActions, uid: unknown): Promise<void> {
  const { list, state } = await readStoredCopies(actions, uid, MAX_COPIES, eventChanged)
  // Somebody who is only invited to some dates of a series has an event for each of them.
  const [first, ...others] = list.filter(({ recurrenceId }) => !recurrenceId)
  // In another calendar, it is a copy that the user has made.
  const extra = others.filter(({ calendarIds }) => same(calendarIds, first!.calendarIds))
  let currentState = state
  for (const { id } of extra) {
    const target = actions.writeTarget({ list, state: currentState }, { sendSchedulingMessages: false })
    const removal = { ...target, basis: { ids: [String(first!.id)] } }
    const result = await destroyObject(actions.calendars.connection, removal, String(id), EVENT_WRITE_FAILURES)
    currentState = String(result.state)
  }
}
