import type { JsonObject } from '../../../shared/lib/json.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import { objectsIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { yieldToEventLoop } from '../../lib/yield-to-event-loop.ts'
import { formatLocalTime, localTime } from '../local-time.ts'
import type { CalendarsJmap } from '../reading/calendars.ts'
import { wordMatcher } from '../reading/matching-words.ts'
import { unlistedOccurrences } from '../recurrence/unlisted-occurrences.ts'
import type { TimeRange } from './crowding-series.ts'
import { PAGE_SIZE, type PageQuery, readPageAt } from './event-page.ts'
import { overlapsRange } from './overlaps-range.ts'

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

/** Reads the events and tasks that Stalwart leaves out of a list or a search. */
export async function readUnlisted(calendars: CalendarsJmap, page: PageQuery, text: string): Promise<JsonObject[]> {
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
