import { type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { escapePointer } from '../../../shared/lib/json-pointer.ts'
import { destroyObject } from '../../jmap/object-write.ts'
import { objectIn } from '../../jmap/responses.ts'
import { same } from '../../lib/revision.ts'
import { REPLIED_MEMBERS } from '../guests/own-copy.ts'
import { hasUnreadRecurrenceId } from '../mail/mailed-occurrences.ts'
import { participantAt } from '../mail/response-patch.ts'
import { statusOf } from '../scheduling/own-participants.ts'
import type { CalendarActions } from '../writing/calendar-actions.ts'
import { EVENT_WRITE_FAILURES, eventChanged } from '../writing/event-failures.ts'
import { readStoredCopies } from '../writing/stored-copies.ts'

const MAX_COPIES = 20

/**
 * Removes meetings that the calendar of a guest has twice. A guest who is invited at two addresses, or personally and by
 * a mailing list, gets two messages at the same moment, and Stalwart sometimes adds the meeting for each of them. Later
 * changes only reach the first copy, so the other one would stay at the old time, even after the meeting was canceled.
 */
export async function removeExtraCopies(actions: CalendarActions, events: JsonObject[]): Promise<void> {
  const meetings = events.filter(({ isOrigin }) => isOrigin === false)
  for (const [uid, copies] of Map.groupBy(meetings, (meeting) => meeting.uid))
    if (copies.length > 1) await keepFirst(actions, uid)
}

async function keepFirst(actions: CalendarActions, uid: unknown): Promise<void> {
  const stored = await readStoredCopies(actions, uid, MAX_COPIES, eventChanged)
  const [first, ...others] = await withoutSingleDates(actions, stored.list)
  // In another calendar, it is a copy that the user has made.
  const extra = others.filter(({ calendarIds }) => same(calendarIds, first!.calendarIds))
  let { state } = stored
  for (const copy of extra) {
    const [firstId, id] = [String(first!.id), String(copy.id)]
    const target = () => ({
      ...actions.writeTarget({ ...stored, state }, { sendSchedulingMessages: false }),
      basis: { ids: [firstId, id] },
    })
    const additions = additionsIn(copy, first!)
    if (Object.keys(additions).length > 0)
      state = String((await actions.update(target(), firstId, additions, EVENT_WRITE_FAILURES)).state)
    const removal = await destroyObject(actions.calendars.connection, target(), id, EVENT_WRITE_FAILURES)
    state = String(removal.state)
  }
}

/**
 * Somebody who is only invited to some dates of a series can have an event for each of them. For whole days, Stalwart
 * returns the recurrenceId only in the file form.
 */
async function withoutSingleDates({ calendars }: CalendarActions, list: JsonObject[]): Promise<JsonObject[]> {
  const ids = list.map(({ id }) => id)
  const forms = await calendars.call('CalendarEvent/get', { ids, properties: ['id', 'iCalendar'] })
  const isSingleDay = (id: unknown) => hasUnreadRecurrenceId(objectIn(forms, String(id)) ?? {})
  return list.filter(({ id, recurrenceId }) => !recurrenceId && !isSingleDay(id))
}

/** Returns what the guest has entered only in an extra copy: reminders, and responses unless the meeting has moved. */
function additionsIn(copy: JsonObject, first: JsonObject): JsonObject {
  const reminders = copy.alerts && !first.alerts ? { alerts: copy.alerts } : {}
  if (REPLIED_MEMBERS.some((name) => !same(copy[name], first[name]))) return reminders
  const responses = Object.keys(objectOf(first.participants)).flatMap((id) => {
    const [current, added] = [first, copy].map((event) => statusOf(participantAt(event, id)))
    const isAnswered = current === 'needs-action' && added !== 'needs-action'
    return isAnswered ? [[`participants/${escapePointer(id)}/participationStatus`, added]] : []
  })
  return { ...reminders, ...Object.fromEntries(responses) }
}
