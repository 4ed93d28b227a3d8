import type { Client } from '../e2e/tavro.ts'
import type { PublicSession } from '../shared/accounts/session.ts'
import type { EventPage } from '../shared/calendar/calendar.ts'
import { addedTime, DISTANCE } from './added-time.ts'
import { busyWeek, startGreatMailServer } from './mail-server.ts'
import type { Measurement } from './run.ts'

const EVENTS = 5000
const SHOWN = 200

/** What the local API adds to a busy week of a great calendar. */
export async function calendarWeek(): Promise<Measurement[]> {
  const mail = await startGreatMailServer({ events: EVENTS })
  const prepare = async (client: Client, { primaryCalendarAccountId }: PublicSession) => {
    const before = `${Temporal.PlainDate.from(busyWeek).add({ weeks: 1 })}T00:00:00`
    const range = { after: `${busyWeek}T00:00:00`, before, timeZone: 'Europe/Berlin' }
    const read = async (place: Record<string, string> = {}): Promise<EventPage> => {
      const query = { accountId: primaryCalendarAccountId!, ...range, ...place }
      return (await client.get<EventPage>('api/calendar-events', query)).body
    }
    return [
      async () => {
        let page = await read()
        let shown = page.items.length
        while (page.nextPosition !== null) {
          const { nextPosition, queryState } = page
          page = await read({ position: String(nextPosition), queryState })
          shown += page.items.length
        }
        if (shown < SHOWN) throw new Error(`A week of ${shown} events`)
      },
    ]
  }
  const [week] = await addedTime(mail, prepare, { distance: DISTANCE })
  const name = `a week with ${SHOWN} occurrences out of 5,000 events`
  return [
    { name: `${name}: requests to the mail server`, ratio: week!.calls, most: 4 },
    {
      name: `${name}, over the same calls made directly to a mail server ${DISTANCE} ms away`,
      ratio: week!.time,
      most: 1.25,
    },
  ]
}
