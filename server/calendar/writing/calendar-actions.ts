import { applyOverride, mergeOverride, overrideAt, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { object, text, trueKeys, whole } from '../../../shared/lib/json.ts'
import { foundObject } from '../../jmap/answers.ts'
import { CALENDARS, MAIL, SUBMISSION } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { fromAnswer, underWay } from '../../jmap/joint-reads.ts'
import { type Confirmed, createObject, updateObject, type WriteWords, type Written } from '../../jmap/object-write.ts'
import { type ReadArea, readCall } from '../../jmap/read-call.ts'
import { Failure } from '../../lib/failure.ts'
import { same } from '../../lib/revision.ts'
import { chosenAlerts, noReminders } from '../entries/calendar-alerts.ts'
import { participantsOf } from '../entries/calendar-records.ts'
import { address, participantAddress } from '../entries/guest-address.ts'
import { hasGuests, withoutAnswers } from '../entries/series-guests.ts'
import { CalendarsJmap, type Listed } from '../reading/calendars.ts'
import { calendarContentFingerprint } from '../reading/event-changes.ts'
import { keptForFollowing } from '../recurrence/following-dates.ts'
import { movedExceptions } from '../recurrence/moved-exceptions.ts'
import { exceptionsAfter, onClockOf } from '../recurrence/series-exceptions.ts'
import { FILE_FORMS, withDayForms, withFileForms, withoutReminderUids, withPlainNotes } from './file-forms.ts'

/** Of readings that meet somebody else's change of the very same. */
const MOST_TRIES = 5
const MOST_PAGES = 20
const PAGE = 200
/** In days; some servers list no more than a year. */
const LONGEST_SPAN = 350

/** The whole events as the mail server shows them, with the state in which they were read. */
export interface Snapshot {
  state: string
  list: JsonObject[]
}

interface WrittenEntry extends Written {
  /** As they were read before. */
  entries: JsonObject[]
}

/** What the calendar lists under an id, and the event or series behind it. */
export interface Selected {
  row?: JsonObject
  base?: JsonObject
  snapshot: Snapshot
}

export const eventChanged = () =>
  new Failure(409, 'EVENT_CHANGED', 'This event changed elsewhere. Reload it before saving. Your edits are kept here.')

export const eventUncertain = () =>
  new Failure(
    409,
    'EVENT_UNCERTAIN',
    'The change could not be verified. Reload the event to check its status before changing it again.',
  )

const UNCERTAIN: ReadArea['failed'] = [409, 'EVENT_UNCERTAIN', eventUncertain().message]
const OF_OWNER = 'IDENTITIES_OF_OWNER'
/** Under which addresses the user takes part in events. */
const IDENTITIES: ReadArea = {
  methods: { 'ParticipantIdentity/get': [CALENDARS], 'Identity/get': [MAIL, SUBMISSION] },
  readOnly: [405, 'INVALID_METHOD', 'Unsupported calendar operation.'],
  errors: { forbidden: [403, OF_OWNER, 'Only its owner takes part in events with this account.'] },
  failed: UNCERTAIN,
}

export function memberIds(event: JsonObject | undefined): string[] {
  return trueKeys(event?.calendarIds).sort()
}

/** What all services share that change the events, tasks and calendars of an account. */
export class CalendarActions {
  readonly calendars: CalendarsJmap
  /** Entries with their file forms, which were read along with something else. */
  readonly #forms = new Map<string, Promise<JsonObject>>()
  #listed: ReturnType<CalendarsJmap['calendars']> | undefined

  /** Refuses an account whose calendars may not be changed, unless it is (at first) only looked at. */
  constructor(connection: JmapConnection, accountId: unknown, { looking = false } = {}) {
    this.calendars = new CalendarsJmap(connection, accountId)
    if (!looking) this.permitWriting()
  }

  get isWritable(): boolean {
    const { connection, accountId } = this.calendars
    const account = connection.session.calendarAccounts.find(({ id }) => id === accountId)
    return connection.server.mailActions === true && !account?.readOnly
  }

  permitWriting(): void {
    if (!this.isWritable)
      throw new Failure(403, 'CALENDAR_READ_ONLY', 'Calendar changes are not enabled for this connection.')
  }

  /** Whether the user's reminders are the user's own: the main peer has one set for all who see an event. */
  get ownReminders(): boolean {
    const { isMainPeer, accountId, connection } = this.calendars
    return !isMainPeer || accountId === connection.session.primaryCalendarAccountId
  }

  /** What is listed under an id, with the whole event or series behind it, both as they were at one moment. */
  async selected(id: string, expected: Listed, timeZone?: string): Promise<Selected> {
    for (let tries = 0; tries < MOST_TRIES; tries++) {
      const { state, row } = await this.calendars.readListed(id, expected, timeZone)
      if (!row) return { snapshot: { state, list: [] } }
      const baseId = String(row.baseEventId ?? row.id)
      const snapshot = await this.snapshot(baseId)
      const [base] = snapshot.list
      if (await this.calendars.areSame([baseId], state, snapshot.state)) return { row, base, snapshot }
    }
    throw eventChanged()
  }

  /** Reads events with all that the server shows of them, which is what a revision covers. */
  async snapshot(...ids: string[]): Promise<Snapshot> {
    const { call, isMainPeer } = this.calendars
    const events = call('CalendarEvent/get', { ids, timeZone: 'UTC' })
    // Some versions tell the reminders whole only when they are named.
    const properties = ['id', 'uid', 'alerts', 'useDefaultAlerts']
    const reminders =
      isMainPeer || ids.length === 0 ? events : call('CalendarEvent/get', { ids, properties, timeZone: 'UTC' })
    const [{ state, list }, named] = await Promise.all([events, reminders])
    if (!text(state) || !Array.isArray(list)) throw eventUncertain()
    if (!(await this.calendars.areSame(ids, state, named.state))) throw eventChanged()
    const snapshot = list.filter(object).map((event) => {
      const entry = foundObject(named, String(event.id))
      if (entry?.uid !== event.uid) throw eventChanged()
      return { ...event, ...entry }
    })
    return this.calendars.restoreEntries({ state, list: snapshot })
  }

  /** What a write of events is about; `options` are further arguments of the call. */
  written({ state, list }: Snapshot, options: JsonObject = {}): WrittenEntry {
    return { ...this.#about(options), state, entries: list }
  }

  #about(options: JsonObject): Written {
    return { type: 'CalendarEvent', using: [CALENDARS], accountId: this.calendars.accountId, options }
  }

  /** Stores a new event or task. The mail server itself refuses a second one with its uid. */
  create(entry: JsonObject, options: JsonObject, words: WriteWords): Promise<Confirmed> {
    const { connection, isMainPeer } = this.calendars
    const kept = withPlainNotes(isMainPeer ? withDayForms(entry) : entry)
    return createObject(connection, this.#about(options), kept, words)
  }

  /**
   * Changes an event or a task, and along with that, on the main peer, what it would lose or has misunderstood, such as where
   * a series ends. It also takes the uid that a phone gave to a reminder for that of the entry, and refuses whatever is to
   * be changed there: then the reminders lose theirs, which nobody sees.
   */
  async update(written: WrittenEntry, id: string, change: JsonObject, words: WriteWords): Promise<Confirmed> {
    const { connection, isMainPeer } = this.calendars
    const told = this.#forms.get(id)
    this.#forms.delete(id)
    const read = () => told ?? this.#readForms(id)
    const entry = written.entries.find((each) => each.id === id)
    const isTelling = written.options?.sendSchedulingMessages === true
    const patch = isMainPeer ? await withFileForms(entry, change, isTelling, read) : change
    let isMistaken = false
    const rejected = (error: JsonObject) => {
      isMistaken = namesUid(error)
      return words.rejected(error)
    }
    try {
      return await updateObject(connection, written, id, patch, { ...words, rejected })
    } catch (error) {
      const uids = isMistaken ? withoutReminderUids(await read()) : {}
      if (Object.keys(uids).length === 0) throw error
      const change = applyOverride(patch, withoutReminderUids(patch))
      return updateObject(connection, written, id, mergeOverride(uids, change), words)
    }
  }

  async #readForms(id: string): Promise<JsonObject> {
    const read = await this.calendars.call('CalendarEvent/get', { ids: [id], properties: FILE_FORMS })
    return foundObject(read, id) ?? {}
  }

  /**
   * None in an account that somebody else shares. The main peer leaves out each address that the user has got since the
   * first look at a calendar, though it takes part under those as well.
   */
  async identities(): Promise<JsonObject[]> {
    const { connection, accountId, isMainPeer } = this.calendars
    const call = readCall(connection, accountId, IDENTITIES)
    const read = call('ParticipantIdentity/get', { ids: null })
    const senders = isMainPeer ? call('Identity/get', { ids: null, properties: ['name', 'email'] }) : undefined
    const later = senders?.then(({ list }) => (Array.isArray(list) ? list.filter(object) : [])).catch(() => [])
    const { list } = await read.catch((error) => {
      if (error instanceof Failure && error.code === OF_OWNER) return { list: [] }
      throw error
    })
    if (!Array.isArray(list)) throw eventUncertain()
    const known = list.filter(object)
    if (known.length === 0 || !later) return known
    const isNew = ({ email }: JsonObject) => known.every((one) => address(one.calendarAddress) !== address(email))
    const added = (await later).filter(isNew)
    return [...known, ...added.map(({ name, email }) => ({ name, calendarAddress: `mailto:${email}` }))]
  }

  /** Who invites to what is planned here: the user, or whoever shares the account, since the answers come there. */
  async organizers(): Promise<JsonObject[]> {
    const { accountId, connection } = this.calendars
    const { calendarAccounts, primaryCalendarAccountId } = connection.session
    const shared = calendarAccounts.find(({ id }) => id === accountId && id !== primaryCalendarAccountId)
    const identities = await this.identities()
    return shared && identities.length === 0 ? [{ calendarAddress: `mailto:${shared.name}` }] : identities
  }

  /** Reads what the next question for `rights` needs to know, in one request with what is read next. */
  expectRights(): void {
    this.#listed = underWay(this.calendars.calendars())
  }

  /**
   * Refuses a change of an event that somebody else organizes, or in a calendar that does not allow it. Some changes are
   * the user's own affair, whoever organizes it (`isOwnAffair`): to remove an event, or to be done with a task.
   */
  async rights(event: JsonObject | undefined, desiredIds = memberIds(event), isOwnAffair = false): Promise<void> {
    if (event && !isOwnAffair && isElsewhere(event))
      throw new Failure(
        403,
        'EVENT_ORIGIN',
        'This event is organized elsewhere or its origin could not be verified. Its shared details cannot be edited here.',
      )
    const listed = this.#listed ?? this.calendars.calendars()
    this.#listed = undefined
    const { items } = await listed
    const memberships = new Set([...memberIds(event), ...desiredIds])
    const calendars = [...memberships].map((id) => items.find((calendar) => calendar.id === id)?.myRights)
    const owners = participantsOf(event ?? {}).filter(({ roles }) => trueKeys(roles).includes('owner'))
    const isOwn = owners.length === 0 || calendars.every((may) => may?.mayWriteAll) || (await this.#isAmong(owners))
    const allowed = calendars.every((may) => may?.mayReadItems && (may.mayWriteAll || (may.mayWriteOwn && isOwn)))
    if (calendars.length === 0 || !allowed)
      throw new Failure(403, 'EVENT_PERMISSION', 'A calendar does not allow this event change.')
  }

  /** Whether the user could change an event, to tell before anything is tried. */
  async mayChange(event: JsonObject, isOwnAffair = false): Promise<boolean> {
    try {
      this.permitWriting()
      await this.rights(event, memberIds(event), isOwnAffair)
      return true
    } catch (error) {
      if (error instanceof Failure && error.status === 403) return false
      throw error
    }
  }

  /**
   * The revision of what somebody is shown who edits an event. Guests answer and reminders are seen meanwhile, and saving
   * leaves all that as it is.
   */
  revisionOf(event: JsonObject): string {
    const { alerts } = event
    const lasting = { ...withoutAnswers(event), ...(object(alerts) && { alerts: chosenAlerts(alerts) }) }
    return calendarContentFingerprint(lasting, this.calendars.isMainPeer)
  }

  permitReminders(patch: JsonObject, stored: JsonObject): void {
    if (!this.ownReminders && 'alerts' in patch && !same(patch.alerts, stored.alerts)) throw noReminders()
  }

  async #isAmong(owners: JsonObject[]): Promise<boolean> {
    const own = (await this.identities()).map(({ calendarAddress }) => address(calendarAddress))
    return owners.map(participantAddress).some((owner) => owner !== '' && own.includes(owner))
  }

  /**
   * A change of a series, with what it means for its exceptions: they go along with their dates, the guests are the same
   * on every date, and where exceptions stand alone, what they have in common with the series stays in common.
   */
  async withExceptions(series: JsonObject, patch: JsonObject, { state }: Snapshot): Promise<JsonObject> {
    const { isMainPeer } = this.calendars
    if (!series.recurrenceOverrides || 'recurrenceOverrides' in patch) return patch
    const kept = exceptionsAfter(await this.onOneClock(series, state), patch, isMainPeer)
    const recurrenceOverrides = movedExceptions(series, { ...series, ...patch }, kept)
    return same(recurrenceOverrides, series.recurrenceOverrides) ? patch : { ...patch, recurrenceOverrides }
  }

  /**
   * A series whose exceptions all have their start on its own clock. The main peer shows the zone of an exception only
   * in its list of dates, and forgets it with the next write, whatever that changes. They also tell whether they are for all
   * dates that follow, as does their file alone.
   */
  async onOneClock(series: JsonObject, state: string, changed = eventChanged): Promise<JsonObject> {
    if (!this.calendars.isMainPeer || !series.timeZone) return series
    const zone = String(series.timeZone)
    const overrides = overridesOf(series)
    const days = Object.entries(overrides)
      .filter(([, patch]) => !patch.excluded && Object.keys(patch).length > 0)
      .map(([date, { start }]) => String(start ?? date).slice(0, 10))
    if (days.length === 0) return series
    const id = String(series.id)
    const forms = underWay(this.#readForms(id))
    this.#forms.set(id, forms)
    const placed = { ...overrides }
    for (const span of yearsOf(days)) {
      for await (const date of this.dates(series, span, zone, state, changed)) {
        const patch = overrideAt(series, date.recurrenceId)
        if (!patch || !hasOwnClock(date, patch, zone)) continue
        const { start, due } = onClockOf(series, date)
        placed[String(date.recurrenceId)] = { ...patch, start, ...(patch.due !== undefined && { due }) }
      }
    }
    return { ...series, recurrenceOverrides: keptForFollowing(placed, await forms) }
  }

  /** Finds one date of a series as the server lists it after a write. */
  async verifyOccurrence(series: JsonObject, expected: JsonObject, state: string): Promise<JsonObject> {
    const { start, timeZone, recurrenceId } = expected
    const day = String(start).slice(0, 10)
    const zone = timeZone ? String(timeZone) : 'UTC'
    const dates = this.dates(series, [day, day], zone, state, eventUncertain)
    for await (const date of dates) if (date.recurrenceId === recurrenceId) return date
    throw eventUncertain()
  }

  /**
   * The dates of a series from one day to another, and around them, as long as it stays as it was in a state. There may be
   * so many that the last are not looked at, unless `endless` refuses that.
   */
  async *dates(
    series: JsonObject,
    [first, last]: [string, string],
    zone: string,
    state: string,
    changed: () => Failure,
    endless?: () => Failure,
  ) {
    const filter = {
      uid: series.uid,
      after: `${Temporal.PlainDate.from(first).subtract({ days: 2 })}T00:00:00`,
      before: `${Temporal.PlainDate.from(last).add({ days: 3 })}T00:00:00`,
    }
    for (let page = 0, position = 0; page < MOST_PAGES; page++) {
      const args = { filter, timeZone: zone, expandRecurrences: true, position, limit: PAGE, calculateTotal: true }
      const query = this.calendars.call('CalendarEvent/query', args)
      const [found, read] = await Promise.all([query, this.calendars.readEvents(fromAnswer(query, '/ids'), zone)])
      if (!Array.isArray(found.ids)) throw changed()
      if (found.ids.length === 0) return
      if (!(await this.calendars.areSame([String(series.id)], state, read.state))) throw changed()
      yield* read.list.filter((row) => row.uid === series.uid && (row.baseEventId ?? row.id) === series.id)
      position += found.ids.length
      if (whole(found.total) && position >= found.total) return
    }
    if (endless) throw endless()
  }
}

/** Whether a date lies in a zone that its exception does not tell. Dates of tasks are listed in the zone asked for. */
function hasOwnClock(date: JsonObject, { start }: JsonObject, zone: string): boolean {
  const isElsewhere = date.timeZone !== zone || (start !== undefined && start !== date.start)
  if (date['@type'] !== 'Task') return Boolean(date.timeZone) && isElsewhere
  return date.taskRecurrenceUnverified === false && Boolean(start) && start !== date.start
}

/** The spans in which days lie, each within what a mail server lists at once. */
function yearsOf(days: string[]): [first: string, last: string][] {
  const spans: [string, string][] = []
  for (const day of days.sort()) {
    const span = spans.at(-1)
    if (span && day <= Temporal.PlainDate.from(span[0]).add({ days: LONGEST_SPAN }).toString()) span[1] = day
    else spans.push([day, day])
  }
  return spans
}

/** Whether somebody else may be the one who decides on an event. A task without guests concerns nobody else. */
function isElsewhere(event: JsonObject): boolean {
  const { isOrigin, replyTo, organizerCalendarAddress } = event
  if (event['@type'] === 'Task' && organizerCalendarAddress && !hasGuests(event)) return false
  const hasReplyTo = object(replyTo) ? Object.keys(replyTo).length > 0 : Boolean(replyTo)
  const isShared = event['@type'] === 'Task' || participantsOf(event).length > 0 || hasReplyTo
  return isOrigin !== true && (isShared || Boolean(organizerCalendarAddress))
}

/**
 * Whether a write was refused for its uid. A new event is there then: a first request for it has come in meanwhile, or the
 * mail server does not find it yet.
 */
export function namesUid({ properties }: JsonObject): boolean {
  return Array.isArray(properties) && properties.includes('uid')
}

/**
 * Whether the mail server does not pass on what a guest does. Once another guest has answered for one date on a phone, and
 * the organizer has changed the series on another, that date has no place for anybody else: then the main peer refuses
 * whatever would have to be told of any date.
 */
export function isUnpassable({ properties }: JsonObject): boolean {
  return Array.isArray(properties) && properties.includes('participants')
}

/** What is said when a write of events does not go as asked. */
export const EVENT_WORDS: WriteWords = {
  changed: eventChanged,
  lost: eventUncertain,
  rejected(error) {
    if (namesUid(error)) return eventUncertain()
    return new Failure(
      error.type === 'forbidden' ? 403 : 400,
      'EVENT_REJECTED',
      'The server rejected this event change. Check its fields and calendar permissions. Your edits are kept here.',
    )
  },
}
