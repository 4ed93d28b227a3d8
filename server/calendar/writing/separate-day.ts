import { overrideAt } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import type { WriteFailures } from '../../jmap/object-write.ts'
import { asNewEntry } from '../conversion/file-times.ts'
import type { CalendarActions } from './calendar-actions.ts'
import { readStoredCopies } from './stored-copies.ts'

/** Members that belong to the series or the mail server. */
const SERIES_MEMBERS = [
  'id',
  'baseEventId',
  'recurrenceId',
  'recurrenceIdTimeZone',
  'recurrenceRule',
  'recurrenceRules',
  'recurrenceOverrides',
  'taskRecurrenceUnverified',
  'isOrigin',
  'useDefaultAlerts',
  'iCalendar',
  'created',
  'updated',
  'sequence',
]

/**
 * Always the same for a request, so that repeating it does not create another entry. `change` identifies the request,
 * unless there is only one way to change the day.
 */
const uidOfDay = (series: JsonObject, recurrenceId: string, change: string) =>
  `${series.uid}-${recurrenceId.slice(0, 10)}${change && `-${change}`}`

/** Returns one day of a series as a new entry. */
export function separateDay(series: JsonObject, occurrence: JsonObject, change = ''): JsonObject {
  const members = Object.entries(occurrence).filter(
    ([name, value]) => !SERIES_MEMBERS.includes(name) && value !== null && value !== undefined,
  )
  return asNewEntry({ ...Object.fromEntries(members), uid: uidOfDay(series, String(occurrence.recurrenceId), change) })
}

/**
 * Stores a changed day of an all-day series, which can't be an exception on Stalwart. Then exclude it from the series:
 * if a response is lost in between, the day exists twice until the request is repeated. `changes` are for an entry that
 * the first attempt has created.
 */
export async function storeSeparateDay(
  actions: CalendarActions,
  day: JsonObject,
  changes: JsonObject,
  failures: WriteFailures,
): Promise<void> {
  const copies = await readStoredCopies(actions, day.uid, 1, failures.changed)
  const options = { sendSchedulingMessages: false }
  const [existing] = copies.list
  if (existing) await actions.update(actions.writeTarget(copies, options), String(existing.id), changes, failures)
  else await actions.create(day, options, failures)
}

/** Returns a day that was stored like this. The calendar no longer lists it as part of the series. */
export async function readSeparateDay(
  actions: CalendarActions,
  series: JsonObject,
  recurrenceId: unknown,
  changed: WriteFailures['changed'],
  change = '',
): Promise<JsonObject | undefined> {
  if (typeof recurrenceId !== 'string' || overrideAt(series, recurrenceId)?.excluded !== true) return undefined
  const [day] = (await readStoredCopies(actions, uidOfDay(series, recurrenceId, change), 1, changed)).list
  return day
}
