import type { EventPage, EventRange } from '../../../shared/calendar/calendar.ts'
import { isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { hasControlCharacters } from '../../../shared/lib/plain-text.ts'
import { awaitLater, resultReference } from '../../jmap/batched-reads.ts'
import { nextPosition } from '../../jmap/paged-read.ts'
import { invalidResponse, isIdList, objectsIn, orderByIds } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { yieldToEventLoop } from '../../lib/yield-to-event-loop.ts'
import { eventSummary, taskSummary } from '../entries/calendar-records.ts'
import { formatLocalTime, isLocalTime, isZone, localTime, timeGaps, toZonedTime } from '../local-time.ts'
import type { CalendarsJmap } from '../reading/calendars.ts'
import { wordMatcher } from '../reading/matching-words.ts'
import { unlistedOccurrences } from '../recurrence/unlisted-occurrences.ts'
import { isCrowded, type PageQuery, readCrowdedPage } from './crowded-page.ts'
import type { TimeRange } from './crowding-series.ts'
import { findDeclinedEvents } from './declined-events.ts'
import { findNearestMatch } from './nearest-match.ts'

const MAX_RANGE_DAYS = 62
const PAGE_SIZE = 400
const SMALL_PAGE_SIZE = 16
const MAX_POSITION = 10_000_000
/** A monthly series has at least one occurrence in this time. */
const MONTH_DAYS = 31
const EPOCH = { after: '1969-12-31T00:00:00', before: '1970-01-02T00:00:00' }
const TIME_PROPERTIES = [
  'id',
  'uid',
  '@type',
  'start',
  'duration',
  'timeZone',
  'showWithoutTime',
  'recurrenceRule',
  'recurrenceOverrides',
]

/**
 * Returns one page of the events and tasks that overlap a range, ordered by start. `accepts` filters them by their
 * guests.
 */
export async function listEvents(
  calendars: CalendarsJmap,
  range: EventRange,
  accepts?: (event: JsonObject) => boolean,
): Promise<EventPage> {
  const { after, before, timeZone = 'UTC', calendarId = '', query = '', position = 0, queryState: last } = range
  if (!isValidRange({ after, before, timeZone, calendarId, query, position }))
    throw new Failure(400, 'INVALID_CALENDAR_QUERY', 'Choose a valid time zone and a date range of at most 62 days.')
  const searchRange = widenRange(after, before)
  const text = query.trim()
  const filter = { ...searchRange, ...(calendarId && { inCalendar: calendarId }), ...(text && { text }) }
  const page = { filter, timeZone, position, last, limit: PAGE_SIZE, withGuests: accepts !== undefined }
  const readWithRetry = (pageQuery: PageQuery) =>
    readPage(calendars, pageQuery).catch((error) => {
      // A long title is repeated in each occurrence of a series.
      if (codeOf(error) === 'RESPONSE_TOO_LARGE') return readPage(calendars, { ...pageQuery, limit: SMALL_PAGE_SIZE })
      throw error
    })
  const unlisted = calendars.isStalwart && position === 0 ? awaitLater(readUnlisted(calendars, page, text)) : []
  const result = await readWithRetry(page).catch((error) => {
    if (!isCrowded(error)) throw error
    return readCrowdedPage(calendars, page)
  })

  const { ids, total, events: listedEvents, leftOut } = result
  const events = [...new Map([...listedEvents, ...(await unlisted)].map((event) => [event.id, event])).values()]
  const overlaps = overlapsRange(after, before, timeZone)
  const matches = events.filter((event) => overlaps(event) && (accepts?.(event) ?? true))
  const isTask = (event: JsonObject) => event['@type'] === 'Task'
  const declinedEvents = accepts ? new Set() : await findDeclinedEvents(calendars, matches)
  const next = nextPosition(result.position, ids.length, isWholeNumber(total) ? total : null)
  const hasNoMatches = text !== '' && !accepts && matches.length === 0 && position === 0 && next === null
  const search = { text, ...(calendarId && { inCalendar: calendarId }) }
  const nearest = hasNoMatches ? await findNearestMatch(calendars, search, { after, before }) : undefined
  return {
    items: matches
      .filter((event) => !isTask(event))
      .map((event) => ({ ...eventSummary(event), ...(declinedEvents.has(event) && { isDeclined: true }) })),
    tasks: matches.filter(isTask).map(taskSummary),
    ...(leftOut.length > 0 && { leftOut: leftOut.map(eventSummary) }),
    scanned: ids.length,
    queryState: ids.at(-1) ?? '',
    total: null,
    nextPosition: next,
    ...(nearest && { nearest }),
  }
}

async function readUnlisted(calendars: CalendarsJmap, page: PageQuery, text: string): Promise<JsonObject[]> {
  const reads = [readUnlistedOccurrences(calendars, page), ...(text ? [readPartialMatches(calendars, page, text)] : [])]
  return (await Promise.all(reads)).flat()
}

/** Reads the events and tasks that Stalwart doesn't find because of an accent or an incomplete word. */
async function readPartialMatches(calendars: CalendarsJmap, page: PageQuery, text: string): Promise<JsonObject[]> {
  const { text: _, ...filter } = page.filter
  const { events } = await readPageAt(calendars, { ...page, filter }, { position: 0 }).catch((error) => {
    if (error instanceof Failure && error.status !== 401) return { events: [] }
    throw error
  })
  return events.filter(wordMatcher(text))
}

/**
 * Reads the occurrences that Stalwart does not list (`unlistedOccurrences`). They are searched among the events with
 * another occurrence up to four months before the range, or one month or a year after it, and in 1970: Stalwart lists
 * events there if it has lost their times.
 */
async function readUnlistedOccurrences(calendars: CalendarsJmap, page: PageQuery): Promise<JsonObject[]> {
  const { filter, timeZone, withGuests } = page
  const [earliest, after, before, nextYear] = [
    localTime(filter.after).subtract({ months: 3, days: MONTH_DAYS }),
    localTime(filter.after).subtract({ days: MONTH_DAYS }),
    localTime(filter.before).add({ days: MONTH_DAYS }),
    localTime(filter.before).add({ years: 1, days: MONTH_DAYS }),
  ].map(formatLocalTime)
  const read = (span: Partial<TimeRange>, isAscending: boolean) => {
    const sort = [{ property: 'start', isAscending }]
    const args = { filter: { ...filter, ...span }, timeZone, limit: PAGE_SIZE, sort }
    const search = calendars.call('CalendarEvent/query', args)
    return calendars.call('CalendarEvent/get', { ids: resultReference(search, '/ids'), properties: TIME_PROPERTIES })
  }
  try {
    // For quarterly series. These months are read separately, so that their events can't fill the page of the others.
    const earlier = read({ after: earliest, before: after }, true).catch((): JsonObject => ({ list: [] }))
    // For yearly series that started on another day than their rule says. They are found by their second occurrence, so
    // the latest events come first here. A year can be too much to read, which must not affect the others.
    const later = read({ after: before, before: nextYear }, false).catch((): JsonObject => ({ list: [] }))
    const timeless = read(EPOCH, false).catch((): JsonObject => ({ list: [] }))
    const reads = await Promise.all([read({ after, before }, true), earlier, later, timeless])
    const results = reads.flatMap((each) => objectsIn(each, 'The event list could not load.'))
    const events = new Map(results.map((each) => [each.id, each]))
    const { list } = await calendars.restoreEntries({ state: '', list: [...events.values()] })
    const occurrences: JsonObject[] = []
    for (const event of list) {
      await yieldToEventLoop()
      occurrences.push(...unlistedOccurrences(event, filter.after, filter.before, events.get(event.id)))
    }
    const ids = occurrences.filter(overlapsRange(filter.after, filter.before, timeZone)).map(({ id }) => id)
    const listed = withGuests ? 'with guests' : 'without guests'
    return ids.length > 0 ? (await calendars.readEvents(ids, timeZone, { listed })).list : []
  } catch (error) {
    if (error instanceof Failure && error.status !== 401) return []
    throw error
  }
}

const codeOf = (error: unknown) => (error instanceof Failure ? error.code : '')

async function readPage(calendars: CalendarsJmap, page: PageQuery) {
  if (page.position === 0 || !page.last) return readPageAt(calendars, page, { position: page.position })
  return readPageAt(calendars, page, { anchor: page.last, anchorOffset: 1 }).catch((error) => {
    if (error instanceof Failure && error.status === 401) throw error
    return readPageAt(calendars, page, { position: page.position })
  })
}

/** Reads a page that starts at an anchor or position, without events that are removed meanwhile. */
async function readPageAt(calendars: CalendarsJmap, page: PageQuery, start: JsonObject) {
  const { filter, timeZone, limit, withGuests } = page
  // Floating events are searched in the requested time zone. Stalwart omits them if their start or end is skipped when
  // clocks go forward: in Cairo, a whole day each spring.
  const hasSkipped = calendars.isStalwart && timeGaps(timeZone, filter.after, filter.before).length > 0
  const search = calendars.call('CalendarEvent/query', {
    filter,
    timeZone: hasSkipped ? 'Etc/UTC' : timeZone,
    expandRecurrences: true,
    ...start,
    limit,
    calculateTotal: true,
    sort: [{ property: 'start', isAscending: true }],
  })
  const listed = withGuests ? 'with guests' : 'without guests'
  const events = calendars.readEvents(resultReference(search, '/ids'), timeZone, { listed })
  const [result, { list }] = await Promise.all([search, events])
  if (!isIdList(result.ids)) throw invalidResponse('The event list could not load.')

  const { ids, total, position = page.position } = result
  return { ids, position: Number(position), total, events: orderByIds([...new Set(ids)], list), leftOut: [] }
}

function isValidRange({
  after,
  before,
  timeZone,
  calendarId,
  query,
  position,
}: Required<Omit<EventRange, 'queryState'>>) {
  if (!isLocalTime(after) || !isLocalTime(before) || !isZone(timeZone)) return false
  const length = Date.parse(`${before}Z`) - Date.parse(`${after}Z`)
  return (
    length > 0 &&
    length <= MAX_RANGE_DAYS * 86_400_000 &&
    calendarId.length <= 2048 &&
    query.length <= 500 &&
    !hasControlCharacters(query) &&
    isWholeNumber(position, 0, MAX_POSITION)
  )
}

/**
 * Adds two days on both sides, because some servers search for all-day events in UTC. `overlapsRange` selects the right
 * ones.
 */
function widenRange(after: string, before: string): { after: string; before: string } {
  const shift = (time: string, days: number) => {
    const date = Temporal.PlainDateTime.from(time).add({ days })
    if (date.year < 1) return '0001-01-01T00:00:00'
    return date.year > 9999 ? '9999-12-31T23:59:59' : date.toString({ smallestUnit: 'second' })
  }
  return { after: shift(after, -2), before: shift(before, 2) }
}

/**
 * Returns a test for events and tasks that overlap a range in a time zone. Invalid times pass it, so that no event is
 * lost.
 */
export function overlapsRange(after: string, before: string, zone: string): (event: JsonObject) => boolean {
  const bounds = (boundsZone: string) => [after, before].map((time) => toZonedTime(time, boundsZone).epochMilliseconds)
  const [first = 0, last = 0] = bounds(zone)
  const [firstInUtc = 0] = bounds('UTC')
  const overlaps = ({ start, duration, timeZone, showWithoutTime }: JsonObject) => {
    try {
      // A negative duration is invalid. The page lists such events separately.
      if (String(duration).startsWith('-')) return true
      // All-day and floating events have the same local time everywhere. Times in the same time zone compare as
      // strings.
      const isLocal = showWithoutTime === true || !timeZone
      if ((isLocal || timeZone === zone) && isLocalTime(start) && start >= after) return start < before
      const startTime = toZonedTime(start, isLocal ? 'UTC' : String(timeZone))
      const from = isLocal ? firstInUtc : first
      if (startTime.epochMilliseconds >= from) return startTime.epochMilliseconds < last
      return startTime.add(String(duration || 'PT0S')).epochMilliseconds > from
    } catch {
      return true
    }
  }
  return (event) => {
    if (event['@type'] !== 'Task') return overlaps(event)
    const start = event.due || event.start
    return Boolean(start) && overlaps({ ...event, start, duration: 'PT0S' })
  }
}
