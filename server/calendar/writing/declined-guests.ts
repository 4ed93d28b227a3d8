import { overridesOf, withOverrides } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { escapePointer } from '../../../shared/lib/json-pointer.ts'
import { convertedPath, convertedProperties, fileFormOf, parametersOf } from '../entries/file-form.ts'
import { isOrganizer } from '../entries/series-guests.ts'

/**
 * Whether guests have declined an event or one of its occurrences. Stalwart doesn't notify them of changes: their
 * calendars would keep the old version, even if they come after all.
 */
export function hasDeclinedGuests(event: JsonObject): boolean {
  return declinedIds(event).length > 0 || Object.values(overridesOf(event)).some((date) => declinedIds(date).length > 0)
}

/** Returns a change of which guests who have declined are notified, too. `stored` is the event with its file form. */
export function notifyingDeclined(event: JsonObject, change: JsonObject, stored: JsonObject): JsonObject {
  return {
    ...withOverrides(change, (exception) => ({ ...exception, ...forceMail(exception, {}) })),
    ...forceMail({ ...event, ...change }, stored),
  }
}

function declinedIds({ participants }: JsonObject): string[] {
  const isDeclined = (guest: unknown) =>
    isObject(guest) && guest.participationStatus === 'declined' && !isOrganizer(guest)
  return Object.entries(objectOf(participants)).flatMap(([id, guest]) => (isDeclined(guest) ? [id] : []))
}

/**
 * Returns a patch by which Stalwart sends mail to the guests who have declined (RFC 6638, section 7.2). It can only be
 * set in the file form, and is gone once the mail has been sent.
 */
function forceMail(event: JsonObject, stored: JsonObject): JsonObject {
  const addresses = declinedIds(event).map((id) => {
    const member = `participants/${escapePointer(id)}/calendarAddress`
    const parameters = { ...parametersOf(stored, member), 'schedule-force-send': 'REQUEST' }
    return [member, { ...objectOf(convertedProperties(stored)[member]), parameters }] as const
  })
  if (addresses.length === 0) return {}
  const { iCalendar } = stored
  if (isObject(fileFormOf(stored).convertedProperties))
    return Object.fromEntries(addresses.map(([member, property]) => [convertedPath(member), property]))
  const added = Object.fromEntries(addresses)
  return isObject(iCalendar)
    ? { 'iCalendar/convertedProperties': added }
    : { iCalendar: { name: 'vevent', convertedProperties: added } }
}
