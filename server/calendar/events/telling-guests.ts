import type { JsonObject } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { same } from '../../lib/revision.ts'
import { participantsOf } from '../entries/calendar-records.ts'
import { address, participantAddress } from '../entries/guest-address.ts'
import { isHost, isPassedOver, reachingAll } from '../entries/series-guests.ts'
import { type CalendarActions, EVENT_WORDS, type Snapshot } from '../writing/calendar-actions.ts'

/** What guests do not see: nobody gets mail about it. */
const OF_ORGANIZER_ALONE = ['calendarIds', 'freeBusyStatus', 'alerts', 'useDefaultAlerts']
/** So many guests the main peer writes to. */
const MOST_INVITED = 99

/** Decides whether guests hear of a change, and sees to it that the mail server passes over none of them. */
export class TellingGuests {
  readonly #actions: CalendarActions

  constructor(actions: CalendarActions) {
    this.#actions = actions
  }

  /** Whether the mail server writes to the guests: when that is wanted and allowed, and they see what has `changed`. */
  notifying(
    { notifyParticipants }: { notifyParticipants: unknown },
    base: JsonObject | undefined,
    desired: JsonObject,
    changed?: JsonObject,
  ): JsonObject {
    const stored = participantsOf(base ?? {})
    if (stored.length > 0 && typeof notifyParticipants !== 'boolean')
      throw new Failure(400, 'EVENT_NOTIFICATION_CHOICE', 'Choose whether to notify participants of this change.')
    const guests = [...stored, ...participantsOf(desired)]
    const isSeen = !changed || Object.keys(changed).some((name) => !OF_ORGANIZER_ALONE.includes(name))
    const sendSchedulingMessages = guests.length > 0 && notifyParticipants === true && isSeen
    if (!sendSchedulingMessages) return { sendSchedulingMessages }

    const { isMainPeer, connection } = this.#actions.calendars
    if (isMainPeer && new Set(guests.filter((guest) => !isHost(guest)).map(participantAddress)).size > MOST_INVITED)
      throw new Failure(
        400,
        'TOO_MANY_GUESTS',
        `This server sends invitations to at most ${MOST_INVITED} guests. Invite fewer, or save without notifying them.`,
      )
    const { sending, sendRecipientAllowlist: allowed } = connection.server
    if (sending !== true)
      throw new Failure(403, 'SENDING_DISABLED', 'Participant notifications are not enabled for this connection.')
    const organizer = address(base?.organizerCalendarAddress)
    const recipients = [...guests.map(participantAddress), ...(organizer ? [organizer] : [])]
    if (allowed && !recipients.every((recipient) => allowed.includes(recipient)))
      throw new Failure(
        403,
        'RECIPIENT_RESTRICTED',
        'This test connection can notify only its configured disposable recipients.',
      )
    return { sendSchedulingMessages }
  }

  /**
   * Whom a change leaves out hears of it only when the event, as the mail server holds it before, expects a reply: that
   * takes a write of its own.
   */
  async reaching(leaving: JsonObject[], base: JsonObject, snapshot: Snapshot): Promise<Snapshot> {
    if (base.isOrigin !== true || !leaving.some(isPassedOver)) return snapshot
    return this.prepare(
      base,
      reachingAll(base, await this.#actions.withExceptions(base, {}, snapshot), { leaving }),
      snapshot,
    )
  }

  /** A first write, of which nobody is told, so that the one after it reaches all. */
  async prepare({ id }: JsonObject, patch: JsonObject, snapshot: Snapshot): Promise<Snapshot> {
    const written = this.#actions.written(snapshot, { sendSchedulingMessages: false })
    const { state } = await this.#actions.update(written, String(id), patch, EVENT_WORDS)
    return { ...snapshot, state: String(state) }
  }

  /**
   * Writes what the mail server has told the guests and does not keep itself: the number of the version in which it told of
   * one date, and what they had answered before it invited them anew.
   */
  async keepTold(told: JsonObject, saved: JsonObject, state: string): Promise<void> {
    // Somebody may have answered anew by now.
    if (!same({ ...saved, ...told }, saved)) await this.prepare(saved, told, { state, list: [saved] }).catch(() => {})
  }
}
