import { overrideAt, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import type { WriteFailures } from '../../jmap/object-write.ts'
import { asNewEntry } from '../conversion/file-times.ts'
import type { CalendarActions, Snapshot } from '../writing/calendar-actions.ts'
import { readStoredCopies } from '../writing/stored-copies.ts'
import { completedProperty } from '../writing/with-file-forms.ts'
import { statusMembers, TAKES_NO_TIME } from './task-fields.ts'

/** Members that belong to the series or the mail server, and reminders, which a completed task does not need. */
const EXCLUDED_MEMBERS = [
  'id',
  'baseEventId',
  'recurrenceId',
  'recurrenceIdTimeZone',
  'recurrenceRule',
  'recurrenceRules',
  'recurrenceOverrides',
  'taskRecurrenceUnverified',
  'isOrigin',
  'alerts',
  'useDefaultAlerts',
  'iCalendar',
  'created',
  'updated',
  'sequence',
]

/** Always the same for a day, so that a repeated request does not create another task. */
const uidOfDay = (series: JsonObject, recurrenceId: string) => `${series.uid}-${recurrenceId.slice(0, 10)}`

/**
 * Completes one day of an all-day series. Stalwart cannot store this as an exception, so the day becomes a separate
 * task, and is excluded from the series. The task is created first: if a response is lost in between, the day exists
 * twice until the request is repeated.
 */
export async function completeAllDayOccurrence(
  actions: CalendarActions,
  series: JsonObject,
  occurrence: JsonObject,
  snapshot: Snapshot,
  failures: WriteFailures,
): Promise<void> {
  const recurrenceId = String(occurrence.recurrenceId)
  const uid = uidOfDay(series, recurrenceId)
  const copies = await readStoredCopies(actions, uid, 1, failures.changed)
  const members = Object.entries(occurrence).filter(
    ([name, value]) => !EXCLUDED_MEMBERS.includes(name) && value !== null && value !== undefined,
  )
  const iCalendar = { name: 'vtodo', properties: [completedProperty()] }
  const day = asNewEntry({ ...Object.fromEntries(members), uid, ...statusMembers(true), ...TAKES_NO_TIME, iCalendar })
  const options = { sendSchedulingMessages: false }
  const [existing] = copies.list
  if (existing)
    await actions.update(actions.writeTarget(copies, options), String(existing.id), statusMembers(true), failures)
  else await actions.create(day, options, failures)
  const recurrenceOverrides = { ...overridesOf(series), [recurrenceId]: { excluded: true } }
  await actions.update(actions.writeTarget(snapshot, options), String(series.id), { recurrenceOverrides }, failures)
}

/** Whether a day has already been completed like this. The calendar no longer lists it as part of the series. */
export async function isAllDayOccurrenceCompleted(
  actions: CalendarActions,
  seriesId: string,
  recurrenceId: unknown,
  changed: WriteFailures['changed'],
): Promise<boolean> {
  const [series] = (await actions.snapshot(seriesId)).list
  if (!series || typeof recurrenceId !== 'string' || overrideAt(series, recurrenceId)?.excluded !== true) return false
  const [day] = (await readStoredCopies(actions, uidOfDay(series, recurrenceId), 1, changed)).list
  return day?.progress === 'completed'
}
