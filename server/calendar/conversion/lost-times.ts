import { overrideAt, overridesOf, withOverrides } from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { isProperty, keptProperties } from '../entries/file-form.ts'
import { formatLocalTime, toZonedTime } from '../local-time.ts'
import { inZoneOf } from '../recurrence/series-exceptions.ts'
import { zoneOfTzid } from './file-zones.ts'

/**
 * Whether Stalwart may have lost a time of an event. It can't convert local times that clocks repeat or skip, such as
 * the end of a Halloween party at 1:00 in New York, and leaves them among the properties of the file.
 */
export function mayHaveLostTimes(event: JsonObject): boolean {
  if (event['@type'] === 'Task' || event.showWithoutTime === true) return false
  // Exceptions without a start only contain replies of guests.
  return lacksTime(event) || Object.values(overridesOf(event)).some((each) => each.start && lacksTime(each))
}

const lacksTime = ({ start, duration }: JsonObject) => !start || !duration

/**
 * Returns an event and its exceptions with the times that Stalwart has lost. `stored` has their file forms, if the event
 * itself was read without them.
 */
export function withLostTimes(event: JsonObject, stored = event): JsonObject {
  if (event['@type'] === 'Task' || event.showWithoutTime === true) return event
  const times = lostTimes(event, stored)
  const series = times
    ? { ...event, ...times, iCalendar: event.iCalendar ?? { properties: keptProperties(stored) } }
    : event
  const lostOf = (exception: JsonObject, date: string) => lostTimes(exception, overrideAt(stored, date))
  if (!Object.entries(overridesOf(event)).some(([date, exception]) => lostOf(exception, date))) return series
  return withOverrides(series, (exception, date) => {
    const lost = lostOf(exception, date)
    if (!lost) return exception
    const { timeZone: _, ...restored } = inZoneOf(series, { ...exception, ...lost })
    return restored
  })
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
  try {
    return Temporal.PlainDateTime.from(String(value).replace('Z', '')).toZonedDateTime(timeZone!)
  } catch {
    return undefined
  }
}
