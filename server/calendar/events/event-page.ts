import type { JsonObject } from '../../../shared/lib/json.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import { invalidResponse, isIdList, orderByIds } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { timeGaps } from '../local-time.ts'
import type { CalendarsJmap } from '../reading/calendars.ts'
import type { TimeRange } from './crowding-series.ts'

export const PAGE_SIZE = 400

/** One page of the events in a range. */
export interface PageQuery {
  /** The range, and further conditions. */
  filter: TimeRange & JsonObject
  timeZone: string
  position: number
  /** The id of the last event on the previous page. `position` only counts if that event is gone. */
  last: string | undefined
  limit: number
  /** Guests are only read if needed, as they can be larger than everything else. */
  withGuests: boolean
}

/** Reads the page after the last event of the previous one. */
export async function readPage(calendars: CalendarsJmap, page: PageQuery) {
  if (page.position === 0 || !page.last) return readPageAt(calendars, page, { position: page.position })
  return readPageAt(calendars, page, { anchor: page.last, anchorOffset: 1 }).catch((error) => {
    if (error instanceof Failure && error.status === 401) throw error
    return readPageAt(calendars, page, { position: page.position })
  })
}

/** Reads a page that starts at an anchor or position, without events that are removed meanwhile. */
export async function readPageAt(calendars: CalendarsJmap, page: PageQuery, start: JsonObject) {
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
