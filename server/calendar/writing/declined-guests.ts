import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { pointer } from '../../../shared/lib/json-pointer.ts'
import { isHost } from '../entries/series-guests.ts'

/**
 * Whether the main peer would pass over somebody who is to hear of a change: once guests have declined, their calendars keep
 * what was before, also when they come after all.
 */
export function hasDeclined(event: JsonObject): boolean {
  return declinedIds(event).length > 0 || Object.values(overridesOf(event)).some((date) => declinedIds(date).length > 0)
}

/** A change of an event that also tells those who have declined. `stored` holds the event's form as a file. */
export function tellingDeclined(event: JsonObject, change: JsonObject, stored: JsonObject): JsonObject {
  const dates = Object.entries(overridesOf(change)).map(([date, exception]) => [
    date,
    { ...exception, ...forcedMail(exception, {}) },
  ])
  return {
    ...change,
    ...forcedMail({ ...event, ...change }, stored),
    ...(dates.length > 0 && { recurrenceOverrides: Object.fromEntries(dates) }),
  }
}

function declinedIds({ participants }: JsonObject): string[] {
  const places = Object.entries(object(participants) ? participants : {})
  const isDeclined = (guest: unknown) => object(guest) && guest.participationStatus === 'declined' && !isHost(guest)
  return places.flatMap(([id, guest]) => (isDeclined(guest) ? [id] : []))
}

/** The mark by which a file asks for that. It stands only in the form as a file, and is gone once everybody was told. */
function forcedMail(event: JsonObject, { iCalendar }: JsonObject): JsonObject {
  const known = object(iCalendar) && object(iCalendar.convertedProperties) ? iCalendar.convertedProperties : undefined
  const marks = declinedIds(event).map((id) => {
    const name = `participants/${pointer(id)}/calendarAddress`
    const { parameters, ...form } = object(known?.[name]) ? known[name] : {}
    return [name, { ...form, parameters: { ...(object(parameters) && parameters), 'schedule-force-send': 'REQUEST' } }]
  })
  if (marks.length === 0) return {}
  if (known)
    return Object.fromEntries(
      marks.map(([name, mark]) => [`iCalendar/convertedProperties/${pointer(String(name))}`, mark]),
    )
  const convertedProperties = Object.fromEntries(marks)
  return object(iCalendar)
    ? { 'iCalendar/convertedProperties': convertedProperties }
    : { iCalendar: { name: 'vevent', convertedProperties } }
}
