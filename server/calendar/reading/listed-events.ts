import { type OverridePatch, overrideAt, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { isSameJson } from '../../lib/revision.ts'
import { yieldToEventLoop } from '../../lib/yield-to-event-loop.ts'
import { isSeries } from '../entries/calendar-records.ts'
import { changeZone, isLocalTime, toZonedTime } from '../local-time.ts'
import { inZoneOf } from '../recurrence/series-exceptions.ts'
import { isAddedDate, occurrenceAt, occurrencesAmong } from '../recurrence/series-occurrences.ts'
import { asSingleEvent } from '../recurrence/single-event.ts'
import { taskOccurrence, unverifiedOccurrence } from '../recurrence/task-occurrences.ts'
import { isAllDayEvent } from './event-changes.ts'

interface ListedDates {
  /** What the mail server lists, dates of series among it. */
  rows: JsonObject[]
  /** The events and series that the rows are dates of, by id. */
  sources: ReadonlyMap<string, JsonObject>
  /** What was asked for of both. */
  properties: readonly string[]
  /** The zone in which the rows were asked for. */
  timeZone: string
  /** The server keeps each exception as an event of its own (`occurrenceAt`). */
  isStalwart: boolean
}

/**
 * The dates that a mail server lists, as they should be: it makes all of them timed, tells too little of an exception,
 * lists some dates twice and some under another name.
 */
export async function repairedDates(listed: ListedDates): Promise<JsonObject[]> {
  const list: JsonObject[] = []
  const openDates = new Map<JsonObject, OpenDates>()
  const shown = new Set<string>()
  for (const row of listed.rows) {
    // Others wrote these series: none may keep the next request waiting, however many dates there are.
    await yieldToEventLoop()
    const source = listed.sources.get(String(row.baseEventId))
    if (!source || row.baseEventId === row.id) {
      const { utcStart: _, ...told } = row
      list.push(asSingleEvent(told))
      continue
    }
    if (listed.isStalwart && !openDates.has(source)) {
      openDates.set(source, openDatesOf(source, listed.rows))
      await yieldToEventLoop()
    }
    const open = openDates.get(source)
    const dateInUtc = open && takeDateInUtc(row, source, open)
    const rowInSeries = open && onClockOfSeries(row, source, open.exceptionStarts)
    const identified = rowInSeries ? (dateInUtc ?? takeChangedDate(rowInSeries, source, open, listed.properties)) : row
    const date = repaired(identified, source, listed, dateInUtc !== undefined)
    // An added date that the series has anyway is listed twice.
    const key = date?.recurrenceId ? JSON.stringify([source.id, date.recurrenceId, date.start]) : undefined
    if (date && !(key && shown.has(key))) list.push(date)
    if (key) shown.add(key)
  }
  return list
}

/**
 * A date in the hour that comes twice has no time here but the one in UTC, and the first of a series without a rule can
 * lack its name. All of a series are told in another zone when it ends there, or a date was added or left out there; only a
 * changed date can have one of its own.
 */
function onClockOfSeries(
  { utcStart, ...row }: JsonObject,
  series: JsonObject,
  changed: OpenDates['exceptionStarts'],
): JsonObject {
  const { '@type': type, timeZone, showWithoutTime } = series
  const isElsewhere = row.timeZone !== timeZone && !changed.has(row.recurrenceId)
  const isTold = row.start && (type === 'Task' || (row.recurrenceId && !isElsewhere))
  if (isTold || typeof utcStart !== 'string' || !timeZone || showWithoutTime === true || !isSeries(series)) return row
  const start = changeZone(utcStart.slice(0, 19), 'UTC', String(timeZone))
  return { ...row, start, timeZone, recurrenceId: start, recurrenceIdTimeZone: timeZone }
}

function repaired(row: JsonObject, source: JsonObject, listed: ListedDates, isInUtc: boolean): JsonObject | undefined {
  const { timeZone, isStalwart, properties } = listed
  if (source.recurrenceId && row.start === source.start)
    return { ...asSingleEvent(source), id: row.id, baseEventId: source.id }
  const patch = overrideAt(source, row.recurrenceId)
  const isTask = source['@type'] === 'Task'
  // The first date of a series without a rule is listed all the same.
  if (patch?.excluded === true || isOnDayLeftOut(row, source)) return undefined
  if (isStalwart && !patch && !isAllDayEvent(source) && isBehindEnd(row, source)) return undefined
  if (isStalwart && !isTask && patch && Object.keys(patch).length > 0) {
    // On the clock of the series, a date that is told in UTC may be where it was.
    const onClock = isInUtc ? { ...patch, start: row.start } : patch
    const isListedBeside = !isAddedDate(patch) && isSuperseded(row, source, onClock, properties)
    return isListedBeside ? undefined : wholeException(row, source, patch)
  }
  // Who has answered for one day of an all-day series stands in an exception that the series does not tell.
  if (isStalwart && !isTask && row.title === undefined && source.title)
    return wholeException(row, source, row.participants ? { participants: row.participants } : {})
  if (!row.recurrenceId && !isSeries(source)) return { ...source, id: row.id, baseEventId: source.id }
  if (isTask && (row.due || row.recurrenceId || source.recurrenceRule || hasItems(source.recurrenceRules))) {
    const series = isStalwart && patch ? withTimesOf(row, source, patch) : source
    return taskOccurrence(series, row, timeZone, isStalwart) ?? unverifiedOccurrence(source, row)
  }
  const zone = patch && 'timeZone' in patch ? patch.timeZone : source.timeZone
  return {
    ...row,
    // Without an end of its own, or with one in another zone, Stalwart tells some other length. A day can be a changed
    // one that the series does not tell.
    ...(isStalwart && !isAllDayEvent(source) && { duration: source.duration }),
    showWithoutTime: patch?.showWithoutTime ?? source.showWithoutTime ?? false,
    timeZone: zone ?? null,
  }
}

/** Some programs leave out a whole day of a series with times: it has no date at midnight that could be meant. */
function isOnDayLeftOut({ recurrenceId }: JsonObject, source: JsonObject): boolean {
  const midnight = `${String(recurrenceId).slice(0, 10)}T00:00:00`
  return overrideAt(source, midnight)?.excluded === true && !occurrencesAmong(source, [midnight]).has(midnight)
}

/**
 * Whether a date is over the end of its series. Stalwart compares the end in UTC with the time on the clock: in America it
 * goes on for some hours.
 */
function isBehindEnd({ recurrenceId }: JsonObject, { recurrenceRule: rule }: JsonObject): boolean {
  return isObject(rule) && isLocalTime(rule.until) && isLocalTime(recurrenceId) && recurrenceId > rule.until
}

/** Only the row knows of a zone that one date of a task has for itself. What is only due is always listed in UTC. */
function withTimesOf(row: JsonObject, source: JsonObject, patch: OverridePatch): JsonObject {
  if (!source.start || !patch.start || !source.timeZone || row.timeZone === source.timeZone) return source
  const placed = inZoneOf(source, { ...patch, timeZone: row.timeZone })
  return { ...source, recurrenceOverrides: { ...overridesOf(source), [String(row.recurrenceId)]: placed } }
}

const hasItems = (value: unknown) => Array.isArray(value) && value.length > 0

/**
 * The dates of a series for which no row has been found yet. Whoever finds the row of a date takes the date out
 * (`takeChangedDate`, `takeDateInUtc`), so that no other row gets it. Worked out once for all rows, since an invitation can
 * have thousands of exceptions.
 */
interface OpenDates {
  /** The recurrence ids of the exceptions that take place at a time. */
  changedByTime: ReadonlyMap<string, string[]>
  /** The times in `changedByTime` at which the rule has a date as well. */
  regularTimes: Set<string>
  /** The starts of all exceptions, each in its own time zone. Nothing is taken out here. */
  exceptionStarts: ReadonlySet<unknown>
  /** The times of all rows, in the time zone of the series. Nothing is taken out here. */
  listedTimes: ReadonlySet<string>
}

function openDatesOf(series: JsonObject, rows: JsonObject[]): OpenDates {
  const own = rows.filter((row) => row.baseEventId === series.id)
  // Changed days whose file has told their names (`withoutReplacedDays`) need no others.
  const areNamed = isAllDayEvent(series) && own.some(({ start, recurrenceId }) => start !== recurrenceId)
  const changedByTime = areNamed ? new Map<string, string[]>() : exceptionsByTime(series)
  const exceptionStarts = new Set(Object.values(overridesOf(series)).map((patch) => patch?.start))
  const times = own.map((row) => timeInSeries(onClockOfSeries(row, series, exceptionStarts), series))
  const isRegular = (time: string) => {
    const patch = overrideAt(series, time)
    return changedByTime.has(time) && (!patch || (patch.excluded !== true && versionOf(patch) !== versionOf(series)))
  }
  const regularTimes = occurrencesAmong(series, times.filter(isRegular))
  return { changedByTime, regularTimes, exceptionStarts, listedTimes: new Set(times) }
}

/** None is another one than 0. */
export const versionOf = ({ sequence }: JsonObject) => sequence

/** The exceptions of a series by when they take place, which may be where another one was before it moved or was deleted. */
function exceptionsByTime(series: JsonObject): Map<string, string[]> {
  const kept = Object.entries(overridesOf(series)).filter(([, { excluded }]) => excluded !== true)
  const groups = Map.groupBy(kept, ([date, { start }]) => String(start ?? date))
  return new Map([...groups].map(([time, dates]) => [time, dates.map(([date]) => date)]))
}

/** Of the dates of one series at the same time. Only somebody who means harm has more. */
const MOST_COMPARED = 20

/**
 * Finds the exception that a row stands for, takes it out of the open dates, and returns the row with its recurrence id.
 * Stalwart lists a moved date under its new start. If that stayed, a change would be written as a second exception.
 */
function takeChangedDate(
  row: JsonObject,
  source: JsonObject,
  { changedByTime, regularTimes }: OpenDates,
  properties: readonly string[],
): JsonObject {
  if (typeof row.recurrenceId !== 'string') return row
  const shown = timeInSeries(row, source)
  const isTask = source['@type'] === 'Task' && row.recurrenceIdTimeZone && source.timeZone
  const named = isTask ? { ...row, recurrenceId: shown, recurrenceIdTimeZone: source.timeZone } : row
  // What has no zone is listed in another one.
  const isOfSeries = (!source.timeZone || row.timeZone === source.timeZone) && versionOf(row) === versionOf(source)
  const isRegular = isOfSeries && shows(row, source, properties) && regularTimes.delete(shown)
  const dates = changedByTime.get(shown) ?? []
  if (isRegular || dates.length === 0) return named
  const own = dates.slice(0, MOST_COMPARED).findIndex((date) => {
    const patch = overrideAt(source, date) ?? {}
    const told = Object.keys(patch).length > 0 ? patch : source
    return versionOf(row) === versionOf(told) && shows(row, told, properties)
  })
  const [recurrenceId] = dates.splice(Math.max(own, 0), 1)
  return { ...named, recurrenceId }
}

/**
 * The same for a changed date whose file has its start in UTC, or as a day, which Stalwart reads as midnight in UTC: the
 * series has that start, but the row another. Returns undefined for all other rows.
 */
function takeDateInUtc(
  { utcStart, ...row }: JsonObject,
  source: JsonObject,
  { changedByTime, listedTimes }: OpenDates,
): JsonObject | undefined {
  const { '@type': type, timeZone, showWithoutTime } = source
  const [start, shown] = [String(utcStart).slice(0, 19), String(row.recurrenceId)]
  const dates = changedByTime.get(start) ?? []
  if (type === 'Task' || !timeZone || showWithoutTime === true) return undefined
  if (dates.length === 0 || changedByTime.has(shown)) return undefined
  // Else it is a date like others, at whose time in UTC some changed date takes place here.
  const isOther = !overrideAt(source, shown) && occurrencesAmong(source, [shown]).has(shown)
  const isOfVersion = (date: string) => versionOf(overrideAt(source, date) ?? {}) === versionOf(row)
  // A date that the file names beside its rule is listed also where it was moved from.
  const own = dates.findIndex((date) => (date === shown ? !listedTimes.has(start) : !isOther) && isOfVersion(date))
  if (own < 0) return undefined
  const [recurrenceId] = dates.splice(own, 1)
  const isDay = overrideAt(source, recurrenceId)?.showWithoutTime === true
  return { ...row, start: isDay ? start : changeZone(start, 'UTC', String(timeZone)), timeZone, recurrenceId }
}

/** The name of a listed date on the clock of its series: of a task that is only due, it is told in UTC. */
function timeInSeries({ recurrenceId, recurrenceIdTimeZone }: JsonObject, source: JsonObject): string {
  const isInUtc = source['@type'] === 'Task' && !source.start && recurrenceId && recurrenceIdTimeZone && source.timeZone
  return isInUtc
    ? changeZone(recurrenceId, String(recurrenceIdTimeZone), String(source.timeZone))
    : String(recurrenceId)
}

/** Which date of a series a time means: a moved date is named by its new start, and one that is only due in UTC. */
export function dateMeant(series: JsonObject, time: string): string {
  const { '@type': type, start, timeZone } = series
  const here = type === 'Task' && !start && timeZone ? changeZone(time, 'UTC', String(timeZone)) : time
  const at = exceptionsByTime(series)
  const isDate = (date: string) =>
    overrideAt(series, date) ? at.get(date)?.includes(date) : occurrencesAmong(series, [date]).has(date)
  return [time, here].find(isDate) ?? at.get(time)?.[0] ?? at.get(here)?.[0] ?? time
}

function shows(row: JsonObject, source: JsonObject, properties: readonly string[]): boolean {
  const names = ['title', 'duration', 'description', 'locations', 'alerts']
  return names.every((name) => !properties.includes(name) || isSameJson(row[name], source[name]))
}

/** What tells a changed date from the date that it replaces. */
const TELLING = [
  'start',
  'title',
  'duration',
  'description',
  'descriptionContentType',
  'status',
  'showWithoutTime',
  'isDraft',
]

/** Whether a row is the date as the series has it, which is listed beside its exception. */
function isSuperseded(
  row: JsonObject,
  source: JsonObject,
  patch: OverridePatch,
  properties: readonly string[],
): boolean {
  if (versionOf(patch) !== versionOf(source)) return versionOf(row) === versionOf(source)
  // Also where both are told in UTC, and its exception has not moved the date.
  if (row.start === patch.start && row.start !== row.recurrenceId) return false
  const inherited = { ...source, start: row.recurrenceId }
  const effective = occurrenceAt(source, String(row.recurrenceId), patch, true)
  const changed = TELLING.filter((name) => name in patch && properties.includes(name)).flatMap((name) => {
    const [before, after, shown] = [inherited, effective, row].map((event) => comparable(event, name))
    return before === undefined || after === undefined || before === after ? [] : [{ before, shown }]
  })
  return changed.length > 0 && changed.every(({ before, shown }) => before === shown)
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

/** The exception with what its row lacks. Only the row knows of a zone that the date has for itself. */
function wholeException(row: JsonObject, source: JsonObject, patch: OverridePatch): JsonObject {
  const date = occurrenceAt(source, String(row.recurrenceId), patch, true)
  const isZoned = date.showWithoutTime !== true && Boolean(source.timeZone && row.timeZone)
  return {
    ...date,
    ...(isZoned && { start: row.start, timeZone: row.timeZone }),
    id: row.id,
    baseEventId: source.id,
    recurrenceId: row.recurrenceId,
  }
}
