import {
  applyOverride,
  isChangedDate,
  mergeOverride,
  overrideAt,
  overridesOf,
} from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { isNonEmptyString, isObject, isWholeNumber, trueKeys } from '../../../shared/lib/json.ts'
import { awaitLater, resultReference } from '../../jmap/batched-reads.ts'
import { CALENDARS } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import {
  createObject,
  updateObject,
  type WriteFailures,
  type WriteResult,
  type WriteTarget,
} from '../../jmap/object-write.ts'
import { isIdList, objectIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { same } from '../../lib/revision.ts'
import { chosenAlerts, remindersForbidden } from '../entries/calendar-alerts.ts'
import { participantsOf } from '../entries/calendar-records.ts'
import { address, participantAddress } from '../entries/guest-address.ts'
import { withMainLocation } from '../entries/main-location.ts'
import { hasGuests, withoutReplies } from '../entries/series-guests.ts'
import { CalendarsJmap, type ExpectedEvent } from '../reading/calendars.ts'
import { calendarContentFingerprint, differences } from '../reading/event-changes.ts'
import { isGroupMember } from '../reading/group-meetings.ts'
import { moveExceptions } from '../recurrence/move-exceptions.ts'
import { exceptionsAfterChange, inZoneOf } from '../recurrence/series-exceptions.ts'
import { isLateReply } from '../recurrence/series-occurrences.ts'
import { withKeptRanges } from '../recurrence/this-and-future.ts'
import { unlistedOccurrences } from '../recurrence/unlisted-occurrences.ts'
import { CalendarIdentities } from './calendar-identities.ts'
import { eventChanged, eventUncertain, isUidRejected } from './event-failures.ts'
import {
  FILE_FORM_PROPERTIES,
  withFileForms,
  withInitialForm,
  withoutPlainTextType,
  withoutReminderUids,
} from './with-file-forms.ts'

/** For reads during which others change the same event. */
const MAX_ATTEMPTS = 5
const MAX_PAGES = 20
const PAGE_SIZE = 200
/** Some servers list no more than a year in one response. */
const MAX_SPAN_DAYS = 350

/** Complete events as the mail server returns them, and the state in which they were read. */
export interface Snapshot {
  state: string
  list: JsonObject[]
}

interface EntryWriteTarget extends WriteTarget {
  /** The entries as they were before the change. */
  entries: JsonObject[]
}

/** The event or occurrence that is listed with an id, and the event or series that it belongs to. */
export interface SelectedEntry {
  row?: JsonObject
  base?: JsonObject
  snapshot: Snapshot
}

export function memberIds(event: JsonObject | undefined): string[] {
  return trueKeys(event?.calendarIds).sort()
}

/** Changes the events and tasks of an account. All services for calendars use it. */
export class CalendarActions {
  readonly calendars: CalendarsJmap
  readonly identities: CalendarIdentities
  /** File forms that were requested together with something else, by entry. */
  readonly #prefetchedForms = new Map<string, Promise<JsonObject>>()
  #calendarList: ReturnType<CalendarsJmap['calendars']> | undefined

  /** Throws if the calendars of the account are read-only, unless `allowReadOnly` is set. */
  constructor(connection: JmapConnection, accountId: unknown, { allowReadOnly = false } = {}) {
    this.calendars = new CalendarsJmap(connection, accountId)
    this.identities = new CalendarIdentities(this.calendars)
    if (!allowReadOnly) this.checkWritable()
  }

  get isWritable(): boolean {
    const { connection, accountId } = this.calendars
    const account = connection.session.calendarAccounts.find(({ id }) => id === accountId)
    return connection.server.mailActions === true && !account?.readOnly
  }

  /** Throws if the calendars of the account are read-only. */
  checkWritable(): void {
    if (!this.isWritable)
      throw new Failure(403, 'CALENDAR_READ_ONLY', 'Calendar changes are not enabled for this connection.')
  }

  /** Whether users have their own reminders. Stalwart has one set for everyone who sees an event. */
  get hasOwnReminders(): boolean {
    const { isStalwart, accountId, connection } = this.calendars
    return !isStalwart || accountId === connection.session.primaryCalendarAccountId
  }

  /** Reads what is listed with an id and the event or series that it belongs to, both in the same state. */
  async readSelected(id: string, expected: ExpectedEvent, timeZone?: string): Promise<SelectedEntry> {
    for (let tries = 0; tries < MAX_ATTEMPTS; tries++) {
      const { state, row } = await this.calendars.readListed(id, expected, timeZone)
      if (!row) return { snapshot: { state, list: [] } }
      const baseId = String(row.baseEventId ?? row.id)
      const snapshot = await this.snapshot(baseId)
      const [base] = snapshot.list
      if (await this.calendars.areSame([baseId], state, snapshot.state)) return { row, base, snapshot }
    }
    throw eventChanged()
  }

  /** Returns the id of the entry with a uid, if there is one. Throws `changedError` if there are several. */
  async idOf(uid: string, changedError: () => Failure): Promise<string | undefined> {
    const args = { filter: { uid }, expandRecurrences: false, limit: 2 }
    const { ids } = await this.calendars.call('CalendarEvent/query', args)
    if (!isIdList(ids) || ids.length > 1) throw changedError()
    return ids[0]
  }

  /** Reads events with all their members, on which revisions depend. */
  async snapshot(...ids: string[]): Promise<Snapshot> {
    const { call, isStalwart } = this.calendars
    const events = call('CalendarEvent/get', { ids, timeZone: 'UTC' })
    // Some servers return complete reminders only if they are requested by name.
    const properties = ['id', 'uid', 'alerts', 'useDefaultAlerts']
    const reminders =
      isStalwart || ids.length === 0 ? events : call('CalendarEvent/get', { ids, properties, timeZone: 'UTC' })
    const [{ state, list }, remindersRead] = await Promise.all([events, reminders])
    if (!isNonEmptyString(state) || !Array.isArray(list)) throw eventUncertain()
    if (!(await this.calendars.areSame(ids, state, remindersRead.state))) throw eventChanged()
    const snapshot = list.filter(isObject).map((event) => {
      const entry = objectIn(remindersRead, String(event.id))
      if (entry?.uid !== event.uid) throw eventChanged()
      return { ...event, ...entry }
    })
    return this.calendars.restoreEntries({ state, list: snapshot })
  }

  /**
   * Reads an entry again after a write, to check what the server has saved. `saved` is undefined if there is no such
   * entry. If reading fails, the outcome of the write is unknown. Then this throws the error that `unverified` creates,
   * if given.
   */
  async readBack(id: string, unverified?: () => Failure): Promise<{ saved: JsonObject | undefined; state: string }> {
    const { list, state } = await this.snapshot(id).catch((error) => {
      throw unverified?.() ?? error
    })
    return { saved: list.find((entry) => entry.id === id), state }
  }

  /** Whether a saved entry has all expected members, even if the server writes their values in another way. */
  holds(saved: JsonObject, expected: JsonObject): boolean {
    return Object.keys(differences(saved, expected, this.calendars.isStalwart)).length === 0
  }

  /** Returns the target of a write. `options` are additional arguments of the call. */
  writeTarget({ state, list }: Snapshot, options: JsonObject = {}): EntryWriteTarget {
    return { ...this.#baseTarget(options), state, entries: list }
  }

  #baseTarget(options: JsonObject): WriteTarget {
    return { type: 'CalendarEvent', using: [CALENDARS], accountId: this.calendars.accountId, options }
  }

  /** Stores a new event or task. The mail server itself rejects a second one with the same uid. */
  create(entry: JsonObject, options: JsonObject, failures: WriteFailures): Promise<WriteResult> {
    const { connection, isStalwart } = this.calendars
    const kept = withoutPlainTextType(isStalwart ? withMainLocation(withInitialForm(entry)) : entry)
    return createObject(connection, this.#baseTarget(options), kept, failures)
  }

  /**
   * Changes an event or a task. On Stalwart, the change also includes what keeps the entry's file correct
   * (`withFileForms`). Stalwart confuses the uid that a phone gave to a reminder with that of the entry, and rejects
   * any change. Then these uids are removed, which nobody notices.
   */
  async update(
    target: EntryWriteTarget,
    id: string,
    change: JsonObject,
    failures: WriteFailures,
  ): Promise<WriteResult> {
    const { connection, isStalwart } = this.calendars
    const prefetched = this.#prefetchedForms.get(id)
    this.#prefetchedForms.delete(id)
    const readForms = () => prefetched ?? this.#readFileForm(id)
    const entry = target.entries.find((each) => each.id === id)
    const notifiesGuests = target.options?.sendSchedulingMessages === true
    const patch = isStalwart ? await withFileForms(entry, change, notifiesGuests, readForms) : change
    let hasUidError = false
    const rejected = (error: JsonObject) => {
      hasUidError = isUidRejected(error)
      return failures.rejected(error)
    }
    try {
      return await updateObject(connection, target, id, patch, { ...failures, rejected })
    } catch (error) {
      const uidPatch = hasUidError ? withoutReminderUids(await readForms()) : {}
      if (Object.keys(uidPatch).length === 0) throw error
      const change = applyOverride(patch, withoutReminderUids(patch))
      return updateObject(connection, target, id, mergeOverride(uidPatch, change), failures)
    }
  }

  async #readFileForm(id: string): Promise<JsonObject> {
    const read = await this.calendars.call('CalendarEvent/get', { ids: [id], properties: FILE_FORM_PROPERTIES })
    return objectIn(read, id) ?? {}
  }

  /** Requests what `checkRights` needs in the same batch as the next reads. */
  expectRights(): void {
    this.#calendarList = awaitLater(this.calendars.calendars())
  }

  /**
   * Throws if the user must not change an event, because somebody else organizes it or its calendar doesn't allow it.
   * `isOwnAffair` is for changes that don't concern the organizer, such as deleting an event or completing a task.
   */
  async checkRights(event: JsonObject | undefined, desiredIds = memberIds(event), isOwnAffair = false): Promise<void> {
    if (event && !isOwnAffair && isOrganizedElsewhere(event))
      throw new Failure(
        403,
        'EVENT_ORIGIN',
        'This event is organized elsewhere or its origin could not be verified. Its shared details cannot be edited here.',
      )
    const listed = this.#calendarList ?? this.calendars.calendars()
    this.#calendarList = undefined
    const { items } = await listed
    const memberships = new Set([...memberIds(event), ...desiredIds])
    const calendars = [...memberships].map((id) => items.find((calendar) => calendar.id === id)?.myRights)
    const owners = participantsOf(event ?? {}).filter(({ roles }) => trueKeys(roles).includes('owner'))
    const isOwn =
      owners.length === 0 || calendars.every((rights) => rights?.mayWriteAll) || (await this.#isAmong(owners))
    const allowed = calendars.every(
      (rights) => rights?.mayReadItems && (rights.mayWriteAll || (rights.mayWriteOwn && isOwn)),
    )
    if (calendars.length === 0 || !allowed)
      throw new Failure(403, 'EVENT_PERMISSION', 'A calendar does not allow this event change.')
  }

  /** Whether the user is allowed to change an event. */
  async mayChange(event: JsonObject, isOwnAffair = false): Promise<boolean> {
    try {
      this.checkWritable()
      await this.checkRights(event, memberIds(event), isOwnAffair)
      return true
    } catch (error) {
      if (error instanceof Failure && error.status === 403) return false
      throw error
    }
  }

  /**
   * Returns the revision of what the user sees while editing an event. It doesn't depend on replies of guests and
   * dismissed reminders: they may change meanwhile, and saving keeps them.
   */
  revisionOf(event: JsonObject): string {
    const { alerts } = event
    const lasting = { ...withoutReplies(event), ...(isObject(alerts) && { alerts: chosenAlerts(alerts) }) }
    return calendarContentFingerprint(lasting, this.calendars.isStalwart)
  }

  /** Throws if a change to reminders would also affect other users. */
  checkReminders(patch: JsonObject, stored: JsonObject): void {
    const { connection, accountId } = this.calendars
    // The members of a group share its reminders, which nobody else could change.
    const mayChange = this.hasOwnReminders || isGroupMember(connection, accountId)
    if (!mayChange && 'alerts' in patch && !same(patch.alerts, stored.alerts)) throw remindersForbidden()
  }

  async #isAmong(owners: JsonObject[]): Promise<boolean> {
    const ownAddresses = (await this.identities.ofAccount()).map(({ calendarAddress }) => address(calendarAddress))
    return owners.map(participantAddress).some((owner) => owner !== '' && ownAddresses.includes(owner))
  }

  /**
   * Extends a change to a series by the necessary changes to its exceptions. They move with their occurrences, and
   * changes that they inherit are made there, too.
   */
  async withExceptions(
    series: JsonObject,
    patch: JsonObject,
    { state }: Snapshot,
    isSentToGuests = false,
  ): Promise<JsonObject> {
    const { isStalwart } = this.calendars
    if (!series.recurrenceOverrides || 'recurrenceOverrides' in patch) return patch
    const kept = exceptionsAfterChange(await this.inSingleZone(series, state), patch, isStalwart, isSentToGuests)
    const recurrenceOverrides = moveExceptions(series, { ...series, ...patch }, kept)
    return same(recurrenceOverrides, series.recurrenceOverrides) ? patch : { ...patch, recurrenceOverrides }
  }

  /**
   * Returns a series with the starts of all exceptions in its own zone. Stalwart returns the zone of an exception only
   * for the listed occurrence, and loses it with the next change to the series. The exceptions also get their ranges,
   * which only the file form has. Late replies to occurrences that the organizer has moved or deleted exclude them, so
   * that the next change doesn't invite everyone to them again.
   */
  async inSingleZone(series: JsonObject, state: string, changedError = eventChanged): Promise<JsonObject> {
    if (!this.calendars.isStalwart || !series.timeZone) return series
    const zone = String(series.timeZone)
    const overrides = overridesOf(series)
    const changedDays = Object.entries(overrides)
      .filter(([, patch]) => isChangedDate(patch))
      .map(([recurrenceId, { start }]) => String(start ?? recurrenceId).slice(0, 10))
    if (changedDays.length === 0) return series
    const id = String(series.id)
    const forms = awaitLater(this.#readFileForm(id))
    this.#prefetchedForms.set(id, forms)
    const converted = { ...overrides }
    for (const [date, patch] of Object.entries(overrides))
      if (isLateReply(patch, series)) converted[date] = { excluded: true }
    for (const span of spansOf(changedDays)) {
      for await (const occurrence of this.occurrencesBetween(series, span, zone, state, changedError)) {
        const patch = overrideAt(series, occurrence.recurrenceId)
        if (patch && isLateReply(patch, series)) converted[String(occurrence.recurrenceId)] = patch
        if (!patch || !hasOwnZone(occurrence, patch, zone)) continue
        const { start, due } = inZoneOf(series, occurrence)
        converted[String(occurrence.recurrenceId)] = { ...patch, start, ...(patch.due !== undefined && { due }) }
      }
    }
    return { ...series, recurrenceOverrides: withKeptRanges(converted, await forms) }
  }

  /** Returns an occurrence as the server lists it after a write, or throws if it doesn't. */
  async verifyOccurrence(series: JsonObject, expected: JsonObject, state: string): Promise<JsonObject> {
    const { start, timeZone, recurrenceId } = expected
    const day = String(start).slice(0, 10)
    const zone = timeZone ? String(timeZone) : 'UTC'
    const occurrences = this.occurrencesBetween(series, [day, day], zone, state, eventUncertain)
    for await (const occurrence of occurrences) if (occurrence.recurrenceId === recurrenceId) return occurrence
    throw eventUncertain()
  }

  /**
   * Yields the occurrences of a series between two days and shortly before and after. Throws `changedError` if the
   * series isn't the same as in `state`. If there are too many, the last ones are missing, or `tooManyError` is thrown
   * if given.
   */
  async *occurrencesBetween(
    series: JsonObject,
    [first, last]: [string, string],
    timeZone: string,
    state: string,
    changedError: () => Failure,
    tooManyError?: () => Failure,
  ) {
    const filter = {
      uid: series.uid,
      after: `${Temporal.PlainDate.from(first).subtract({ days: 2 })}T00:00:00`,
      before: `${Temporal.PlainDate.from(last).add({ days: 3 })}T00:00:00`,
    }
    if (this.calendars.isStalwart) yield* unlistedOccurrences(series, filter.after, filter.before)
    for (let pageCount = 0, position = 0; pageCount < MAX_PAGES; pageCount++) {
      const args = { filter, timeZone, expandRecurrences: true, position, limit: PAGE_SIZE, calculateTotal: true }
      const query = this.calendars.call('CalendarEvent/query', args)
      const [page, read] = await Promise.all([
        query,
        this.calendars.readEvents(resultReference(query, '/ids'), timeZone),
      ])
      if (!Array.isArray(page.ids)) throw changedError()
      if (page.ids.length === 0) return
      if (!(await this.calendars.areSame([String(series.id)], state, read.state))) throw changedError()
      yield* read.list.filter((row) => row.uid === series.uid && (row.baseEventId ?? row.id) === series.id)
      position += page.ids.length
      if (isWholeNumber(page.total) && position >= page.total) return
    }
    if (tooManyError) throw tooManyError()
  }
}

/** Whether an occurrence has a zone that its exception lacks. Occurrences of tasks are listed in the requested zone. */
function hasOwnZone(occurrence: JsonObject, { start }: JsonObject, zone: string): boolean {
  const isElsewhere = occurrence.timeZone !== zone || (start !== undefined && start !== occurrence.start)
  if (occurrence['@type'] !== 'Task') return Boolean(occurrence.timeZone) && isElsewhere
  return occurrence.taskRecurrenceUnverified === false && Boolean(start) && start !== occurrence.start
}

/** Groups days into spans, each short enough for one response of a mail server. */
function spansOf(days: string[]): [first: string, last: string][] {
  const spans: [string, string][] = []
  for (const day of days.sort()) {
    const span = spans.at(-1)
    if (span && day <= Temporal.PlainDate.from(span[0]).add({ days: MAX_SPAN_DAYS }).toString()) span[1] = day
    else spans.push([day, day])
  }
  return spans
}

/** Whether somebody else may organize an entry. One without guests only concerns the user. */
function isOrganizedElsewhere(event: JsonObject): boolean {
  const { isOrigin, replyTo, organizerCalendarAddress } = event
  if (organizerCalendarAddress && !hasGuests(event)) return false
  const hasReplyTo = isObject(replyTo) ? Object.keys(replyTo).length > 0 : Boolean(replyTo)
  const isShared = event['@type'] === 'Task' || participantsOf(event).length > 0 || hasReplyTo
  return isOrigin !== true && (isShared || Boolean(organizerCalendarAddress))
}
