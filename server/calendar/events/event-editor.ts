import type { EventActionResult, EventEditorView, EventTarget } from '../../../shared/calendar/calendar.ts'
import { overrideAt, overridesOf, withoutOccurrenceReminders } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { type Check, isAnything, oneOf, optional, record } from '../../../shared/lib/record.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { destroyObject } from '../../jmap/object-write.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision, revisionOf } from '../../lib/revision.ts'
import { defaultsUnavailable } from '../entries/calendar-alerts.ts'
import { isSeries, participantsOf } from '../entries/calendar-records.ts'
import { participantAddress } from '../entries/guest-address.ts'
import {
  notifyingAllGuests,
  withNextSequence,
  withoutLoneOrganizer,
  withRepliesFrom,
} from '../entries/series-guests.ts'
import { areGuestsStored, attendeePatch } from '../guests/calendar-attendees.ts'
import { updateOwnCopy } from '../guests/own-copy.ts'
import { isLocalTime } from '../local-time.ts'
import { eventGone, isCalendarId } from '../reading/calendars.ts'
import { removeChangedDay } from '../reading/changed-days.ts'
import { differences } from '../reading/event-changes.ts'
import { exceptionsAfterChange, exceptionWith } from '../recurrence/series-exceptions.ts'
import { isInRange } from '../recurrence/this-and-future.ts'
import {
  endsSeries,
  hasFutureOccurrence,
  isUnscheduled,
  messageToGroups,
  removalMessage,
  seriesEndMessage,
} from '../scheduling/scheduling-mail.ts'
import {
  CalendarActions,
  EVENT_WRITE_FAILURES,
  eventChanged,
  eventUncertain,
  isReplyRejected,
  memberIds,
  type Snapshot,
} from '../writing/calendar-actions.ts'
import { readSeparateDay, separateDay, storeSeparateDay } from '../writing/separate-day.ts'
import { editable, eventFields } from './event-fields.ts'
import { GuestNotifications } from './guest-notifications.ts'

/**
 * The part of a request that identifies the event and the kind of change. `eventFields` validates the rest, with its
 * own messages.
 */
interface Change extends Omit<EventTarget, 'notifyParticipants'> {
  kind: 'save' | 'delete'
  notifyParticipants: unknown
  reminder: unknown
  attendees: unknown
  timeOnly: unknown
}

const isChangeOf = record<Change>({
  kind: oneOf('save', 'delete'),
  id: optional(isCalendarId),
  uid: isCalendarId,
  revision: isAnything as Check<string | undefined>,
  scope: oneOf('series', 'occurrence'),
  selectionId: isAnything as Check<string | undefined>,
  recurrenceId: isAnything as Check<string | undefined>,
  notifyParticipants: isAnything,
  reminder: isAnything,
  attendees: isAnything,
  timeOnly: isAnything,
})
/** Mail servers list the occurrences of at most one year in a response. */
const HALF_YEAR_DAYS = 179
const NEW_UID = /^urn:uuid:[0-9a-f-]{36}$/

function isChange(action: unknown): action is Change & JsonObject {
  if (!isChangeOf(action)) return false
  const { kind, id, uid, revision, scope, selectionId, recurrenceId } = action
  if (scope === 'occurrence' && !(isCalendarId(selectionId) && isLocalTime(recurrenceId))) return false
  return id ? isRevision(revision) : kind === 'save' && NEW_UID.test(uid)
}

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
const MAX_ATTEMPTS = 4
const SERIES_ONLY_MEMBERS = ['calendarIds', 'privacy', 'isDraft', 'recurrenceRule', 'recurrenceOverrides']

interface Update {
  snapshot: Snapshot
  options: JsonObject
  /** The occurrence as it should be listed afterwards, if its reminders change. */
  remindedOccurrence?: JsonObject
  /** What the change removes for its guests or for the user. Tavro may have to notify the others itself. */
  removed?: JsonObject
  /** The organizer sets the status of what is `removed` to "cancelled". Stalwart would send that as an invitation. */
  isCanceled?: boolean
  /** The mail server has refused to notify anyone of this change. */
  isNotificationRefused?: boolean
}

const wantsDefaults = ({ reminder }: JsonObject) => isObject(reminder) && reminder.mode === 'default'

/** Reads events for the editor of the page, and saves its changes. */
export class EventEditor {
  readonly #actions: CalendarActions
  readonly #guests: GuestNotifications

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#actions = new CalendarActions(connection, accountId)
    this.#guests = new GuestNotifications(this.#actions)
  }

  /** `requestedId` is empty for an event that was just created, since the page only knows its UID. */
  async editor(
    requestedId: unknown,
    expected: { uid: string; recurrenceId: string; scope: string },
  ): Promise<EventEditorView> {
    const { uid, recurrenceId, scope: requestedScope } = expected
    const isValidScope = requestedScope === 'series' || requestedScope === 'occurrence'
    const selectionId = requestedId === '' && NEW_UID.test(uid) ? await this.#idOf(uid) : requestedId
    if (selectionId === undefined)
      throw new Failure(404, 'EVENT_MISSING', 'This event is not in the calendar yet. Save it again.')
    if (
      !isCalendarId(selectionId) ||
      !isCalendarId(uid) ||
      !isValidScope ||
      (recurrenceId && !isLocalTime(recurrenceId))
    )
      throw new Failure(400, 'INVALID_EVENT', 'Choose an event to edit.')
    const { calendars } = this.#actions
    this.#actions.expectRights()
    const { row, base } = await this.#actions.readSelected(selectionId, expected)
    if (!row) throw eventGone()
    if (row.uid !== uid || (row.recurrenceId ?? '') !== recurrenceId || base?.uid !== uid) throw eventChanged()
    if (base['@type'] === 'Task') throw isTask()
    await this.#actions.checkRights(base)

    const scope = requestedScope === 'occurrence' && row.recurrenceId ? 'occurrence' : 'series'
    const fields = editable(scope === 'occurrence' ? row : base)
    if (!fields.start || !fields.end)
      throw new Failure(
        422,
        'EVENT_TIME_UNAVAILABLE',
        'This event has an unreadable date or time on the server. Repair its calendar data before editing it here.',
      )
    return {
      id: String(base.id),
      uid,
      revision: this.#actions.revisionOf(base),
      selectionId,
      scope,
      recurrenceId: scope === 'occurrence' ? String(row.recurrenceId) : null,
      recurring: isSeries(base),
      scheduled: participantsOf(base).length > 0,
      notificationsAvailable: calendars.connection.server.sending === true,
      fields: { ...fields, reminderDefaultsAvailable: !calendars.isStalwart && scope === 'series' },
    }
  }

  /**
   * Creates, changes or deletes an event or one occurrence. A repeated request finds what the first one did.
   *
   * Guests may respond at the same moment. Since guests and exceptions can only be written as a whole, the change then
   * has to be computed again from their responses, while `guardedWrite` would only send it again. Nobody has been
   * notified at that point. If anything else has changed, the next attempt fails as well.
   */
  async save(action: unknown): Promise<EventActionResult> {
    for (let attempt = 1; attempt < MAX_ATTEMPTS; attempt++) {
      try {
        return await this.#save(action)
      } catch (error) {
        if (!(error instanceof Failure && error.code === eventChanged().code)) throw error
      }
    }
    return this.#save(action)
  }

  async #save(action: unknown): Promise<EventActionResult> {
    if (!isChange(action)) throw new Failure(400, 'INVALID_EVENT', 'Reload the event before changing it.')
    const result = await this.#write(action)
    // The change itself is complete, so this must not report it as failed.
    if (action.notifyParticipants === true) await updateOwnCopy(this.#actions, action.uid).catch(() => {})
    return result
  }

  async #write(action: Change & JsonObject): Promise<EventActionResult> {
    const { calendars } = this.#actions
    const isNew = action.id === undefined
    const mayUseDefaults = !calendars.isStalwart || (isNew && this.#actions.hasOwnReminders)
    if (!mayUseDefaults && wantsDefaults(action)) throw defaultsUnavailable()
    if (isNew) {
      if (action.scope !== 'series') throw eventChanged()
      eventFields(action)
    }
    this.#actions.expectRights()
    const { id, snapshot } = await this.#readStored(action)
    const base = snapshot.list.find((event) => event.id === id)
    if (base && base.uid !== action.uid) throw eventChanged()
    if (base?.['@type'] === 'Task') throw isTask()
    if (!base) {
      if (isNew) return this.#create(action)
      if (action.kind === 'save') throw eventChanged()
      return { id: action.id!, unchanged: true }
    }
    // The first attempt may have added the user as the owner.
    const change = isNew && areGuestsStored(action.attendees, base) ? { ...action, attendees: undefined } : action
    if (change.scope === 'occurrence') return this.#changeOccurrence(change, base, snapshot)
    return change.kind === 'delete' ? this.#delete(change, base, snapshot) : this.#change(change, base, snapshot)
  }

  /** A new event may already exist, if the response to a first attempt never arrived. */
  async #readStored({ id: knownId, uid }: Change): Promise<{ id: string | undefined; snapshot: Snapshot }> {
    if (knownId !== undefined) return { id: knownId, snapshot: await this.#actions.snapshot(knownId) }
    const id = await this.#idOf(uid)
    return { id, snapshot: id === undefined ? { state: '', list: [] } : await this.#actions.snapshot(id) }
  }

  async #idOf(uid: string): Promise<string | undefined> {
    const args = { filter: { uid }, expandRecurrences: false, limit: 2 }
    const { ids } = await this.#actions.calendars.call('CalendarEvent/query', args)
    if (!Array.isArray(ids) || ids.length > 1) throw eventChanged()
    return ids[0]
  }

  async #create(action: Change & JsonObject): Promise<EventActionResult> {
    if (action.timeOnly !== undefined) throw reviewRequired()
    const desired = await this.#desired(action, {})
    await this.#actions.checkRights(undefined, memberIds(desired))
    const options = this.#guests.writeOptions(action, undefined, desired)
    const filled = Object.entries(desired).filter(([, value]) => value !== null && value !== '')
    const event = {
      ...{ '@type': 'Event', uid: action.uid, ...Object.fromEntries(filled) },
      ...(wantsDefaults(action) && { useDefaultAlerts: true }),
    }
    const { id } = await this.#actions.create(event, options, EVENT_WRITE_FAILURES)
    const { saved } = await this.#readBack(id, action.uid)
    const result = this.#verify(id, saved, desired)
    if (options.sendSchedulingMessages) await (await messageToGroups(this.#actions, saved, 'REQUEST'))?.send()
    return result
  }

  async #change(action: Change & JsonObject, base: JsonObject, snapshot: Snapshot): Promise<EventActionResult> {
    const { isStalwart } = this.#actions.calendars
    // Phones create events without a title, which can be moved nevertheless.
    const title = action.timeOnly ? 'Event' : action.title
    const requested = await this.#desired({ ...action, title }, base)
    if (action.timeOnly !== undefined) {
      const isPlain = !isSeries(base) && participantsOf(base).length === 0
      if (action.timeOnly !== true || !isPlain) throw reviewRequired()
    }
    const { start, duration, timeZone, showWithoutTime } = requested
    const desired = action.timeOnly
      ? { start, duration, timeZone, showWithoutTime, calendarIds: base.calendarIds }
      : requested
    const patch = differences(base, desired, isStalwart)
    if (Object.keys(patch).length === 0) return { id: String(base.id), unchanged: true }
    if (action.id === undefined || this.#actions.revisionOf(base) !== action.revision) throw eventChanged()
    await this.#actions.checkRights(base, memberIds(desired))
    this.#actions.checkReminders(patch, base)
    const options = this.#guests.writeOptions(action, base, desired, patch)
    // These may be equivalent to the stored ones, but would have another meaning after the change: exceptions that
    // repeat the values of the series, and the end of the rule of a series that becomes all-day.
    const { recurrenceOverrides, recurrenceRule } = desired
    const rewritten = {
      ...patch,
      ...(recurrenceOverrides === null && { recurrenceOverrides }),
      ...(patch.showWithoutTime === true && recurrenceRule !== undefined && { recurrenceRule }),
    }
    const change = await this.#actions.withExceptions(base, rewritten, snapshot)
    const staying = participantsOf({ ...base, ...patch }).map(participantAddress)
    const leaving = participantsOf(withoutLoneOrganizer(base)).filter(
      (guest) => !staying.includes(participantAddress(guest)),
    )
    const prepared = options.sendSchedulingMessages
      ? await this.#guests.prepareTimeZone(base, change, await this.#guests.prepareRemoval(leaving, base, snapshot))
      : snapshot
    const isCanceled = this.#isCanceled({ ...base, ...change })
    const withoutGuests = leaving.length > 0 ? { ...base, participants: { ...leaving } } : undefined
    const removed = isCanceled ? { ...base, ...patch, participants: base.participants } : withoutGuests
    return this.#update(action, base, change, { snapshot: prepared, options, removed, isCanceled })
  }

  async #delete(action: Change, base: JsonObject, snapshot: Snapshot): Promise<EventActionResult> {
    const id = String(base.id)
    if (action.timeOnly !== undefined) throw reviewRequired()
    if (this.#actions.revisionOf(base) !== action.revision) throw eventChanged()
    await this.#actions.checkRights(base, memberIds(base), true)
    if (base.recurrenceId) await this.#checkAlone(base, snapshot)
    const options = this.#guests.writeOptions(action, base, {})
    const notifiesGuests = options.sendSchedulingMessages === true
    const isNotifiedByUs = notifiesGuests && (await isUnscheduled(this.#actions, base))
    const isNotifiedByServer = notifiesGuests && !isNotifiedByUs
    const message = isNotifiedByUs
      ? await removalMessage(this.#actions, base)
      : await (isNotifiedByServer ? messageToGroups(this.#actions, base, 'CANCEL') : undefined)
    const prepared = isNotifiedByServer
      ? await this.#guests.prepareRemoval(participantsOf(base), base, snapshot)
      : snapshot
    const writeTarget = this.#actions.writeTarget(
      prepared,
      isNotifiedByUs ? { sendSchedulingMessages: false } : options,
    )
    const removal = destroyObject(this.#actions.calendars.connection, writeTarget, id, EVENT_WRITE_FAILURES)
    await (message ? removal.catch(ignoreMissingResponse) : removal)
    const { saved } = await this.#actions.readBack(id, eventUncertain)
    if (saved) throw eventUncertain()
    await message?.send()
    return { id }
  }

  /**
   * Throws if the user was invited to several single occurrences. Stalwart stores them as one event, and can only
   * remove all of them.
   */
  async #checkAlone(base: JsonObject, { state }: Snapshot): Promise<void> {
    const day = Temporal.PlainDate.from(String(base.start).slice(0, 10))
    const span: [string, string] = [
      String(day.subtract({ days: HALF_YEAR_DAYS })),
      String(day.add({ days: HALF_YEAR_DAYS })),
    ]
    for await (const date of this.#actions.occurrencesBetween(base, span, 'UTC', state, eventChanged))
      if (date.recurrenceId)
        throw new Failure(
          409,
          'EVENT_NOT_ALONE',
          'Your calendar server would also remove another occurrence of the same series. Decline this one instead, or remove it in another program.',
        )
  }

  async #changeOccurrence(
    action: Change & JsonObject,
    base: JsonObject,
    snapshot: Snapshot,
  ): Promise<EventActionResult> {
    const { calendars } = this.#actions
    const { kind, selectionId } = action
    const id = String(base.id)
    const recurrenceId = String(action.recurrenceId)
    const before = overrideAt(base, recurrenceId)
    if (kind === 'delete' && before?.excluded === true) return { id, unchanged: true }
    const change = revisionOf(action).slice(0, 16)
    if (kind === 'save' && (await readSeparateDay(this.#actions, base, recurrenceId, eventChanged, change)))
      return { id, unchanged: true }
    const { state, row: occurrence } = await calendars.readListed(String(selectionId), { uid: base.uid, recurrenceId })
    const isExpected =
      occurrence?.uid === base.uid &&
      occurrence?.recurrenceId === recurrenceId &&
      (occurrence?.baseEventId ?? occurrence?.id) === id
    if (!occurrence || !isExpected || !(await calendars.areSame([id], snapshot.state, state))) throw eventChanged()
    if (action.timeOnly !== undefined) throw reviewRequired()

    const desired = kind === 'save' ? await this.#desired(action, occurrence) : {}
    const fields = differences(occurrence, desired, calendars.isStalwart)
    if (kind === 'save' && Object.keys(fields).length === 0) return { id, unchanged: true }
    if (this.#actions.revisionOf(base) !== action.revision) throw eventChanged()
    if (SERIES_ONLY_MEMBERS.some((name) => name in fields))
      throw new Failure(400, 'EVENT_SERIES_FIELD', 'Calendar, privacy and repeat settings apply to the entire series.')
    await this.#actions.checkRights(base, memberIds(base), kind === 'delete')
    this.#actions.checkReminders(fields, occurrence)
    const options = this.#guests.writeOptions(action, base, desired, kind === 'save' ? fields : undefined)
    const series = await this.#actions.inSingleZone(base, state)
    if (isInRange(series, recurrenceId)) throw changedWithFollowing()
    // Stalwart would show a changed day in place of its series.
    const isAllDay = base.showWithoutTime === true || desired.showWithoutTime === true
    const isSeparated = kind === 'save' && calendars.isStalwart && isAllDay && participantsOf(base).length === 0
    if (isSeparated) {
      // Listed occurrences don't contain these.
      const { keywords, color } = base
      const day = separateDay(base, { keywords, color, ...occurrence, ...desired, recurrenceId }, change)
      await storeSeparateDay(this.#actions, day, fields, EVENT_WRITE_FAILURES)
    }
    const isRemoved = kind === 'delete' || isSeparated
    const removal = isRemoved ? await removeChangedDay(calendars, base, occurrence) : undefined
    if (removal === 'changed') throw eventChanged()
    if (removal) return { id }

    // Includes the start, because some servers drop an exception that changes only reminders.
    const members = 'alerts' in fields && !('start' in fields) ? { start: occurrence.start, ...fields } : fields
    const exception = isRemoved
      ? { ...before, excluded: true }
      : exceptionWith(series, occurrence, members, calendars.isStalwart)
    // When the organizer deletes an occurrence, guests receive the whole series again.
    const isSeriesSent = kind === 'delete' && base.isOrigin === true
    const exceptions = isSeriesSent ? exceptionsAfterChange(series, {}, calendars.isStalwart) : overridesOf(series)
    const withException = (patch: JsonObject): JsonObject => ({
      recurrenceOverrides: { ...exceptions, [recurrenceId]: patch },
    })
    const remindedOccurrence =
      'alerts' in desired && !isSeparated ? { ...occurrence, ...desired, recurrenceId } : undefined
    // A changed occurrence is read with the rule and the exceptions of its series.
    const { recurrenceRule: _, recurrenceOverrides: __, ...single } = occurrence
    const isCanceled = kind === 'save' && this.#isCanceled({ ...single, ...fields, isOrigin: base.isOrigin })
    // Stalwart notifies only guests without a response about a new exception. So it is first created without changes.
    const isFirstChange =
      kind === 'save' && !before && !isCanceled && calendars.isStalwart && options.sendSchedulingMessages === true
    const unchangedException = isFirstChange
      ? withException(exceptionWith(series, occurrence, { start: occurrence.start }, true))
      : {}
    const prepared = isFirstChange ? await this.#guests.writeSilently(base, unchangedException, snapshot) : snapshot
    const isDeclined = kind === 'delete' && base.isOrigin === false
    return this.#update(action, { ...base, ...unchangedException }, withException(exception), {
      ...{ snapshot: prepared, options, remindedOccurrence, isCanceled },
      removed: isDeclined || isCanceled ? { ...base, start: occurrence.start, recurrenceId } : undefined,
    })
  }

  /** Whether the guests of a changed event have to be told that it doesn't take place. */
  #isCanceled(changed: JsonObject): boolean {
    const { isOrigin, status } = changed
    const isOwn = this.#actions.calendars.isStalwart && isOrigin === true
    if (!isOwn || status !== 'cancelled') return false
    const exceptions = Object.values(overridesOf(changed)).filter(isObject)
    return !exceptions.some((exception) => exception.status === 'confirmed') && hasFutureOccurrence(changed)
  }

  async #desired(action: Change & JsonObject, stored: JsonObject): Promise<JsonObject> {
    const fields = eventFields(action, stored)
    const desired = { ...fields, ...(await attendeePatch(this.#actions, action, stored)) }
    if (!this.#actions.calendars.isStalwart) return desired
    const { useDefaultAlerts, alerts, ...kept } = desired as JsonObject
    // Stalwart copies the default reminders of the calendar into a new event. After that, they belong to the event.
    return useDefaultAlerts || alerts === undefined ? kept : { ...kept, alerts }
  }

  /** Writes a change, checks what was saved, and notifies those whom the mail server does not notify. */
  async #update(action: Change, base: JsonObject, change: JsonObject, update: Update): Promise<EventActionResult> {
    const { snapshot, options, remindedOccurrence, removed, isCanceled = false, isNotificationRefused = false } = update
    const notifiesGuests = options.sendSchedulingMessages === true
    const isEnding = notifiesGuests && !isCanceled && endsSeries(this.#actions, base, change)
    const needsOwnMessage = isCanceled || isEnding
    const isFirst =
      notifiesGuests && !needsOwnMessage && (isNotificationRefused || (await isUnscheduled(this.#actions, base)))
    const patch = notifiesGuests && !isCanceled ? notifyingAllGuests(base, change, { isFirst }) : change
    const isRemovedByUs = notifiesGuests && (needsOwnMessage || isFirst) && removed !== undefined
    const isRepliedByUs = isRemovedByUs && base.isOrigin === false
    const messageToRemoved = () => {
      if (!notifiesGuests || !removed) return undefined
      return isRemovedByUs ? removalMessage(this.#actions, removed) : messageToGroups(this.#actions, removed, 'CANCEL')
    }
    const notification =
      isEnding && base.isOrigin === true ? seriesEndMessage(this.#actions, { ...base, ...patch }) : messageToRemoved()
    const message = await notification?.catch((error) => {
      if (error.code !== 'INVITATION_UNTOLD') throw error
      throw isCanceled ? cancellationUnavailable() : notificationUnavailable()
    })
    const { isStalwart } = this.#actions.calendars
    const id = String(base.id)
    const writeTarget = {
      ...this.#actions.writeTarget(
        snapshot,
        isCanceled || isNotificationRefused || isRepliedByUs ? { sendSchedulingMessages: false } : options,
      ),
      basis: { reread: () => this.#stateIfUnaffected(base, patch) },
    }
    let isUnpassableReply = false
    const rejected = (error: JsonObject) => {
      isUnpassableReply = base.isOrigin === false && isReplyRejected(error)
      return EVENT_WRITE_FAILURES.rejected(error)
    }
    // If this fails, the guests are notified all the same.
    if (notifiesGuests && !needsOwnMessage) await this.#guests.removeTimeZones(base).catch(() => {})
    const updated = this.#actions.update(writeTarget, id, patch, { ...EVENT_WRITE_FAILURES, rejected })
    const outcome = await (message ? updated.catch(ignoreMissingResponse) : updated).catch((error) => {
      if (!isUnpassableReply || !removed || isNotificationRefused) throw error
    })
    if (!outcome) return this.#update(action, base, change, { ...update, isNotificationRefused: true })
    const { saved, state } = await this.#readBack(id, action.uid)
    const expected = Object.fromEntries(
      COMPARED_MEMBERS.map((name) => [name, name in patch ? patch[name] : (base[name] ?? null)]),
    )
    const notified = isFirst
      ? withRepliesFrom({ ...base, ...notifyingAllGuests(base, change) }, saved)
      : withNextSequence(saved, base)
    try {
      const result = remindedOccurrence
        ? await this.#verifyReminders(saved, expected, remindedOccurrence, state)
        : this.#verify(id, saved, expected, outcome instanceof Failure ? outcome : undefined)
      await message?.send()
      if (notifiesGuests && !needsOwnMessage)
        await (await messageToGroups(this.#actions, { ...saved, ...notified }, 'REQUEST'))?.send()
      return result
    } finally {
      const isOccurrence = action.scope === 'occurrence' && action.kind === 'save'
      if (notifiesGuests && base.isOrigin === true && (isFirst || (isStalwart && isOccurrence)))
        await this.#guests.storeNotified(notified, saved, state)
    }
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
  ): Promise<EventActionResult> {
    const listed = await this.#actions.verifyOccurrence(saved, occurrence, state)
    if (!this.#actions.holds(listed, { alerts: occurrence.alerts })) throw eventUncertain()
    const [savedRest, expectedRest] = [saved, expected].map((event) =>
      withoutOccurrenceReminders(event, String(occurrence.recurrenceId)),
    ) as [JsonObject, JsonObject]
    return this.#verify(String(saved.id), savedRest, expectedRest)
  }

  /** Returns the current state if a change can still be written, since nothing that it replaces has changed. */
  async #stateIfUnaffected(before: JsonObject, change: JsonObject): Promise<string | undefined> {
    const { list, state } = await this.#actions.snapshot(String(before.id))
    const [current] = list
    if (!current || this.#actions.revisionOf(current) !== this.#actions.revisionOf(before)) return undefined
    const replaced = Object.fromEntries(Object.keys(change).map((name) => [name, before[name] ?? null]))
    return this.#actions.holds(current, replaced) ? state : undefined
  }

  async #readBack(id: string, uid: string): Promise<{ saved: JsonObject; state: string }> {
    const { saved, state } = await this.#actions.readBack(id, eventUncertain)
    if (saved?.uid !== uid) throw eventUncertain()
    return { saved, state }
  }

  #verify(id: string, saved: JsonObject, expected: JsonObject, failure = notPreserved()): EventActionResult {
    if (this.#actions.holds(saved, expected)) return { id }
    throw failure
  }
}

const isTask = () => new Failure(400, 'EVENT_IS_TASK', 'Open this item as a task.')
const reviewRequired = () =>
  new Failure(409, 'EVENT_REVIEW_REQUIRED', 'Review this event in the editor before changing its time.')

const changedWithFollowing = () =>
  new Failure(
    422,
    'EVENT_OCCURRENCE_UNAVAILABLE',
    'Another program has changed this and all following occurrences together. Change them there, or change the entire series here.',
  )

/** Stalwart sends a cancellation only for deleted events, and Tavro only from the organizer's own mailbox. */
const cancellationUnavailable = () =>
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
