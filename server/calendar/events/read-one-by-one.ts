import type { JsonObject } from '../../../shared/json.ts'
import { foundIds } from '../../jmap/answers.ts'
import { mostObjects } from '../../jmap/limits.ts'
import type { CalendarsJmap } from '../calendars/calendars.ts'

const COMPLAINT = 'The event list could not load.'

/** What is asked of each event. */
interface Question {
  filter: JsonObject
  timeZone: string
  limit: number
  listed: 'with guests' | 'without guests'
}

/**
 * The dates of some events, asked for event by event: for a mail server that cannot leave others out of a list. All come
 * at once, in the order in which they begin.
 */
export async function readOneByOne(calendars: CalendarsJmap, uids: unknown[], question: Question) {
  const { filter, timeZone, limit, listed } = question
  const answers = await Promise.all(
    uids.map((uid) =>
      calendars.call('CalendarEvent/query', { filter: { ...filter, uid }, timeZone, expandRecurrences: true, limit }),
    ),
  )
  const ids = answers.flatMap((answer) => foundIds(answer, COMPLAINT))
  const size = mostObjects(calendars.connection)
  const events: JsonObject[] = []
  let state = ''
  for (let start = 0; start < ids.length || state === ''; start += size) {
    const read = await calendars.readEvents(ids.slice(start, start + size), timeZone, { listed })
    state = read.state
    events.push(...read.list)
  }
  events.sort((a, b) => (String(a.start ?? a.due) < String(b.start ?? b.due) ? -1 : 1))
  return { ids, queryState: state, state, total: ids.length, events }
}
