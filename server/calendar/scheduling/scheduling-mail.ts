import type { InvitationStatus } from '../../../shared/calendar/calendar-mail.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { participantsOf } from '../entries/calendar-records.ts'
import { address, participantAddress } from '../entries/guest-address.ts'
import { isHost } from '../entries/series-guests.ts'
import { localTime } from '../local-time.ts'
import { CalendarDav } from '../reading/calendar-dav.ts'
import { occurrences } from '../recurrence/occurrences.ts'
import type { CalendarActions } from '../writing/calendar-actions.ts'
import { patiently } from './patiently.ts'
import { SchedulingLetter } from './scheduling-letter.ts'

const ANSWERS: Record<InvitationStatus, string> = {
  accepted: 'Accepted',
  tentative: 'Tentative',
  declined: 'Declined',
}

/** In milliseconds. */
const A_LIFETIME = 80 * 365 * 86_400_000

/**
 * Whether the others hear of what happens to an event only from us: the main peer tells nobody of a meeting that came with
 * a file or by a message from somebody new, until it has itself invited to it or filed a change.
 */
export async function isUnscheduled({ calendars }: CalendarActions, event: JsonObject): Promise<boolean> {
  const { isMainPeer, connection, accountId } = calendars
  const account = connection.session.calendarAccounts.find(({ id }) => id === accountId)
  if (!isMainPeer || !account || !isAhead(event)) return false
  const day = localTime(event.start).toPlainDate()
  const dav = new CalendarDav(connection, account)
  // Nobody is told twice: the mail server does it as long as it does not say otherwise.
  return !(await patiently(() => dav.isScheduled(String(event.uid), day)).catch(() => true))
}

/** Of what is over nobody is told, be it a series that ended years ago. */
function isAhead(event: JsonObject): boolean {
  const from = Date.now()
  try {
    return occurrences(event, { from, to: from + A_LIFETIME, timeZone: 'UTC', limit: 1 }).length > 0
  } catch {
    // Nobody can follow such a rule.
    return true
  }
}

/** A guest's answer to the organizer. */
export function answerLetter(
  { calendars }: CalendarActions,
  event: JsonObject,
  participant: JsonObject,
  status: InvitationStatus,
): SchedulingLetter {
  const answer = { ...participant, participationStatus: status }
  return new SchedulingLetter(calendars, {
    method: 'REPLY',
    from: participantAddress(participant),
    to: [address(event.organizerCalendarAddress)],
    word: ANSWERS[status],
    event: { ...event, participants: { answer } },
  })
}

/**
 * Tells the others of an event that it is over: its guests, or the organizer of somebody else's. Refuses what cannot be
 * told as long as nothing has been changed.
 */
export async function removalLetter(
  actions: CalendarActions,
  event: JsonObject,
): Promise<SchedulingLetter | undefined> {
  const own = (await actions.identities()).map(participantAddress)
  const guests = participantsOf(event)
  if (event.isOrigin === false) {
    const guest = guests.find((each) => own.includes(participantAddress(each)))
    return guest && answerLetter(actions, event, guest, 'declined').prepare()
  }
  const to = guests.filter((guest) => !isHost(guest)).map(participantAddress)
  const told = to.filter((each) => each !== '' && !own.includes(each))
  if (told.length === 0) return undefined
  const cancelled = { ...event, status: 'cancelled', sequence: Number(event.sequence ?? 0) + 1 }
  const from = address(event.organizerCalendarAddress)
  const letter = { method: 'CANCEL', from, to: told, word: 'Cancelled', event: cancelled } as const
  return new SchedulingLetter(actions.calendars, letter).prepare()
}
