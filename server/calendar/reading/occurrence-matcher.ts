import { overrideAt, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { same } from '../../lib/revision.ts'
import { isSeries } from '../entries/calendar-records.ts'
import { changeZone, formatLocalTime, isLocalTime, localTime } from '../local-time.ts'
import { dateListedAt } from '../recurrence/listed-dates.ts'
import { occurrencesAmong } from '../recurrence/series-occurrences.ts'
import { isAllDayEvent } from './event-changes.ts'

/** For exceptions at the same time. Only a malicious file has more. */
const MAX_COMPARED = 20

/** The offsets that zones can have from UTC, in minutes. UTC is by far the most common one. */
const ZONE_OFFSETS = [0, ...Array.from({ length: 105 }, (_, index) => (index - 48) * 15).filter(Boolean)]

/**
 * Finds the recurrenceIds of the occurrences that Stalwart lists for a series. It returns wrong ones for exceptions. Once
 * an exception was matched with a row, no other row gets it. Created once for all rows, since an invitation can have
 * thousands of exceptions.
 */
export class OccurrenceMatcher {
  readonly #series: JsonObject
  /** The properties that were requested of the rows. */
  readonly #properties: readonly string[]
  /** The recurrenceIds of exceptions by the time at which they take place. */
  readonly #changedByTime: ReadonlyMap<string, string[]>
  /** The times in `changedByTime` at which there is also a regular occurrence. */
  readonly #regularTimes: Set<string>
  /** The times of rows at which there should be neither a regular occurrence nor an exception. */
  readonly #unexplainedTimes: ReadonlySet<string>
  /** The starts of all exceptions, each in its own zone. Nothing is removed here. */
  readonly #exceptionStarts: ReadonlySet<unknown>
  /** The times of all rows in the zone of the series. Nothing is removed here. */
  readonly #listedTimes: ReadonlySet<string>

  constructor(series: JsonObject, rows: JsonObject[], properties: readonly string[]) {
    this.#series = series
    this.#properties = properties
    const rowsOfSeries = rows.filter((row) => row.baseEventId === series.id)
    // `withoutReplacedDays` has already found the recurrenceIds of changed days.
    const areIdentified =
      isAllDayEvent(series) && rowsOfSeries.some(({ start, recurrenceId }) => start !== recurrenceId)
    const changedByTime = areIdentified ? new Map<string, string[]>() : exceptionsByTime(series)
    this.#changedByTime = changedByTime
    this.#exceptionStarts = new Set(Object.values(overridesOf(series)).map((patch) => patch?.start))
    const times = rowsOfSeries.map((row) => recurrenceIdInSeries(this.#withSeriesTime(row), series))
    const isRegular = (time: string) => {
      const patch = overrideAt(series, time)
      return (
        changedByTime.has(time) && (!patch || (patch.excluded !== true && sequenceOf(patch) !== sequenceOf(series)))
      )
    }
    this.#regularTimes = occurrencesAmong(series, times.filter(isRegular))
    this.#unexplainedTimes = findUnexplainedTimes(series, changedByTime, times)
    this.#listedTimes = new Set(times)
  }

  /** Returns a row with the time and the recurrenceId that it has in its series. */
  match(row: JsonObject): { row: JsonObject; isInOtherZone: boolean } {
    const foreignRow = this.#takeExceptionInOtherZone(row)
    if (foreignRow) return { row: foreignRow, isInOtherZone: true }
    return { row: this.#takeException(this.#withSeriesTime(row)), isInOtherZone: false }
  }

  /**
   * Finds the exception that a row belongs to, and returns the row with its recurrenceId. Stalwart returns the new start
   * of a moved occurrence instead. With that, a change would be written as a second exception.
   */
  #takeException(row: JsonObject): JsonObject {
    const [series, properties] = [this.#series, this.#properties]
    if (typeof row.recurrenceId !== 'string') return row
    const listedTime = recurrenceIdInSeries(row, series)
    const isTask = series['@type'] === 'Task' && row.recurrenceIdTimeZone && series.timeZone
    const identified = isTask ? { ...row, recurrenceId: listedTime, recurrenceIdTimeZone: series.timeZone } : row
    // Occurrences of a series without a zone are listed with one.
    const isOfSeries = (!series.timeZone || row.timeZone === series.timeZone) && sequenceOf(row) === sequenceOf(series)
    const isRegular = isOfSeries && hasSameContent(row, series, properties) && this.#regularTimes.delete(listedTime)
    const recurrenceIds = this.#changedByTime.get(listedTime) ?? []
    if (isRegular || recurrenceIds.length === 0) return identified
    const index = recurrenceIds.slice(0, MAX_COMPARED).findIndex((date) => {
      const patch = overrideAt(series, date) ?? {}
      const listedSource = Object.keys(patch).length > 0 ? patch : series
      return sequenceOf(row) === sequenceOf(listedSource) && hasSameContent(row, listedSource, properties)
    })
    const [recurrenceId] = recurrenceIds.splice(Math.max(index, 0), 1)
    return { ...identified, recurrenceId }
  }

  /**
   * Does what `#takeException` does for an exception whose start is written in another zone, or as a day, which Stalwart
   * reads as midnight in UTC. The series has that start without its zone, but the row has the time in the zone of the
   * series. Returns undefined for all other rows.
   */
  #takeExceptionInOtherZone({ utcStart, ...row }: JsonObject): JsonObject | undefined {
    const [series, listedTimes] = [this.#series, this.#listedTimes]
    const { timeZone } = series
    const listedTime = String(row.recurrenceId)
    const utcTime = String(utcStart).slice(0, 19)
    if (!this.#unexplainedTimes.has(listedTime) || !isLocalTime(utcTime)) return undefined
    const matches = ZONE_OFFSETS.flatMap((minutes) => {
      const start = minutes === 0 ? utcTime : formatLocalTime(localTime(utcTime).add({ minutes }))
      // In the zone of the series, an exception is listed at its start.
      if (minutes !== 0 && listedTimes.has(start) && !this.#regularTimes.has(start)) return []
      const recurrenceIds = this.#changedByTime.get(start) ?? []
      // An added occurrence that was moved is also listed at its old time.
      const recurrenceId = recurrenceIds.find(
        (date) =>
          !(date === listedTime && listedTimes.has(start)) &&
          sequenceOf(overrideAt(series, date) ?? {}) === sequenceOf(row),
      )
      return recurrenceId === undefined ? [] : [{ start, recurrenceId, recurrenceIds }]
    })
    const match =
      matches.find(({ recurrenceId }) => hasSameContent(row, overrideAt(series, recurrenceId)!, this.#properties)) ??
      matches[0]
    if (!match) return undefined
    const { start, recurrenceId, recurrenceIds } = match
    recurrenceIds.splice(recurrenceIds.indexOf(recurrenceId), 1)
    const isAllDay = overrideAt(series, recurrenceId)?.showWithoutTime === true
    return { ...row, start: isAllDay ? start : changeZone(utcTime, 'UTC', String(timeZone)), timeZone, recurrenceId }
  }

  /** Returns a listed occurrence with the time and the recurrenceId that it has in its series. */
  #withSeriesTime(row: JsonObject): JsonObject {
    const zonedRow = this.#inSeriesZone(row)
    const { start, timeZone } = zonedRow
    const recurrenceId = this.#exceptionStarts.has(start) ? start : dateListedAt(this.#series, start)
    if (recurrenceId === start) return zonedRow
    return { ...zonedRow, start: changeZone(recurrenceId, String(timeZone), String(timeZone)), recurrenceId }
  }

  /**
   * Returns a listed occurrence with its time in the zone of the series, calculated from `utcStart`. That is necessary if
   * it starts in a repeated hour, since Stalwart then returns no start, and if the first occurrence has no recurrenceId.
   * Stalwart also lists all occurrences in another zone if the series ends in one, or has added or excluded occurrences
   * in one. Only an exception can really have its own zone.
   */
  #inSeriesZone({ utcStart, ...row }: JsonObject): JsonObject {
    const { '@type': type, timeZone, showWithoutTime } = this.#series
    const isInOtherZone = row.timeZone !== timeZone && !this.#exceptionStarts.has(row.recurrenceId)
    const hasRightTime = row.start && (type === 'Task' || (row.recurrenceId && !isInOtherZone))
    if (
      hasRightTime ||
      typeof utcStart !== 'string' ||
      !timeZone ||
      showWithoutTime === true ||
      !isSeries(this.#series)
    )
      return row
    const start = changeZone(utcStart.slice(0, 19), 'UTC', String(timeZone))
    return { ...row, start, timeZone, recurrenceId: start, recurrenceIdTimeZone: timeZone }
  }
}

function findUnexplainedTimes(
  series: JsonObject,
  changedByTime: ReadonlyMap<string, string[]>,
  times: string[],
): Set<string> {
  const { '@type': type, timeZone, showWithoutTime } = series
  if (changedByTime.size === 0 || type === 'Task' || !timeZone || showWithoutTime === true) return new Set()
  const unchanged = times.filter((time) => !changedByTime.has(time))
  const regular = occurrencesAmong(
    series,
    unchanged.filter((time) => !overrideAt(series, time)),
  )
  return new Set(unchanged).difference(regular)
}

/** Undefined and 0 are different here. */
export const sequenceOf = ({ sequence }: JsonObject) => sequence

/** Returns the recurrenceIds of exceptions by the time at which they take place. Several can be at the same time. */
function exceptionsByTime(series: JsonObject): Map<string, string[]> {
  const kept = Object.entries(overridesOf(series)).filter(([, { excluded }]) => excluded !== true)
  const groups = Map.groupBy(kept, ([date, { start }]) => String(start ?? date))
  return new Map([...groups].map(([time, dates]) => [time, dates.map(([date]) => date)]))
}

/**
 * Returns the recurrenceId of a listed occurrence in the zone of its series. For tasks without a start it is in UTC.
 */
function recurrenceIdInSeries({ recurrenceId, recurrenceIdTimeZone }: JsonObject, series: JsonObject): string {
  const isInUtc = series['@type'] === 'Task' && !series.start && recurrenceId && recurrenceIdTimeZone && series.timeZone
  return isInUtc
    ? changeZone(recurrenceId, String(recurrenceIdTimeZone), String(series.timeZone))
    : String(recurrenceId)
}

/**
 * Finds the recurrenceId for a time that Stalwart returns as such. It may be the new start of a moved occurrence, or in
 * UTC for a task without a start.
 */
export function findRecurrenceId(series: JsonObject, time: string): string {
  const { '@type': type, start, timeZone } = series
  const converted = type === 'Task' && !start && timeZone ? changeZone(time, 'UTC', String(timeZone)) : time
  const exceptionsByStart = exceptionsByTime(series)
  const isOccurrence = (date: string) =>
    overrideAt(series, date) ? exceptionsByStart.get(date)?.includes(date) : occurrencesAmong(series, [date]).has(date)
  return (
    [time, converted].find(isOccurrence) ??
    exceptionsByStart.get(time)?.[0] ??
    exceptionsByStart.get(converted)?.[0] ??
    time
  )
}

function hasSameContent(row: JsonObject, other: JsonObject, properties: readonly string[]): boolean {
  const names = ['title', 'duration', 'description', 'locations', 'alerts']
  return names.every((name) => !properties.includes(name) || same(row[name], other[name]))
}
