import { type OverridePatch, overrideAt, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { same } from '../../lib/revision.ts'
import { yieldToEventLoop } from '../../lib/yield-to-event-loop.ts'
import { isSeries } from '../entries/calendar-records.ts'
import { changeZone, formatLocalTime, isLocalTime, localTime, toZonedTime } from '../local-time.ts'
import { dateListedAt } from '../recurrence/listed-dates.ts'
import { inZoneOf } from '../recurrence/series-exceptions.ts'
import { isAddedDate, isLateReply, occurrenceAt, occurrencesAmong } from '../recurrence/series-occurrences.ts'
import { asSingleEvent } from '../recurrence/single-event.ts'
import { taskOccurrence, unverifiedOccurrence } from '../recurrence/task-occurrences.ts'
import { isAllDayEvent } from './event-changes.ts'

interface ListedOccurrences {
  /** The events and occurrences that the mail server has listed. */
  rows: JsonObject[]
  /** The events and series to which the rows belong, by id. */
  seriesById: ReadonlyMap<string, JsonObject>
  /** The properties that were requested of both. */
  properties: readonly string[]
  /** The zone in which the rows were requested. */
  timeZone: string
  /** Decides what exceptions inherit from their series (`occurrenceAt`). */
  isStalwart: boolean
}

/**
 * Corrects the occurrences that a mail server has listed. It returns all-day ones with times, exceptions without what
 * they inherit, some occurrences twice, and some with a wrong recurrenceId.
 */
export async function correctOccurrences(listed: ListedOccurrences): Promise<JsonObject[]> {
  const list: JsonObject[] = []
  const openBySeries = new Map<JsonObject, OpenOccurrences>()
  const listedKeys = new Set<string>()
  for (const row of listed.rows) {
    // Lets other requests through, because an outsider's series can have thousands of occurrences.
    await yieldToEventLoop()
    const series = listed.seriesById.get(String(row.baseEventId))
    if (!series || row.baseEventId === row.id) {
      const { utcStart: _, ...entry } = row
      list.push(asSingleEvent(entry))
      continue
    }
    if (listed.isStalwart && !openBySeries.has(series)) {
      openBySeries.set(series, openOccurrencesOf(series, listed.rows))
      await yieldToEventLoop()
    }
    const open = openBySeries.get(series)
    const foreignRow = open && takeExceptionInOtherZone(row, series, open, listed.properties)
    const rowInSeries = open && withSeriesTime(row, series, open.exceptionStarts)
    const identifiedRow = rowInSeries
      ? (foreignRow ?? takeException(rowInSeries, series, open, listed.properties))
      : row
    const occurrence = correctOccurrence(identifiedRow, series, listed, foreignRow !== undefined)
    // An added occurrence that also follows from the rule is listed twice.
    const key = occurrence?.recurrenceId
      ? JSON.stringify([series.id, occurrence.recurrenceId, occurrence.start])
      : undefined
    if (occurrence && !(key && listedKeys.has(key))) list.push(occurrence)
    if (key) listedKeys.add(key)
  }
  return list
}

/** Returns a listed occurrence with the time and the recurrenceId that it has in its series. */
function withSeriesTime(
  row: JsonObject,
  series: JsonObject,
  exceptionStarts: OpenOccurrences['exceptionStarts'],
): JsonObject {
  const zonedRow = inSeriesZone(row, series, exceptionStarts)
  const { start, timeZone } = zonedRow
  const recurrenceId = exceptionStarts.has(start) ? start : dateListedAt(series, start)
  if (recurrenceId === start) return zonedRow
  return { ...zonedRow, start: changeZone(recurrenceId, String(timeZone), String(timeZone)), recurrenceId }
}

/**
 * Returns a listed occurrence with its time in the zone of the series, calculated from `utcStart`. That is necessary if
 * it starts in a repeated hour, since Stalwart then returns no start, and if the first occurrence has no recurrenceId.
 * Stalwart also lists all occurrences in another zone if the series ends in one, or has added or excluded occurrences
 * in one. Only an exception can really have its own zone.
 */
function inSeriesZone(
  { utcStart, ...row }: JsonObject,
  series: JsonObject,
  exceptionStarts: OpenOccurrences['exceptionStarts'],
): JsonObject {
  const { '@type': type, timeZone, showWithoutTime } = series
  const isInOtherZone = row.timeZone !== timeZone && !exceptionStarts.has(row.recurrenceId)
  const hasRightTime = row.start && (type === 'Task' || (row.recurrenceId && !isInOtherZone))
  if (hasRightTime || typeof utcStart !== 'string' || !timeZone || showWithoutTime === true || !isSeries(series))
    return row
  const start = changeZone(utcStart.slice(0, 19), 'UTC', String(timeZone))
  return { ...row, start, timeZone, recurrenceId: start, recurrenceIdTimeZone: timeZone }
}

function correctOccurrence(
  row: JsonObject,
  series: JsonObject,
  listed: ListedOccurrences,
  isInOtherZone: boolean,
): JsonObject | undefined {
  const { timeZone, isStalwart, properties } = listed
  if (series.recurrenceId && row.start === series.start)
    return { ...asSingleEvent(series), id: row.id, baseEventId: series.id }
  const patch = overrideAt(series, row.recurrenceId)
  const isTask = series['@type'] === 'Task'
  // Stalwart lists the first occurrence of a series without a rule even if it is excluded.
  if (patch?.excluded === true || isOnExcludedDay(row, series)) return undefined
  if (isStalwart && !patch && !isAllDayEvent(series) && isAfterEnd(row, series)) return undefined
  if (isStalwart && !isTask && patch && Object.keys(patch).length > 0) {
    // An exception with its start in another zone may have the same time as before in the zone of the series.
    const patchInZone = isInOtherZone ? { ...patch, start: row.start } : patch
    const isReplacedOccurrence = !isAddedDate(patch) && isReplaced(row, series, patchInZone, properties)
    return isReplacedOccurrence ? undefined : withException(row, series, patch)
  }
  // A reply to one day of an all-day series is an exception that Stalwart doesn't return with the series.
  if (isStalwart && !isTask && row.title === undefined && series.title)
    return withException(row, series, row.participants ? { participants: row.participants } : {})
  if (!row.recurrenceId && !isSeries(series)) return { ...series, id: row.id, baseEventId: series.id }
  if (isTask && (row.due || row.recurrenceId || series.recurrenceRule || isFilledList(series.recurrenceRules))) {
    const converted = isStalwart && patch ? withConvertedException(row, series, patch) : series
    return taskOccurrence(converted, row, timeZone, isStalwart) ?? unverifiedOccurrence(series, row)
  }
  const zone = patch && 'timeZone' in patch ? patch.timeZone : series.timeZone
  return {
    ...row,
    // Stalwart returns a wrong duration if the event has no end, or one in another zone. All-day occurrences keep
    // theirs, because they can have an exception that the series lacks.
    ...(isStalwart && !isAllDayEvent(series) && { duration: series.duration }),
    showWithoutTime: patch?.showWithoutTime ?? series.showWithoutTime ?? false,
    timeZone: zone ?? null,
  }
}

/** Some programs exclude a day instead of a time. The series then has no occurrence at that midnight. */
function isOnExcludedDay({ recurrenceId }: JsonObject, series: JsonObject): boolean {
  const midnight = `${String(recurrenceId).slice(0, 10)}T00:00:00`
  return overrideAt(series, midnight)?.excluded === true && !occurrencesAmong(series, [midnight]).has(midnight)
}

/**
 * Whether an occurrence is after the end of its series. Stalwart compares the end in UTC with local times, so in
 * America it lists occurrences for some more hours.
 */
function isAfterEnd({ recurrenceId }: JsonObject, { recurrenceRule: rule }: JsonObject): boolean {
  return isObject(rule) && isLocalTime(rule.until) && isLocalTime(recurrenceId) && recurrenceId > rule.until
}

/**
 * Converts an exception of a task to the zone of its series. Only the listed occurrence has the zone of the exception.
 */
function withConvertedException(row: JsonObject, series: JsonObject, patch: OverridePatch): JsonObject {
  if (!series.start || !patch.start || !series.timeZone || row.timeZone === series.timeZone) return series
  const converted = inZoneOf(series, { ...patch, timeZone: row.timeZone })
  return { ...series, recurrenceOverrides: { ...overridesOf(series), [String(row.recurrenceId)]: converted } }
}

const isFilledList = (value: unknown) => Array.isArray(value) && value.length > 0

/**
 * The occurrences of a series that haven't been matched with a listed one yet. `takeException` and
 * `takeExceptionInOtherZone` remove those that they match, so that no other row gets them. Calculated once for all
 * rows, since an invitation can have thousands of exceptions.
 */
interface OpenOccurrences {
  /** The recurrenceIds of exceptions by the time at which they take place. */
  changedByTime: ReadonlyMap<string, string[]>
  /** The times in `changedByTime` at which there is also a regular occurrence. */
  regularTimes: Set<string>
  /** The times of rows at which there should be neither a regular occurrence nor an exception. */
  unexplainedTimes: ReadonlySet<string>
  /** The starts of all exceptions, each in its own zone. Nothing is removed here. */
  exceptionStarts: ReadonlySet<unknown>
  /** The times of all rows in the zone of the series. Nothing is removed here. */
  listedTimes: ReadonlySet<string>
}

function openOccurrencesOf(series: JsonObject, rows: JsonObject[]): OpenOccurrences {
  const rowsOfSeries = rows.filter((row) => row.baseEventId === series.id)
  // `withoutReplacedDays` has already found the recurrenceIds of changed days.
  const areIdentified = isAllDayEvent(series) && rowsOfSeries.some(({ start, recurrenceId }) => start !== recurrenceId)
  const changedByTime = areIdentified ? new Map<string, string[]>() : exceptionsByTime(series)
  const exceptionStarts = new Set(Object.values(overridesOf(series)).map((patch) => patch?.start))
  const times = rowsOfSeries.map((row) => recurrenceIdInSeries(withSeriesTime(row, series, exceptionStarts), series))
  const isRegular = (time: string) => {
    const patch = overrideAt(series, time)
    return changedByTime.has(time) && (!patch || (patch.excluded !== true && sequenceOf(patch) !== sequenceOf(series)))
  }
  const regularTimes = occurrencesAmong(series, times.filter(isRegular))
  const unexplainedTimes = findUnexplainedTimes(series, changedByTime, times)
  return { changedByTime, regularTimes, unexplainedTimes, exceptionStarts, listedTimes: new Set(times) }
}

function findUnexplainedTimes(
  series: JsonObject,
  changedByTime: OpenOccurrences['changedByTime'],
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

/** For exceptions at the same time. Only a malicious file has more. */
const MAX_COMPARED = 20

/**
 * Finds the exception that a row belongs to, and returns the row with its recurrenceId. Stalwart returns the new start
 * of a moved occurrence instead. With that, a change would be written as a second exception.
 */
function takeException(
  row: JsonObject,
  series: JsonObject,
  { changedByTime, regularTimes }: OpenOccurrences,
  properties: readonly string[],
): JsonObject {
  if (typeof row.recurrenceId !== 'string') return row
  const listedTime = recurrenceIdInSeries(row, series)
  const isTask = series['@type'] === 'Task' && row.recurrenceIdTimeZone && series.timeZone
  const identified = isTask ? { ...row, recurrenceId: listedTime, recurrenceIdTimeZone: series.timeZone } : row
  // Occurrences of a series without a zone are listed with one.
  const isOfSeries = (!series.timeZone || row.timeZone === series.timeZone) && sequenceOf(row) === sequenceOf(series)
  const isRegular = isOfSeries && hasSameContent(row, series, properties) && regularTimes.delete(listedTime)
  const recurrenceIds = changedByTime.get(listedTime) ?? []
  if (isRegular || recurrenceIds.length === 0) return identified
  const index = recurrenceIds.slice(0, MAX_COMPARED).findIndex((date) => {
    const patch = overrideAt(series, date) ?? {}
    const listedSource = Object.keys(patch).length > 0 ? patch : series
    return sequenceOf(row) === sequenceOf(listedSource) && hasSameContent(row, listedSource, properties)
  })
  const [recurrenceId] = recurrenceIds.splice(Math.max(index, 0), 1)
  return { ...identified, recurrenceId }
}

/** The offsets that zones can have from UTC, in minutes. UTC is by far the most common one. */
const ZONE_OFFSETS = [0, ...Array.from({ length: 105 }, (_, index) => (index - 48) * 15).filter(Boolean)]

/**
 * Does what `takeException` does for an exception whose start is written in another zone, or as a day, which Stalwart
 * reads as midnight in UTC. The series has that start without its zone, but the row has the time in the zone of the
 * series. Returns undefined for all other rows.
 */
function takeExceptionInOtherZone(
  { utcStart, ...row }: JsonObject,
  series: JsonObject,
  { changedByTime, regularTimes, unexplainedTimes, listedTimes }: OpenOccurrences,
  properties: readonly string[],
): JsonObject | undefined {
  const { timeZone } = series
  const listedTime = String(row.recurrenceId)
  const utcTime = String(utcStart).slice(0, 19)
  if (!unexplainedTimes.has(listedTime) || !isLocalTime(utcTime)) return undefined
  const matches = ZONE_OFFSETS.flatMap((minutes) => {
    const start = minutes === 0 ? utcTime : formatLocalTime(localTime(utcTime).add({ minutes }))
    // In the zone of the series, an exception is listed at its start.
    if (minutes !== 0 && listedTimes.has(start) && !regularTimes.has(start)) return []
    const recurrenceIds = changedByTime.get(start) ?? []
    // An added occurrence that was moved is also listed at its old time.
    const recurrenceId = recurrenceIds.find(
      (date) =>
        !(date === listedTime && listedTimes.has(start)) &&
        sequenceOf(overrideAt(series, date) ?? {}) === sequenceOf(row),
    )
    return recurrenceId === undefined ? [] : [{ start, recurrenceId, recurrenceIds }]
  })
  const match =
    matches.find(({ recurrenceId }) => hasSameContent(row, overrideAt(series, recurrenceId)!, properties)) ?? matches[0]
  if (!match) return undefined
  const { start, recurrenceId, recurrenceIds } = match
  recurrenceIds.splice(recurrenceIds.indexOf(recurrenceId), 1)
  const isAllDay = overrideAt(series, recurrenceId)?.showWithoutTime === true
  return { ...row, start: isAllDay ? start : changeZone(utcTime, 'UTC', String(timeZone)), timeZone, recurrenceId }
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

/** The members by which an exception is distinguished from the occurrence that it replaces. */
const COMPARED_MEMBERS = [
  'start',
  'title',
  'duration',
  'description',
  'descriptionContentType',
  'status',
  'showWithoutTime',
  'isDraft',
]

/**
 * Whether a row is an occurrence without the changes of its exception. Stalwart lists both. Of a late reply and its
 * occurrence, the occurrence is kept, if there still is one.
 */
function isReplaced(row: JsonObject, series: JsonObject, patch: OverridePatch, properties: readonly string[]): boolean {
  if (isLateReply(patch, series)) return sequenceOf(row) !== sequenceOf(series)
  if (sequenceOf(patch) !== sequenceOf(series)) return sequenceOf(row) === sequenceOf(series)
  // This row is the exception, even if both times are in UTC and it wasn't moved.
  if (row.start === patch.start && row.start !== row.recurrenceId) return false
  const inherited = { ...series, start: row.recurrenceId }
  const changedOccurrence = occurrenceAt(series, String(row.recurrenceId), patch, true)
  const changed = COMPARED_MEMBERS.filter((name) => name in patch && properties.includes(name)).flatMap((name) => {
    const [before, after, listedValue] = [inherited, changedOccurrence, row].map((event) => comparable(event, name))
    return before === undefined || after === undefined || before === after ? [] : [{ before, listedValue }]
  })
  return changed.length > 0 && changed.every(({ before, listedValue }) => before === listedValue)
}

function comparable(event: JsonObject, name: string): unknown {
  const { start, timeZone } = event
  const value = event[name]
  try {
    if (name === 'start') return timeZone ? toZonedTime(start, String(timeZone), 'exact').epochMilliseconds : start
    if (name !== 'duration') return ['showWithoutTime', 'isDraft'].includes(name) ? value === true : (value ?? '')
    return Temporal.Duration.from(String(value ?? 'PT0S')).total({ unit: 'second', relativeTo: String(start) })
  } catch {
    return undefined
  }
}

/** Returns an occurrence with its exception. Only the row has the zone of the exception. */
function withException(row: JsonObject, series: JsonObject, patch: OverridePatch): JsonObject {
  const occurrence = occurrenceAt(series, String(row.recurrenceId), patch, true)
  const hasZone = occurrence.showWithoutTime !== true && Boolean(series.timeZone && row.timeZone)
  return {
    ...occurrence,
    ...(hasZone && { start: row.start, timeZone: row.timeZone }),
    id: row.id,
    baseEventId: series.id,
    recurrenceId: row.recurrenceId,
  }
}
