import type { CalendarItem, CalendarList, EventDetail } from '../../../shared/calendar/calendar.ts'
import { type JsonObject, text, whole } from '../../../shared/lib/json.ts'
import { foundObject, foundObjects, invalidAnswer, isIdList } from '../../jmap/answers.ts'
import { CALENDARS } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { stateWithout } from '../../jmap/guarded-write.ts'
import { fromAnswer } from '../../jmap/joint-reads.ts'
import { mostObjects } from '../../jmap/limits.ts'
import { tellingOwnSubscriptions } from '../../jmap/own-subscriptions.ts'
import { type ReadArea, type ReadCall, readCall } from '../../jmap/read-call.ts'
import { Failure } from '../../lib/failure.ts'
import { eachInTurn } from '../../lib/others-turn.ts'
import { calendarItem, eventDetail } from '../entries/calendar-records.ts'
import { isLocalTime, localTime, stamp } from '../local-time.ts'
import { withFollowingDates } from '../recurrence/following-dates.ts'
import { asSingle } from '../recurrence/single-dates.ts'
import { isUnlistedId, seriesOfId, unlistedDate } from '../recurrence/unlisted-date.ts'
import { withNamedDates, withoutReplacedDays } from './changed-days.ts'
import { withDefinedZones } from './defined-zones.ts'
import { repairedDates } from './listed-events.ts'
import { inZoneOfSeries, mayLackZone, withFileZone } from './lost-zones.ts'
import { needsTaskSource, restoreTaskSource } from './task-source.ts'

const MOST_CALENDARS = 2500
/** Of readings that meet somebody else's change of the very same. */
const MOST_TRIES = 5
const LONGEST_ID = 2048
/** How far around a time a date is looked for. */
const FURTHEST = { days: 8 }

const NOT_LOADED = 'Calendar data could not load from this server.'
const AREA: ReadArea = {
  methods: {
    'Calendar/query': [CALENDARS],
    'Calendar/get': [CALENDARS],
    'CalendarEvent/query': [CALENDARS],
    'CalendarEvent/get': [CALENDARS],
    'CalendarEvent/changes': [CALENDARS],
  },
  readOnly: [405, 'READ_ONLY', 'This operation only reads calendars.'],
  errors: {
    expandDurationTooLarge: [
      400,
      'CALENDAR_RANGE_TOO_LARGE',
      'The server limits recurring-event searches to a shorter range. Try 3-day view or a different date.',
    ],
    cannotCalculateOccurrences: [
      422,
      'CALENDAR_EXPANSION_FAILED',
      'The server could not expand recurring events in this range. Try a different date or check the event on the server.',
    ],
    // The main peer says no more when a stretch of days has too many dates.
    invalidArguments: [502, 'CALENDAR_REFUSED', NOT_LOADED],
    forbidden: [403, 'CALENDAR_PERMISSION', 'This account does not permit reading these calendars.'],
    accountReadOnly: [403, 'CALENDAR_PERMISSION', 'This account does not permit reading these calendars.'],
  },
  failed: [502, 'CALENDAR_FAILED', NOT_LOADED],
}

const CALENDAR_PROPERTIES = [
  'id',
  'name',
  'description',
  'color',
  'timeZone',
  'isDefault',
  'isSubscribed',
  'isVisible',
  'sortOrder',
  'myRights',
]
const EVENT_PROPERTIES = [
  'id',
  '@type',
  'links',
  'due',
  'progress',
  'priority',
  'baseEventId',
  'uid',
  'calendarIds',
  'title',
  'start',
  'duration',
  'timeZone',
  'showWithoutTime',
  'status',
  'privacy',
  'recurrenceId',
  'recurrenceIdTimeZone',
  'recurrenceRule',
  'recurrenceRules',
  'recurrenceOverrides',
  'isOrigin',
  'isDraft',
  'description',
  'descriptionContentType',
  'locations',
  'virtualLocations',
  'participants',
  'freeBusyStatus',
  'alerts',
  'sequence',
]

/** What only the details of an event show; in a long list it would weigh more than all the rest. */
const DETAILS = ['links', 'virtualLocations', 'description', 'descriptionContentType', 'alerts']

interface ReadOptions {
  listed?: 'with guests' | 'without guests'
}

/** Events, tasks and dates of series, as one state of the account has them. */
interface EventRead {
  state: string
  list: JsonObject[]
}

/** Which event, or which date of a series, somebody was shown. */
export type Listed = { [Name in 'uid' | 'recurrenceId']?: unknown }

export function isCalendarId(value: unknown): value is string {
  return text(value, LONGEST_ID)
}

export const eventGone = () =>
  new Failure(404, 'EVENT_GONE', 'This event is no longer available. Refresh the calendar.')

/** Reads the calendars, events and tasks of an account. */
export class CalendarsJmap {
  readonly connection: JmapConnection
  readonly accountId: string
  readonly call: ReadCall
  /** It keeps each exception of a series as an event of its own, and reminders in the event. */
  readonly isMainPeer: boolean

  constructor(connection: JmapConnection, accountId: unknown) {
    const { capabilities, calendarAccounts, legacyCalendarAlerts } = connection.session
    const account = calendarAccounts.find(({ id }) => id === accountId)
    if (!account || !capabilities.includes(CALENDARS))
      throw new Failure(403, 'CALENDARS_UNAVAILABLE', 'Calendars are unavailable for this account.')
    this.connection = connection
    this.accountId = account.id
    this.isMainPeer = legacyCalendarAlerts
    this.call = tellingOwnSubscriptions(connection, account.id, readCall(connection, account.id, AREA))
  }

  async calendars(): Promise<CalendarList> {
    for (let tries = 1; tries < MOST_TRIES; tries++) {
      const list = await this.#listCalendars()
      if (list) return list
    }
    throw calendarsChanged()
  }

  /** Nothing when a calendar has come or gone between two pages. */
  async #listCalendars(): Promise<CalendarList | undefined> {
    const items = new Map<string, CalendarItem>()
    const complaint = 'The calendar list could not load.'
    let queryState: unknown
    let state: string | undefined
    for (let position = 0; ; ) {
      const query = this.call('Calendar/query', { position, limit: mostObjects(this.connection), calculateTotal: true })
      const get = this.call('Calendar/get', { ids: fromAnswer(query, '/ids'), properties: CALENDAR_PROPERTIES })
      const [found, read] = await Promise.all([query, get])
      if (!isIdList(found.ids) || !text(found.queryState) || !text(read.state)) throw invalidAnswer(complaint)
      const list = foundObjects(read, complaint)
      const isOther = (queryState ?? found.queryState) !== found.queryState || (state ?? read.state) !== read.state
      // The main peer also names the calendars that an owner does not share.
      const hidden = new Set(isIdList(read.notFound) ? read.notFound : [])
      const isComplete =
        list.length + hidden.size === found.ids.length &&
        found.ids.every((id) => hidden.has(id) || (foundObject(read, id) && !items.has(id)))
      if (isOther || !isComplete) return undefined
      for (const calendar of list) items.set(String(calendar.id), calendarItem(calendar))
      queryState = found.queryState
      state = read.state
      position += found.ids.length
      if (found.ids.length === 0 || (whole(found.total) && position >= found.total)) {
        return { state, items: [...items.values()] }
      }
      if (position >= MOST_CALENDARS)
        throw new Failure(422, 'CALENDAR_LIMIT', 'This account has more calendars than this view can list.')
    }
  }

  /**
   * Whether events that were read in one state were still the same in another: others write to the account all the time.
   */
  async areSame(ids: readonly string[], state: unknown, later: unknown): Promise<boolean> {
    if (state === later) return true
    const { connection, accountId } = this
    const objects = { connection, type: 'CalendarEvent', accountId, using: [CALENDARS] }
    return (await stateWithout(ids, state, objects)) !== undefined
  }

  /**
   * Reads events by their ids, which may also lie in the answer to a query (`fromAnswer`); `listed` leaves out what only
   * their details show.
   */
  async readEvents(ids: unknown, timeZone = 'UTC', options: ReadOptions = {}): Promise<EventRead> {
    if (Array.isArray(ids) && ids.some(isUnlistedId)) {
      const read = await this.readEvents(ids.map(seriesOfId), timeZone, options)
      const list = ids.flatMap((id) => {
        const found = read.list.filter((event) => event.id === seriesOfId(id))
        return isUnlistedId(id) ? found.flatMap((event) => unlistedDate(event, id)) : found
      })
      return { ...read, list }
    }
    for (let tries = 1; ; tries++) {
      const { isTorn, ...read } = await this.#readOnce(ids, timeZone, options)
      // A long list in which something changes all the time is shown as it is; the next refresh brings the rest.
      if (!isTorn || (options.listed && tries > 1)) return read
      if (tries === MOST_TRIES) throw eventsChanged()
    }
  }

  /** Tells with it whether a series has changed between the reading of its dates and its own. */
  async #readOnce(ids: unknown, timeZone: string, { listed }: ReadOptions): Promise<EventRead & { isTorn?: boolean }> {
    const left = listed === 'without guests' ? [...DETAILS, 'participants'] : DETAILS
    const properties = [
      ...EVENT_PROPERTIES.filter((name) => !listed || !left.includes(name)),
      ...(this.isMainPeer ? ['utcStart'] : listed ? [] : ['useDefaultAlerts']),
    ]
    // In any other zone the main peer would mix up two clocks: of a series in UTC, the dates of its rule keep their times
    // there, while changed and added ones are told on the clock of the zone asked for.
    const read = await this.call('CalendarEvent/get', { ids, properties, timeZone: 'Etc/UTC' })
    const rows = foundObjects(read, 'Event details could not load.')
    const state = stateOf(read, 'Event details could not load.')
    const sourceIds = new Set(
      rows.flatMap(({ id, baseEventId }) => (baseEventId && baseEventId !== id ? [baseEventId] : [])),
    )
    if (sourceIds.size === 0) return this.restoreEntries({ state, list: rows.map(asSingle) })

    const found = await this.call('CalendarEvent/get', { ids: [...sourceIds], properties, timeZone: 'Etc/UTC' })
    const list = foundObjects(found, 'Event details could not load.')
    const restored = await this.restoreEntries({ state: String(found.state), list })
    const sources = new Map(restored.list.map((source) => [String(source.id), source]))
    const told = new Map(list.map((source) => [source.id, source]))
    const known = rows.flatMap((row) => {
      const { id, baseEventId, uid } = row
      const source = sources.get(String(baseEventId))
      if (!baseEventId || baseEventId === id) return [row]
      return source?.uid === uid ? [inZoneOfSeries(row, told.get(baseEventId)!, source!)] : []
    })
    const isTorn = !(await this.areSame([...sourceIds].map(String), state, found.state))
    const dates = this.isMainPeer ? await withoutReplacedDays(this, known, sources, state) : known
    const options = { rows: dates, sources, properties, timeZone, standsAlone: this.isMainPeer }
    return { state, isTorn, list: await withFollowingDates(await repairedDates(options), sources) }
  }

  /**
   * Gives entries what some servers tell only of their files: the rule of a task that is only due, or a zone. Strangers write
   * entries, too, whose rules take long to follow.
   */
  async restoreEntries<Read extends { state: string; list: JsonObject[] }>(told: Read): Promise<Read> {
    const read = this.isMainPeer ? { ...told, list: await eachInTurn(told.list, withNamedDates) } : told
    const [isLacking, restored] = this.isMainPeer ? [mayLackZone, withFileZone] : [needsTaskSource, restoreTaskSource]
    const lacking = new Set(read.list.filter(isLacking))
    if (lacking.size === 0) return read
    const ids = [...lacking].map(({ id }) => id)
    const kept = await this.call('CalendarEvent/get', { ids, properties: ['id', 'uid', 'iCalendar'], timeZone: 'UTC' })
    const formOf = ({ id, uid }: JsonObject) => {
      const entry = foundObject(kept, String(id))
      // What changes meanwhile keeps its zone, but a rule may be another one.
      if (entry?.uid !== uid && !this.isMainPeer) throw eventsChanged()
      return entry?.iCalendar
    }
    const isSame = this.isMainPeer || (await this.areSame(ids.map(String), read.state, kept.state))
    if (!isSame) throw eventsChanged()
    const list = await eachInTurn(read.list, (item) => (lacking.has(item) ? restored(item, formOf(item)) : item))
    return { ...read, list: this.isMainPeer ? await withDefinedZones(this, list) : list }
  }

  /**
   * Reads what was listed under an id. The main peer counts the dates of a series anew with each write, such as the answer of
   * a guest: then the id names another date, and the one that is meant is found by its name.
   */
  async readListed(
    id: string,
    { uid, recurrenceId }: Listed,
    timeZone = 'UTC',
  ): Promise<EventRead & { row?: JsonObject }> {
    const read = await this.readEvents([id], timeZone)
    const row = read.list.find((each) => each.id === id)
    const isMeant = (date: JsonObject) => date.uid === uid && date.recurrenceId === recurrenceId
    if (!this.isMainPeer || !uid || !isLocalTime(recurrenceId) || (row && isMeant(row))) return { ...read, row }

    const near = async (time: string) => {
      const [after, before] = [localTime(time).subtract(FURTHEST), localTime(time).add(FURTHEST)].map(stamp)
      const query = this.call('CalendarEvent/query', {
        ...{ filter: { uid, after, before }, timeZone, expandRecurrences: true, limit: mostObjects(this.connection) },
      })
      const dates = await this.readEvents(fromAnswer(query, '/ids'), timeZone)
      const date = dates.list.find(isMeant)
      return date && { ...dates, row: date }
    }
    // One that was moved further takes place where another does.
    const shared = row?.uid === uid ? row.start : undefined
    return (await near(recurrenceId)) ?? (isLocalTime(shared) ? await near(shared) : undefined) ?? { ...read, row }
  }

  /** One event or one date of a series; `expected` tells which one was listed under the id. */
  async event(id: unknown, expected: { uid?: string; recurrenceId?: string } = {}): Promise<EventDetail> {
    if (!isCalendarId(id)) throw new Failure(400, 'INVALID_EVENT', 'Choose an event to view.')
    const { row: event } = await this.readListed(id, expected)
    if (!event) throw eventGone()
    const { uid = event.uid, recurrenceId = event.recurrenceId ?? '' } = expected
    if (uid !== event.uid || recurrenceId !== (event.recurrenceId ?? ''))
      throw new Failure(409, 'CALENDAR_CHANGED', 'This occurrence changed. Close the details and refresh the calendar.')
    return eventDetail(event, this.connection.server)
  }
}

export function stateOf({ state }: JsonObject, complaint: string): string {
  if (!text(state)) throw invalidAnswer(complaint)
  return state
}

const calendarsChanged = () => new Failure(409, 'CALENDAR_CHANGED', 'Calendars changed. Refresh this view.')
const eventsChanged = () => new Failure(409, 'CALENDAR_CHANGED', 'Calendar events changed. Refresh this view.')
