/*
 * Answers a calendar query for a date range with one page of events and tasks. The range is
 * validated first, then widened for the server's search, and the entries found are narrowed again
 * to the exact range before they are summarized. Reading falls back in steps, from a full page to
 * a small one and then to the reader for crowded pages. The returned `nextPosition` and
 * `queryState` correspond to the `position` and `queryState` that a later call takes to continue.
 */
import type { EventPage, EventRange } from '../../../shared/calendar/calendar.ts'
import { isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { hasControlCharacters } from '../../../shared/lib/plain-text.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import { nextPosition } from '../../jmap/paged-read.ts'
import { Failure } from '../../lib/failure.ts'
import { eventSummary, taskSummary } from '../entries/calendar-records.ts'
import { isLocalTime, isZone } from '../local-time.ts'
import type { CalendarsJmap } from '../reading/calendars.ts'
import { isCrowded, readCrowdedPage } from './crowded-page.ts'
import { findDeclinedEvents } from './declined-events.ts'
import { PAGE_SIZE, type PageQuery, readPage } from './event-page.ts'
import { findNearestMatch } from './nearest-match.ts'
import { overlapsRange } from './overlaps-range.ts'
import { readUnlisted } from './unlisted-events.ts'

const MAX_RANGE_DAYS = 62
const SMALL_PAGE_SIZE = 16
const MAX_POSITION = 10_000_000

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
  // Only the search uses the wider range. The exact `after` and `before` are still needed below
  // for `overlapsRange` and the nearest match.
  const searchRange = widenRange(after, before)
  const text = query.trim()
  // An empty calendar or text spreads to nothing, so that condition is left out instead of being
  // sent empty.
  const filter = { ...searchRange, ...(calendarId && { inCalendar: calendarId }), ...(text && { text }) }
  const page = { filter, timeZone, position, last, limit: PAGE_SIZE, withGuests: accepts !== undefined }
  // Starts before the page is awaited, so that neither read waits for the other. Only the first
  // page adds these events, or they would appear again on later ones.
  const unlisted = calendars.isStalwart && position === 0 ? awaitLater(readUnlisted(calendars, page, text)) : []
  const result = await readPossiblePage(calendars, page)

  const { ids, total, events: listedEvents, leftOut } = result
  // Keeps one event per id. With a, b listed and b, c unlisted, the result is a, b, c, where b is
  // the unlisted copy in its listed place.
  const events = [...new Map([...listedEvents, ...(await unlisted)].map((event) => [event.id, event])).values()]
  const overlaps = overlapsRange(after, before, timeZone)
  const matches = events.filter((event) => overlaps(event) && (accepts?.(event) ?? true))
  const isTask = (event: JsonObject) => event['@type'] === 'Task'
  const declinedEvents = accepts ? new Set() : await findDeclinedEvents(calendars, matches)
  // Counts the ids that were read, not the matches, so a page can be empty after filtering and
  // still have a next one.
  const next = nextPosition(result.position, ids.length, isWholeNumber(total) ? total : null)
  // `next` must be null, because a later page could still contain a match.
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

/** Reads a page, or a smaller one if the mail server can't return it. */
async function readPossiblePage(calendars: CalendarsJmap, page: PageQuery) {
  const read = readPage(calendars, page).catch((error) => {
    // A long title is repeated in each occurrence of a series.
    if (error instanceof Failure && error.code === 'RESPONSE_TOO_LARGE')
      return readPage(calendars, { ...page, limit: SMALL_PAGE_SIZE })
    throw error
  })
  // Also catches a failure of the smaller read. The crowded read starts from the original page
  // with its full limit.
  return read.catch((error) => {
    if (!isCrowded(error)) throw error
    return readCrowdedPage(calendars, page)
  })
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
  // Reading both times as UTC makes each day 24 hours long, so clock changes don't affect the
  // limit. Equal times give 0 and are rejected, while exactly 62 days pass.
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
    // Keeps the year at four digits. For example, 9999-12-31T00:00:00 plus two days falls in the
    // year 10000, which would be written with a sign and six digits.
    if (date.year < 1) return '0001-01-01T00:00:00'
    return date.year > 9999 ? '9999-12-31T23:59:59' : date.toString({ smallestUnit: 'second' })
  }
  return { after: shift(after, -2), before: shift(before, 2) }
}
