import { overrideAt, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { zoneByName, zoneOfTzid } from '../conversion/file-zones.ts'
import { tzidOf } from '../entries/file-form.ts'
import { changeZone, isLocalTime, localTime } from '../local-time.ts'
import { occurrencesAmong } from '../recurrence/series-occurrences.ts'
import { isInRange } from '../recurrence/this-and-future.ts'

/**
 * Whether the mail server may have lost the zone of an entry. Stalwart doesn't know all TZIDs of Outlook, such as
 * "(UTC+01:00) Sarajevo, Skopje, Warsaw, Zagreb". It takes the offset in front for the whole year, or no zone if there
 * is none. The rest of the TZID says more.
 */
export function mayHaveLostZone({ start, due, timeZone, showWithoutTime }: JsonObject): boolean {
  return Boolean(start ?? due) && showWithoutTime !== true && (!timeZone || /^Etc\/GMT[+-]/.test(String(timeZone)))
}

/**
 * Returns an entry in the zone that the TZID in its file stands for. If only the definition in the file explains it,
 * `defined` has to be that zone.
 */
export function withZoneOfFile(entry: JsonObject, iCalendar: unknown, defined?: string): JsonObject {
  const tzid = tzidOf({ iCalendar })
  if (!tzid && !entry.timeZone && entry.recurrenceOverrides) return withFloatingKeys(entry)
  if (!tzid || (entry.timeZone && zoneByName(tzid) === entry.timeZone)) return entry
  const timeZone = defined ?? zoneOfTzid(tzid)
  if (!timeZone) return { ...entry, iCalendar }
  const { start, due, recurrenceRule: rule } = entry
  const hasEnd = isObject(rule) && isLocalTime(rule.until)
  const zoned = {
    ...{ ...entry, timeZone, iCalendar },
    ...(hasEnd && { recurrenceRule: { ...rule, until: changeZone(rule.until, serverZone(entry), timeZone) } }),
  }
  if (!entry.recurrenceOverrides) return zoned
  // Phones may write a RECURRENCE-ID in UTC. That one is an instant to convert, while all others are local times.
  const convert = (recurrenceId: string) => changeZone(recurrenceId, serverZone(entry), timeZone)
  const keys = Object.keys(overridesOf(entry)).filter(isLocalTime)
  const occurrences = occurrencesAmong({ ...zoned, start: start ?? due }, [...keys, ...keys.map(convert)])
  const overrides = Object.entries(overridesOf(entry)).map(([key, patch]) => {
    const isInstant = isLocalTime(key) && !occurrences.has(key) && occurrences.has(convert(key))
    return [isInstant ? convert(key) : key, patch]
  })
  return { ...zoned, recurrenceOverrides: Object.fromEntries(overrides) }
}

/**
 * Corrects the exceptions of a series without a zone. KDE writes them with one all the same, so Stalwart has them under
 * their time in UTC, and would list them beside the occurrences that they replace.
 */
function withFloatingKeys(series: JsonObject): JsonObject {
  const usualTime = String(series.start).slice(10)
  const overrides = Object.entries(overridesOf(series))
  const isRegular = (key: string, { start }: JsonObject) =>
    !isLocalTime(key) || key.endsWith(usualTime) || !start || start === key
  const candidates = new Map(
    overrides.flatMap(([key, patch]) => (isRegular(key, patch) ? [] : [[key, startsNear(series, key)] as const])),
  )
  const occurrences = occurrencesAmong(series, [...candidates].flat(2))
  const isOccurrence = (time: string) => occurrences.has(time)
  const keyOf = (key: string) => (isOccurrence(key) ? key : (candidates.get(key)?.find(isOccurrence) ?? key))
  return { ...series, recurrenceOverrides: Object.fromEntries(overrides.map(([key, patch]) => [keyOf(key), patch])) }
}

/** Returns the possible local starts of an occurrence whose time in UTC is known, but not its zone. */
function startsNear(series: JsonObject, utcTime: string): string[] {
  const days = [0, -1, 1].map((days) => localTime(utcTime).toPlainDate().add({ days }))
  const times = days.map((day) => `${day}${String(series.start).slice(10)}`)
  return times.filter((time) => {
    const hours = localTime(utcTime).until(localTime(time)).total('hours')
    return hours >= -12 && hours <= 14 && !overrideAt(series, time)
  })
}

/**
 * Returns listed occurrences in the zones of their series. `storedById` has the series as the mail server returned
 * them. Leaves out occurrences whose series is gone.
 */
export function inZonesOfSeries(
  rows: JsonObject[],
  storedById: ReadonlyMap<unknown, JsonObject>,
  seriesById: ReadonlyMap<string, JsonObject>,
): JsonObject[] {
  return rows.flatMap((row) => {
    const { id, baseEventId, uid } = row
    if (!baseEventId || baseEventId === id) return [row]
    const series = seriesById.get(String(baseEventId))
    return series?.uid === uid ? [inZoneOfSeries(row, storedById.get(baseEventId)!, series!)] : []
  })
}

/** Returns a listed occurrence in the zone of its series. `stored` is the series as the mail server returned it. */
export function inZoneOfSeries(occurrence: JsonObject, stored: JsonObject, series: JsonObject): JsonObject {
  const { timeZone } = series
  if (stored.timeZone === timeZone || !timeZone) return withoutForeignZone(occurrence, series)
  // Tasks without a start are listed in UTC.
  if (series['@type'] === 'Task' && !series.start) {
    const convert = (time: unknown) => changeZone(changeZone(time, 'UTC', serverZone(stored)), String(timeZone), 'UTC')
    const times = ['start', 'due', 'recurrenceId'].filter((name) => isLocalTime(occurrence[name]))
    return { ...occurrence, ...Object.fromEntries(times.map((name) => [name, convert(occurrence[name])])) }
  }
  if (occurrence.timeZone !== (stored.timeZone ?? 'Etc/UTC')) return occurrence
  return { ...occurrence, timeZone, ...(occurrence.recurrenceId !== undefined && { recurrenceIdTimeZone: timeZone }) }
}

/**
 * Corrects an occurrence whose series has no zone, since KDE omits those with a comma in their name. Stalwart then
 * counts its times in UTC, but returns them in another zone of the file, such as that of an excluded occurrence.
 */
function withoutForeignZone(occurrence: JsonObject, series: JsonObject): JsonObject {
  const { start, timeZone } = series
  const [listed, utc] = [String(occurrence.start), String(occurrence.utcStart).slice(0, 19)]
  const isUsual = (time: string) => time.slice(10) === String(start).slice(10)
  if (occurrence.timeZone !== timeZone || isUsual(listed) || !isUsual(utc) || !isCountedInUtc(series)) return occurrence
  const overrides = Object.entries(overridesOf(series))
  const isException = overrides.some(([key, exception]) => key === listed || exception.start === listed)
  if (isException || isInRange(series, listed)) return occurrence
  return { ...occurrence, start: utc, recurrenceId: utc, utcStart: `${changeZone(utc, String(timeZone), 'UTC')}Z` }
}

/** Whether Stalwart counts the times of a series in UTC, even though it returns them in a zone. */
function isCountedInUtc(series: JsonObject): boolean {
  const { start, timeZone, utcStart } = series
  if (!timeZone || utcStart !== `${start}Z`) return false
  // `utcStart` may also be that of another occurrence, later on the same day.
  const converted = changeZone(start, 'UTC', String(timeZone))
  return converted !== start && !occurrencesAmong(series, [converted]).has(converted)
}

/** The zone in which the mail server counts the times of an entry that it returned like this. */
export const serverZone = ({ timeZone }: JsonObject) => String(timeZone ?? 'UTC')
