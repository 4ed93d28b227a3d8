import type { CalendarItem, CalendarList, EventDetail } from '../../../shared/calendar/calendar.ts'
import { isNonEmptyString, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import { CALENDARS } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { stateIfUnchanged } from '../../jmap/guarded-write.ts'
import { withImpliedSubscriptions } from '../../jmap/implied-subscriptions.ts'
import { maxObjectsPerCall } from '../../jmap/limits.ts'
import { type ReadCall, type ReadRules, readCall } from '../../jmap/read-call.ts'
import { invalidResponse, isIdList, objectIn, objectsIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { calendarItem, eventDetail } from '../entries/calendar-records.ts'
import { withoutMainLocation } from '../entries/main-location.ts'
import { withSingleOrganizer } from '../entries/series-guests.ts'
import { formatLocalTime, isLocalTime, localTime } from '../local-time.ts'
import { asSingleEvent } from '../recurrence/single-event.ts'
import { withRangeChanges } from '../recurrence/this-and-future.ts'
import { isUnlistedId, seriesIdOf, unlistedOccurrence } from '../recurrence/unlisted-occurrences.ts'
import { withoutReplacedDays } from './changed-days.ts'
import { correctZones } from './correct-zones.ts'
import { withOrigins } from './group-meetings.ts'
import { correctOccurrences } from './listed-events.ts'
import { inZonesOfSeries } from './lost-zones.ts'
import { withUniqueLimits } from './query-range.ts'
import { eventsChanged } from './read-file-forms.ts'
import { restoreTaskRules } from './task-source.ts'

const MAX_CALENDARS = 2500
/** For reads during which others change the same data. */
const MAX_ATTEMPTS = 5
const MAX_ID_LENGTH = 2048
/** How far around a time an occurrence is searched for. */
const SEARCH_MARGIN = { days: 8 }

const LOAD_FAILED = 'Calendar data could not load from this server.'
const READ_RULES: ReadRules = {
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
    // Stalwart's error when a period has too many occurrences.
    invalidArguments: [502, 'CALENDAR_REFUSED', LOAD_FAILED],
    forbidden: [403, 'CALENDAR_PERMISSION', 'This account does not permit reading these calendars.'],
    accountReadOnly: [403, 'CALENDAR_PERMISSION', 'This account does not permit reading these calendars.'],
  },
  failed: [502, 'CALENDAR_FAILED', LOAD_FAILED],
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

/** Only shown in the details of an event. In a long list, they would take up most of the response. */
const DETAIL_PROPERTIES = ['links', 'virtualLocations', 'description', 'descriptionContentType', 'alerts']

interface ReadOptions {
  /** Leaves out what only the details of an event show. */
  listed?: 'with guests' | 'without guests'
}

/** Events, tasks and occurrences, and the state in which they were read. */
interface EventRead {
  state: string
  list: JsonObject[]
}

/** Identifies the event or occurrence that the user saw. */
export type ExpectedEvent = { [Name in 'uid' | 'recurrenceId']?: unknown }

export function isCalendarId(value: unknown): value is string {
  return isNonEmptyString(value, MAX_ID_LENGTH)
}

/** Whether a uid is one that the page generates for a new event or task. */
export function isNewUid(value: unknown): value is string {
  return typeof value === 'string' && /^urn:uuid:[0-9a-f-]{36}$/.test(value)
}

export const eventGone = () =>
  new Failure(404, 'EVENT_GONE', 'This event is no longer available. Refresh the calendar.')

/** Reads the calendars, events and tasks of an account. */
export class CalendarsJmap {
  readonly connection: JmapConnection
  readonly accountId: string
  readonly call: ReadCall
  /** Stalwart keeps each exception of a series as an event of its own, and has one set of reminders for all users. */
  readonly isStalwart: boolean

  constructor(connection: JmapConnection, accountId: unknown) {
    const { capabilities, calendarAccounts } = connection.session
    const account = calendarAccounts.find(({ id }) => id === accountId)
    if (!account || !capabilities.includes(CALENDARS))
      throw new Failure(403, 'CALENDARS_UNAVAILABLE', 'Calendars are unavailable for this account.')
    this.connection = connection
    this.accountId = account.id
    this.isStalwart = connection.isStalwart
    const call = withImpliedSubscriptions(connection, account.id, readCall(connection, account.id, READ_RULES))
    this.call = this.isStalwart ? withUniqueLimits(call) : call
  }

  async calendars(): Promise<CalendarList> {
    for (let tries = 1; tries < MAX_ATTEMPTS; tries++) {
      const list = await this.#listCalendars()
      if (list) return list
    }
    throw calendarsChanged()
  }

  /** Undefined if calendars were added or removed between two pages. */
  async #listCalendars(): Promise<CalendarList | undefined> {
    const items = new Map<string, CalendarItem>()
    const message = 'The calendar list could not load.'
    let queryState: unknown
    let state: string | undefined
    for (let position = 0; ; ) {
      const query = this.call('Calendar/query', {
        position,
        limit: maxObjectsPerCall(this.connection),
        calculateTotal: true,
      })
      const get = this.call('Calendar/get', { ids: resultReference(query, '/ids'), properties: CALENDAR_PROPERTIES })
      const [page, read] = await Promise.all([query, get])
      if (!isIdList(page.ids) || !isNonEmptyString(page.queryState) || !isNonEmptyString(read.state))
        throw invalidResponse(message)
      const list = objectsIn(read, message)
      const hasStateChanged =
        (queryState ?? page.queryState) !== page.queryState || (state ?? read.state) !== read.state
      // Stalwart's query also returns the calendars that the owner doesn't share.
      const hidden = new Set(isIdList(read.notFound) ? read.notFound : [])
      const isComplete =
        list.length + hidden.size === page.ids.length &&
        page.ids.every((id) => hidden.has(id) || (objectIn(read, id) && !items.has(id)))
      if (hasStateChanged || !isComplete) return undefined
      for (const calendar of list) items.set(String(calendar.id), calendarItem(calendar))
      queryState = page.queryState
      state = read.state
      position += page.ids.length
      if (page.ids.length === 0 || (isWholeNumber(page.total) && position >= page.total)) {
        return { state, items: [...items.values()] }
      }
      if (position >= MAX_CALENDARS)
        throw new Failure(422, 'CALENDAR_LIMIT', 'This account has more calendars than this view can list.')
    }
  }

  /** Whether events were the same in two states. The state of the account changes with each change to any event. */
  async areSame(ids: readonly string[], state: unknown, laterState: unknown): Promise<boolean> {
    if (state === laterState) return true
    const { connection, accountId } = this
    const objects = { connection, type: 'CalendarEvent', accountId, using: [CALENDARS] }
    return (await stateIfUnchanged(ids, state, objects)) !== undefined
  }

  /** Reads events, tasks and occurrences. `ids` can also refer to the result of a query (`resultReference`). */
  async readEvents(ids: unknown, timeZone = 'UTC', options: ReadOptions = {}): Promise<EventRead> {
    if (Array.isArray(ids) && ids.some(isUnlistedId)) {
      const read = await this.readEvents(ids.map(seriesIdOf), timeZone, options)
      const list = ids.flatMap((id) => {
        const matches = read.list.filter((event) => event.id === seriesIdOf(id))
        return isUnlistedId(id) ? matches.flatMap((event) => unlistedOccurrence(event, id)) : matches
      })
      return { ...read, list }
    }
    for (let attempt = 1; ; attempt++) {
      const { isTorn, ...read } = await this.#readOnce(ids, timeZone, options)
      // If a long list keeps changing, it is shown as it is. The next refresh corrects it.
      if (!isTorn || (options.listed && attempt > 1)) return read
      if (attempt === MAX_ATTEMPTS) throw eventsChanged()
    }
  }

  /** `isTorn` says that a series has changed after its occurrences were read. */
  async #readOnce(ids: unknown, timeZone: string, { listed }: ReadOptions): Promise<EventRead & { isTorn?: boolean }> {
    const omitted = listed === 'without guests' ? [...DETAIL_PROPERTIES, 'participants'] : DETAIL_PROPERTIES
    const properties = [
      ...EVENT_PROPERTIES.filter((name) => !listed || !omitted.includes(name)),
      ...(this.isStalwart ? ['utcStart', 'organizerCalendarAddress'] : listed ? [] : ['useDefaultAlerts']),
    ]
    // With another zone, Stalwart would mix up two: the regular occurrences of a series in UTC keep their times in UTC,
    // while changed and added ones are returned in the requested zone.
    const read = await this.call('CalendarEvent/get', { ids, properties, timeZone: 'Etc/UTC' })
    const rows = objectsIn(read, 'Event details could not load.')
    const state = stateOf(read, 'Event details could not load.')
    const sourceIds = new Set(
      rows.flatMap(({ id, baseEventId }) => (baseEventId && baseEventId !== id ? [baseEventId] : [])),
    )
    if (sourceIds.size === 0) return this.restoreEntries({ state, list: rows.map(asSingleEvent) })

    const seriesRead = await this.call('CalendarEvent/get', { ids: [...sourceIds], properties, timeZone: 'Etc/UTC' })
    const list = objectsIn(seriesRead, 'Event details could not load.')
    const corrected = await this.restoreEntries({ state: String(seriesRead.state), list })
    const seriesById = new Map(corrected.list.map((series) => [String(series.id), series]))
    const storedById = new Map(list.map((series) => [series.id, series]))
    const isTorn = !(await this.areSame([...sourceIds].map(String), state, seriesRead.state))

    // Each line corrects something of the listed occurrences. Their zones come first, because all others look up
    // exceptions by local times in the zone of the series.
    let occurrences = inZonesOfSeries(rows, storedById, seriesById)
    // Before `correctOccurrences`, which would keep both a changed day and the one that it replaces.
    if (this.isStalwart) occurrences = await withoutReplacedDays(this, occurrences, seriesById, state)
    const { isStalwart } = this
    occurrences = await correctOccurrences({ rows: occurrences, seriesById, properties, timeZone, isStalwart })
    occurrences = await withRangeChanges(occurrences, seriesById)
    occurrences = occurrences.map((each) => ({
      ...(isStalwart ? withSingleOrganizer(withoutMainLocation(each)) : each),
      isOrigin: (seriesById.get(String(each.baseEventId)) ?? each).isOrigin,
    }))
    return { state, isTorn, list: occurrences }
  }

  /**
   * Returns events, tasks and series with what the mail server has lost of their files: their zones on Stalwart, the
   * rules of tasks on other servers.
   */
  async restoreEntries<Read extends { state: string; list: JsonObject[] }>(read: Read): Promise<Read> {
    const list = this.isStalwart
      ? (await correctZones(this, read.list)).map(withoutMainLocation).map(withSingleOrganizer)
      : await restoreTaskRules(this, read)
    return { ...read, list: await withOrigins(this, list) }
  }

  /**
   * Reads what was listed with an id. Stalwart numbers the occurrences of a series again with each change, such as a
   * reply of a guest. If the id now belongs to another occurrence, the expected one is found by its recurrenceId.
   */
  async readListed(
    id: string,
    { uid, recurrenceId }: ExpectedEvent,
    timeZone = 'UTC',
  ): Promise<EventRead & { row?: JsonObject }> {
    const read = await this.readEvents([id], timeZone)
    const row = read.list.find((each) => each.id === id)
    const isExpected = (each: JsonObject) => each.uid === uid && each.recurrenceId === recurrenceId
    if (!this.isStalwart || !uid || !isLocalTime(recurrenceId) || (row && isExpected(row))) return { ...read, row }

    const findNear = async (time: string) => {
      const [after, before] = [localTime(time).subtract(SEARCH_MARGIN), localTime(time).add(SEARCH_MARGIN)].map(
        formatLocalTime,
      )
      const query = this.call('CalendarEvent/query', {
        filter: { uid, after, before },
        timeZone,
        expandRecurrences: true,
        limit: maxObjectsPerCall(this.connection),
      })
      const nearby = await this.readEvents(resultReference(query, '/ids'), timeZone)
      const match = nearby.list.find(isExpected)
      return match && { ...nearby, row: match }
    }
    // An occurrence that was moved far away may now be at the time of the one with its id.
    const listedStart = row?.uid === uid ? row.start : undefined
    return (
      (await findNear(recurrenceId)) ??
      (isLocalTime(listedStart) ? await findNear(listedStart) : undefined) ?? { ...read, row }
    )
  }

  /** Reads the details of an event or an occurrence. `expected` is the one that was listed with the id. */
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
  if (!isNonEmptyString(state)) throw invalidResponse(complaint)
  return state
}

const calendarsChanged = () => new Failure(409, 'CALENDAR_CHANGED', 'Calendars changed. Refresh this view.')
