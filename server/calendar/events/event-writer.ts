import type { EventActionResult } from '../../../shared/calendar/calendar.ts'
import { withoutOccurrenceReminders } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { destroyObject } from '../../jmap/object-write.ts'
import { Failure } from '../../lib/failure.ts'
import { participantsOf } from '../entries/calendar-records.ts'
import { notifyingAllGuests, withNextSequence, withRepliesFrom } from '../entries/series-guests.ts'
import {
  endsSeries,
  isAnsweredGroupMeeting,
  isUnscheduled,
  messageToGroups,
  occurrenceMessage,
  removalMessage,
  seriesEndMessage,
} from '../scheduling/scheduling-mail.ts'
import type { SchedulingMessage } from '../scheduling/scheduling-message.ts'
import type { CalendarActions, Snapshot } from '../writing/calendar-actions.ts'
import { EVENT_WRITE_FAILURES, eventUncertain, isReplyRejected, replyRejected } from '../writing/event-failures.ts'
import type { GuestNotifications } from './guest-notifications.ts'

/** The members that are compared after a change. The mail server may set others by itself. */
const COMPARED_MEMBERS = [
  'title',
  'start',
  'duration',
  'timeZone',
  'showWithoutTime',
  'calendarIds',
  'description',
  'privacy',
  'status',
  'descriptionContentType',
  'locations',
  'freeBusyStatus',
  'isDraft',
  'recurrenceRule',
  'recurrenceOverrides',
  'alerts',
  'useDefaultAlerts',
]

/** What has to be considered when a change is written. */
export interface EventUpdate {
  snapshot: Snapshot
  notifiesGuests: boolean
  /** What the change removes for its guests or for the user. */
  removed?: JsonObject | undefined
  /** The organizer deletes an occurrence, or sets the status of what is `removed` to "cancelled". */
  isCanceled?: boolean
  /** The occurrence as it should be listed afterwards, if the change concerns only this one, which remains. */
  occurrence?: JsonObject
  /** Whether the reminders of the occurrence change. */
  hasNewReminders?: boolean
}

/**
 * Who notifies the other participants of a change:
 * - "server": The mail server notifies everyone.
 * - "first": It has never notified anyone of this event, which came from a file, for example. So it invites the guests,
 *   but Tavro notifies those for whom the event is removed.
 * - "occurrence": As "first", but the guests have already replied. So Tavro asks them only about the changed occurrence.
 * - "cancellation": Tavro does, because Stalwart would invite the guests to the canceled event.
 * - "end": Tavro does, because Stalwart sends nothing when no occurrence of a series is left.
 * - "none": Nobody is notified.
 */
type Notification = 'server' | 'first' | 'occurrence' | 'cancellation' | 'end' | 'none'

/** Writes events, checks what the mail server has saved, and notifies those whom it leaves out. */
export class EventWriter {
  readonly #actions: CalendarActions
  readonly #guests: GuestNotifications
  /** The message about a change that was written, until it has been sent. */
  unsentMessage: SchedulingMessage | undefined

  constructor(actions: CalendarActions, guests: GuestNotifications) {
    this.#actions = actions
    this.#guests = guests
  }

  /** Stores a new event. `expected` are the members that it must have afterwards. */
  async create(event: JsonObject, expected: JsonObject, notifiesGuests: boolean): Promise<EventActionResult> {
    const options = { sendSchedulingMessages: notifiesGuests }
    const { id } = await this.#actions.create(event, options, EVENT_WRITE_FAILURES)
    const { saved } = await this.#readBack(id, event)
    this.#verify(saved, expected)
    if (notifiesGuests) await this.#inviteGroups(saved)
    return { id }
  }

  async remove(event: JsonObject, snapshot: Snapshot, notifiesGuests: boolean): Promise<EventActionResult> {
    const id = String(event.id)
    const notification = await this.#notificationOf(event, { notifiesGuests })
    const message = await this.#messageToRemoved(event, notification)
    const isSentByServer = notification === 'server'
    const prepared = isSentByServer
      ? await this.#guests.prepareRemoval(participantsOf(event), event, snapshot)
      : snapshot
    const writeTarget = this.#actions.writeTarget(prepared, { sendSchedulingMessages: isSentByServer })
    const removal = destroyObject(this.#actions.calendars.connection, writeTarget, id, EVENT_WRITE_FAILURES)
    await (message ? removal.catch(ignoreMissingResponse) : removal)
    this.unsentMessage = message
    const { saved } = await this.#actions.readBack(id, eventUncertain)
    if (saved) throw eventUncertain()
    await this.#sendMessage()
    return { id }
  }

  async update(base: JsonObject, change: JsonObject, update: EventUpdate): Promise<EventActionResult> {
    const notification = await this.#notificationOf(base, update, change)
    return this.#update(base, change, update, notification).catch((error) => {
      if (!(error instanceof Failure && error.code === replyRejected().code)) throw error
      return this.#update(base, change, update, 'first')
    })
  }

  async #notificationOf(
    base: JsonObject,
    { notifiesGuests, isCanceled, occurrence }: Pick<EventUpdate, 'notifiesGuests' | 'isCanceled' | 'occurrence'>,
    change?: JsonObject,
  ): Promise<Notification> {
    if (!notifiesGuests) return 'none'
    if (isCanceled) return 'cancellation'
    if (change && endsSeries(this.#actions, base, change)) return 'end'
    if (!(await isUnscheduled(this.#actions, base))) return 'server'
    return occurrence && isAnsweredGroupMeeting(this.#actions, base) ? 'occurrence' : 'first'
  }

  async #update(
    base: JsonObject,
    change: JsonObject,
    update: EventUpdate,
    notification: Notification,
  ): Promise<EventActionResult> {
    const { snapshot, removed, occurrence } = update
    const id = String(base.id)
    const isFirst = notification === 'first'
    const invitesGuests = isFirst || notification === 'server' || notification === 'occurrence'
    const patch = invitesGuests || notification === 'end' ? notifyingAllGuests(base, change, { isFirst }) : change
    const message = await this.#prepareMessage({ ...base, ...patch }, removed, notification)
    // If this fails, the guests are notified all the same.
    if (invitesGuests) await this.#guests.removeTimeZones(base).catch(() => {})

    const isReply = removed !== undefined && base.isOrigin === false
    const sendSchedulingMessages = notification === 'server' || (!isReply && (isFirst || notification === 'end'))
    const writeTarget = {
      ...this.#actions.writeTarget(snapshot, { sendSchedulingMessages }),
      basis: { reread: () => this.#stateIfUnaffected(base, patch) },
    }
    const rejected = (error: JsonObject) =>
      isReply && sendSchedulingMessages && isReplyRejected(error)
        ? replyRejected()
        : EVENT_WRITE_FAILURES.rejected(error)
    const write = this.#actions.update(writeTarget, id, patch, { ...EVENT_WRITE_FAILURES, rejected })
    const outcome = await (message ? write.catch(ignoreMissingResponse) : write)
    this.unsentMessage = message

    const { saved, state } = await this.#readBack(id, base)
    const expected = Object.fromEntries(
      COMPARED_MEMBERS.map((name) => [name, name in patch ? patch[name] : (base[name] ?? null)]),
    )
    const notified = isFirst
      ? withRepliesFrom({ ...base, ...notifyingAllGuests(base, change) }, saved)
      : withNextSequence(saved, base)
    try {
      if (occurrence && update.hasNewReminders) await this.#verifyReminders(saved, expected, occurrence, state)
      else this.#verify(saved, expected, outcome instanceof Failure ? outcome : undefined)
      await this.#sendMessage()
      const changed = { ...saved, ...notified }
      if (notification === 'occurrence') {
        this.unsentMessage = await occurrenceMessage(this.#actions, changed, String(occurrence?.recurrenceId))
        await this.#sendMessage()
      } else if (invitesGuests) await this.#inviteGroups(changed, occurrence?.recurrenceId)
      return { id }
    } finally {
      const isUnsaved = isFirst || (this.#actions.calendars.isStalwart && occurrence !== undefined)
      if (update.notifiesGuests && base.isOrigin === true && isUnsaved)
        await this.#guests.storeNotified(notified, saved, state)
    }
  }

  /** Prepares what Tavro itself sends about a change. Throws if that isn't possible, before anything is written. */
  async #prepareMessage(
    changed: JsonObject,
    removed: JsonObject | undefined,
    notification: Notification,
  ): Promise<SchedulingMessage | undefined> {
    try {
      if (notification === 'end' && changed.isOrigin === true) return await seriesEndMessage(this.#actions, changed)
      return removed && (await this.#messageToRemoved(removed, notification))
    } catch (error) {
      if (!(error instanceof Failure && error.code === 'INVITATION_UNTOLD')) throw error
      throw notification === 'cancellation' ? cancellationUnavailable() : notificationUnavailable()
    }
  }

  /** Prepares the message to those for whom an event is removed, as far as the mail server doesn't notify them. */
  async #messageToRemoved(removed: JsonObject, notification: Notification): Promise<SchedulingMessage | undefined> {
    if (notification === 'none') return undefined
    return notification === 'server'
      ? messageToGroups(this.#actions, removed, 'CANCEL')
      : removalMessage(this.#actions, removed)
  }

  async #sendMessage(): Promise<void> {
    await this.unsentMessage?.send()
    this.unsentMessage = undefined
  }

  async #inviteGroups(event: JsonObject, recurrenceId?: unknown): Promise<void> {
    this.unsentMessage = await messageToGroups(this.#actions, event, 'REQUEST', recurrenceId)
    await this.#sendMessage()
  }

  /**
   * Checks an occurrence whose reminders have changed. Servers store these differently, so the listed occurrence is
   * compared.
   */
  async #verifyReminders(
    saved: JsonObject,
    expected: JsonObject,
    occurrence: JsonObject,
    state: string,
  ): Promise<void> {
    const listed = await this.#actions.verifyOccurrence(saved, occurrence, state)
    if (!this.#actions.holds(listed, { alerts: occurrence.alerts })) throw eventUncertain()
    const [savedRest, expectedRest] = [saved, expected].map((event) =>
      withoutOccurrenceReminders(event, String(occurrence.recurrenceId)),
    ) as [JsonObject, JsonObject]
    this.#verify(savedRest, expectedRest)
  }

  /** Returns the current state if a change can still be written, since nothing that it replaces has changed. */
  async #stateIfUnaffected(before: JsonObject, change: JsonObject): Promise<string | undefined> {
    const { list, state } = await this.#actions.snapshot(String(before.id))
    const [current] = list
    if (!current || this.#actions.revisionOf(current) !== this.#actions.revisionOf(before)) return undefined
    const replaced = Object.fromEntries(Object.keys(change).map((name) => [name, before[name] ?? null]))
    return this.#actions.holds(current, replaced) ? state : undefined
  }

  async #readBack(id: string, { uid }: JsonObject): Promise<{ saved: JsonObject; state: string }> {
    const { saved, state } = await this.#actions.readBack(id, eventUncertain)
    if (!saved || saved.uid !== uid) throw eventUncertain()
    return { saved, state }
  }

  #verify(saved: JsonObject, expected: JsonObject, failure = notPreserved()): void {
    if (!this.#actions.holds(saved, expected)) throw failure
  }
}

/** Stalwart sends a cancellation only for deleted events, and Tavro only from the organizer's own mailbox. */
export const cancellationUnavailable = () =>
  new Failure(
    409,
    'EVENT_CANCELLATION_UNAVAILABLE',
    'Guests cannot be notified of this status in a shared calendar. Delete the event instead, which cancels it for them, too.',
  )

const notificationUnavailable = () =>
  new Failure(
    409,
    'EVENT_NOTIFICATION_UNAVAILABLE',
    'Nothing was changed, because your calendar cannot notify the other participants. Try again without notifying them, and write to them by email.',
  )

const notPreserved = () =>
  new Failure(
    409,
    'EVENT_UNVERIFIED',
    'The server accepted this change but did not preserve all event fields. Reload to inspect the result. Your edits are kept here.',
  )

/**
 * Continues after a write without a response. What was saved is checked next, and Tavro still has to send its own
 * messages.
 */
function ignoreMissingResponse(error: unknown): Failure {
  if (error instanceof Failure && error.code === eventUncertain().code) return error
  throw error
}
