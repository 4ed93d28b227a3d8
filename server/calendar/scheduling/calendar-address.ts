import { type JsonObject, line, trueKeys } from '../../../shared/lib/json.ts'
import { participantsOf } from '../entries/calendar-records.ts'

const LONGEST_ADDRESS = 2048

/**
 * The address of an organizer, a guest or an identity in the one form in which such addresses are compared (RFC 3986,
 * section 6.2.2); empty for what names no single one. No mail server tells people apart by the case of their letters.
 */
export function calendarAddress(value: unknown): string {
  const url = line(value, LONGEST_ADDRESS) && !/\s/.test(value) ? URL.parse(value) : null
  if (!url || url.username || url.password || /[?#]/.test(url.href)) return ''
  const address = url.href.replace(/%[0-9a-f]{2}/gi, plainEscape)
  if (url.protocol !== 'mailto:') return address
  return address.lastIndexOf('@') > 'mailto:'.length && !address.includes(',') ? address.toLowerCase() : ''
}

function plainEscape(escaped: string): string {
  const character = String.fromCharCode(Number.parseInt(escaped.slice(1), 16))
  return /[\w.~-]/.test(character) ? character : escaped.toUpperCase()
}

/** Who decides on an event, be it stored or mailed. */
export function organizerOf(event: JsonObject): string {
  const { organizerCalendarAddress } = event
  if (organizerCalendarAddress) return calendarAddress(organizerCalendarAddress)
  const owner = participantsOf(event).find(({ roles }) => trueKeys(roles).includes('owner'))
  return calendarAddress(owner?.calendarAddress)
}
