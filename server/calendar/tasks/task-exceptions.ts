import { overrideAt, overridesOf, withOverrides } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { exceptionWith } from '../recurrence/series-exceptions.ts'
import { dueAt, taskOccurrence } from '../recurrence/task-occurrences.ts'
import { alertsRelativeTo } from './task-reminders.ts'

/**
 * Returns one occurrence of a repeating task in the time zone of its series. Undefined if there is none, or more than
 * one.
 */
export function findTaskOccurrence(
  series: JsonObject,
  { id, recurrenceId }: { id: string; recurrenceId: string | null },
  isStalwart: boolean,
): JsonObject | undefined {
  const zone = series.timeZone ? String(series.timeZone) : 'UTC'
  const listed = { id, baseEventId: series.id, uid: series.uid, recurrenceId, recurrenceIdTimeZone: series.timeZone }
  return taskOccurrence(series, listed, zone, isStalwart)
}

/** Returns the change to a series that changes only one of its occurrences. */
export function changeOfTaskOccurrence(
  series: JsonObject,
  occurrence: JsonObject,
  fields: JsonObject,
  isStalwart: boolean,
): JsonObject {
  const times = isStalwart ? timesForStalwart(series, occurrence) : timesInSeriesZone(series, occurrence, fields)
  const exception = exceptionWith(series, occurrence, { ...times, ...fields }, isStalwart)
  return { recurrenceOverrides: { ...overridesOf(series), [String(occurrence.recurrenceId)]: exception } }
}

/**
 * Another program may have set a time zone for the occurrence. Then all its times have to be written in that of the
 * series.
 */
function timesInSeriesZone(
  series: JsonObject,
  { recurrenceId, start, due, timeZone }: JsonObject,
  fields: JsonObject,
): JsonObject {
  const { timeZone: ownZone } = overrideAt(series, recurrenceId) ?? {}
  return ownZone && ('start' in fields || 'due' in fields) ? { start, due, timeZone } : {}
}

/**
 * On Stalwart, an exception without a due time would be due at the same time as the series. It also gets a start, even
 * if the series has none. Then its reminders have to relate to the due time instead.
 */
function timesForStalwart(series: JsonObject, { due, alerts }: JsonObject): JsonObject {
  return { due, ...(!series.start && alerts !== undefined && { alerts: alertsRelativeTo('end', alerts) }) }
}

/** Every exception on Stalwart has a due time. It moves along with that of the series, unless it was changed. */
export function withDueTimes(before: JsonObject, patch: JsonObject): JsonObject {
  const after: JsonObject = { ...before, ...patch }
  if (!('due' in patch) || !before.due || !after.due || Object.keys(overridesOf(after)).length === 0) return patch
  const { recurrenceOverrides } = withOverrides(after, (exception, date) => {
    const follows = exception.due !== undefined && exception.due === dueAt(before, date)
    return follows ? { ...exception, due: dueAt(after, date) } : exception
  })
  return { ...patch, recurrenceOverrides }
}
