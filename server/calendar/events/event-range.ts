import type { EventPage, EventRange } from '../../../shared/calendar/calendar.ts'
import { type JsonObject, whole } from '../../../shared/lib/json.ts'
import { hasControls } from '../../../shared/lib/plain-text.ts'
import { foundObjects, inOrder, invalidAnswer, isIdList } from '../../jmap/answers.ts'
import { fromAnswer, underWay } from '../../jmap/joint-reads.ts'
import { nextPosition } from '../../jmap/paged-read.ts'
import { Failure } from '../../lib/failure.ts'
import { othersTurn } from '../../lib/others-turn.ts'
import { eventSummary, taskSummary } from '../entries/calendar-records.ts'
import { isLocalTime, isZone, localTime, placed, skippedTimes, stamp } from '../local-time.ts'
import type { CalendarsJmap } from '../reading/calendars.ts'
import { unlistedDates } from '../recurrence/unlisted-date.ts'
import { isCrowded, readCrowdedPage } from './crowded-page.ts'
import type { Stretch } from './crowding-series.ts'
import { declinedAmong } from './declined-events.ts'
import { nearestMatch } from './nearest-match.ts'

const LONGEST_RANGE = 62
const PAGE = 400
const SMALL_PAGE = 16
const LAST_POSITION = 10_000_000
/** In days: a series of each month has one date within that. */
const LONGEST_PAUSE = 31
const TIMES = [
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

/** What is asked of the mail server for one page. */
interface PageQuery {
  filter: Stretch & JsonObject
  timeZone: string
  position: number
  /** What the page before ended with; the position counts only when that is gone. */
  last: string | undefined
  limit: number
  /** Guests count in the choice of events; else they are not read, as they can weigh more than all the rest. */
  withGuests: boolean
}

/** One page of the events and tasks that overlap a range, in the order in which they begin. */
export async function listEvents(
  calendars: CalendarsJmap,
  range: EventRange,
  accepts?: (event: JsonObject) => boolean,
): Promise<EventPage> {
  const { after, before, timeZone = 'UTC', calendarId = '', query = '', position = 0, queryState: last } = range
  if (!isRange({ after, before, timeZone, calendarId, query, position }))
    throw new Failure(400, 'INVALID_CALENDAR_QUERY', 'Choose a valid time zone and a date range of at most 62 days.')
  const wide = widened(after, before)
  const words = query.trim()
  const filter = { ...wide, ...(calendarId && { inCalendar: calendarId }), ...(words && { text: words }) }
  const page = { filter, timeZone, position, last, limit: PAGE, withGuests: accepts !== undefined }
  const read = (asked: PageQuery) =>
    readPage(calendars, asked).catch((error) => {
      // Somebody's very long title comes again with each date of a series.
      if (codeOf(error) === 'RESPONSE_TOO_LARGE') return readPage(calendars, { ...asked, limit: SMALL_PAGE })
      throw error
    })
  const unlisted = calendars.isMainPeer && position === 0 ? underWay(datesNotListed(calendars, page)) : []
  const found = await read(page).catch((error) => {
    if (!isCrowded(error)) throw error
    return readCrowdedPage(calendars, page)
  })

  const { ids, total, events: inList, leftOut } = found
  const events = [...inList, ...(await unlisted)]
  const overlaps = overlapsRange(after, before, timeZone)
  const shown = events.filter((event) => overlaps(event) && (accepts?.(event) ?? true))
  const isTask = (event: JsonObject) => event['@type'] === 'Task'
  const declined = accepts ? new Set() : await declinedAmong(calendars, shown)
  const next = nextPosition(found.position, ids.length, whole(total) ? total : null)
  const isInVain = words !== '' && !accepts && shown.length === 0 && position === 0 && next === null
  const search = { text: words, ...(calendarId && { inCalendar: calendarId }) }
  const nearest = isInVain ? await nearestMatch(calendars, search, { after, before }) : undefined
  return {
    items: shown
      .filter((event) => !isTask(event))
      .map((event) => ({ ...eventSummary(event), ...(declined.has(event) && { isDeclined: true }) })),
    tasks: shown.filter(isTask).map(taskSummary),
    ...(leftOut.length > 0 && { leftOut: leftOut.map(eventSummary) }),
    scanned: ids.length,
    queryState: ids.at(-1) ?? '',
    total: null,
    nextPosition: next,
    ...(nearest && { nearest }),
  }
}

/**
 * The dates that the main peer leaves out (`unlistedDates`), of events with another date not long before or after, or a year
 * later.
 */
async function datesNotListed(calendars: CalendarsJmap, page: PageQuery): Promise<JsonObject[]> {
  const { filter, timeZone, withGuests } = page
  const [after, before, nextYear] = [
    localTime(filter.after).subtract({ days: LONGEST_PAUSE }),
    localTime(filter.before).add({ days: LONGEST_PAUSE }),
    localTime(filter.before).add({ years: 1, days: LONGEST_PAUSE }),
  ].map(stamp)
  const read = (span: Partial<Stretch>, isAscending: boolean) => {
    const sort = [{ property: 'start', isAscending }]
    const args = { filter: { ...filter, ...span }, timeZone, limit: PAGE, sort }
    const search = calendars.call('CalendarEvent/query', args)
    return calendars.call('CalendarEvent/get', { ids: fromAnswer(search, '/ids'), properties: TIMES })
  }
  try {
    // What comes once a year, and began on another day, counts from its second date on: it is among those that begin last.
    // A year can be too much to read, and must not keep the others out.
    const later = read({ after: before, before: nextYear }, false).catch((): JsonObject => ({ list: [] }))
    const reads = await Promise.all([read({ after, before }, true), later])
    const found = reads.flatMap((each) => foundObjects(each, 'The event list could not load.'))
    const events = new Map(found.map((each) => [each.id, each]))
    const { list } = await calendars.restoreEntries({ state: '', list: [...events.values()] })
    const dates: JsonObject[] = []
    for (const event of list) {
      await othersTurn()
      dates.push(...unlistedDates(event, filter.after, filter.before, events.get(event.id)))
    }
    const ids = dates.filter(overlapsRange(filter.after, filter.before, timeZone)).map(({ id }) => id)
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

/** What the mail server lists from a place on, but for what goes while it is read. */
async function readPageAt(calendars: CalendarsJmap, asked: PageQuery, place: JsonObject) {
  const { filter, timeZone, limit, withGuests } = asked
  // What has no zone lies in the one that is named. The main peer leaves it out where the clock skips its beginning or its
  // end: a whole day in Cairo, each spring.
  const hasSkipped = calendars.isMainPeer && skippedTimes(timeZone, filter.after, filter.before).length > 0
  const search = calendars.call('CalendarEvent/query', {
    filter,
    timeZone: hasSkipped ? 'Etc/UTC' : timeZone,
    expandRecurrences: true,
    ...place,
    limit,
    calculateTotal: true,
    sort: [{ property: 'start', isAscending: true }],
  })
  const listed = withGuests ? 'with guests' : 'without guests'
  const reading = calendars.readEvents(fromAnswer(search, '/ids'), timeZone, { listed })
  const [found, { list }] = await Promise.all([search, reading])
  if (!isIdList(found.ids)) throw invalidAnswer('The event list could not load.')

  const { ids, total, position = asked.position } = found
  return { ids, position: Number(position), total, events: inOrder([...new Set(ids)], list), leftOut: [] }
}

function isRange({ after, before, timeZone, calendarId, query, position }: Required<Omit<EventRange, 'queryState'>>) {
  if (!isLocalTime(after) || !isLocalTime(before) || !isZone(timeZone)) return false
  const length = Date.parse(`${before}Z`) - Date.parse(`${after}Z`)
  return (
    length > 0 &&
    length <= LONGEST_RANGE * 86_400_000 &&
    calendarId.length <= 2048 &&
    query.length <= 500 &&
    !hasControls(query) &&
    whole(position, 0, LAST_POSITION)
  )
}

/** Some servers look for all-day events on the clock of UTC: a wider search finds them, and the exact test decides. */
function widened(after: string, before: string): { after: string; before: string } {
  const moved = (time: string, days: number) => {
    const date = Temporal.PlainDateTime.from(time).add({ days })
    if (date.year < 1) return '0001-01-01T00:00:00'
    return date.year > 9999 ? '9999-12-31T23:59:59' : date.toString({ smallestUnit: 'second' })
  }
  return { after: moved(after, -2), before: moved(before, 2) }
}

/** Tells whether an event or a task is within a range on the clock of a zone. What cannot be read is shown, not lost. */
export function overlapsRange(after: string, before: string, zone: string): (event: JsonObject) => boolean {
  const bounds = (place: string) => [after, before].map((time) => placed(time, place).epochMilliseconds)
  const [first = 0, last = 0] = bounds(zone)
  const [firstHere = 0] = bounds('UTC')
  const overlaps = ({ start, duration, timeZone, showWithoutTime }: JsonObject) => {
    try {
      // A length below zero is somebody's mistake; the page shows such an event among those that it cannot place.
      if (String(duration).startsWith('-')) return true
      // All-day and floating events follow the clock wherever one is. Times on one clock compare as texts.
      const isLocal = showWithoutTime === true || !timeZone
      if ((isLocal || timeZone === zone) && isLocalTime(start) && start >= after) return start < before
      const begin = placed(start, isLocal ? 'UTC' : String(timeZone))
      const from = isLocal ? firstHere : first
      if (begin.epochMilliseconds >= from) return begin.epochMilliseconds < last
      return begin.add(String(duration || 'PT0S')).epochMilliseconds > from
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
