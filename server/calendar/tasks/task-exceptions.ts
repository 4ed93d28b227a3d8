import { overrideAt, overridesOf, withOverrides } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { exceptionWith } from '../recurrence/series-exceptions.ts'
import { dueAt, taskOccurrence } from '../recurrence/task-occurrences.ts'
import { alertsCountedFrom } from './task-fields.ts'

/** One date of a repeating task on the clock of its series; nothing when there is no such date, or more than one. */
export function dateOfTask(
  series: JsonObject,
  { id, recurrenceId }: { id: string; recurrenceId: string | null },
  isStalwart: boolean,
): JsonObject | undefined {
  const zone = series.timeZone ? String(series.timeZone) : 'UTC'
  const listed = { id, baseEventId: series.id, uid: series.uid, recurrenceId, recurrenceIdTimeZone: series.timeZone }
  return taskOccurrence(series, listed, zone, isStalwart)
}

/** The change of a series that gives one of its dates other members and leaves all others as they are. */
export function exceptionOfTask(
  series: JsonObject,
  date: JsonObject,
  fields: JsonObject,
  isStalwart: boolean,
): JsonObject {
  const own = isStalwart ? ownTimes(series, date) : clockOf(series, date, fields)
  const exception = exceptionWith(series, date, { ...own, ...fields }, isStalwart)
  return { recurrenceOverrides: { ...overridesOf(series), [String(date.recurrenceId)]: exception } }
}

/** Another program may have given the date a zone of its own, in which a new time would be another moment. */
function clockOf(
  series: JsonObject,
  { recurrenceId, start, due, timeZone }: JsonObject,
  fields: JsonObject,
): JsonObject {
  const { timeZone: own } = overrideAt(series, recurrenceId) ?? {}
  return own && ('start' in fields || 'due' in fields) ? { start, due, timeZone } : {}
}

/**
 * An exception that stands alone would be due when the first date is. It also has a start, which the series may lack:
 * then its reminders no longer count from there.
 */
function ownTimes(series: JsonObject, { due, alerts }: JsonObject): JsonObject {
  return { due, ...(!series.start && alerts !== undefined && { alerts: alertsCountedFrom('end', alerts) }) }
}

/** An exception that stands alone has a due time of its own; one that is the series' still follows the series. */
export function withDueTimes(before: JsonObject, patch: JsonObject): JsonObject {
  const after: JsonObject = { ...before, ...patch }
  if (!('due' in patch) || !before.due || !after.due || !after.recurrenceOverrides) return patch
  const { recurrenceOverrides } = withOverrides(after, (exception, date) => {
    const follows = exception.due !== undefined && exception.due === dueAt(before, date)
    return follows ? { ...exception, due: dueAt(after, date) } : exception
  })
  return { ...patch, recurrenceOverrides }
}
