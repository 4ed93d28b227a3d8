/*
 * Gets matching events in one batched query and read, turns each one in a visible calendar into at
 * most three candidate starts, and keeps the candidate with the smallest distance to the range. On
 * Stalwart, a search that finds nothing runs again without its text, and the words are then
 * matched here. Times are compared as written, because the time zone of an event is not read.
 */
import { ruleStarts } from '../../../shared/calendar/recurrence.ts'
import { isObject, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import { maxObjectsPerCall } from '../../jmap/limits.ts'
import { objectsIn } from '../../jmap/responses.ts'
import { yieldToEventLoop } from '../../lib/yield-to-event-loop.ts'
import { formatLocalTime, isLocalTime, localTime } from '../local-time.ts'
import type { CalendarsJmap } from '../reading/calendars.ts'
import { wordMatcher } from '../reading/matching-words.ts'
import { mayBeFrequent } from '../recurrence/too-frequent.ts'

const PROPERTIES = ['id', 'title', 'locations', 'start', 'due', 'calendarIds', 'recurrenceRule']
/** Limits the work for series with many past occurrences. */
const MAX_YEARS_BACK = 2

/** Finds the day closest to a range on which a search has a match in a visible calendar. */
export async function findNearestMatch(
  calendars: CalendarsJmap,
  filter: JsonObject & { text: string },
  range: { after: string; before: string },
): Promise<string | undefined> {
  const nearest = await findNearest(calendars, filter, range)
  // The limit of the second query applies before the words are matched, so only the events with
  // the latest starts are tested.
  if (nearest || !calendars.isStalwart) return nearest
  const { text, ...others } = filter
  return findNearest(calendars, others, range, wordMatcher(text))
}

async function findNearest(
  calendars: CalendarsJmap,
  filter: JsonObject,
  { after, before }: { after: string; before: string },
  accepts = (_: JsonObject) => true,
): Promise<string | undefined> {
  const sort = [{ property: 'start', isAscending: false }]
  const query = calendars.call('CalendarEvent/query', { filter, sort, limit: maxObjectsPerCall(calendars.connection) })
  const get = calendars.call('CalendarEvent/get', { ids: resultReference(query, '/ids'), properties: PROPERTIES })
  const [read, { items }] = await Promise.all([get, calendars.calendars()])
  // A filter that names a calendar has already narrowed the query, so its events count even if
  // that calendar is hidden.
  const visibleIds = new Set(
    items.filter((each) => filter.inCalendar || (each.isSubscribed && each.isVisible)).map(({ id }) => id),
  )
  // Negative within the range, so a match there beats those outside. For 3 to 10 May, 12 May gives
  // 2 days, 1 May also 2, and 5 May gives -2. On a tie, the candidate found first stays.
  const distance = (time: string) =>
    Math.max(Date.parse(after) - Date.parse(time), Date.parse(time) - Date.parse(before))
  let nearest: string | undefined
  for (const event of objectsIn(read, 'Event details could not load.')) {
    if (!accepts(event) || !trueKeys(event.calendarIds).some((id) => visibleIds.has(id))) continue
    // Rules can take long to evaluate, and others may have written them.
    await yieldToEventLoop()
    for (const time of startsAround(event, after, before))
      if (nearest === undefined || distance(time) < distance(nearest)) nearest = time
  }
  return nearest?.slice(0, 10)
}

/** The start of an event, and the closest occurrences before and after a range. */
function startsAround(event: JsonObject, after: string, before: string): string[] {
  // Tasks may have only a due time, which then stands in for the start.
  const { start = event.due, recurrenceRule: rule } = event
  if (!isLocalTime(start)) return []
  if (!isObject(rule) || mayBeFrequent(event)) return [start]
  try {
    const from = formatLocalTime(localTime(after).subtract({ years: MAX_YEARS_BACK }))
    // The last start before the range is wanted, so all of them are computed without a limit, and
    // `from` bounds the work: for a range from May 2032, it is May 2030.
    const earlier = ruleStarts(rule, start, { from, to: after, limit: Number.POSITIVE_INFINITY })
    return [start, ...earlier.slice(-1), ...ruleStarts(rule, start, { from: before, limit: 1 })]
  } catch {
    // A rule that can't be evaluated still leaves the event findable by its own start.
    return [start]
  }
}
