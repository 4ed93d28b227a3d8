import { isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import { maxObjectsPerCall } from '../../jmap/limits.ts'
import { invalidResponse, isIdList, objectsIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { isSeries } from '../entries/calendar-records.ts'
import type { CalendarsJmap } from '../reading/calendars.ts'
import { mayBeFrequent } from '../recurrence/too-frequent.ts'

/** A range of local times. */
export interface TimeRange {
  after: string
  before: string
}

const PROPERTIES = ['id', 'uid', 'title', 'calendarIds', 'isOrigin', 'start', 'timeZone', 'showWithoutTime']
const RECURRENCE_PROPERTIES = ['recurrenceRule', 'recurrenceRules', 'recurrenceOverrides']
/** Limits for the events that are checked, and for the series whose occurrences are counted. */
const MAX_EVENTS = 10_000
const MAX_SERIES = 200
const HOUR_MS = 3_600_000
/** This many occurrences are harmless, however short the range is. */
const HARMLESS_COUNT = 100

/**
 * Finds the series that have more than one occurrence an hour in a range. If there are too many occurrences, the mail
 * server lists none. So a single series like this, which anyone can send, would hide the whole calendar.
 */
export async function crowdingSeries(
  calendars: CalendarsJmap,
  { after, before }: TimeRange,
  timeZone: string,
): Promise<JsonObject[]> {
  const range = { after, before }
  const events = await eventsWithin(calendars, range, timeZone)
  const frequent = events.filter((event) => isSeries(event) && mayBeFrequent(event)).slice(0, MAX_SERIES)
  const counts = await Promise.all(frequent.map((series) => countOccurrences(calendars, series, range, timeZone)))
  const maxCount = (Date.parse(`${before}Z`) - Date.parse(`${after}Z`)) / HOUR_MS + HARMLESS_COUNT
  return frequent.filter((_, index) => counts[index]! > maxCount)
}

async function eventsWithin(calendars: CalendarsJmap, filter: TimeRange, timeZone: string): Promise<JsonObject[]> {
  const events: JsonObject[] = []
  for (let position = 0; position < MAX_EVENTS; ) {
    const page = { position, limit: maxObjectsPerCall(calendars.connection), calculateTotal: true }
    const query = calendars.call('CalendarEvent/query', { filter, timeZone, ...page })
    const get = { ids: resultReference(query, '/ids'), properties: [...PROPERTIES, ...RECURRENCE_PROPERTIES] }
    const [{ ids, total }, read] = await Promise.all([query, calendars.call('CalendarEvent/get', get)])
    if (!isIdList(ids)) throw invalidResponse('The event list could not load.')
    events.push(...objectsIn(read, 'Event details could not load.'))
    position += ids.length
    if (ids.length === 0 || (isWholeNumber(total) && position >= total)) break
  }
  return events
}

async function countOccurrences(
  { call }: CalendarsJmap,
  { uid }: JsonObject,
  range: TimeRange,
  timeZone: string,
): Promise<number> {
  const filter = { ...range, uid }
  const args = { filter, timeZone, expandRecurrences: true, limit: 1, calculateTotal: true }
  try {
    const { total } = await call('CalendarEvent/query', args)
    return isWholeNumber(total) ? total : Number.POSITIVE_INFINITY
  } catch (error) {
    if (error instanceof Failure && error.status !== 401) return Number.POSITIVE_INFINITY
    throw error
  }
}
