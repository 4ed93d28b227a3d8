import { overrideAt, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { knownZone, zoneOfName } from '../conversion/file-zones.ts'
import { inZone, isLocalTime, localTime } from '../local-time.ts'
import { isAmongFollowing } from '../recurrence/following-dates.ts'
import { datesAmong } from '../recurrence/series-dates.ts'

/**
 * The main peer does not know each zone that Outlook writes out, such as "(UTC+01:00) Sarajevo, Skopje, Warsaw, Zagreb". It
 * takes the hours that stand in front for the zone, all through the year, or none where there are none. The name in the
 * file says more.
 */
export function mayLackZone({ start, due, timeZone, showWithoutTime }: JsonObject): boolean {
  return Boolean(start ?? due) && showWithoutTime !== true && (!timeZone || /^Etc\/GMT[+-]/.test(String(timeZone)))
}

/** An entry in the zone that its file names. Where only the file itself explains that name, it has none (`withDefinedZones`). */
export function withFileZone(entry: JsonObject, iCalendar: unknown, defined?: string): JsonObject {
  const name = zoneInFile({ iCalendar })
  if (!name && !entry.timeZone && entry.recurrenceOverrides) return withNamesOfDates(entry)
  if (!name || (entry.timeZone && knownZone(name) === entry.timeZone)) return entry
  const timeZone = defined ?? zoneOfName(name)
  if (!timeZone) return { ...entry, iCalendar }
  const { start, due, recurrenceRule: rule } = entry
  const hasEnd = object(rule) && isLocalTime(rule.until)
  const found = {
    ...{ ...entry, timeZone, iCalendar },
    ...(hasEnd && { recurrenceRule: { ...rule, until: inZone(rule.until, toldZone(entry), timeZone) } }),
  }
  if (!entry.recurrenceOverrides) return found
  // A phone may name a date in UTC: then it stands at that moment, and not at that time.
  const moved = (date: string) => inZone(date, toldZone(entry), timeZone)
  const names = Object.keys(overridesOf(entry)).filter(isLocalTime)
  const dates = datesAmong({ ...found, start: start ?? due }, [...names, ...names.map(moved)])
  const overrides = Object.entries(overridesOf(entry)).map(([date, patch]) => {
    const isMoment = isLocalTime(date) && !dates.has(date) && dates.has(moved(date))
    return [isMoment ? moved(date) : date, patch]
  })
  return { ...found, recurrenceOverrides: Object.fromEntries(overrides) }
}

/**
 * A series without a zone, whose changed dates KDE gives one all the same. The main peer names these by their time in UTC, and
 * would list each of them beside the date that it stands for.
 */
function withNamesOfDates(series: JsonObject): JsonObject {
  const time = String(series.start).slice(10)
  const overrides = Object.entries(overridesOf(series))
  const isUsual = (name: string, { start }: JsonObject) =>
    !isLocalTime(name) || name.endsWith(time) || !start || start === name
  const near = new Map(
    overrides.flatMap(([name, patch]) => (isUsual(name, patch) ? [] : [[name, timesNear(series, name)] as const])),
  )
  const dates = datesAmong(series, [...near].flat(2))
  const nameOf = (name: string) => (dates.has(name) ? name : (near.get(name)?.find((each) => dates.has(each)) ?? name))
  return { ...series, recurrenceOverrides: Object.fromEntries(overrides.map(([name, patch]) => [nameOf(name), patch])) }
}

/** When a series can have a date that some zone has at a time in UTC. */
function timesNear(series: JsonObject, utc: string): string[] {
  const days = [0, -1, 1].map((days) => localTime(utc).toPlainDate().add({ days }))
  const times = days.map((day) => `${day}${String(series.start).slice(10)}`)
  return times.filter((time) => {
    const hours = localTime(utc).until(localTime(time)).total('hours')
    return hours >= -12 && hours <= 14 && !overrideAt(series, time)
  })
}

/** A date as it is listed, in the zone of its series; `told` is the series as the mail server tells it. */
export function inZoneOfSeries(date: JsonObject, told: JsonObject, series: JsonObject): JsonObject {
  const { timeZone } = series
  if (told.timeZone === timeZone || !timeZone) return onClockOfFile(date, series)
  // What is only due is listed in UTC.
  if (series['@type'] === 'Task' && !series.start) {
    const moved = (time: unknown) => inZone(inZone(time, 'UTC', toldZone(told)), String(timeZone), 'UTC')
    const times = ['start', 'due', 'recurrenceId'].filter((name) => isLocalTime(date[name]))
    return { ...date, ...Object.fromEntries(times.map((name) => [name, moved(date[name])])) }
  }
  if (date.timeZone !== (told.timeZone ?? 'Etc/UTC')) return date
  return { ...date, timeZone, ...(date.recurrenceId !== undefined && { recurrenceIdTimeZone: timeZone }) }
}

/**
 * KDE knows no zone with a comma in its name, and leaves the times of a series without one. The main peer counts them in UTC, but
 * tells them in a zone that stands elsewhere in the file, such as that of a date which was left out.
 */
function onClockOfFile(date: JsonObject, series: JsonObject): JsonObject {
  const { start, timeZone } = series
  const [told, counted] = [String(date.start), String(date.utcStart).slice(0, 19)]
  const isUsual = (time: string) => time.slice(10) === String(start).slice(10)
  if (date.timeZone !== timeZone || isUsual(told) || !isUsual(counted) || !isCountedInUtc(series)) return date
  const overrides = Object.entries(overridesOf(series))
  const isItsOwn = overrides.some(([name, exception]) => name === told || exception.start === told)
  if (isItsOwn || isAmongFollowing(series, told)) return date
  return { ...date, start: counted, recurrenceId: counted, utcStart: `${inZone(counted, String(timeZone), 'UTC')}Z` }
}

/** The moment of a series is that of its first date, of which there can be another one later on the same day. */
function isCountedInUtc(series: JsonObject): boolean {
  const { start, timeZone, utcStart } = series
  if (!timeZone || utcStart !== `${start}Z`) return false
  const told = inZone(start, 'UTC', String(timeZone))
  return told !== start && !datesAmong(series, [told]).has(told)
}

export function formsOf({ iCalendar }: JsonObject): JsonObject {
  return object(iCalendar) && object(iCalendar.convertedProperties) ? iCalendar.convertedProperties : {}
}

/** How the file of an entry names the zone of its times, where that is not the name that everybody knows. */
export function zoneInFile(entry: JsonObject): string | undefined {
  const { start, due } = formsOf(entry)
  const form = start ?? due
  const { tzid } = object(form) && object(form.parameters) ? form.parameters : {}
  return typeof tzid === 'string' ? tzid : undefined
}

export const toldZone = ({ timeZone }: JsonObject) => String(timeZone ?? 'UTC')
