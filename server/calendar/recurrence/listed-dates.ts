import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { changeZone, isLocalTime, isRepeatedOrSkipped } from '../local-time.ts'
import { occurrencesAmong } from './series-occurrences.ts'

/**
 * Returns the recurrenceId of an occurrence that Stalwart lists at `time`. If clocks repeat or skip the start of an
 * occurrence, it takes that as a time in UTC: one at 2:30 in Berlin is listed at 3:30, and one at 1:30 in New York on
 * the evening before.
 */
export function dateListedAt(series: JsonObject, time: unknown): unknown {
  const { start, timeZone, recurrenceRule } = series
  const isUsual = !isLocalTime(time) || time.slice(10) === String(start).slice(10)
  if (isUsual || !timeZone || !isObject(recurrenceRule) || !isTimedEvent(series)) return time
  const date = changeZone(time, String(timeZone), 'UTC')
  if (!isRepeatedOrSkipped(date, timeZone)) return time
  const occurrences = occurrencesAmong(series, [time, date])
  return occurrences.has(date) && !occurrences.has(time) ? date : time
}

/** Returns a series with the recurrenceIds of its exceptions instead of the times at which Stalwart lists them. */
export function withRealDates(series: JsonObject): JsonObject {
  const overrides = Object.entries(overridesOf(series))
  const dates = overrides.map(([time, exception]) => [String(dateListedAt(series, time)), exception] as const)
  const isChanged = dates.some(([date], index) => date !== overrides[index]![0])
  return isChanged ? { ...series, recurrenceOverrides: Object.fromEntries(dates) } : series
}

/** Does the reverse of `withRealDates`. Stalwart would ignore exceptions for times that clocks repeat or skip. */
export function withListedDates(series: JsonObject): JsonObject {
  const { timeZone } = series
  const repeated = new Set(repeatedDates(series))
  if (repeated.size === 0) return series
  const dates = Object.entries(overridesOf(series)).map(([date, exception]) => [
    repeated.has(date) ? changeZone(date, 'UTC', String(timeZone)) : date,
    exception,
  ])
  return { ...series, recurrenceOverrides: Object.fromEntries(dates) }
}

/** Returns the recurrenceIds of exceptions whose occurrences start at a time that clocks repeat or skip. */
export function repeatedDates(series: JsonObject): string[] {
  if (!isTimedEvent(series)) return []
  return Object.keys(overridesOf(series)).filter((date) => isRepeatedOrSkipped(date, series.timeZone))
}

const isTimedEvent = (series: JsonObject) => series['@type'] !== 'Task' && series.showWithoutTime !== true
