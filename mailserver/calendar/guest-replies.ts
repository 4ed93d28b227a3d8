import { applyOverride, overridesOf, rootOf } from '../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, trueKeys } from '../../shared/lib/json.ts'
import type { Account } from '../store/account.ts'
import { recurrenceIdFileForm } from '../store/stored-event.ts'
import { findParticipant, participantsOf, statusOf, toLogin } from './participants.ts'

/** A guest's reply to the whole event, or to one occurrence with the `sequence` that the guest has. */
interface GuestReply {
  guest: JsonObject
  recurrenceId?: string
  sequence?: number
}

/** Returns the replies that a guest gives with a change to their own event. */
export function repliesBetween(before: JsonObject, after: JsonObject, account: Account): GuestReply[] {
  const guest = findParticipant(after, account)?.[1]
  const replies: GuestReply[] = guest && guest.participationStatus !== statusOf(before, account) ? [{ guest }] : []
  for (const [recurrenceId, patch] of Object.entries(overridesOf(after))) {
    const previous = overridesOf(before)[recurrenceId]
    if (guest && patch.excluded && !previous?.excluded)
      replies.push({ recurrenceId, guest: { ...guest, participationStatus: 'declined' } })
    const occurrenceGuest = findParticipant(participantsOfException(after, patch), account)?.[1]
    const previousStatus = statusOf(previous ? participantsOfException(before, previous) : before, account)
    if (occurrenceGuest && occurrenceGuest.participationStatus !== previousStatus)
      replies.push({ recurrenceId, guest: occurrenceGuest, sequence: Number(patch.sequence ?? 0) })
  }
  return replies
}

/** Returns what the organizer receives of a guest's event. */
export function replyContent(event: JsonObject, { guest, recurrenceId }: GuestReply): JsonObject {
  return recurrenceId === undefined ? event : toSingleOccurrence(withReply(event, guest), recurrenceId)
}

/** Adds a reply to the organizer's event. */
export function withGuestReply(event: JsonObject, { guest, recurrenceId, sequence = 0 }: GuestReply): JsonObject {
  return recurrenceId === undefined
    ? withReply(event, guest)
    : withOccurrenceReply(event, { recurrenceId, guest, sequence })
}

function toSingleOccurrence(series: JsonObject, recurrenceId: string): JsonObject {
  const { recurrenceRule: _, recurrenceOverrides, ...shared } = series
  return { ...applyOverride(shared, overridesOf({ recurrenceOverrides })[recurrenceId]), recurrenceId }
}

/** Returns the participants of an exception, even if it only patches those of the series. */
function participantsOfException(series: JsonObject, patch: JsonObject): JsonObject {
  return Object.keys(patch).some((pointer) => rootOf(pointer) === 'participants') ? applyOverride(series, patch) : {}
}

export function withStatus(content: JsonObject, user: Account, participationStatus: string): JsonObject {
  const participant = findParticipant(content, user)
  return participant ? withReply(content, { ...participant[1], participationStatus }) : content
}

/** Adds a guest's reply to the participants, whichever key the organizer uses for that guest. */
function withReply(content: JsonObject, { calendarAddress, participationStatus, expectReply }: JsonObject): JsonObject {
  const reply = { participationStatus, ...(expectReply !== undefined && { expectReply }) }
  const participants = participantsOf(content).map(([key, one]) => {
    const isSame = toLogin(one.calendarAddress) === toLogin(calendarAddress)
    return [key, isSame ? { ...one, ...reply } : one]
  })
  return { ...content, participants: Object.fromEntries(participants) }
}

/**
 * Adds a reply to one occurrence. That creates an exception whose only participants are the guest and the organizer.
 */
function withOccurrenceReply(content: JsonObject, { recurrenceId, guest, sequence }: Required<GuestReply>): JsonObject {
  const overrides = overridesOf(content)
  const existing = overrides[recurrenceId]
  const { organizerCalendarAddress, updated } = content
  const organizer = participantsOf(content).find(([, { roles }]) => trueKeys(roles).includes('owner'))?.[1]
  const guestEntry = participantsOf(content).find(
    ([, one]) => toLogin(one.calendarAddress) === toLogin(guest.calendarAddress),
  )
  const exception = existing?.participants
    ? withReply(existing, guest)
    : {
        ...existing,
        organizerCalendarAddress,
        participants: {
          [crypto.randomUUID()]: {
            '@type': 'Participant',
            calendarAddress: organizerCalendarAddress,
            ...(organizer?.name !== undefined && { name: organizer.name }),
            roles: { owner: true },
          },
          [guestEntry?.[0] ?? 'guest']: guest,
        },
        sequence,
        updated,
        ...(content.showWithoutTime === true && { iCalendar: recurrenceIdFileForm(recurrenceId) }),
      }
  return { ...content, recurrenceOverrides: { ...overrides, [recurrenceId]: exception } }
}
