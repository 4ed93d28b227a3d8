import { overrideAt, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, text } from '../../../shared/lib/json.ts'
import { isIdList } from '../../jmap/answers.ts'
import { perPerson, ShortMemory } from '../../jmap/sign-in-memory.ts'
import { Failure } from '../../lib/failure.ts'
import { othersTurn } from '../../lib/others-turn.ts'
import { type Component, property, unescaped, valueIn } from '../conversion/icalendar-text.ts'
import { lengthOf, participantsOf, repeats } from '../entries/calendar-records.ts'
import { isLocalTime, localTime } from '../local-time.ts'
import { datesAmong } from '../recurrence/series-dates.ts'
import type { DavFile } from './calendar-dav.ts'
import type { CalendarsJmap } from './calendars.ts'
import { davOf, fileOf, readFiles } from './entry-files.ts'
import { differences, takesWholeDays } from './event-changes.ts'
import { versionOf } from './listed-events.ts'

/** A day that another program has changed, as the file has it. */
interface ChangedDay {
  /** The day of the series for which it stands. */
  from: string
  start: string
  title: string
  version: unknown
}

const MOST_SERIES = 200
/** In which dates are read. */
const ZONE = 'Etc/UTC'
const known = perPerson(() => new ShortMemory<{ state: string; days: ChangedDay[] }>({ most: MOST_SERIES }))

/**
 * The listed dates without days of a series that another program has changed. Where that counts the versions of such a day, or
 * names it by a midnight, or where the series names its days one by one, the main peer lists both, and only the file tells
 * which it was.
 */
export async function withoutReplacedDays(
  calendars: CalendarsJmap,
  listed: JsonObject[],
  sources: ReadonlyMap<string, JsonObject>,
  state: string,
): Promise<JsonObject[]> {
  const doubtful: string[] = []
  for (const [id, rows] of Map.groupBy(listed, ({ baseEventId }) => String(baseEventId))) {
    await othersTurn()
    if (isDoubtful(sources.get(id) ?? {}, rows)) doubtful.push(id)
  }
  if (doubtful.length === 0) return listed
  const rows = listed.map((row) => (isDaily(sources.get(String(row.baseEventId)) ?? {}) ? onItsDay(row) : row))
  const changed = await changedDays(calendars, doubtful, sources, state)
  const rowsOf = Map.groupBy(rows, ({ baseEventId }) => baseEventId)
  const names = new Map(Array.from(changed, ([id, days]) => [...withNames(rowsOf.get(id)!, days)]).flat())
  return rows.flatMap((row) => {
    if (!names.has(row)) return [row]
    const recurrenceId = names.get(row)
    return recurrenceId === undefined ? [] : [{ ...row, recurrenceId }]
  })
}

function isDoubtful(series: JsonObject, rows: JsonObject[]): boolean {
  if (!isDaily(series)) return false
  const isOther = (row: JsonObject) => versionOf(row) !== versionOf(series) || row.timeZone !== ZONE
  // A day can be moved to the place of another one, also of one that was deleted.
  const isTaken = ({ start }: JsonObject) => overrideAt(series, start)?.excluded === true
  const places = new Set(rows.map(({ start }) => start))
  if (places.size < rows.length || rows.some((row) => isOther(row) || isTaken(row))) return true
  if (listedDays(series).length === 0) return false
  const days = daysAmong(series, rows)
  return !rows.every((row) => isAsInSeries(series, row, days))
}

/** For the rows of a series the days for which they stand; nothing for those that are replaced. */
function withNames(rows: JsonObject[], days: ChangedDay[]): Map<JsonObject, unknown> {
  const names = new Map<JsonObject, unknown>()
  for (const { from, start, title, version } of days) {
    const there = rows.filter((row) => !names.has(row) && row.start === start)
    const ofVersion = there.filter((row) => versionOf(row) === version)
    // The day that it replaces can be at the same place, with the same title.
    const known = ofVersion.length > 0 ? ofVersion : there
    const changed = known.find((row) => row.title === title) ?? known[0]
    if (changed) names.set(changed, from)
  }
  for (const { from } of days) {
    const replaced = rows.find((row) => !names.has(row) && row.recurrenceId === from)
    if (replaced) names.set(replaced, undefined)
  }
  return names
}

/** Some programs name a day by its midnight in some zone, in which the main peer then tells it. */
function onItsDay(row: JsonObject): JsonObject {
  if (!text(row.utcStart) || String(row.start).endsWith('T00:00:00')) return row
  const start = row.utcStart.slice(0, 19)
  return { ...row, start, recurrenceId: start }
}

/** The same for the names of days that a series has changed or left out. */
export function withNamedDates(series: JsonObject): JsonObject {
  const overrides = Object.entries(overridesOf(series))
  const isTimed = (date: string) => isLocalTime(date) && !date.endsWith(MIDNIGHT)
  if (!isDaily(series) || !overrides.some(([date]) => isTimed(date))) return series
  // The rule is followed once for all: a stranger's invitation can name thousands.
  const regular = datesAmong(
    series,
    overrides.flatMap(([date]) => (isTimed(date) ? daysAround(date) : [])),
  )
  const dayOf = (date: string) => {
    const days = daysAround(date)
    const [only, other] = days.filter((day) => regular.has(day))
    return only && !other ? only : days[date.slice(10) > 'T12' ? 1 : 0]
  }
  const named = overrides.map(([date, patch]) => [isTimed(date) ? dayOf(date) : date, patch])
  return { ...series, recurrenceOverrides: Object.fromEntries(named) }
}

function daysAround(time: string): string[] {
  const day = localTime(time).toPlainDate()
  return [day, day.add({ days: 1 })].map((each) => `${each}${MIDNIGHT}`)
}

const MIDNIGHT = 'T00:00:00'
const isDaily = (series: JsonObject) => takesWholeDays(series) && repeats(series)

/** What the files of some series tell. Each is read once for each of its states. */
async function changedDays(
  calendars: CalendarsJmap,
  ids: string[],
  sources: ReadonlyMap<string, JsonObject>,
  state: string,
): Promise<Map<string, ChangedDay[]>> {
  const memory = known(calendars.connection.session)
  const keyOf = (id: unknown) => `${calendars.accountId} ${id}`
  const groups = Map.groupBy(ids, (id) => memory.get(keyOf(id))?.state)
  const kept = Array.from(groups, ([since, ofState]) => (since ? unchanged(calendars, ofState, since, state) : []))
  const same = new Set((await Promise.all(kept)).flat())
  for (const id of same) memory.set(keyOf(id), { days: [], ...memory.get(keyOf(id)), state })
  const unread = ids.filter((id) => !same.has(id)).map((id) => sources.get(id)!)
  await readFiles(calendars, unread, (series, file) =>
    memory.set(keyOf(series.id), { state, days: daysIn(file, series) }),
  )
  const found = ids.map((id) => [id, memory.get(keyOf(id))] as const)
  return new Map(found.flatMap(([id, read]) => (read?.state === state ? [[id, read.days]] : [])))
}

/** Those of some series that nobody has changed between two states. */
async function unchanged(calendars: CalendarsJmap, ids: string[], since: string, state: string): Promise<string[]> {
  if (since === state) return ids
  const changes = await calendars.call('CalendarEvent/changes', { sinceState: since }).catch(() => undefined)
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
 * Takes a day that another program has changed out of its series: done as with any other, it would stay there. Tells whether it
 * was such a day, or that the file has changed meanwhile.
 */
export async function removeChangedDay(
  calendars: CalendarsJmap,
  series: JsonObject,
  day: JsonObject,
): Promise<'removed' | 'changed' | undefined> {
  if (!calendars.isMainPeer || !isDaily(series) || isAsInSeries(series, day)) return undefined
  const file = await fileOf(calendars, series)
  const { entries } = file.calendar
  const own = entries.find((entry) => isDayOf(entry, series) && dayIn(entry, 'DTSTART') === day.start)
  if (!own) return undefined
  if (participantsOf(series).length > 0)
    throw new Failure(
      422,
      'EVENT_OCCURRENCE_UNAVAILABLE',
      'Another program has changed this day, which only that program can remove.',
    )
  const left = property('EXDATE', valueIn(own, 'RECURRENCE-ID')!.slice(0, 8), { VALUE: ['DATE'] })
  const without = entries
    .filter((entry) => entry !== own)
    .map((entry) => (isSeries(entry, series) ? { ...entry, properties: [...entry.properties, left] } : entry))
  const isReplaced = await davOf(calendars).replace({ ...file, calendar: { ...file.calendar, entries: without } })
  return isReplaced ? 'removed' : 'changed'
}

/** Those that a series names one by one, beside its rule. */
function listedDays(series: JsonObject): string[] {
  return Object.entries(overridesOf(series)).flatMap(([date, patch]) => (Object.keys(patch).length === 0 ? [date] : []))
}

/** Those of some listed days that a series has, by its rule or by name. */
function daysAmong(series: JsonObject, rows: JsonObject[]): Set<string> {
  const starts = rows.map(({ start }) => String(start))
  return datesAmong(series, starts).union(new Set(listedDays(series)))
}

function isAsInSeries(series: JsonObject, day: JsonObject, days = daysAmong(series, [day])): boolean {
  const { title, description, locations, alerts } = series
  const inherited = { title, description, locations, alerts, duration: lengthOf(series) }
  const isRegular = days.has(String(day.start)) && versionOf(day) === versionOf(series)
  return isRegular && Object.keys(differences(day, inherited, true)).length === 0
}

const isOf = (entry: Component, { uid }: JsonObject) => unescaped(valueIn(entry, 'UID') ?? '') === uid
const isSeries = (entry: Component, series: JsonObject) => isOf(entry, series) && !valueIn(entry, 'RECURRENCE-ID')

/** Whether an entry is one day of a series. A time in UTC names none. */
function isDayOf(entry: Component, series: JsonObject): boolean {
  return isOf(entry, series) && /^\d{8}(T\d{6})?$/.test(valueIn(entry, 'RECURRENCE-ID') ?? '')
}

function dayIn(entry: Component, name: string): string {
  const value = valueIn(entry, name)
  return text(value) ? `${value.replace(/^(....)(..)(..).*/, '$1-$2-$3')}T00:00:00` : ''
}
