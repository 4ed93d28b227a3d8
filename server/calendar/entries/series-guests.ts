import { isDeepStrictEqual } from 'node:util'
import {
  type OverridePatch,
  overrideAt,
  overridesOf,
  rootOf,
  withOverrides,
} from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import { address, participantAddress } from './guest-address.ts'

type GuestEntry = [id: string, guest: JsonObject]

const ORGANIZER_MEMBERS = ['organizerCalendarAddress', 'replyTo', 'participants']

function guestsOf({ participants }: JsonObject): GuestEntry[] {
  return Object.entries(objectOf(participants)).filter((entry): entry is GuestEntry => isObject(entry[1]))
}

const indexByAddress = (guests: GuestEntry[]) => new Map(guests.map((entry) => [participantAddress(entry[1]), entry]))

export function isOrganizer({ roles }: JsonObject): boolean {
  return trueKeys(roles).some((role) => role === 'owner' || role === 'chair')
}

/**
 * Returns an entry with only one participant for the organizer. Stalwart returns two if a file doesn't write their
 * address in the same way everywhere, as KDE does ("MAILTO:").
 */
export function withSingleOrganizer(entry: JsonObject): JsonObject {
  const changed = withOverrides(entry, withSingleOrganizer)
  const guests = guestsOf(entry)
  const [organizerId, organizer] = guests.find(([, guest]) => isOrganizer(guest)) ?? []
  // Some programs write only the names of people.
  if (!organizerId || !organizer || !participantAddress(organizer)) return changed
  const isSamePerson = ([id, guest]: GuestEntry) =>
    id !== organizerId && participantAddress(guest) === participantAddress(organizer)
  const [id, guest] = guests.find(isSamePerson) ?? []
  if (!id || !guest) return changed
  const { [organizerId]: _, ...others } = objectOf(entry.participants)
  const { calendarAddress } = organizer
  const roles = { ...objectOf(guest.roles), ...objectOf(organizer.roles) }
  return { ...changed, participants: { ...others, [id]: { ...organizer, ...guest, calendarAddress, roles } } }
}

/**
 * Whether anybody other than the organizer takes part. Other programs also add an organizer to events without guests.
 */
export function hasGuests(event: JsonObject): boolean {
  return guestsOf(event).some(([, guest]) => !isOrganizer(guest))
}

/**
 * Removes somebody else as the organizer of an entry without guests, since this would keep users from changing it. A
 * reservation names the restaurant there, and a file of Google the shared calendar that the event was in.
 */
export function withoutLoneOrganizer(entry: JsonObject): JsonObject {
  return entry.isOrigin === true || hasGuestsAnywhere(entry) ? entry : withoutOrganizer(entry)
}

/**
 * Keeps the guests of a stored entry that a file replaces. A file without guests, such as the new version of a
 * timetable, says nothing about the people whom the user has invited.
 */
export function withGuestsOf(stored: JsonObject | undefined, entry: JsonObject): JsonObject {
  if (!stored || !hasGuests(stored) || hasGuestsAnywhere(entry)) return entry
  const members = Object.entries(stored).filter(([name]) => ORGANIZER_MEMBERS.includes(name))
  return { ...withoutOrganizer(entry), ...Object.fromEntries(members) }
}

/** Whether the series or one of its exceptions has guests. */
function hasGuestsAnywhere(entry: JsonObject): boolean {
  return [entry, ...Object.values(overridesOf(entry))].some(hasGuests)
}

function withoutOrganizer(entry: JsonObject): JsonObject {
  const without = (members: JsonObject) =>
    Object.fromEntries(Object.entries(members).filter(([name]) => !ORGANIZER_MEMBERS.includes(rootOf(name))))
  return withOverrides(without(entry), without)
}

/**
 * Returns the guests of an occurrence to which a guest has replied separately. In such an exception, Stalwart keeps
 * only this guest and the organizer, with other ids.
 */
export function guestsWithReplies({ participants }: JsonObject, exception: OverridePatch): JsonObject {
  if (!isObject(participants)) return {}
  const invited = guestIndexOf(participants)
  const replies = guestsOf(exception).flatMap(([, guest]) => {
    const [id, invitedGuest] = invited.get(participantAddress(guest)) ?? []
    const { participationStatus } = guest
    return id === undefined || participationStatus === undefined ? [] : [[id, { ...invitedGuest, participationStatus }]]
  })
  return { ...participants, ...Object.fromEntries(replies) }
}

/** Adds all guests of the series to an exception. Those who haven't replied to it separately have no reply there. */
export function withAllGuests(exception: OverridePatch, series: JsonObject): OverridePatch {
  if (exception.excluded === true) return exception
  const included = indexByAddress(guestsOf(exception))
  const others = guestsOf(series)
    .filter(([, guest]) => !included.has(participantAddress(guest)))
    .map(([id, { participationStatus: _, ...guest }]) => [id, guest])
  if (others.length === 0) return exception
  return { ...exception, participants: { ...(exception.participants as JsonObject), ...Object.fromEntries(others) } }
}

/**
 * Returns the guests of an occurrence with only the replies to the occurrence itself, which `exception` has. Otherwise,
 * guests couldn't change the others any more by responding to the series.
 */
export function withOwnReplies({ participants }: JsonObject, exception: OverridePatch): JsonObject {
  const replies = indexByAddress(guestsOf(exception))
  const guests = guestsOf({ participants }).map(([id, guest]) => {
    const { participationStatus, ...withoutReply } = guest
    const hasOwn = isOrganizer(guest) || replies.get(participantAddress(guest))?.[1].participationStatus !== undefined
    return [id, hasOwn ? guest : withoutReply]
  })
  return Object.fromEntries(guests)
}

/**
 * The member of an exception that contains the replies to the series when its occurrence was moved back to its original
 * time. They don't count for it any more, since the guests are asked again.
 */
const EARLIER_REPLIES = 'tavro:earlierReplies'

/** Stalwart also sends that member to the guests, but doesn't accept it in an event of its own. */
export const withoutEarlierReplies = ({ [EARLIER_REPLIES]: _, ...entry }: JsonObject): JsonObject => entry

/** Returns what an exception needs when its occurrence moves back, so that older replies to the series don't count there. */
export function earlierReplies(series: JsonObject): OverridePatch {
  const replies = guestsOf(series).flatMap(([, guest]) => {
    const { participationStatus = 'needs-action' } = guest
    return isOrganizer(guest) || participationStatus === 'needs-action'
      ? []
      : [[participantAddress(guest), participationStatus]]
  })
  return replies.length > 0 ? { [EARLIER_REPLIES]: Object.fromEntries(replies) } : {}
}

/**
 * Returns an exception in the organizer's calendar with the replies to the whole series, which Stalwart only adds to the
 * series itself. If the occurrence was moved, they may be older than its new time.
 */
export function withRepliesToSeries(exception: OverridePatch, series: JsonObject, recurrenceId: string): OverridePatch {
  const { start = recurrenceId, duration, participants } = exception
  const isMoved = start !== recurrenceId || duration !== series.duration
  if (series.isOrigin !== true || isMoved || !isObject(participants)) return exception
  const invited = guestIndexOf(objectOf(series.participants))
  const earlier = objectOf(exception[EARLIER_REPLIES])
  const guests = guestsOf(exception).map(([id, guest]) => {
    const { participationStatus = 'needs-action' } = guest
    const reply = invited.get(participantAddress(guest))?.[1].participationStatus
    const isInherited = participationStatus === 'needs-action' && reply && reply !== earlier[participantAddress(guest)]
    return [id, isInherited ? { ...guest, participationStatus: reply } : guest]
  })
  return { ...exception, participants: Object.fromEntries(guests) }
}

/** Cached, because a series can have thousands of guests and as many exceptions. */
const guestIndexes = new WeakMap<JsonObject, Map<string, GuestEntry>>()

function guestIndexOf(participants: JsonObject): Map<string, GuestEntry> {
  const index = guestIndexes.get(participants) ?? indexByAddress(guestsOf({ participants }))
  guestIndexes.set(participants, index)
  return index
}

/** Applies a change to the guests of a series to an exception: they are added to and removed from all occurrences. */
export function withGuestChanges(exception: OverridePatch, before: JsonObject, after: JsonObject): OverridePatch {
  const guests = objectOf(after.participants)
  const isRemoved = (pointer: string) =>
    pointer.startsWith('participants/') && !Object.hasOwn(guests, rootOf(pointer.slice('participants/'.length)))
  const { [EARLIER_REPLIES]: earlier, ...rest } = Object.fromEntries(
    Object.entries(exception).filter(([pointer]) => !isRemoved(pointer)),
  )
  if (!isObject(exception.participants)) return rest

  const [previousGuests, currentGuests] = [indexByAddress(guestsOf(before)), indexByAddress(guestsOf(after))]
  const changed = guestsOf(exception).flatMap(([id, guest]): GuestEntry[] => {
    const address = participantAddress(guest)
    const [previous, current] = [previousGuests.get(address), currentGuests.get(address)]
    if (!previous) return [[id, guest]]
    return current ? [isDeepStrictEqual(guest, previous[1]) ? current : [id, guest]] : []
  })
  const included = indexByAddress(changed)
  const added = [...currentGuests]
    .filter(([address]) => !previousGuests.has(address) && !included.has(address))
    .map(([, guest]) => guest)
  const participants = Object.fromEntries([...changed, ...added])
  return { ...rest, participants, ...repliesOf(currentGuests, earlier) }
}

/** Leaves out the replies of guests who were removed, since the others receive the exception, too. */
function repliesOf(guests: Map<string, GuestEntry>, earlier: unknown): OverridePatch {
  const replies = Object.entries(objectOf(earlier)).filter(([address]) => guests.has(address))
  return replies.length > 0 ? { [EARLIER_REPLIES]: Object.fromEntries(replies) } : {}
}

/**
 * Returns an event without the replies of its guests. Stalwart keeps a reply to a single occurrence as an exception,
 * which is left out as well if it has nothing else.
 */
export function withoutReplies({ updated: _, ...event }: JsonObject): JsonObject {
  const withoutStatus = ({ participants, ...members }: JsonObject): JsonObject => {
    if (!isObject(participants)) return { ...members, ...(participants !== undefined && { participants }) }
    const guests = Object.entries(participants).map(([id, guest]) => {
      const { participationStatus: __, expectReply: ___, ...rest } = objectOf(guest)
      // `notifyingAllGuests` writes addresses in lower case.
      return [id, { ...rest, calendarAddress: address(rest.calendarAddress) }]
    })
    return { ...members, participants: Object.fromEntries(guests) }
  }
  const dates = Object.entries(overridesOf(event)).flatMap(([date, patch]) => {
    const { updated: __, ...exception } = patch
    const isReply = isObject(patch.participants) && Object.keys(exception).every((name) => REPLY_MEMBERS.includes(name))
    return isReply ? [] : [[date, withoutStatus(exception)]]
  })
  return { ...withoutStatus(event), recurrenceOverrides: Object.fromEntries(dates) }
}
const REPLY_MEMBERS = ['participants', 'organizerCalendarAddress', 'sequence']

/** Changes a guest whom the mail server wouldn't notify of a change, so that it does. */
type GuestChange = (guest: JsonObject) => JsonObject

/**
 * Once a guest has replied, other programs set `expectReply` to false or remove it. If it is false, Stalwart sends no
 * mail. If it is missing, Outlook doesn't let the guest reply to the change. To an address with capital letters Stalwart
 * does send mail, but it doesn't find that guest's calendar.
 */
const makeReachable: GuestChange = (guest) => {
  if (isOrganizer(guest)) return guest
  const { calendarAddress } = guest
  const hasCapitals = typeof calendarAddress === 'string' && calendarAddress !== calendarAddress.toLowerCase()
  return { ...guest, expectReply: true, ...(hasCapitals && { calendarAddress: calendarAddress.toLowerCase() }) }
}

/** Guests who have declined are only notified if they are invited again. */
const inviteDeclined: GuestChange = (guest) => (hasDeclined(guest) ? inviteAgain(guest) : makeReachable(guest))

const hasDeclined = (guest: JsonObject) => guest.participationStatus === 'declined'

/**
 * Used when a meeting gets another time, since replies are only valid for the old one (RFC 6638, section 3.2.8), and for
 * the first mail about an imported meeting, which is only sent to guests who haven't replied.
 */
const inviteAgain: GuestChange = (guest) => ({
  ...makeReachable(guest),
  ...(!isOrganizer(guest) && { participationStatus: 'needs-action' }),
})

/** Whether the mail server wouldn't notify a guest who is removed, or whose event is deleted. */
export function isIgnoredByServer(guest: JsonObject): boolean {
  const notified = { expectReply: true, ...guest }
  return !isOrganizer(guest) && !isDeepStrictEqual(inviteDeclined(notified), notified)
}

interface NotifyOptions {
  /** Those who are no longer guests after the change. */
  removed?: JsonObject[]
  /** Whether the mail server has never notified anyone of the event. */
  isFirst?: boolean
}

/** Extends a change to an event that the user organizes, so that the mail server notifies all guests. */
export function notifyingAllGuests(
  event: JsonObject,
  patch: JsonObject,
  { removed = [], isFirst = false }: NotifyOptions = {},
): JsonObject {
  if (event.isOrigin !== true) return patch
  const after = { ...event, ...patch }
  const isChanged = (name: string) => name in patch && !isDeepStrictEqual(patch[name], event[name])
  const isSeriesMoved = TIMES.some(isChanged)
  const guests = guestsOf(after).map(([, guest]) => guest)
  // Other dates are also news to guests who have declined the series. A reply to only one occurrence stays valid.
  const declined = isChanged('recurrenceRule') ? guests.filter(hasDeclined) : []
  const invitedAgain = new Set([...removed, ...declined].map(participantAddress))
  const changeFor = (isMoved: boolean): GuestChange => {
    if (isFirst || isMoved) return inviteAgain
    return (guest) => (invitedAgain.has(participantAddress(guest)) ? inviteDeclined(guest) : makeReachable(guest))
  }
  const notified = withOverrides(after, ({ [EARLIER_REPLIES]: earlier, ...exception }, date) => {
    const isMoved = !isDeepStrictEqual(startAndDurationOf(event, date), startAndDurationOf(after, date))
    const changed = changeGuests(exception, changeFor(isSeriesMoved || isMoved))
    return earlier === undefined || isSeriesMoved ? changed : { ...changed, [EARLIER_REPLIES]: earlier }
  })
  const { participants } = changeGuests(after, changeFor(isSeriesMoved))
  const { recurrenceOverrides, ...version } = withNextSequence(notified, event)
  return {
    ...patch,
    ...version,
    ...(!isDeepStrictEqual(participants, after.participants) && { participants }),
    ...(!isDeepStrictEqual(recurrenceOverrides, overridesOf(after)) && { recurrenceOverrides }),
  }
}

/**
 * Gives a series and its exceptions the next sequence number. Stalwart sends changes to a single occurrence with that
 * number, but doesn't store it. So guests' programs would ignore the next change, which would come with the same one.
 * In `previous`, an exception that a phone has changed may have a higher number than its series.
 */
export function withNextSequence(
  event: JsonObject,
  previous: JsonObject = event,
): { sequence?: number; recurrenceOverrides: Record<string, OverridePatch> } {
  const overrides = overridesOf(event)
  if (!Object.values(overrides).some((exception) => 'sequence' in exception)) return { recurrenceOverrides: overrides }
  const versions = [event, ...Object.values(overrides), ...Object.values(overridesOf(previous))]
  const next = Math.max(...versions.map(({ sequence }) => Number(sequence ?? 0))) + 1
  const updated = withOverrides(event, (patch) => ('sequence' in patch ? { ...patch, sequence: next } : patch))
  return { sequence: next, recurrenceOverrides: overridesOf(updated) }
}

const TIMES = ['start', 'duration', 'timeZone']

/** Returns the guests of an event and of its exceptions with their replies from `before`. */
export function withRepliesFrom(before: JsonObject, event: JsonObject): JsonObject {
  const { participants, recurrenceOverrides } = withOverrides(event, (exception, date) => ({
    ...exception,
    ...withRepliesFrom(overrideAt(before, date) ?? {}, exception),
  }))
  return {
    ...(isObject(participants) && { participants: participantsWithReplies(before, event) }),
    ...(isObject(recurrenceOverrides) && { recurrenceOverrides }),
  }
}

function participantsWithReplies(before: JsonObject, event: JsonObject): JsonObject {
  const previous = indexByAddress(guestsOf(before))
  const guests = guestsOf(event).map(([id, guest]) => {
    const { participationStatus } = previous.get(participantAddress(guest))?.[1] ?? guest
    return [id, { ...guest, ...(participationStatus !== undefined && { participationStatus }) }]
  })
  return Object.fromEntries(guests)
}

function startAndDurationOf(series: JsonObject, recurrenceId: string): unknown[] {
  const { start = recurrenceId, duration = series.duration } = overrideAt(series, recurrenceId) ?? {}
  return [start, duration]
}

function changeGuests(event: JsonObject, change: GuestChange): JsonObject {
  if (!isObject(event.participants)) return event
  const guests = Object.entries(event.participants).map(([id, guest]) => [id, isObject(guest) ? change(guest) : guest])
  return { ...event, participants: Object.fromEntries(guests) }
}
