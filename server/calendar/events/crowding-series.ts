import { type JsonObject, whole } from '../../../shared/lib/json.ts'
import { foundObjects, invalidAnswer, isIdList } from '../../jmap/answers.ts'
import { fromAnswer } from '../../jmap/joint-reads.ts'
import { mostObjects } from '../../jmap/limits.ts'
import { Failure } from '../../lib/failure.ts'
import { repeats } from '../entries/calendar-records.ts'
import type { CalendarsJmap } from '../reading/calendars.ts'
import { mayBeFrequent } from '../recurrence/frequent-dates.ts'

/** A stretch of time on the clock. */
export interface Stretch {
  after: string
  before: string
}

const PROPERTIES = ['id', 'uid', 'title', 'calendarIds', 'isOrigin', 'start', 'timeZone', 'showWithoutTime']
const REPEATING = ['recurrenceRule', 'recurrenceRules', 'recurrenceOverrides']
/** Whole events that are looked through, and series whose dates are counted. */
const MOST_EVENTS = 10_000
const MOST_SERIES = 200
const HOUR = 3_600_000
/** So many dates do no harm, however short the stretch is. */
const FEW = 100

/**
 * Finds the series that crowd a stretch of days, with more than one date an hour. A mail server that has too many dates to
 * tell tells none, so that one such series, which anybody can send, hides the whole calendar.
 */
export async function crowdingSeries(
  calendars: CalendarsJmap,
  { after, before }: Stretch,
  timeZone: string,
): Promise<JsonObject[]> {
  const stretch = { after, before }
  const events = await wholeEvents(calendars, stretch, timeZone)
  const often = events.filter((event) => repeats(event) && mayBeFrequent(event)).slice(0, MOST_SERIES)
  const counts = await Promise.all(often.map((series) => countWithin(calendars, series, stretch, timeZone)))
  const most = (Date.parse(`${before}Z`) - Date.parse(`${after}Z`)) / HOUR + FEW
  return often.filter((_, index) => counts[index]! > most)
}

async function wholeEvents(calendars: CalendarsJmap, filter: Stretch, timeZone: string): Promise<JsonObject[]> {
  const events: JsonObject[] = []
  for (let position = 0; position < MOST_EVENTS; ) {
    const page = { position, limit: mostObjects(calendars.connection), calculateTotal: true }
    const query = calendars.call('CalendarEvent/query', { filter, timeZone, ...page })
    const get = { ids: fromAnswer(query, '/ids'), properties: [...PROPERTIES, ...REPEATING] }
    const [{ ids, total }, read] = await Promise.all([query, calendars.call('CalendarEvent/get', get)])
    if (!isIdList(ids)) throw invalidAnswer('The event list could not load.')
    events.push(...foundObjects(read, 'Event details could not load.'))
    position += ids.length
    if (ids.length === 0 || (whole(total) && position >= total)) break
  }
  return events
}

async function countWithin(
  { call }: CalendarsJmap,
  { uid }: JsonObject,
  stretch: Stretch,
  timeZone: string,
): Promise<number> {
  const filter = { ...stretch, uid }
  const args = { filter, timeZone, expandRecurrences: true, limit: 1, calculateTotal: true }
  try {
    const { total } = await call('CalendarEvent/query', args)
    return whole(total) ? total : Number.POSITIVE_INFINITY
  } catch (error) {
    if (error instanceof Failure && error.status !== 401) return Number.POSITIVE_INFINITY
    throw error
  }
}
