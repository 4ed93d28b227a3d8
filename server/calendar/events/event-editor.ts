import type { EventActionResult, EventEditorView, EventTarget } from '../../../shared/calendar/calendar.ts'
import { overrideAt, overridesOf, withoutOccurrenceReminders } from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { type Check, isAnything, oneOf, optional, record } from '../../../shared/lib/record.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { destroyObject } from '../../jmap/object-write.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision } from '../../lib/revision.ts'
import { noDefaults } from '../entries/calendar-alerts.ts'
import { participantsOf, repeats } from '../entries/calendar-records.ts'
import { participantAddress } from '../entries/guest-address.ts'
import { reachingAll, withAnswersOf, withNewVersion } from '../entries/series-guests.ts'
import { areGuestsStored, attendeePatch } from '../guests/calendar-attendees.ts'
import { isLocalTime } from '../local-time.ts'
import { eventGone, isCalendarId } from '../reading/calendars.ts'
import { removeChangedDay } from '../reading/changed-days.ts'
import { differences } from '../reading/event-changes.ts'
import { isAmongFollowing } from '../recurrence/following-dates.ts'
import { exceptionWith } from '../recurrence/series-exceptions.ts'
import { isUnscheduled, removalLetter } from '../scheduling/scheduling-mail.ts'
import {
  CalendarActions,
  EVENT_WORDS,
  eventChanged,
  eventUncertain,
  isUnpassable,
  memberIds,
  type Snapshot,
} from '../writing/calendar-actions.ts'
import { editable, eventFields } from './event-fields.ts'
import { TellingGuests } from './telling-guests.ts'

/** What says which event a change is about; the editor's fields are checked in words of their own. */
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
/** In days; mail servers list the dates of a year at once. */
const HALF_A_YEAR = 179
const NEW_UID = /^urn:uuid:[0-9a-f-]{36}$/

function isChange(action: unknown): action is Change & JsonObject {
  if (!isChangeOf(action)) return false
  const { kind, id, uid, revision, scope, selectionId, recurrenceId } = action
  if (scope === 'occurrence' && !(isCalendarId(selectionId) && isLocalTime(recurrenceId))) return false
  return id ? isRevision(revision) : kind === 'save' && NEW_UID.test(uid)
}

/** What is compared after a change; the mail server may add to the other members. */
const COMPARED = [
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
const MOST_TRIES = 4
const OF_WHOLE_SERIES = ['calendarIds', 'privacy', 'isDraft', 'recurrenceRule', 'recurrenceOverrides']

interface Update {
  snapshot: Snapshot
  options: JsonObject
  /** One date as it is to be listed, where its reminders change. */
  reminded?: JsonObject
  /** What is over for somebody after the change, who may hear of it only from us. */
  ended?: JsonObject
  /** The mail server does not pass it on. */
  isBarred?: boolean
}

const wantsDefaults = ({ reminder }: JsonObject) => object(reminder) && reminder.mode === 'default'

/** Shows events in the page's editor and keeps what comes back. */
export class EventEditor {
  readonly #actions: CalendarActions
  readonly #guests: TellingGuests

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#actions = new CalendarActions(connection, accountId)
    this.#guests = new TellingGuests(this.#actions)
  }

  /** A new event is known by its uid alone until somebody has seen it in the calendar: then `wantedId` is empty. */
  async editor(
    wantedId: unknown,
    expected: { uid: string; recurrenceId: string; scope: string },
  ): Promise<EventEditorView> {
    const { uid, recurrenceId, scope: wanted } = expected
    const isScope = wanted === 'series' || wanted === 'occurrence'
    const selectionId = wantedId === '' && NEW_UID.test(uid) ? await this.#idOf(uid) : wantedId
    if (selectionId === undefined)
      throw new Failure(404, 'EVENT_MISSING', 'This event is not in the calendar yet. Save it again.')
    if (!isCalendarId(selectionId) || !isCalendarId(uid) || !isScope || (recurrenceId && !isLocalTime(recurrenceId)))
      throw new Failure(400, 'INVALID_EVENT', 'Choose an event to edit.')
    const { calendars } = this.#actions
    this.#actions.expectRights()
    const { row, base } = await this.#actions.selected(selectionId, expected)
    if (!row) throw eventGone()
    if (row.uid !== uid || (row.recurrenceId ?? '') !== recurrenceId || base?.uid !== uid) throw eventChanged()
    if (base['@type'] === 'Task') throw isTask()
    await this.#actions.rights(base)

    const scope = wanted === 'occurrence' && row.recurrenceId ? 'occurrence' : 'series'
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
      recurring: repeats(base),
      scheduled: participantsOf(base).length > 0,
      notificationsAvailable: calendars.connection.server.sending === true,
      fields: { ...fields, reminderDefaultsAvailable: !calendars.isMainPeer && scope === 'series' },
    }
  }

  /**
   * Creates, changes or deletes an event or one date of a series; a repeated request finds what it did before.
   *
   * Guests may answer in that very moment, and the mail server takes guests and exceptions only whole: what is written has
   * to be worked out anew from their answers, where `guardedWrite` could only send the same again. Nothing has been told
   * to anybody by then. What else has changed refuses the next try, too.
   */
  async save(action: unknown): Promise<EventActionResult> {
    for (let tries = 1; tries < MOST_TRIES; tries++) {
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
    const { calendars } = this.#actions
    const isNew = action.id === undefined
    const mayUseDefaults = !calendars.isMainPeer || (isNew && this.#actions.ownReminders)
    if (!mayUseDefaults && wantsDefaults(action)) throw noDefaults()
    if (isNew) {
      if (action.scope !== 'series') throw eventChanged()
      eventFields(action)
    }
    this.#actions.expectRights()
    const { id, snapshot } = await this.#stored(action)
    const base = snapshot.list.find((event) => event.id === id)
    if (base && base.uid !== action.uid) throw eventChanged()
    if (base?.['@type'] === 'Task') throw isTask()
    if (!base) {
      if (isNew) return this.#create(action)
      if (action.kind === 'save') throw eventChanged()
      return { id: action.id!, unchanged: true }
    }
    // The first try may have added the user as the owner of the guests.
    const change = isNew && areGuestsStored(action.attendees, base) ? { ...action, attendees: undefined } : action
    if (change.scope === 'occurrence') return this.#changeDate(change, base, snapshot)
    return change.kind === 'delete' ? this.#delete(change, base, snapshot) : this.#change(change, base, snapshot)
  }

  /** A new event may be there already, from a first try whose answer was lost. */
  async #stored({ id: known, uid }: Change): Promise<{ id: string | undefined; snapshot: Snapshot }> {
    if (known !== undefined) return { id: known, snapshot: await this.#actions.snapshot(known) }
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
    await this.#actions.rights(undefined, memberIds(desired))
    this.#actions.permitReminders(desired, {})
    const options = this.#guests.notifying(action, undefined, desired)
    const filled = Object.entries(desired).filter(([, value]) => value !== null && value !== '')
    const event = {
      ...{ '@type': 'Event', uid: action.uid, ...Object.fromEntries(filled) },
      ...(wantsDefaults(action) && { useDefaultAlerts: true }),
    }
    const { id } = await this.#actions.create(event, options, EVENT_WORDS)
    const { saved } = await this.#readBack(id, action.uid)
    return this.#verified(id, saved, desired)
  }

  async #change(action: Change & JsonObject, base: JsonObject, snapshot: Snapshot): Promise<EventActionResult> {
    const { isMainPeer } = this.#actions.calendars
    // Phones make events without a name, which are moved all the same.
    const title = action.timeOnly ? 'Event' : action.title
    const wanted = await this.#desired({ ...action, title }, base)
    if (action.timeOnly !== undefined) {
      const isPlain = !repeats(base) && participantsOf(base).length === 0
      if (action.timeOnly !== true || !isPlain) throw reviewRequired()
    }
    const { start, duration, timeZone, showWithoutTime } = wanted
    const desired = action.timeOnly
      ? { start, duration, timeZone, showWithoutTime, calendarIds: base.calendarIds }
      : wanted
    const patch = differences(base, desired, isMainPeer)
    if (Object.keys(patch).length === 0) return { id: String(base.id), unchanged: true }
    if (action.id === undefined || this.#actions.revisionOf(base) !== action.revision) throw eventChanged()
    await this.#actions.rights(base, memberIds(desired))
    this.#actions.permitReminders(patch, base)
    const options = this.#guests.notifying(action, base, desired, patch)
    // Exceptions that restate their series, or an end with its last midnight, would say something else in the new one.
    const { recurrenceOverrides, recurrenceRule } = desired
    const restated = {
      ...patch,
      ...(recurrenceOverrides === null && { recurrenceOverrides }),
      ...(patch.showWithoutTime === true && recurrenceRule !== undefined && { recurrenceRule }),
    }
    const whole = await this.#actions.withExceptions(base, restated, snapshot)
    const staying = participantsOf({ ...base, ...patch }).map(participantAddress)
    const leaving = participantsOf(base).filter((guest) => !staying.includes(participantAddress(guest)))
    const reached = options.sendSchedulingMessages ? await this.#guests.reaching(leaving, base, snapshot) : snapshot
    const ended = leaving.length > 0 ? { ...base, participants: { ...leaving } } : undefined
    return this.#update(action, base, whole, { snapshot: reached, options, ended })
  }

  async #delete(action: Change, base: JsonObject, snapshot: Snapshot): Promise<EventActionResult> {
    const id = String(base.id)
    if (action.timeOnly !== undefined) throw reviewRequired()
    if (this.#actions.revisionOf(base) !== action.revision) throw eventChanged()
    await this.#actions.rights(base, memberIds(base), true)
    if (base.recurrenceId) await this.#checkAlone(base, snapshot)
    const options = this.#guests.notifying(action, base, {})
    const isTelling = options.sendSchedulingMessages === true
    const isUntold = isTelling && (await isUnscheduled(this.#actions, base))
    const letter = isUntold ? await removalLetter(this.#actions, base) : undefined
    const isPassedOn = isTelling && !isUntold
    const reached = isPassedOn ? await this.#guests.reaching(participantsOf(base), base, snapshot) : snapshot
    const written = this.#actions.written(reached, options)
    const destroyed = destroyObject(this.#actions.calendars.connection, written, id, EVENT_WORDS)
    await (letter ? destroyed.catch(ifLost) : destroyed)
    const { list } = await this.#actions.snapshot(id).catch(uncertain)
    if (list.length > 0) throw eventUncertain()
    await letter?.send()
    return { id }
  }

  /** Dates to which the user was asked one by one lie together at the main peer, which can only remove them all. */
  async #checkAlone(base: JsonObject, { state }: Snapshot): Promise<void> {
    const day = Temporal.PlainDate.from(String(base.start).slice(0, 10))
    const span: [string, string] = [String(day.subtract({ days: HALF_A_YEAR })), String(day.add({ days: HALF_A_YEAR }))]
    for await (const date of this.#actions.dates(base, span, 'UTC', state, eventChanged))
      if (date.recurrenceId)
        throw new Failure(
          409,
          'EVENT_NOT_ALONE',
          'Your calendar server would also remove another date of the same series. Decline this one instead, or remove it in another program.',
        )
  }

  async #changeDate(action: Change & JsonObject, base: JsonObject, snapshot: Snapshot): Promise<EventActionResult> {
    const { calendars } = this.#actions
    const { kind, selectionId, revision } = action
    const id = String(base.id)
    const recurrenceId = String(action.recurrenceId)
    const before = overrideAt(base, recurrenceId)
    if (kind === 'delete' && before?.excluded === true) return { id, unchanged: true }
    if (this.#actions.revisionOf(base) !== revision) throw eventChanged()
    const { state, row: date } = await calendars.readListed(String(selectionId), { uid: base.uid, recurrenceId })
    const isDate =
      date?.uid === base.uid && date?.recurrenceId === recurrenceId && (date?.baseEventId ?? date?.id) === id
    if (!date || !isDate || !(await calendars.areSame([id], snapshot.state, state))) throw eventChanged()
    if (action.timeOnly !== undefined) throw reviewRequired()

    const desired = kind === 'save' ? await this.#desired(action, date) : {}
    const fields = differences(date, desired, calendars.isMainPeer)
    if (OF_WHOLE_SERIES.some((name) => name in fields))
      throw new Failure(400, 'EVENT_SERIES_FIELD', 'Calendar, privacy and repeat settings apply to the entire series.')
    if (kind === 'save' && Object.keys(fields).length === 0) return { id, unchanged: true }
    await this.#actions.rights(base, memberIds(base), kind === 'delete')
    this.#actions.permitReminders(fields, date)
    const options = this.#guests.notifying(action, base, desired, kind === 'save' ? fields : undefined)
    const removal = kind === 'delete' ? await removeChangedDay(calendars, base, date) : undefined
    if (removal === 'changed') throw eventChanged()
    if (removal) return { id }

    const series = await this.#actions.onOneClock(base, state)
    if (isAmongFollowing(series, recurrenceId)) throw together()
    // Some servers drop an exception that changes reminders alone; with its start it stays, and does not move.
    const stated = 'alerts' in fields && !('start' in fields) ? { start: date.start, ...fields } : fields
    const exception =
      kind === 'delete' ? { ...before, excluded: true } : exceptionWith(series, date, stated, calendars.isMainPeer)
    const withDate = (patch: JsonObject): JsonObject => ({
      recurrenceOverrides: { ...overridesOf(series), [recurrenceId]: patch },
    })
    const reminded = 'alerts' in desired ? { ...date, ...desired, recurrenceId } : undefined
    // Of an exception that is new to it, the main peer tells only who has not answered yet.
    const isNews = kind === 'save' && !before && calendars.isMainPeer && options.sendSchedulingMessages === true
    const asItWas = isNews ? withDate(exceptionWith(series, date, { start: date.start }, true)) : {}
    const known = isNews ? await this.#guests.prepare(base, asItWas, snapshot) : snapshot
    const isDeclined = kind === 'delete' && base.isOrigin === false
    return this.#update(action, { ...base, ...asItWas }, withDate(exception), {
      ...{ snapshot: known, options, reminded },
      ended: isDeclined ? { ...base, start: date.start, recurrenceId } : undefined,
    })
  }

  async #desired(action: Change & JsonObject, stored: JsonObject): Promise<JsonObject> {
    const fields = eventFields(action, stored)
    const desired = { ...fields, ...(await attendeePatch(this.#actions, action, stored)) }
    if (!this.#actions.calendars.isMainPeer) return desired
    const { useDefaultAlerts, alerts, ...kept } = desired as JsonObject
    // The mail server copies the calendar's reminders into a new event; from then on they are the event's own.
    return useDefaultAlerts || alerts === undefined ? kept : { ...kept, alerts }
  }

  /** Writes a change and makes sure that the mail server has kept it. */
  async #update(action: Change, base: JsonObject, change: JsonObject, update: Update): Promise<EventActionResult> {
    const { snapshot, options, reminded, ended, isBarred = false } = update
    const isTelling = options.sendSchedulingMessages === true
    const isUntold = isTelling && (isBarred || (await isUnscheduled(this.#actions, base)))
    const letter = isUntold && ended ? await removalLetter(this.#actions, ended) : undefined
    const patch = isTelling ? reachingAll(base, change, { isFirst: isUntold }) : change
    const { isMainPeer } = this.#actions.calendars
    const id = String(base.id)
    const written = {
      ...this.#actions.written(snapshot, isBarred ? { sendSchedulingMessages: false } : options),
      basis: { reread: () => this.#stillHolds(base, patch) },
    }
    let isRefused = false
    const rejected = (error: JsonObject) => {
      isRefused = base.isOrigin === false && isUnpassable(error)
      return EVENT_WORDS.rejected(error)
    }
    const updated = this.#actions.update(written, id, patch, { ...EVENT_WORDS, rejected })
    const outcome = await (letter ? updated.catch(ifLost) : updated).catch((error) => {
      if (!isRefused || !ended || isBarred) throw error
    })
    if (!outcome) return this.#update(action, base, change, { ...update, isBarred: true })
    const { saved, state } = await this.#readBack(id, action.uid)
    const expected = Object.fromEntries(
      COMPARED.map((name) => [name, name in patch ? patch[name] : (base[name] ?? null)]),
    )
    try {
      if (reminded) return await this.#verifiedDate(saved, expected, reminded, state)
      const result = this.#verified(id, saved, expected, outcome instanceof Failure ? outcome : undefined)
      await letter?.send()
      return result
    } finally {
      const isDate = action.scope === 'occurrence' && action.kind === 'save'
      if (isTelling && base.isOrigin === true && (isUntold || (isMainPeer && isDate))) {
        const told = isUntold ? withAnswersOf({ ...base, ...reachingAll(base, change) }, saved) : withNewVersion(saved)
        await this.#guests.keepTold(told, saved, state)
      }
    }
  }

  /** A date whose reminders were changed, which mail servers keep in ways of their own. */
  async #verifiedDate(
    saved: JsonObject,
    expected: JsonObject,
    date: JsonObject,
    state: string,
  ): Promise<EventActionResult> {
    const shown = await this.#actions.verifyOccurrence(saved, date, state)
    const altered = differences(shown, { alerts: date.alerts }, this.#actions.calendars.isMainPeer)
    if (Object.keys(altered).length > 0) throw eventUncertain()
    const [kept, wanted] = [saved, expected].map((event) =>
      withoutOccurrenceReminders(event, String(date.recurrenceId)),
    ) as [JsonObject, JsonObject]
    return this.#verified(String(saved.id), kept, wanted)
  }

  /** The present state, if guests have answered since an event was read, but nothing that a change replaces. */
  async #stillHolds(before: JsonObject, change: JsonObject): Promise<string | undefined> {
    const { list, state } = await this.#actions.snapshot(String(before.id))
    const [now] = list
    if (!now || this.#actions.revisionOf(now) !== this.#actions.revisionOf(before)) return undefined
    const replaced = Object.fromEntries(Object.keys(change).map((name) => [name, before[name] ?? null]))
    return Object.keys(differences(now, replaced, this.#actions.calendars.isMainPeer)).length === 0 ? state : undefined
  }

  async #readBack(id: string, uid: string): Promise<{ saved: JsonObject; state: string }> {
    const { list, state } = await this.#actions.snapshot(id).catch(uncertain)
    const saved = list.find((event) => event.id === id)
    if (saved?.uid !== uid) throw eventUncertain()
    return { saved, state }
  }

  #verified(id: string, saved: JsonObject, expected: JsonObject, otherwise = notPreserved()): EventActionResult {
    if (Object.keys(differences(saved, expected, this.#actions.calendars.isMainPeer)).length === 0) return { id }
    throw otherwise
  }
}

const isTask = () => new Failure(400, 'EVENT_IS_TASK', 'Open this item as a task.')
const reviewRequired = () =>
  new Failure(409, 'EVENT_REVIEW_REQUIRED', 'Review this event in the editor before changing its time.')

const together = () =>
  new Failure(
    422,
    'EVENT_OCCURRENCE_UNAVAILABLE',
    'Another program has changed this date together with all that follow. Change it there, or change the entire series here.',
  )

const notPreserved = () =>
  new Failure(
    409,
    'EVENT_UNVERIFIED',
    'The server accepted this change but did not preserve all event fields. Reload to inspect the result. Your edits are kept here.',
  )

/** What has become of a write whose answer was lost is read after it: who is told by us then still hears of it. */
function ifLost(error: unknown): Failure {
  if (error instanceof Failure && error.code === eventUncertain().code) return error
  throw error
}

function uncertain(): never {
  throw eventUncertain()
}
