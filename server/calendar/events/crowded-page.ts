import type { JsonObject } from '../../../shared/lib/json.ts'
import { isWholeNumber } from '../../../shared/lib/json.ts'
import { perUser } from '../../jmap/per-sign-in.ts'
import { idsIn, orderByIds } from '../../jmap/responses.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { Failure } from '../../lib/failure.ts'
import { type CalendarsJmap, stateOf } from '../reading/calendars.ts'
import { crowdingSeries, type TimeRange } from './crowding-series.ts'
import type { PageQuery } from './event-page.ts'

const NOT_LOADED = 'The event list could not load.'
const MIN_RANGE_MS = 60_000
const CACHE_LIFETIME_MS = 5 * 60_000
const MAX_CACHED_RANGES = 8

interface CrowdedRange {
  state: string
  /** Ordered by start. */
  ids: string[]
  leftOut: JsonObject[]
}

/** Cached for the following pages. */
const rangesOf = perUser(
  () => new ExpiringCache<CrowdedRange>({ lifetimeMs: CACHE_LIFETIME_MS, maxSize: MAX_CACHED_RANGES }),
)

/** Whether the mail server rejected a request because the range has too many occurrences. */
export function isCrowded(error: unknown): boolean {
  return error instanceof Failure && ['CALENDAR_REFUSED', 'CALENDAR_EXPANSION_FAILED'].includes(error.code)
}

/**
 * Reads a page of a range with more occurrences than the mail server can list, by splitting the range. Series that
 * would fill the calendar by themselves are left out, since anyone can send one.
 */
export async function readCrowdedPage(calendars: CalendarsJmap, query: PageQuery) {
  const { filter, timeZone, last, limit, withGuests } = query
  const response = await calendars.call('CalendarEvent/get', { ids: [], properties: ['id'] })
  const state = stateOf(response, NOT_LOADED)
  const cache = rangesOf(calendars.connection.session)
  const key = JSON.stringify([calendars.accountId, filter, timeZone])
  const cached = cache.get(key)
  // All pages show the events as they were when the first page was read.
  const isCurrent = cached && (query.position > 0 || cached.state === state)
  const range = isCurrent ? cached : { state, ...(await readRange(calendars, filter, timeZone)) }
  cache.set(key, range)

  const before = last === undefined ? -1 : range.ids.indexOf(last)
  const position = query.position > 0 && before >= 0 ? before + 1 : query.position
  const ids = range.ids.slice(position, position + limit)
  const listed = withGuests ? 'with guests' : 'without guests'
  const { list } = await calendars.readEvents(ids, timeZone, { listed })
  return { ids, position, total: range.ids.length, events: orderByIds(ids, list), leftOut: range.leftOut }
}

async function readRange(
  calendars: CalendarsJmap,
  range: TimeRange & JsonObject,
  timeZone: string,
): Promise<Omit<CrowdedRange, 'state'>> {
  const leftOut = await crowdingSeries(calendars, range, timeZone)
  const idsOf = (filter: JsonObject) => occurrenceIdsWithin(calendars, { range, timeZone, filter })
  if (leftOut.length === 0) return { ids: [...(await idsOf({}))], leftOut }
  try {
    const exclusion = { operator: 'NOT', conditions: leftOut.map(({ uid }) => ({ uid })) }
    return { ids: [...(await idsOf(exclusion))], leftOut }
  } catch (error) {
    if (!(error instanceof Failure) || error.status === 401) throw error
    // Some mail servers don't support this filter.
    const [all, ...excluded] = await Promise.all([idsOf({}), ...leftOut.map(({ uid }) => idsOf({ uid }))])
    return { ids: [...all.difference(new Set(excluded.flatMap((dates) => [...dates])))], leftOut }
  }
}

interface OccurrenceQuery {
  range: TimeRange & JsonObject
  timeZone: string
  /** Further conditions. */
  filter: JsonObject
}

async function occurrenceIdsWithin(
  calendars: CalendarsJmap,
  { range, timeZone, filter: condition }: OccurrenceQuery,
): Promise<Set<string>> {
  const filter =
    'operator' in condition ? { operator: 'AND', conditions: [range, condition] } : { ...range, ...condition }
  try {
    const sort = [{ property: 'start', isAscending: true }]
    const args = { filter, timeZone, expandRecurrences: true, calculateTotal: true, sort }
    const response = await calendars.call('CalendarEvent/query', args)
    const ids = idsIn(response, NOT_LOADED)
    if (!isWholeNumber(response.total) || ids.length >= response.total) return new Set(ids)
  } catch (error) {
    if (!isCrowded(error)) throw error
  }
  const { after, before } = range
  const length = Date.parse(`${before}Z`) - Date.parse(`${after}Z`)
  if (length <= MIN_RANGE_MS)
    throw new Failure(422, 'CALENDAR_CROWDED', 'This calendar has more events in one minute than can be listed.')
  const middle = new Date(Date.parse(`${after}Z`) + length / 2).toISOString().slice(0, 19)
  // One after the other, since a range can have many parts.
  const half = (part: Partial<TimeRange>) =>
    occurrenceIdsWithin(calendars, { range: { ...range, ...part }, timeZone, filter: condition })
  return (await half({ before: middle })).union(await half({ after: middle }))
}
