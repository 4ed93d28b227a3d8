import type { InvitationStatus } from '../../../shared/calendar/calendar-mail.ts'
import { overrideAt, overridesOf, takesPlace } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { isIdList } from '../../jmap/responses.ts'
import { isSeries, participantsOf } from '../entries/calendar-records.ts'
import { address, participantAddress } from '../entries/guest-address.ts'
import { isOrganizer, withNextSequence } from '../entries/series-guests.ts'
import { localTime } from '../local-time.ts'
import { CalendarDav } from '../reading/calendar-dav.ts'
import { CalendarsJmap } from '../reading/calendars.ts'
import {
  addressesOfGroup,
  groupAccounts,
  groupAddresses,
  isFromGroup,
  isGroupMember,
} from '../reading/group-meetings.ts'
import { occurrences } from '../recurrence/occurrences.ts'
import { occurrenceAt } from '../recurrence/series-occurrences.ts'
import type { CalendarActions } from '../writing/calendar-actions.ts'
import { retryOnConnectionFailure } from './retry-on-connection-failure.ts'
import { type MessageContent, SchedulingMessage } from './scheduling-message.ts'

const OUTCOMES: Record<InvitationStatus, string> = {
  accepted: 'Accepted',
  tentative: 'Tentative',
  declined: 'Declined',
}

const LIFETIME_MS = 80 * 365 * 86_400_000

/**
 * Whether Tavro has to notify the other participants of an event itself. Stalwart notifies nobody of a meeting that was
 * imported from a file or came in a message from an unknown sender, until it has sent an invitation or stored an update
 * for it.
 */
export async function isUnscheduled({ calendars }: CalendarActions, event: JsonObject): Promise<boolean> {
  const { isStalwart, connection, accountId } = calendars
  const account = connection.session.calendarAccounts.find(({ id }) => id === accountId)
  if (!isStalwart || !account || !hasFutureOccurrence(event)) return false
  if (await isFromGroup(calendars, event)) return true
  const day = localTime(event.start).toPlainDate()
  const dav = new CalendarDav(connection, account)
  // If this request fails, the mail server is assumed to notify them, so that nobody is notified twice.
  return !(await retryOnConnectionFailure(() => dav.sendsSchedulingMail(String(event.uid), day)).catch(() => true))
}

/**
 * Whether a group organizes the event, and all guests have replied. If its author belongs to the guests' groups as well,
 * Tavro has invited them, and Stalwart would invite them again when another member changes something.
 */
export function isAnsweredGroupMeeting({ calendars }: CalendarActions, event: JsonObject): boolean {
  const hasReplied = ({ participationStatus = 'needs-action' }: JsonObject) => participationStatus !== 'needs-action'
  const guests = participantsOf(event).filter((guest) => !isOrganizer(guest))
  return event.isOrigin === true && isGroupMember(calendars.connection, calendars.accountId) && guests.every(hasReplied)
}

/** Nobody is notified of events that are over, such as a series that ended years ago. */
export function hasFutureOccurrence(event: JsonObject): boolean {
  const now = Date.now()
  try {
    return occurrences(event, { from: now, to: now + LIFETIME_MS, timeZone: 'UTC', limit: 1 }).length > 0
  } catch {
    // The recurrence rule is invalid or takes too long to evaluate.
    return true
  }
}

/**
 * Whether no occurrence of a series is left after a change, for example because the last one is deleted. Stalwart
 * notifies nobody of such a change.
 */
export function endsSeries({ calendars }: CalendarActions, series: JsonObject, change: JsonObject): boolean {
  if (!calendars.isStalwart || !isSeries(series)) return false
  return hasFutureOccurrence(series) && !hasFutureOccurrence({ ...series, ...change })
}

/**
 * Creates the response of a guest to the organizer. Programs don't apply a response to a series to dates that were
 * changed, so it includes those whose participant `isAnswered`.
 */
export function replyMessage(
  { calendars }: CalendarActions,
  event: JsonObject,
  participant: JsonObject,
  status: InvitationStatus,
  isAnswered: (participant: JsonObject) => boolean = () => true,
): SchedulingMessage {
  const from = participantAddress(participant)
  const participants = { answer: { ...participant, participationStatus: status } }
  const isGuestOf = (exception: JsonObject) =>
    participantsOf(exception).some((each) => participantAddress(each) === from && isAnswered(each))
  const exceptions = event.recurrenceId ? [] : Object.entries(overridesOf(event))
  const changedDates = exceptions
    .filter(([, exception]) => takesPlace(exception) && isGuestOf(exception))
    .map(([recurrenceId, { start = recurrenceId, sequence = event.sequence }]) => ({
      ...event,
      ...{ recurrenceId, start, sequence, participants },
    }))
  return new SchedulingMessage(calendars, {
    method: 'REPLY',
    from,
    to: [address(event.organizerCalendarAddress)],
    outcome: OUTCOMES[status],
    event: { ...event, participants },
    changedDates,
  })
}

/**
 * Creates the message about the removal of an event: a cancellation for its guests, or a response to its organizer if
 * that is somebody else. Undefined if there is nobody to notify. Throws before anything has been removed if the message
 * can't be sent.
 */
export async function removalMessage(
  actions: CalendarActions,
  event: JsonObject,
): Promise<SchedulingMessage | undefined> {
  if (event.isOrigin === false) {
    const ownAddresses = (await actions.identities.organizers()).map(participantAddress)
    const invited = participantsOf(event).filter((each) => ownAddresses.includes(participantAddress(each)))
    const groups = await groupAddresses(actions.calendars)
    const guest = invited.find((each) => !groups.includes(participantAddress(each))) ?? invited[0]
    return guest && replyMessage(actions, event, guest, 'declined').prepare()
  }
  return messageToGuests(actions, { ...event, status: 'cancelled' }, 'CANCEL')
}

/** Creates the message to the guests of a series that has no more occurrences. Undefined if there are no guests. */
export const seriesEndMessage = (actions: CalendarActions, series: JsonObject) =>
  messageToGuests(actions, series, 'REQUEST')

async function messageToGuests(
  actions: CalendarActions,
  event: JsonObject,
  method: 'REQUEST' | 'CANCEL',
): Promise<SchedulingMessage | undefined> {
  // In a shared calendar, the user may be a guest of its owner.
  const identities = (await Promise.all([actions.identities.ofAccount(), actions.identities.ofUser()])).flat()
  const groups = await groupAddresses(actions.calendars)
  const informed = ['', ...identities.map(participantAddress).filter((each) => !groups.includes(each))]
  return messageTo((guest) => !informed.includes(guest), actions, nextVersion(event), { method, outcome: 'Cancelled' })
}

/**
 * Creates the message to those guests of an event that are groups to which the user belongs. Stalwart doesn't notify
 * them. The event is the user's own, or that of another group. Undefined if there are none. If only one occurrence has
 * changed, they are asked only about this one.
 */
export async function messageToGroups(
  actions: CalendarActions,
  event: JsonObject,
  method: 'REQUEST' | 'CANCEL',
  recurrenceId?: unknown,
): Promise<SchedulingMessage | undefined> {
  const { accountId, connection } = actions.calendars
  const isOwn = accountId === connection.session.primaryCalendarAccountId || isGroupMember(connection, accountId)
  const groups = isOwn && event.isOrigin === true ? await groupAddresses(actions.calendars) : []
  if (groups.length === 0 || !hasFutureOccurrence(event)) return undefined
  const outcome = method === 'CANCEL' ? 'Cancelled' : 'Invitation'
  const series = nextVersion(event)
  const changed =
    recurrenceId && (await isKnownToGroups(actions.calendars, event))
      ? singleDate(series, String(recurrenceId))
      : series
  return messageTo((guest) => groups.includes(guest), actions, changed, { method, outcome, hasTime: true })
}

/** Creates the message that asks all guests of a series about one occurrence. */
export const occurrenceMessage = (actions: CalendarActions, series: JsonObject, recurrenceId: string) =>
  messageTo(() => true, actions, singleDate(nextVersion(series), recurrenceId), {
    method: 'REQUEST',
    outcome: 'Invitation',
  })

/** Whether all invited groups have a series in their calendars. Otherwise, they need all of it. */
async function isKnownToGroups({ connection }: CalendarsJmap, series: JsonObject): Promise<boolean> {
  const guests = participantsOf(series).map(participantAddress)
  const areInformed = groupAccounts(connection).map(async (group) => {
    const isInvited = (await addressesOfGroup(connection, group)).some((each) => guests.includes(each))
    return !isInvited || hasEvent(new CalendarsJmap(connection, group.id), series)
  })
  return (await Promise.all(areInformed)).every(Boolean)
}

async function hasEvent(calendars: CalendarsJmap, { uid }: JsonObject): Promise<boolean> {
  const query = calendars.call('CalendarEvent/query', { filter: { uid }, expandRecurrences: false, limit: 1 })
  const { ids } = await query.catch(() => ({ ids: [] }))
  return isIdList(ids) && ids.length > 0
}

/** One occurrence of a series for its guests. */
function singleDate(series: JsonObject, recurrenceId: string): JsonObject {
  const exception = overrideAt(series, recurrenceId)
  const { recurrenceRule: _, recurrenceOverrides: __, ...date } = occurrenceAt(series, recurrenceId, exception, true)
  return { ...date, recurrenceId, sequence: series.sequence }
}

/** Gives an event a higher sequence number than guests know. That of an exception can be higher than its series. */
function nextVersion(event: JsonObject): JsonObject {
  return { ...event, sequence: Number(event.sequence ?? 0) + 1, ...withNextSequence(event) }
}

async function messageTo(
  isRecipient: (address: string) => boolean,
  { calendars }: CalendarActions,
  event: JsonObject,
  kind: Pick<MessageContent, 'method' | 'outcome' | 'hasTime'>,
): Promise<SchedulingMessage | undefined> {
  const guests = participantsOf(event).filter((guest) => !isOrganizer(guest))
  const to = guests.map(participantAddress).filter(isRecipient)
  if (to.length === 0) return undefined
  const from = address(event.organizerCalendarAddress)
  return new SchedulingMessage(calendars, { ...kind, from, to, event }).prepare()
}
