import type { JsonObject } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { same } from '../../lib/revision.ts'
import { definedTzid } from '../conversion/icalendar-text.ts'
import { isSeries, participantsOf } from '../entries/calendar-records.ts'
import { address, participantAddress } from '../entries/guest-address.ts'
import { hasGuests, isIgnoredByServer, isOrganizer, notifyingAllGuests } from '../entries/series-guests.ts'
import { changeZone, formatLocalTime, isZone, localTime } from '../local-time.ts'
import { calendarDavOf, readFile } from '../reading/entry-files.ts'
import type { CalendarActions, Snapshot } from '../writing/calendar-actions.ts'
import { EVENT_WRITE_FAILURES } from '../writing/event-failures.ts'

/** Members that guests can't see, so they are not notified of changes. */
const PRIVATE_MEMBERS = ['calendarIds', 'freeBusyStatus', 'alerts', 'useDefaultAlerts']
/** Stalwart notifies at most this many guests. */
const MAX_NOTIFIED_GUESTS = 99

/** Decides whether guests are notified of a change, and makes sure that the mail server leaves out none of them. */
export class GuestNotifications {
  readonly #actions: CalendarActions

  constructor(actions: CalendarActions) {
    this.#actions = actions
  }

  /**
   * Whether guests are notified of a change: if the user wants that, and if `changed` has anything that guests can see.
   * Throws if they can't be.
   */
  areNotified(
    { notifyParticipants }: { notifyParticipants: unknown },
    base: JsonObject | undefined,
    desired: JsonObject,
    changed?: JsonObject,
  ): boolean {
    const stored = participantsOf(base ?? {})
    if (stored.length > 0 && typeof notifyParticipants !== 'boolean')
      throw new Failure(400, 'EVENT_NOTIFICATION_CHOICE', 'Choose whether to notify participants of this change.')
    const guests = [...stored, ...participantsOf(desired)]
    const isVisibleToGuests = !changed || Object.keys(changed).some((name) => !PRIVATE_MEMBERS.includes(name))
    if (guests.length === 0 || notifyParticipants !== true || !isVisibleToGuests) return false

    const { isStalwart, connection } = this.#actions.calendars
    if (
      isStalwart &&
      new Set(guests.filter((guest) => !isOrganizer(guest)).map(participantAddress)).size > MAX_NOTIFIED_GUESTS
    )
      throw new Failure(
        400,
        'TOO_MANY_GUESTS',
        `This server sends invitations to at most ${MAX_NOTIFIED_GUESTS} guests. Invite fewer, or save without notifying them.`,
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
    return true
  }

  /**
   * Makes sure that guests are notified when they are removed. Stalwart only does this if the stored event expects a
   * reply from them, so that may have to be written first.
   */
  async prepareRemoval(leaving: JsonObject[], base: JsonObject, snapshot: Snapshot): Promise<Snapshot> {
    if (base.isOrigin !== true || !leaving.some(isIgnoredByServer)) return snapshot
    return this.writeSilently(
      base,
      notifyingAllGuests(base, await this.#actions.withExceptions(base, {}, snapshot, true), { removed: leaving }),
      snapshot,
    )
  }

  /**
   * Removes the definitions of time zones that phones write into the file of an event. After a change over JMAP,
   * Stalwart would send damaged ones to the guests, and some of their programs ignore such a message.
   */
  async removeTimeZones(event: JsonObject): Promise<void> {
    const { calendars } = this.#actions
    if (!calendars.isStalwart || event.isOrigin !== true) return
    const file = await readFile(calendars, event)
    const { timeZones } = file.calendar
    if (timeZones.length === 0 || !timeZones.every((definition) => isZone(definedTzid(definition)))) return
    await calendarDavOf(calendars).replace({ ...file, calendar: { ...file.calendar, timeZones: [] } })
  }

  /**
   * Makes sure that guests get the new time zone of a series. Stalwart ignores it if the first occurrence starts at the
   * same moment, although others move when clocks change. So guests are first told that the series starts a second later,
   * which their programs don't show.
   */
  async prepareTimeZone(base: JsonObject, patch: JsonObject, snapshot: Snapshot): Promise<Snapshot> {
    const changed = { ...base, ...patch }
    const isIgnored = hasGuests(base) && isSeries(changed) && changesOnlyLaterOccurrences(base, changed)
    if (!isIgnored || !this.#actions.calendars.isStalwart) return snapshot
    const start = formatLocalTime(localTime(changed.start).add({ seconds: 1 }))
    return this.#write(base, notifyingAllGuests(base, { ...patch, start }), snapshot, true)
  }

  /** Writes a change without notifying anyone. Returns the snapshot with the new state. */
  writeSilently(event: JsonObject, patch: JsonObject, snapshot: Snapshot): Promise<Snapshot> {
    return this.#write(event, patch, snapshot, false)
  }

  async #write(
    { id }: JsonObject,
    patch: JsonObject,
    snapshot: Snapshot,
    sendSchedulingMessages: boolean,
  ): Promise<Snapshot> {
    const writeTarget = this.#actions.writeTarget(snapshot, { sendSchedulingMessages })
    const { state } = await this.#actions.update(writeTarget, String(id), patch, EVENT_WRITE_FAILURES)
    return { ...snapshot, state: String(state) }
  }

  /**
   * Stores what the mail server has sent to the guests, but not saved: the sequence number for the change to one
   * occurrence, and the responses that were reset to invite them again.
   */
  async storeNotified(notified: JsonObject, saved: JsonObject, state: string): Promise<void> {
    // This fails if a guest has responded in the meantime, whose response must not be overwritten.
    if (!same({ ...saved, ...notified }, saved))
      await this.writeSilently(saved, notified, { state, list: [saved] }).catch(() => {})
  }
}

const WEEKS_PER_YEAR = 53

/** Whether a series in another time zone begins at the same moment, but clocks change at other times there. */
function changesOnlyLaterOccurrences(
  { start, timeZone: from }: JsonObject,
  { start: after, timeZone: to }: JsonObject,
) {
  if (!isZone(from) || !isZone(to)) return false
  const keepsMoment = (weeks: number) => {
    const [before, moved] = [start, after].map((time) => formatLocalTime(localTime(time).add({ weeks })))
    return changeZone(before, from, to) === moved
  }
  return keepsMoment(0) && !Array.from({ length: WEEKS_PER_YEAR }, (_, weeks) => weeks).every(keepsMoment)
}
