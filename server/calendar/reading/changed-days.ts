import { overrideAt, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { isNonEmptyString, type JsonObject } from '../../../shared/lib/json.ts'
import { perUser } from '../../jmap/per-sign-in.ts'
import { isIdList } from '../../jmap/responses.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { Failure } from '../../lib/failure.ts'
import { yieldToEventLoop } from '../../lib/yield-to-event-loop.ts'
import { type Component, property, unescaped, valueIn } from '../conversion/icalendar-text.ts'
import { durationOf, isSeries, participantsOf } from '../entries/calendar-records.ts'
import { isLocalTime, localTime } from '../local-time.ts'
import { occurrencesAmong } from '../recurrence/series-occurrences.ts'
import type { DavFile } from './calendar-dav.ts'
import type { CalendarsJmap } from './calendars.ts'
import { calendarDavOf, readFile, readFiles } from './entry-files.ts'
import { differences, isAllDayEvent } from './event-changes.ts'
import { sequenceOf } from './occurrence-matcher.ts'

/** An occurrence of an all-day series that another program has changed, as written in the file. */
interface ChangedDay {
  /** The day of the series that it replaces. */
  from: string
  start: string
  title: string
  version: unknown
}

const CACHE_SIZE = 200
/** The zone in which occurrences are requested. */
const LISTED_ZONE = 'Etc/UTC'
const changedDaysCache = perUser(
  () => new ExpiringCache<{ state: string; days: ChangedDay[] }>({ maxSize: CACHE_SIZE }),
)

/**
 * Removes listed days that another program has replaced. Stalwart lists both the old and the new day if the new one has
 * its own `sequence`, if its RECURRENCE-ID is a midnight in some zone, or if the series lists its days one by one. Only
 * the file says which day was replaced.
 */
export async function withoutReplacedDays(
  calendars: CalendarsJmap,
  listed: JsonObject[],
  seriesById: ReadonlyMap<string, JsonObject>,
  state: string,
): Promise<JsonObject[]> {
  const doubtfulIds: string[] = []
  for (const [id, rows] of Map.groupBy(listed, ({ baseEventId }) => String(baseEventId))) {
    await yieldToEventLoop()
    if (isDoubtful(seriesById.get(id) ?? {}, rows)) doubtfulIds.push(id)
  }
  if (doubtfulIds.length === 0) return listed
  const rows = listed.map((row) =>
    isAllDaySeries(seriesById.get(String(row.baseEventId)) ?? {}) ? onUtcDay(row) : row,
  )
  const changedDaysById = await readChangedDays(calendars, doubtfulIds, seriesById, state)
  const rowsById = Map.groupBy(rows, ({ baseEventId }) => baseEventId)
  const newIds = new Map(
    Array.from(changedDaysById, ([id, days]) => [...recurrenceIdsOf(rowsById.get(id)!, days)]).flat(),
  )
  return rows.flatMap((row) => {
    if (!newIds.has(row)) return [row]
    const recurrenceId = newIds.get(row)
    return recurrenceId === undefined ? [] : [{ ...row, recurrenceId }]
  })
}

function isDoubtful(series: JsonObject, rows: JsonObject[]): boolean {
  if (!isAllDaySeries(series)) return false
  const isForeign = (row: JsonObject) => sequenceOf(row) !== sequenceOf(series) || row.timeZone !== LISTED_ZONE
  // A day can be moved to that of an excluded one.
  const replacesExcluded = ({ start }: JsonObject) => overrideAt(series, start)?.excluded === true
  const starts = new Set(rows.map(({ start }) => start))
  if (starts.size < rows.length || rows.some((row) => isForeign(row) || replacesExcluded(row))) return true
  if (addedDays(series).length === 0) return false
  const days = daysAmong(series, rows)
  return !rows.every((row) => isAsInSeries(series, row, days))
}

/** Returns the recurrenceIds of changed days among the listed ones. Undefined for those that were replaced. */
function recurrenceIdsOf(rows: JsonObject[], days: ChangedDay[]): Map<JsonObject, unknown> {
  const newIds = new Map<JsonObject, unknown>()
  for (const { from, start, title, version } of days) {
    const atStart = rows.filter((row) => !newIds.has(row) && row.start === start)
    const sameVersion = atStart.filter((row) => sequenceOf(row) === version)
    // The day that it replaces can have the same start and title.
    const candidates = sameVersion.length > 0 ? sameVersion : atStart
    const changedRow = candidates.find((row) => row.title === title) ?? candidates[0]
    if (changedRow) newIds.set(changedRow, from)
  }
  for (const { from } of days) {
    const replacedRow = rows.find((row) => !newIds.has(row) && row.recurrenceId === from)
    if (replacedRow) newIds.set(replacedRow, undefined)
  }
  return newIds
}

/** Some programs write a day as a midnight in some zone. Stalwart returns it in that zone, but means the day in UTC. */
function onUtcDay(row: JsonObject): JsonObject {
  if (!isNonEmptyString(row.utcStart) || String(row.start).endsWith('T00:00:00')) return row
  const start = row.utcStart.slice(0, 19)
  return { ...row, start, recurrenceId: start }
}

/** Converts such midnights to days in the keys of a series' exceptions. */
export function withDayKeys(series: JsonObject): JsonObject {
  const overrides = Object.entries(overridesOf(series))
  const hasTime = (date: string) => isLocalTime(date) && !date.endsWith(MIDNIGHT)
  if (!isAllDaySeries(series) || !overrides.some(([date]) => hasTime(date))) return series
  // The rule is evaluated once for all of them, because an outsider's invitation can have thousands.
  const regularDays = occurrencesAmong(
    series,
    overrides.flatMap(([date]) => (hasTime(date) ? daysAround(date) : [])),
  )
  const dayOf = (date: string) => {
    const days = daysAround(date)
    const [match, secondMatch] = days.filter((day) => regularDays.has(day))
    return match && !secondMatch ? match : days[date.slice(10) > 'T12' ? 1 : 0]
  }
  const converted = overrides.map(([date, patch]) => [hasTime(date) ? dayOf(date) : date, patch])
  return { ...series, recurrenceOverrides: Object.fromEntries(converted) }
}

function daysAround(time: string): string[] {
  const day = localTime(time).toPlainDate()
  return [day, day.add({ days: 1 })].map((each) => `${each}${MIDNIGHT}`)
}

const MIDNIGHT = 'T00:00:00'
const isAllDaySeries = (series: JsonObject) => isAllDayEvent(series) && isSeries(series)

/** Reads the changed days of series from their files. They are cached until the series changes. */
async function readChangedDays(
  calendars: CalendarsJmap,
  ids: string[],
  seriesById: ReadonlyMap<string, JsonObject>,
  state: string,
): Promise<Map<string, ChangedDay[]>> {
  const cache = changedDaysCache(calendars.connection.session)
  const keyOf = (id: unknown) => `${calendars.accountId} ${id}`
  const groups = Map.groupBy(ids, (id) => cache.get(keyOf(id))?.state)
  const stillCurrent = Array.from(groups, ([cachedState, idsOfState]) =>
    cachedState ? unchangedIds(calendars, idsOfState, cachedState, state) : [],
  )
  const currentIds = new Set((await Promise.all(stillCurrent)).flat())
  for (const id of currentIds) cache.set(keyOf(id), { days: [], ...cache.get(keyOf(id)), state })
  const unread = ids.filter((id) => !currentIds.has(id)).map((id) => seriesById.get(id)!)
  await readFiles(calendars, unread, (series, file) =>
    cache.set(keyOf(series.id), { state, days: daysIn(file, series) }),
  )
  const results = ids.map((id) => [id, cache.get(keyOf(id))] as const)
  return new Map(results.flatMap(([id, read]) => (read?.state === state ? [[id, read.days]] : [])))
}

/** Returns the ids of the series that haven't changed between two states. */
async function unchangedIds(
  calendars: CalendarsJmap,
  ids: string[],
  sinceState: string,
  state: string,
): Promise<string[]> {
  if (sinceState === state) return ids
  const changes = await calendars.call('CalendarEvent/changes', { sinceState }).catch(() => undefined)
  const updated = changes?.hasMoreChanges === false ? changes.updated : undefined
  return isIdList(updated) ? ids.filter((id) => !updated.includes(id)) : []
}

function daysIn({ calendar }: DavFile, series: JsonObject): ChangedDay[] {
  const entries = calendar.entries.filter((entry) => isDayOf(entry, series))
  return entries.map((entry) => {
    const from = dayIn(entry, 'RECURRENCE-ID')
    const version = valueIn(entry, 'SEQUENCE')
    return {
      from,
      start: dayIn(entry, 'DTSTART') || from,
      title: unescaped(valueIn(entry, 'SUMMARY') ?? ''),
      version: version === undefined ? undefined : Number(version),
    }
  })
}

/**
 * Removes a day that another program has changed. Stalwart would ignore an ordinary exclusion of it, so its file is
 * changed. Returns undefined if it isn't such a day, and "changed" if the file was changed at the same time.
 */
export async function removeChangedDay(
  calendars: CalendarsJmap,
  series: JsonObject,
  day: JsonObject,
): Promise<'removed' | 'changed' | undefined> {
  if (!calendars.isStalwart || !isAllDaySeries(series) || isAsInSeries(series, day)) return undefined
  const file = await readFile(calendars, series)
  const { entries } = file.calendar
  const component = entries.find((entry) => isDayOf(entry, series) && dayIn(entry, 'DTSTART') === day.start)
  if (!component) return undefined
  if (participantsOf(series).length > 0)
    throw new Failure(
      422,
      'EVENT_OCCURRENCE_UNAVAILABLE',
      'Another program has changed this day. Delete it in that program.',
    )
  const exclusion = property('EXDATE', valueIn(component, 'RECURRENCE-ID')!.slice(0, 8), { VALUE: ['DATE'] })
  const remaining = entries
    .filter((entry) => entry !== component)
    .map((entry) =>
      isSeriesComponent(entry, series) ? { ...entry, properties: [...entry.properties, exclusion] } : entry,
    )
  const isReplaced = await calendarDavOf(calendars).replace({
    ...file,
    calendar: { ...file.calendar, entries: remaining },
  })
  return isReplaced ? 'removed' : 'changed'
}

/** The days that a series has in addition to its rule. */
function addedDays(series: JsonObject): string[] {
  return Object.entries(overridesOf(series)).flatMap(([date, patch]) => (Object.keys(patch).length === 0 ? [date] : []))
}

/** Returns which of the listed days belong to the series, by its rule or as added ones. */
function daysAmong(series: JsonObject, rows: JsonObject[]): Set<string> {
  const starts = rows.map(({ start }) => String(start))
  return occurrencesAmong(series, starts).union(new Set(addedDays(series)))
}

function isAsInSeries(series: JsonObject, day: JsonObject, days = daysAmong(series, [day])): boolean {
  const { title, description, locations, alerts } = series
  const inherited = { title, description, locations, alerts, duration: durationOf(series) }
  const isRegular = days.has(String(day.start)) && sequenceOf(day) === sequenceOf(series)
  return isRegular && Object.keys(differences(day, inherited, true)).length === 0
}

const hasUidOf = (entry: Component, { uid }: JsonObject) => unescaped(valueIn(entry, 'UID') ?? '') === uid
const isSeriesComponent = (entry: Component, series: JsonObject) =>
  hasUidOf(entry, series) && !valueIn(entry, 'RECURRENCE-ID')

/** Whether an entry is a changed day of a series. A RECURRENCE-ID in UTC is not a day. */
function isDayOf(entry: Component, series: JsonObject): boolean {
  return hasUidOf(entry, series) && /^\d{8}(T\d{6})?$/.test(valueIn(entry, 'RECURRENCE-ID') ?? '')
}

function dayIn(entry: Component, name: string): string {
  const value = valueIn(entry, name)
  return isNonEmptyString(value) ? `${value.replace(/^(....)(..)(..).*/, '$1-$2-$3')}T00:00:00` : ''
}
