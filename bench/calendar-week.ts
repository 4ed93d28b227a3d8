/*
 * Reads one busy week from a calendar of 5,000 events through the local API, and reports the
 * requests this causes and its time relative to direct ones. The work passed to measureOverhead
 * follows the pages of the result to the end, so the figures cover the whole week and not just its
 * first page.
 */
import type { Client } from '../e2e/tavro.ts'
import type { PublicSession } from '../shared/accounts/session.ts'
import type { EventPage } from '../shared/calendar/calendar.ts'
import { busyWeek, startLargeMailServer } from './mail-server.ts'
import { LATENCY_MS, measureOverhead } from './overhead.ts'
import type { Measurement } from './run.ts'

const EVENTS = 5000
const MIN_OCCURRENCES = 200

/** Measures the overhead of the local API for a busy week in a large calendar. */
export async function calendarWeek(): Promise<Measurement[]> {
  const mail = await startLargeMailServer({ events: EVENTS })
  const prepare = async (client: Client, { primaryCalendarAccountId }: PublicSession) => {
    // The range ends at midnight a week later: a week from 2026-01-05 ends at 2026-01-12T00:00:00.
    const before = `${Temporal.PlainDate.from(busyWeek).add({ weeks: 1 })}T00:00:00`
    const range = { after: `${busyWeek}T00:00:00`, before, timeZone: 'Europe/Berlin' }
    const read = async (place: Record<string, string> = {}): Promise<EventPage> => {
      const query = { accountId: primaryCalendarAccountId!, ...range, ...place }
      return (await client.get<EventPage>('api/calendar-events', query)).body
    }
    return [
      async () => {
        let page = await read()
        let count = page.items.length
        // Each further request hands back the position and the query state of the page before it,
        // until a page has no next position.
        while (page.nextPosition !== null) {
          const { nextPosition, queryState } = page
          page = await read({ position: String(nextPosition), queryState })
          count += page.items.length
        }
        // Keeps a week that came back nearly empty from passing as a fast one.
        if (count < MIN_OCCURRENCES) throw new Error(`A week of ${count} events`)
      },
    ]
  }
  const [week] = await measureOverhead(mail, prepare, { latency: LATENCY_MS })
  const name = `a week with ${MIN_OCCURRENCES} occurrences out of 5,000 events`
  return [
    { name: `${name}: requests to the mail server`, ratio: week!.requestCount, limit: 4 },
    {
      name: `${name}: time relative to direct requests, with a latency of ${LATENCY_MS} ms`,
      ratio: week!.timeRatio,
      limit: 1.25,
    },
  ]
}
