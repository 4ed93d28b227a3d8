import { isDeepStrictEqual } from 'node:util'
import type { GuestEntry } from '../../../shared/calendar/calendar.ts'
import { type JsonObject, object, text, trueKeys } from '../../../shared/lib/json.ts'
import { hasControls } from '../../../shared/lib/plain-text.ts'
import { type Check, isAnything, isBoolean, record } from '../../../shared/lib/record.ts'
import { Failure } from '../../lib/failure.ts'
import { address } from '../entries/guest-address.ts'
import { isHost } from '../entries/series-guests.ts'
import type { CalendarActions } from '../writing/calendar-actions.ts'

const MOST_GUESTS = 200
const LONGEST_NAME = 1000

const isGuest = record<GuestEntry>({
  id: (value): value is string => text(value, 200),
  name: (value): value is string => typeof value === 'string' && value.length <= LONGEST_NAME && !hasControls(value),
  email: (value): value is string => typeof value === 'string',
  optional: isBoolean,
  organizer: isAnything as Check<boolean>,
})

function isGuestAddress(value: string): boolean {
  return value.length <= 320 && /^[^@\s<>,;]+@[^@\s<>,;]+$/.test(value)
}

const withoutScheme = (value: string) => value.replace(/^mailto:/i, '').trim()

function storedAddress({ calendarAddress, email, sendTo }: JsonObject): string {
  const all = [calendarAddress, email, object(sendTo) ? sendTo.imip : undefined]
  return withoutScheme(String(all.find((one) => text(one)) ?? ''))
}

function placesOf(event: JsonObject): [string, unknown][] {
  return object(event.participants) ? Object.entries(event.participants) : []
}

/** The guests of an event as the editor shows them. */
export function attendeeView(event: JsonObject): GuestEntry[] {
  return placesOf(event).flatMap(([id, place]) => {
    if (!object(place)) return []
    const name = typeof place.name === 'string' ? place.name.slice(0, LONGEST_NAME) : ''
    const optional = trueKeys(place.roles).includes('optional')
    return [{ id, name, email: storedAddress(place), optional, organizer: isHost(place) }]
  })
}

/**
 * Whether a new event's guests are those of an event that was stored before: then this is the same request again. The
 * owner whom this service adds to them does not count.
 */
export function areGuestsStored(attendees: unknown, stored: JsonObject): boolean {
  const list = Array.isArray(attendees) ? attendees.filter(object) : []
  const key = (email: unknown, optional: unknown) => `${address(email).trim()} ${optional === true}`
  const wanted = new Set(list.map(({ email, optional }) => key(email, optional)))
  const kept = attendeeView(stored).filter(({ id, organizer }) => !(organizer && id.startsWith('owner-')))
  return isDeepStrictEqual(new Set(kept.map(({ email, optional }) => key(email, optional))), wanted)
}

interface Guests {
  participants?: JsonObject | null
  organizerCalendarAddress?: string
}

/** The participants that an event gets from the editor's list of guests; nothing when the list is as it was. */
export async function attendeePatch(
  actions: CalendarActions,
  { attendees, scope }: { attendees?: unknown; scope?: unknown },
  stored: JsonObject,
): Promise<Guests> {
  if (attendees === undefined || isDeepStrictEqual(attendees, attendeeView(stored))) return {}
  if (scope === 'occurrence') throw new Failure(400, 'ATTENDEE_SERIES', 'Edit the whole series to change its guests.')
  const places = new Map(placesOf(stored))
  const addressAt = (id: string) => {
    const place = places.get(id)
    return object(place) ? storedAddress(place) : undefined
  }
  if (!isGuestList(attendees, addressAt)) throw invalid('Check guest names and email addresses.')
  if (![...places.values()].every(object)) throw invalid('The stored guest list could not be safely edited.')
  const known = places as Map<string, JsonObject>
  const { isOrigin, organizerCalendarAddress, replyTo } = stored
  const hasReplyTo = object(replyTo) ? Object.keys(replyTo).length > 0 : Boolean(replyTo)
  if (isOrigin !== true && (known.size > 0 || organizerCalendarAddress || hasReplyTo))
    throw new Failure(403, 'EVENT_ORIGIN', "Only the organizer can change this meeting's guests.")
  for (const [id, place] of known) {
    const entry = attendees.find((guest) => guest.id === id)
    if (isHost(place) && address(entry?.email) !== storedAddress(place).toLowerCase())
      throw new Failure(400, 'EVENT_ORGANIZER', 'The organizer cannot be removed or changed.')
  }
  const participants = Object.fromEntries(attendees.map((guest) => [guest.id, participant(guest, known.get(guest.id))]))
  if (attendees.length === 0) return { participants: null }
  const hasOwner = Object.values(participants).some(({ roles }) => trueKeys(roles).includes('owner'))
  return hasOwner ? { participants } : withOwner(actions, participants)
}

const invalid = (message: string) => new Failure(400, 'INVALID_ATTENDEES', message)

function isGuestList(list: unknown, addressAt: (id: string) => string | undefined): list is GuestEntry[] {
  if (!Array.isArray(list) || list.length > MOST_GUESTS || !list.every(isGuest)) return false
  const isKnown = ({ id, email }: GuestEntry) => isGuestAddress(email) || addressAt(id) === email
  const addresses = list.map(({ email }) => email.trim().toLowerCase())
  return list.every(isKnown) && [addresses, list.map(({ id }) => id)].every((all) => new Set(all).size === all.length)
}

/** Whoever keeps the address keeps the answer, and all else that is stored of the guest. */
function participant({ name, email, optional }: GuestEntry, stored: JsonObject | undefined): JsonObject {
  const own = withoutScheme(email)
  const keeps = stored !== undefined && storedAddress(stored).toLowerCase() === own.toLowerCase()
  if (keeps && !isGuestAddress(email)) return { ...stored, name: name.trim() }
  if (stored && isHost(stored)) return structuredClone(stored)
  const before = keeps ? stored : { '@type': 'Participant', participationStatus: 'needs-action', expectReply: true }
  const { optional: _, ...roles } = object(before.roles) ? before.roles : {}
  return {
    ...before,
    name: name.trim(),
    email: own,
    // The main peer would not find the guest's calendar otherwise when the meeting ends.
    calendarAddress: `mailto:${own.toLowerCase()}`,
    roles: { ...roles, attendee: true, ...(optional && { optional: true }) },
  }
}

/** An event with guests has the user as its owner, or whose calendar it is in. */
async function withOwner(actions: CalendarActions, participants: Record<string, JsonObject>): Promise<Guests> {
  const { connection, accountId } = actions.calendars
  const { username, primaryCalendarAccountId } = connection.session
  const usable = (await actions.organizers()).filter(({ calendarAddress }) =>
    isGuestAddress(ownAddress(calendarAddress)),
  )
  const identity = usable.find(({ calendarAddress }) => address(calendarAddress) === address(username)) ?? usable[0]
  if (!identity) throw new Failure(409, 'CALENDAR_IDENTITY', 'Set up a calendar email identity before inviting guests.')
  const email = ownAddress(identity.calendarAddress)
  const [key, place] = Object.entries(participants).find(
    ([, { calendarAddress }]) => address(calendarAddress) === email.toLowerCase(),
  ) ?? [`owner-${crypto.randomUUID()}`, {}]
  const owner = {
    ...place,
    '@type': 'Participant',
    calendarAddress: `mailto:${email}`,
    email,
    ...(text(identity.name) && { name: identity.name }),
    roles: { owner: true },
    participationStatus: 'accepted',
    expectReply: false,
  }
  return {
    participants: { ...participants, [key]: owner },
    // The mail server would take a colleague who invites from a shared calendar for the organizer.
    ...(accountId !== primaryCalendarAccountId && { organizerCalendarAddress: owner.calendarAddress }),
  }
}

const ownAddress = (value: unknown) => withoutScheme(typeof value === 'string' ? value : '')
