import { isChangedDate, overridesOf, withOverrides } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { isSeries, participantsOf } from '../entries/calendar-records.ts'
import { convertedPath, convertedProperties, fileFormOf, parametersOf, tzidOf } from '../entries/file-form.ts'
import { isLocalTime } from '../local-time.ts'
import { isAllDayEvent } from '../reading/event-changes.ts'
import { repeatedDates, withListedDates } from '../recurrence/listed-dates.ts'
import { occurrencesAmong } from '../recurrence/series-occurrences.ts'
import { rangeParameters } from '../recurrence/this-and-future.ts'
import { ALL_DAY_END, compact, withStartInFile } from './times-in-file.ts'

/**
 * Gives all-day exceptions a RECURRENCE-ID with a time. Stalwart would write only the date, which it can't read again:
 * it would return one of these exceptions in place of the series, and apply no further changes.
 */
export function withTimedRecurrenceIds(entry: JsonObject, change: JsonObject): JsonObject {
  const after = { ...entry, ...change }
  const isAllDay = (exception: JsonObject) => isChangedDate(exception) && isAllDayEvent({ ...after, ...exception })
  if (!Object.values(overridesOf(after)).some(isAllDay)) return change
  const tzid = isAllDayEvent(after) ? undefined : tzidToWrite(after)
  const { recurrenceOverrides } = withOverrides(after, (exception, recurrenceId) => {
    if (!isAllDay(exception)) return exception
    const parameters = { ...(tzid ? { tzid } : {}), ...rangeParameters(exception) }
    const iCalendar = {
      ...{ name: 'vevent', ...fileFormOf(exception) },
      convertedProperties: {
        ...convertedProperties(exception),
        ...(exception.duration !== undefined && { duration: ALL_DAY_END }),
        // Stalwart's own RECURRENCE-ID gets another name, so that the one below counts.
        recurrenceId: { name: 'x-day' },
      },
      properties: [['recurrence-id', parameters, 'date-time', compact(recurrenceId)]],
    }
    return { ...exception, iCalendar }
  })
  return { ...change, recurrenceOverrides }
}

/** The TZID with which the occurrences of a series are written (`withTzidOfFile`). */
function tzidToWrite(series: JsonObject): unknown {
  const tzid = tzidOf(series)
  return (participantsOf(series).length > 0 && tzid) || series.timeZone || tzid
}

/**
 * The RDATE properties for changed occurrences that don't follow from the rule. Stalwart would drop them, and KDE
 * doesn't show such an occurrence without an RDATE.
 */
export function rdateProperties(series: JsonObject): unknown[] {
  const { recurrenceRule: rule } = series
  if (series['@type'] === 'Task' || !isSeries(series) || isAllDayEvent(series)) return []
  const isAfterEnd = (date: string) => isObject(rule) && isLocalTime(rule.until) && date > rule.until
  const changed = Object.entries(overridesOf(series)).flatMap(([recurrenceId, exception]) =>
    isChangedDate(exception) && isLocalTime(recurrenceId) && !isAfterEnd(recurrenceId) ? [recurrenceId] : [],
  )
  const regular = occurrencesAmong(series, changed)
  const tzid = tzidToWrite(series)
  const isUtc = tzid === 'Etc/UTC'
  const parameters = tzid && !isUtc ? { tzid } : {}
  return changed
    .filter((recurrenceId) => !regular.has(recurrenceId))
    .map((recurrenceId) => ['rdate', parameters, 'date-time', `${compact(recurrenceId)}${isUtc ? 'Z' : ''}`])
}

/** Returns a change whose exceptions Stalwart can find and read. */
export function withWritableDates(series: JsonObject, change: JsonObject): JsonObject {
  if (!isObject(change.recurrenceOverrides)) return change
  const written = withListedDates({ ...series, ...change })
  const { recurrenceOverrides } = withOverrides(written, (exception) => withStartInFile(exception, series.timeZone))
  return { ...change, recurrenceOverrides }
}

/** Excludes occurrences in other programs that have an exception at another time for Stalwart (`withListedDates`). */
export function exdateProperties(series: JsonObject): unknown[] {
  return repeatedDates(series).map((date) => ['exdate', { tzid: tzidToWrite(series) }, 'unknown', compact(date)])
}

export const hasChangedDates = (entry: JsonObject) => Object.values(overridesOf(entry)).some(isChangedDate)

/** Whether a series excludes an occurrence that doesn't follow from its rule, but from an RDATE in the file. */
export function excludesAddedDate(series: JsonObject): boolean {
  const excluded = Object.entries(overridesOf(series)).flatMap(([date, patch]) =>
    patch.excluded === true ? [date] : [],
  )
  return excluded.length > 0 && occurrencesAmong(series, excluded).size < new Set(excluded).size
}

/**
 * Leaves one TZID to each excluded occurrence that the file also adds. Stalwart returns those of both properties (RDATE
 * and EXDATE), and would write them as one parameter that no program can read.
 */
export function withSingleTzids(entry: JsonObject): JsonObject {
  const patches = Object.entries(convertedProperties(entry)).flatMap(([member, property]) => {
    const parameters = parametersOf(entry, member)
    if (!member.startsWith('recurrenceOverrides/') || !Object.values(parameters).some(Array.isArray)) return []
    const single = Object.entries(parameters).map(([name, value]) => [name, Array.isArray(value) ? value[0] : value])
    return [[convertedPath(member), { ...(property as JsonObject), parameters: Object.fromEntries(single) }]]
  })
  return Object.fromEntries(patches)
}
