import { isNonEmptyLine, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { participantsOf } from '../entries/calendar-records.ts'

const MAX_ADDRESS_LENGTH = 2048

/**
 * Normalizes the calendar address (a URI) of an organizer, guest or identity, so that it can be compared (RFC 3986,
 * section 6.2.2). Returns an empty string unless it is a single valid address. Invitations and the responses to them
 * use it. To get a plain mail address, use `address` (`guest-address.ts`).
 *
 * Mail addresses become lower case: no mail server uses case to distinguish people.
 */
export function calendarAddress(value: unknown): string {
  const url = isNonEmptyLine(value, MAX_ADDRESS_LENGTH) && !/\s/.test(value) ? URL.parse(value) : null
  if (!url || url.username || url.password || /[?#]/.test(url.href)) return ''
  const address = url.href.replace(/%[0-9a-f]{2}/gi, normalizeEscape)
  if (url.protocol !== 'mailto:') return address
  return address.lastIndexOf('@') > 'mailto:'.length && !address.includes(',') ? address.toLowerCase() : ''
}

function normalizeEscape(sequence: string): string {
  const character = String.fromCharCode(Number.parseInt(sequence.slice(1), 16))
  return /[\w.~-]/.test(character) ? character : sequence.toUpperCase()
}

/** The normalized address of the organizer; empty if there is none. */
export function organizerOf(event: JsonObject): string {
  const { organizerCalendarAddress } = event
  if (organizerCalendarAddress) return calendarAddress(organizerCalendarAddress)
  const owner = participantsOf(event).find(({ roles }) => trueKeys(roles).includes('owner'))
  return calendarAddress(owner?.calendarAddress)
}
