import { overrideAt, overridesOf, withOverrides } from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { isSeries } from '../entries/calendar-records.ts'
import { isProperty, keptProperties } from '../entries/file-form.ts'
import { formatLocalTime, toZonedTime } from '../local-time.ts'
import { inZoneOf } from '../recurrence/series-exceptions.ts'
import { zoneOfTzid } from './file-zones.ts'

/**
 * Whether Stalwart may have lost times of an event. It can't convert local times that clocks repeat or skip, such as
 * the end of a Halloween party at 1:00 in New York, and leaves them among the properties of the file.
 */
export function mayHaveLostTimes(event: JsonObject): boolean {
  if (event['@type'] === 'Task' || event.showWithoutTime === true) return false
  // Clocks change at night.
  const mayLackDates = isSeries(event) && /T(23|0[0-3])/.test(String(event.start))
  // Replies of guests have neither a start nor a title.
  const isEvent = ({ start, title }: JsonObject) => Boolean(start ?? title)
  const exceptions = Object.values(overridesOf(event))
  return mayLackDates || lacksTime(event) || exceptions.some((each) => isEvent(each) && lacksTime(each))
}

const lacksTime = ({ start, duration }: JsonObject) => !start || !duration

/**
 * Returns an event and its exceptions with the times that Stalwart has lost. `stored` has their file forms, if the
 * event itself was read without them.
 */
export function withLostTimes(event: JsonObject, stored = event): JsonObject {
  if (event['@type'] === 'Task' || event.showWithoutTime === true) return event
  const times = lostTimes(event, stored)
  const timed = times
    ? { ...event, ...times, iCalendar: event.iCalendar ?? { properties: keptProperties(stored) } }
    : event
  const series = withExcludedDates(timed, stored)
  const lostOf = (exception: JsonObject, date: string) => lostTimes(exception, overrideAt(stored, date))
  if (!Object.entries(overridesOf(event)).some(([date, exception]) => lostOf(exception, date))) return series
  return withOverrides(series, (exception, date) => {
    const lost = lostOf(exception, date)
    if (!lost) return exception
    const { timeZone: _, ...restored } = inZoneOf(series, { ...exception, ...lost })
    return restored
  })
}

/** Stalwart also lists an occurrence that another program has excluded, if it starts at such a time. */
function withExcludedDates(series: JsonObject, stored: JsonObject): JsonObject {
  const values = keptProperties(stored).flatMap((row) => (isProperty(row, 'exdate') ? row.slice(3) : []))
  const dates = values.map(parseTime).filter((date) => date !== undefined)
  if (dates.length === 0) return series
  const excluded = Object.fromEntries(dates.map((date) => [formatLocalTime(date), { excluded: true }]))
  return { ...series, recurrenceOverrides: { ...excluded, ...overridesOf(series) } }
}

function lostTimes(event: JsonObject, stored: unknown): JsonObject | undefined {
  if (!lacksTime(event)) return undefined
  const [start, end] = ['dtstart', 'dtend'].map((name) => timeInFile(stored, name))
  const zone = String(event.timeZone ?? end?.timeZoneId ?? 'UTC')
  const from = start ?? (event.start ? toZonedTime(event.start, zone) : undefined)
  const duration = end && from?.until(end)
  // An end that isn't after the start is also among the properties.
  const hasLength = duration?.sign === 1
  if (!start && !hasLength) return undefined
  return {
    ...(start && { start: formatLocalTime(start), timeZone: start.timeZoneId }),
    ...(hasLength && { duration: duration.toString() }),
  }
}

/** Returns the time of a property. If clocks repeat it, that is the first one (RFC 5545, section 3.3.5). */
function timeInFile(stored: unknown, name: string): Temporal.ZonedDateTime | undefined {
  const [, parameters, , value] = keptProperties(stored).find((row) => isProperty(row, name)) ?? []
  const { tzid } = objectOf(parameters)
  const timeZone = tzid ? zoneOfTzid(String(tzid)) : 'UTC'
  return timeZone ? parseTime(value)?.toZonedDateTime(timeZone) : undefined
}

function parseTime(value: unknown): Temporal.PlainDateTime | undefined {
  try {
    return Temporal.PlainDateTime.from(String(value).replace('Z', ''))
  } catch {
    return undefined
  }
}
