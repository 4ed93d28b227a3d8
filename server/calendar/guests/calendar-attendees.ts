import { isDeepStrictEqual } from 'node:util'
import type { GuestEntry } from '../../../shared/calendar/calendar.ts'
import { isNonEmptyString, isObject, type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import { hasControlCharacters } from '../../../shared/lib/plain-text.ts'
import { type Check, isAnything, isBoolean, record } from '../../../shared/lib/record.ts'
import { Failure } from '../../lib/failure.ts'
import { address } from '../entries/guest-address.ts'
import { isOrganizer, withoutLoneOrganizer } from '../entries/series-guests.ts'
import type { CalendarActions } from '../writing/calendar-actions.ts'

const MAX_GUESTS = 200
const MAX_NAME_LENGTH = 1000

const isGuest = record<GuestEntry>({
  id: (value): value is string => isNonEmptyString(value, 200),
  name: (value): value is string =>
    typeof value === 'string' && value.length <= MAX_NAME_LENGTH && !hasControlCharacters(value),
  email: (value): value is string => typeof value === 'string',
  optional: isBoolean,
  organizer: isAnything as Check<boolean>,
})

function isGuestAddress(value: string): boolean {
  return value.length <= 320 && /^[^@\s<>,;]+@[^@\s<>,;]+$/.test(value)
}

const withoutScheme = (value: string) => value.replace(/^mailto:/i, '').trim()

function storedAddress({ calendarAddress, email, sendTo }: JsonObject): string {
  const candidates = [calendarAddress, email, isObject(sendTo) ? sendTo.imip : undefined]
  return withoutScheme(String(candidates.find((one) => isNonEmptyString(one)) ?? ''))
}

function participantEntries(event: JsonObject): [string, unknown][] {
  return isObject(event.participants) ? Object.entries(event.participants) : []
}

/** The guests of an event as the editor shows them. */
export function attendeeView(event: JsonObject): GuestEntry[] {
  return participantEntries(withoutLoneOrganizer(event)).flatMap(([id, participant]) => {
    if (!isObject(participant)) return []
    const name = typeof participant.name === 'string' ? participant.name.slice(0, MAX_NAME_LENGTH) : ''
    const optional = trueKeys(participant.roles).includes('optional')
    return [{ id, name, email: storedAddress(participant), optional, organizer: isOrganizer(participant) }]
  })
}

/**
 * Whether a stored event already has the guests of a new one, which means that the request is repeated. The owner whom
 * `withOwner` has added does not count.
 */
export function areGuestsStored(attendees: unknown, stored: JsonObject): boolean {
  const list = Array.isArray(attendees) ? attendees.filter(isObject) : []
  const key = (email: unknown, optional: unknown) => `${address(email).trim()} ${optional === true}`
  const requested = new Set(list.map(({ email, optional }) => key(email, optional)))
  const storedGuests = attendeeView(stored).filter(({ id, organizer }) => !(organizer && id.startsWith('owner-')))
  return isDeepStrictEqual(new Set(storedGuests.map(({ email, optional }) => key(email, optional))), requested)
}

interface Guests {
  participants?: JsonObject | null
  organizerCalendarAddress?: string
}

/** Returns the participants for the guest list of the editor. Empty if the list has not changed. */
export async function attendeePatch(
  actions: CalendarActions,
  { attendees: list, scope }: { attendees?: unknown; scope?: unknown },
  stored: JsonObject,
): Promise<Guests> {
  if (list === undefined || isDeepStrictEqual(list, attendeeView(stored))) return {}
  if (scope === 'occurrence') throw new Failure(400, 'ATTENDEE_SERIES', 'Edit the whole series to change its guests.')
  const event = withoutLoneOrganizer(stored)
  const storedParticipants = new Map(participantEntries(event))
  const addressAt = (id: string) => {
    const participant = storedParticipants.get(id)
    return isObject(participant) ? storedAddress(participant) : undefined
  }
  const attendees = checkGuests(list, addressAt)
  if (![...storedParticipants.values()].every(isObject))
    throw invalid('The stored guest list could not be safely edited.')
  const participantsById = storedParticipants as Map<string, JsonObject>
  const { isOrigin, organizerCalendarAddress, replyTo } = event
  const hasReplyTo = isObject(replyTo) ? Object.keys(replyTo).length > 0 : Boolean(replyTo)
  if (isOrigin !== true && (participantsById.size > 0 || organizerCalendarAddress || hasReplyTo))
    throw new Failure(403, 'EVENT_ORIGIN', "Only the organizer can change this meeting's guests.")
  for (const [id, participant] of participantsById) {
    const entry = attendees.find((guest) => guest.id === id)
    if (isOrganizer(participant) && address(entry?.email) !== storedAddress(participant).toLowerCase())
      throw new Failure(400, 'EVENT_ORGANIZER', 'The organizer cannot be removed or changed.')
  }
  const participants = Object.fromEntries(
    attendees.map((guest) => [guest.id, toParticipant(guest, participantsById.get(guest.id))]),
  )
  if (attendees.length === 0) return { participants: null }
  const hasOwner = Object.values(participants).some(({ roles }) => trueKeys(roles).includes('owner'))
  return hasOwner ? { participants } : withOwner(actions, participants, organizerCalendarAddress)
}

const invalid = (message: string) => new Failure(400, 'INVALID_ATTENDEES', message)

/** Names the address that has to be corrected, which would be hard to find among 200 guests. */
function checkGuests(list: unknown, addressAt: (id: string) => string | undefined): GuestEntry[] {
  const advice = 'Check guest names and email addresses.'
  const isList = Array.isArray(list) && list.length <= MAX_GUESTS && list.every(isGuest)
  if (!isList || new Set(list.map(({ id }) => id)).size < list.length) throw invalid(advice)
  const addresses = new Set<string>()
  for (const { id, email } of list) {
    if (!isGuestAddress(email) && addressAt(id) !== email) throw invalid(`${advice} "${email}" is not valid.`)
    const key = email.trim().toLowerCase()
    if (addresses.has(key)) throw invalid(`${advice} "${email}" is listed twice.`)
    addresses.add(key)
  }
  return list
}

/**
 * Creates the participant for a guest. If the address stays the same, so do their response and everything else that is
 * stored.
 */
function toParticipant({ name, email, optional }: GuestEntry, stored: JsonObject | undefined): JsonObject {
  const newAddress = withoutScheme(email)
  const isSameAddress = stored !== undefined && storedAddress(stored).toLowerCase() === newAddress.toLowerCase()
  if (isSameAddress && !isGuestAddress(email)) return { ...stored, name: name.trim() }
  if (stored && isOrganizer(stored)) return structuredClone(stored)
  const before = isSameAddress
    ? stored
    : { '@type': 'Participant', participationStatus: 'needs-action', expectReply: true }
  const { optional: _, ...roles } = objectOf(before.roles)
  const { name: _oldName, ...unnamed } = before
  return {
    ...unnamed,
    // An empty name would reach the guests as "CN=", and hide the address in programs that show names.
    ...(name.trim() && { name: name.trim() }),
    email: newAddress,
    // In lower case, without which Stalwart would not find the calendar of the guest when the meeting is canceled.
    calendarAddress: `mailto:${newAddress.toLowerCase()}`,
    roles: { ...roles, attendee: true, ...(optional && { optional: true }) },
  }
}

/** Makes the user the owner of an event with guests. In a shared calendar, this is the owner of the calendar. */
async function withOwner(
  actions: CalendarActions,
  participants: Record<string, JsonObject>,
  organizer: unknown,
): Promise<Guests> {
  const { connection, accountId } = actions.calendars
  const { username, calendarAccounts, primaryCalendarAccountId } = connection.session
  // On Stalwart, the name of a group's account is its main address.
  const accountName = calendarAccounts.find(({ id }) => id === accountId)?.name
  const mainAddresses = [address(username), address(accountName)]
  const identities = (await actions.identities.organizers()).filter(({ calendarAddress }) =>
    isGuestAddress(ownAddress(calendarAddress)),
  )
  const identity =
    identities.find(({ calendarAddress }) => mainAddresses.includes(address(calendarAddress))) ?? identities[0]
  if (!identity) throw new Failure(409, 'CALENDAR_IDENTITY', 'Set up a calendar email identity before inviting guests.')
  const email = ownAddress(identity.calendarAddress)
  const [key, participant] = Object.entries(participants).find(
    ([, { calendarAddress }]) => address(calendarAddress) === email.toLowerCase(),
  ) ?? [`owner-${crypto.randomUUID()}`, {}]
  const owner = {
    ...participant,
    '@type': 'Participant',
    calendarAddress: `mailto:${email}`,
    email,
    ...(isNonEmptyString(identity.name) && { name: identity.name }),
    roles: { owner: true },
    participationStatus: 'accepted',
    expectReply: false,
  }
  return {
    participants: { ...participants, [key]: owner },
    // Otherwise the mail server would make the user the organizer, and not the owner of the shared calendar. It would
    // also add the organizer to changed occurrences, which would then differ from what was saved.
    ...((accountId !== primaryCalendarAccountId || !organizer) && { organizerCalendarAddress: owner.calendarAddress }),
  }
}

const ownAddress = (value: unknown) => withoutScheme(typeof value === 'string' ? value : '')
