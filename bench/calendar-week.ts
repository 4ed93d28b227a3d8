import { Client, startTavro, testServer } from '../e2e/tavro.ts'
import type { Fetcher } from '../server/jmap/protocol.ts'
import type { EventPage } from '../shared/calendar.ts'
import { busyWeek, startGreatMailServer, user } from './mail-server.ts'
import { ratio } from './ratio.ts'
import type { Measurement } from './run.ts'

const EVENTS = 5000
const SHOWN = 200
const MOST_REQUESTS = 4
const WARM_UP = 20
const RUNS = 61

/** What the local API adds to a busy week of a great calendar. */
export async function calendarWeek(): Promise<Measurement[]> {
  const mail = await startGreatMailServer({ events: EVENTS })
  const requests: [url: string, init: RequestInit][] = []
  const noting: Fetcher = (url, init) => {
    requests.push([url, { method: init.method, headers: init.headers, body: init.body }])
    return fetch(url, init)
  }
  const tavro = await startTavro([testServer(`${mail.url}/jmap/session`)], { fetcher: noting })
  const client = new Client(tavro.url, { keepAlive: true })
  const { primaryCalendarAccountId: accountId } = await client.signIn(user.login, user.password)
  const range = { after: `${busyWeek}T00:00:00`, before: '2030-03-11T00:00:00', timeZone: 'Europe/Berlin' }
  const readWeek = async () => {
    let [shown, position]: [number, number | null] = [0, 0]
    let page: EventPage | undefined
    while (position !== null) {
      const place: Record<string, string> = page
        ? { position: String(position), state: page.state, queryState: page.queryState }
        : {}
      page = (await client.get<EventPage>('api/calendar-events', { accountId: accountId!, ...range, ...place })).body
      shown += page.items.length
      position = page.nextPosition
    }
    if (shown < SHOWN) throw new Error(`A week of ${shown} events`)
  }

  requests.length = 0
  await readWeek()
  const calls = requests.slice()
  const readDirectly = async () => {
    for (const [url, init] of calls) await (await fetch(url, init)).json()
  }
  await ratio(WARM_UP, readWeek, readDirectly)
  const added = await ratio(RUNS, readWeek, readDirectly)
  await tavro.close()
  await mail.close()
  const week = `a week with ${SHOWN} occurrences out of ${EVENTS} events`
  return [
    { name: `${week}: requests to the mail server`, ratio: calls.length, most: MOST_REQUESTS },
    { name: `${week}, over the same calls made directly`, ratio: added, most: 1.25 },
  ]
}
