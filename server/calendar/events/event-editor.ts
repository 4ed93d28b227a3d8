import type { EventActionResult, EventEditorView, EventTarget } from '../../../shared/calendar/calendar.ts'
import { overrideAt, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { type Check, isAnything, oneOf, optional, record } from '../../../shared/lib/record.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision, revisionOf } from '../../lib/revision.ts'
import { defaultsUnavailable } from '../entries/calendar-alerts.ts'
import { isSeries, participantsOf } from '../entries/calendar-records.ts'
import { participantAddress } from '../entries/guest-address.ts'
import { withoutLoneOrganizer } from '../entries/series-guests.ts'
import { areGuestsStored, attendeePatch } from '../guests/calendar-attendees.ts'
import { updateOwnCopy } from '../guests/own-copy.ts'
import { isLocalTime } from '../local-time.ts'
import { eventGone, isCalendarId, isNewUid } from '../reading/calendars.ts'
import { removeChangedDay } from '../reading/changed-days.ts'
import { differences } from '../reading/event-changes.ts'
import { exceptionsAfterChange, exceptionWith } from '../recurrence/series-exceptions.ts'
import { isInRange } from '../recurrence/this-and-future.ts'
import { hasFutureOccurrence } from '../scheduling/scheduling-mail.ts'
import type { SchedulingMessage } from '../scheduling/scheduling-message.ts'
import { CalendarActions, memberIds, type Snapshot } from '../writing/calendar-actions.ts'
import { EVENT_WRITE_FAILURES, eventChanged } from '../writing/event-failures.ts'
import { readSeparateDay, separateDay, storeSeparateDay } from '../writing/separate-day.ts'
import { editable, eventFields } from './event-fields.ts'
import { cancellationUnavailable, type EventUpdate, EventWriter } from './event-writer.ts'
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

function isChange(action: unknown): action is Change & JsonObject {
  if (!isChangeOf(action)) return false
  const { kind, id, uid, revision, scope, selectionId, recurrenceId } = action
  if (scope === 'occurrence' && !(isCalendarId(selectionId) && isLocalTime(recurrenceId))) return false
  return id ? isRevision(revision) : kind === 'save' && isNewUid(uid)
}

const MAX_ATTEMPTS = 4
const DAY_MS = 86_400_000
const SERIES_ONLY_MEMBERS = ['calendarIds', 'privacy', 'isDraft', 'recurrenceRule', 'recurrenceOverrides']

/** An occurrence that is changed or deleted. */
interface SelectedOccurrence {
  recurrenceId: string
  /** The occurrence as it is listed. */
  occurrence: JsonObject
  /** The state in which it was listed. */
  state: string
  base: JsonObject
  snapshot: Snapshot
}

/** Messages to guests about saved changes that could not be sent, by request. They are sent when it is repeated. */
const unsentMessagesOf = perSignIn(() => new ExpiringCache<SchedulingMessage>({ lifetimeMs: DAY_MS, maxSize: 100 }))

const wantsDefaults = ({ reminder }: JsonObject) => isObject(reminder) && reminder.mode === 'default'

/** Reads events for the editor of the page, and saves its changes. */
export class EventEditor {
  readonly #actions: CalendarActions
  readonly #guests: GuestNotifications
  readonly #writer: EventWriter

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#actions = new CalendarActions(connection, accountId)
    this.#guests = new GuestNotifications(this.#actions)
    this.#writer = new EventWriter(this.#actions, this.#guests)
  }

  /** `requestedId` is empty for an event that was just created, since the page only knows its UID. */
  async editor(
    requestedId: unknown,
    expected: { uid: string; recurrenceId: string; scope: string },
  ): Promise<EventEditorView> {
    const { uid, recurrenceId, scope: requestedScope } = expected
    const isValidScope = requestedScope === 'series' || requestedScope === 'occurrence'
    const selectionId = requestedId === '' && isNewUid(uid) ? await this.#actions.idOf(uid, eventChanged) : requestedId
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
    const unsentMessages = unsentMessagesOf(this.#actions.calendars.connection.session)
    const id = requestId(action)
    const result = await this.#write(action).catch((error) => {
      if (this.#writer.unsentMessage) unsentMessages.set(id, this.#writer.unsentMessage)
      throw error
    })
    if (result.unchanged) await unsentMessages.get(id)?.send()
    unsentMessages.delete(id)
    // The change itself is complete, so this must not report it as failed.
    if (action.notifyParticipants === true) await updateOwnCopy(this.#actions, result.id, action.uid).catch(() => {})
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
    const id = await this.#actions.idOf(uid, eventChanged)
    return { id, snapshot: id === undefined ? { state: '', list: [] } : await this.#actions.snapshot(id) }
  }

  async #create(action: Change & JsonObject): Promise<EventActionResult> {
    if (action.timeOnly !== undefined) throw reviewRequired()
    const desired = await this.#desired(action, {})
    await this.#actions.checkRights(undefined, memberIds(desired))
    const notifiesGuests = this.#guests.areNotified(action, undefined, desired)
    const filled = Object.entries(desired).filter(([, value]) => value !== null && value !== '')
    const event = {
      ...{ '@type': 'Event', uid: action.uid, ...Object.fromEntries(filled) },
      ...(wantsDefaults(action) && { useDefaultAlerts: true }),
    }
    return this.#writer.create(event, desired, notifiesGuests)
  }

  async #change(action: Change & JsonObject, base: JsonObject, snapshot: Snapshot): Promise<EventActionResult> {
    const { isStalwart } = this.#actions.calendars
    const desired = await this.#desiredEvent(action, base)
    const patch = differences(base, desired, isStalwart)
    if (Object.keys(patch).length === 0) return { id: String(base.id), unchanged: true }
    if (action.id === undefined) throw eventChanged()
    this.#checkRevision(action, base)
    await this.#actions.checkRights(base, memberIds(desired))
    this.#actions.checkReminders(patch, base)
    const notifiesGuests = this.#guests.areNotified(action, base, desired, patch)
    // These may be equivalent to the stored ones, but would have another meaning after the change: exceptions that
    // repeat the values of the series, and the end of the rule of a series that becomes all-day.
    const { recurrenceOverrides, recurrenceRule } = desired
    const rewritten = {
      ...patch,
      ...(recurrenceOverrides === null && { recurrenceOverrides }),
      ...(patch.showWithoutTime === true && recurrenceRule !== undefined && { recurrenceRule }),
    }
    const change = await this.#actions.withExceptions(base, rewritten, snapshot, notifiesGuests)
    const staying = participantsOf({ ...base, ...patch }).map(participantAddress)
    const leaving = participantsOf(withoutLoneOrganizer(base)).filter(
      (guest) => !staying.includes(participantAddress(guest)),
    )
    const prepared = notifiesGuests
      ? await this.#guests.prepareTimeZone(base, change, await this.#guests.prepareRemoval(leaving, base, snapshot))
      : snapshot
    const isCanceled = this.#isCanceled({ ...base, ...change })
    const withoutGuests = leaving.length > 0 ? { ...base, participants: { ...leaving } } : undefined
    const removed = isCanceled ? { ...base, ...patch, participants: base.participants } : withoutGuests
    return this.#writer.update(base, change, { snapshot: prepared, notifiesGuests, removed, isCanceled })
  }

  async #delete(action: Change, base: JsonObject, snapshot: Snapshot): Promise<EventActionResult> {
    if (action.timeOnly !== undefined) throw reviewRequired()
    this.#checkRevision(action, base)
    await this.#actions.checkRights(base, memberIds(base), true)
    if (base.recurrenceId) await this.#checkAlone(base, snapshot)
    return this.#writer.remove(base, snapshot, this.#guests.areNotified(action, base, {}))
  }

  #checkRevision(action: Change, base: JsonObject): void {
    if (this.#actions.revisionOf(base) !== action.revision) throw eventChanged()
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
    const recurrenceId = String(action.recurrenceId)
    const isDeletion = action.kind === 'delete'
    const isDone = isDeletion
      ? overrideAt(base, recurrenceId)?.excluded === true
      : await readSeparateDay(this.#actions, base, recurrenceId, eventChanged, requestId(action))
    if (isDone) return { id: String(base.id), unchanged: true }
    const selected = { base, snapshot, recurrenceId, ...(await this.#readOccurrence(action, base, snapshot)) }
    if (action.timeOnly !== undefined) throw reviewRequired()
    return isDeletion ? this.#deleteOccurrence(action, selected) : this.#saveOccurrence(action, selected)
  }

  /** Reads an occurrence as it is listed. Throws if its series has changed since `snapshot`. */
  async #readOccurrence({ selectionId, recurrenceId }: Change, base: JsonObject, snapshot: Snapshot) {
    const { calendars } = this.#actions
    const { uid, id } = base
    const { state, row } = await calendars.readListed(String(selectionId), { uid, recurrenceId })
    const isExpected = row?.uid === uid && row?.recurrenceId === recurrenceId && (row?.baseEventId ?? row?.id) === id
    if (!row || !isExpected || !(await calendars.areSame([String(id)], snapshot.state, state))) throw eventChanged()
    return { occurrence: row, state }
  }

  async #deleteOccurrence(action: Change, selected: SelectedOccurrence): Promise<EventActionResult> {
    const { base, snapshot, occurrence } = selected
    this.#checkRevision(action, base)
    await this.#actions.checkRights(base, memberIds(base), true)
    const notifiesGuests = this.#guests.areNotified(action, base, {})
    const series = await this.#readSeries(selected)
    const { isStalwart } = this.#actions.calendars
    const exclude = (update: Partial<EventUpdate>, exceptions = overridesOf(series)) =>
      this.#exclude(selected, exceptions, { snapshot, notifiesGuests, ...update })
    // Guests who delete an occurrence decline it.
    if (base.isOrigin === false)
      return exclude({ removed: { ...base, start: occurrence.start, recurrenceId: selected.recurrenceId } })
    const canceled = { ...withoutSeries(occurrence), isOrigin: base.isOrigin, status: 'cancelled' }
    const sendSeries = () => exclude({}, exceptionsAfterChange(series, {}, isStalwart, notifiesGuests))
    // At Stalwart, guests couldn't remove one canceled day of an all-day series, since it loses which day that is.
    if (base.showWithoutTime === true || !this.#isCanceled(canceled)) return sendSeries()
    // Stalwart would send the series, which doesn't show guests what was deleted. In a shared calendar, only it can.
    return exclude({ removed: canceledOccurrence(selected), isCanceled: true }).catch((error) => {
      if (!(error instanceof Failure && error.code === cancellationUnavailable().code)) throw error
      return sendSeries()
    })
  }

  async #saveOccurrence(action: Change & JsonObject, selected: SelectedOccurrence): Promise<EventActionResult> {
    const { base, snapshot, recurrenceId, occurrence } = selected
    const { isStalwart } = this.#actions.calendars
    const desired = await this.#desired(action, occurrence)
    const fields = differences(occurrence, desired, isStalwart)
    if (Object.keys(fields).length === 0) return { id: String(base.id), unchanged: true }
    this.#checkRevision(action, base)
    if (SERIES_ONLY_MEMBERS.some((name) => name in fields))
      throw new Failure(400, 'EVENT_SERIES_FIELD', 'Calendar, privacy and repeat settings apply to the entire series.')
    await this.#actions.checkRights(base, memberIds(base))
    this.#actions.checkReminders(fields, occurrence)
    const notifiesGuests = this.#guests.areNotified(action, base, desired, fields)
    const series = await this.#readSeries(selected)
    // Stalwart would show a changed day in place of its series.
    const isAllDay = base.showWithoutTime === true || desired.showWithoutTime === true
    if (isStalwart && isAllDay && participantsOf(base).length === 0) {
      // Listed occurrences don't contain these.
      const { keywords, color } = base
      const changed = { keywords, color, ...occurrence, ...desired, recurrenceId }
      const day = separateDay(base, changed, requestId(action))
      await storeSeparateDay(this.#actions, day, fields, EVENT_WRITE_FAILURES)
      return this.#exclude(selected, overridesOf(series), { snapshot, notifiesGuests })
    }

    const withException = (members: JsonObject) =>
      exceptionPatch(overridesOf(series), recurrenceId, exceptionWith(series, occurrence, members, isStalwart))
    // Includes the start, because some servers drop an exception that changes only reminders.
    const change = withException('alerts' in fields ? { start: occurrence.start, ...fields } : fields)
    const isCanceled = this.#isCanceled({ ...withoutSeries(occurrence), ...fields, isOrigin: base.isOrigin })
    const update = {
      notifiesGuests,
      isCanceled,
      occurrence: { ...occurrence, ...desired, recurrenceId },
      removed: isCanceled ? canceledOccurrence(selected) : undefined,
      hasNewReminders: 'alerts' in desired,
    }
    const isNewException = !overrideAt(base, recurrenceId)
    if (!isStalwart || !notifiesGuests || isCanceled || !isNewException)
      return this.#writer.update(base, change, { ...update, snapshot })
    // Stalwart notifies only guests without a response about a new exception. So it is first created without changes.
    const unchanged = withException({ start: occurrence.start })
    const prepared = await this.#guests.writeSilently(base, unchanged, snapshot)
    return this.#writer.update({ ...base, ...unchanged }, change, { ...update, snapshot: prepared })
  }

  /** Returns the series with all its exceptions in its own time zone. */
  async #readSeries({ base, recurrenceId, state }: SelectedOccurrence): Promise<JsonObject> {
    const series = await this.#actions.inSingleZone(base, state)
    if (isInRange(series, recurrenceId)) throw changedWithFollowing()
    return series
  }

  /** Removes an occurrence from its series, which keeps the other `exceptions`. */
  async #exclude(
    { base, recurrenceId, occurrence }: SelectedOccurrence,
    exceptions: JsonObject,
    update: EventUpdate,
  ): Promise<EventActionResult> {
    const removal = await removeChangedDay(this.#actions.calendars, base, occurrence)
    if (removal === 'changed') throw eventChanged()
    if (removal) return { id: String(base.id) }
    const exclusion = { ...overrideAt(base, recurrenceId), excluded: true }
    return this.#writer.update(base, exceptionPatch(exceptions, recurrenceId, exclusion), update)
  }

  /** Whether the guests of a changed event have to be told that it doesn't take place. */
  #isCanceled(changed: JsonObject): boolean {
    const { isOrigin, status } = changed
    const isOwn = this.#actions.calendars.isStalwart && isOrigin === true
    if (!isOwn || status !== 'cancelled') return false
    const exceptions = Object.values(overridesOf(changed)).filter(isObject)
    return !exceptions.some((exception) => exception.status === 'confirmed') && hasFutureOccurrence(changed)
  }

  /** Returns the members that a whole event should have after a change. Others stay as they are. */
  async #desiredEvent(action: Change & JsonObject, base: JsonObject): Promise<JsonObject> {
    if (action.timeOnly === undefined) return this.#desired(action, base)
    // Phones create events without a title, which can be moved nevertheless.
    const desired = await this.#desired({ ...action, title: 'Event' }, base)
    const isPlain = !isSeries(base) && participantsOf(base).length === 0
    if (action.timeOnly !== true || !isPlain) throw reviewRequired()
    const { start, duration, timeZone, showWithoutTime } = desired
    return { start, duration, timeZone, showWithoutTime, calendarIds: base.calendarIds }
  }

  async #desired(action: Change & JsonObject, stored: JsonObject): Promise<JsonObject> {
    const fields = eventFields(action, stored)
    const desired = { ...fields, ...(await attendeePatch(this.#actions, action, stored)) }
    if (!this.#actions.calendars.isStalwart) return desired
    const { useDefaultAlerts, alerts, ...kept } = desired as JsonObject
    // Stalwart copies the default reminders of the calendar into a new event. After that, they belong to the event.
    return useDefaultAlerts || alerts === undefined ? kept : { ...kept, alerts }
  }
}

/** A changed occurrence is read with the rule and the exceptions of its series. */
const withoutSeries = ({ recurrenceRule: _, recurrenceOverrides: __, ...single }: JsonObject): JsonObject => single

/** An occurrence for the message that cancels it. It can have other guests than its series. */
function canceledOccurrence({ base, recurrenceId, occurrence }: SelectedOccurrence): JsonObject {
  const { title, start, duration, participants } = occurrence
  return { ...base, title, start, duration, participants, recurrenceId }
}

/** Identifies a request, which the page may repeat. */
const requestId = (action: Change) => revisionOf(action).slice(0, 16)

const exceptionPatch = (exceptions: JsonObject, recurrenceId: string, exception: JsonObject): JsonObject => ({
  recurrenceOverrides: { ...exceptions, [recurrenceId]: exception },
})

const isTask = () => new Failure(400, 'EVENT_IS_TASK', 'Open this item as a task.')
const reviewRequired = () =>
  new Failure(409, 'EVENT_REVIEW_REQUIRED', 'Review this event in the editor before changing its time.')

const changedWithFollowing = () =>
  new Failure(
    422,
    'EVENT_OCCURRENCE_UNAVAILABLE',
    'Another program has changed this and all following occurrences together. Change them there, or change the entire series here.',
  )
