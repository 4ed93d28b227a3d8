import { afterAll, beforeAll, expect, test } from 'vitest'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { ann } from '../mailserver/test-people.ts'
import { Client, startTavro, type Tavro, testServer } from './tavro.ts'

const others = Array.from({ length: 80 }, (_, index) => ({
  ...ann,
  login: `user${index}@tavro.test`,
}))
let mail: MailServer
let tavro: Tavro

beforeAll(async () => {
  mail = await startMailServer({ accounts: [ann, ...others], rateLimits: false })
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)])
})
afterAll(async () => {
  await tavro?.close()
  await mail?.close()
})

/** The events of a stream, one after the other; nothing at its end. */
class Listener {
  readonly #chunks: AsyncIterator<Uint8Array>
  #text = ''

  constructor(response: Response) {
    this.#chunks = response.body![Symbol.asyncIterator]()
  }

  async next(): Promise<[event: string, data: unknown] | undefined> {
    for (let end = this.#text.indexOf('\n\n'); ; end = this.#text.indexOf('\n\n')) {
      if (end >= 0) {
        const [, event = '', data = ''] = /^event: (.+)\ndata: (.+)$/.exec(this.#text.slice(0, end)) ?? []
        this.#text = this.#text.slice(end + 2)
        return [event, JSON.parse(data)]
      }
      const { done, value } = await this.#chunks.next()
      if (done) return undefined
      this.#text += Buffer.from(value).toString()
    }
  }
}

function open(client: Client, path: string, query: string[][], headers = {}): Promise<Response> {
  const cookie = Array.from(client.cookies, ([name, value]) => `${name}=${value}`).join('; ')
  return fetch(`${client.url}${path}?${new URLSearchParams(query)}`, { headers: { cookie, ...headers } })
}

/** Adds a call in half an hour, and gives the notice that will be due ten minutes before. */
async function addCall(client: Client, accountId: string) {
  const now = Temporal.Instant.fromEpochMilliseconds(mail.clock.now()).toZonedDateTimeISO('UTC').toPlainDateTime()
  const start = now.add({ minutes: 30 }).toString({ smallestUnit: 'second' })
  const { body: calendars } = await client.get<{ items: { id: string }[] }>('api/calendars', { accountId })
  const action = {
    ...{ kind: 'save', uid: `urn:uuid:${crypto.randomUUID()}`, scope: 'series', title: 'Call', allDay: false },
    ...{ start, end: start, timeZone: 'UTC', calendarIds: [calendars.items[0]!.id], privacy: 'public' },
    ...{ freeBusyStatus: 'busy', status: 'confirmed', isDraft: false, repeat: { mode: 'none' } },
    reminder: { mode: 'before', minutes: 10 },
  }
  const { body: saved } = await client.post('api/calendar-event-action', { accountId, action })
  return { accountId, id: saved.id, uid: action.uid, recurrenceId: null, alertId: '1' }
}

test('everybody who is signed in gets the own reminder', async () => {
  const waiting = await Promise.all(
    others.map(async ({ login, password }) => {
      const client = new Client(tavro.url)
      const { primaryCalendarAccountId } = await client.signIn(login, password)
      const accountId = primaryCalendarAccountId!
      const listener = new Listener(await open(client, 'api/calendar-alerts', [['accountId', accountId]]))
      expect(await listener.next()).toEqual(['ready', {}])
      return { listener, notice: await addCall(client, accountId) }
    }),
  )
  mail.clock.advance(25 * 60_000)
  for (const { listener, notice } of waiting) expect(await listener.next()).toEqual(['calendarAlert', notice])
})

test('reminders reach the page; a third stream is refused, and signing out ends the others', async () => {
  const client = new Client(tavro.url)
  const session = await client.signIn(ann.login, ann.password)
  expect(session.calendarAlertsAvailable).toBe(true)
  const accountId = session.primaryCalendarAccountId!
  const { connectionId, connectionVersion } = session
  const one = [['accountId', accountId]]
  const single = new Listener(await open(client, 'api/calendar-alerts', one))
  expect(await single.next()).toEqual(['ready', {}])

  const identity = { connectionId, connectionVersion }
  const sources = [identity, { connectionId: 'x'.repeat(22) }].map((source) => [
    'source',
    JSON.stringify({ ...source, accounts: [accountId] }),
  ])
  const several = new Listener(await open(client, 'api/calendar-alerts-connections', sources))
  expect(await several.next()).toEqual(['ready', {}])
  expect(await several.next()).toEqual(['sourceError', { connectionId: 'x'.repeat(22), code: 'SESSION_EXPIRED' }])
  expect(await several.next()).toEqual(['sourceReady', identity])

  const third = await open(client, 'api/calendar-alerts', one)
  expect([third.status, await third.json()]).toMatchObject([429, { code: 'CALENDAR_STREAM_LIMIT' }])
  const notice = await addCall(client, accountId)
  mail.clock.advance(25 * 60_000)
  expect(await single.next()).toEqual(['calendarAlert', notice])
  expect(await several.next()).toEqual(['calendarAlert', { ...identity, notice }])

  await client.post('api/logout', {})
  expect(await single.next()).toBeUndefined()
  expect(await several.next()).toEqual(['sourceError', { ...identity, code: 'SESSION_EXPIRED' }])
  expect(await several.next()).toBeUndefined()
})

test.each<[string, string, string[][], object, number, string]>([
  [
    'from elsewhere',
    'api/calendar-alerts-connections',
    [],
    { origin: 'https://elsewhere.test' },
    403,
    'INVALID_ORIGIN',
  ],
  ['for no connection', 'api/calendar-alerts-connections', [], {}, 400, 'INVALID_CONNECTION'],
  ['for an unreadable one', 'api/calendar-alerts-connections', [['source', '{']], {}, 400, 'INVALID_CONNECTION'],
  ['for no account', 'api/calendar-alerts', [], {}, 403, 'CALENDAR_ALERTS_UNAVAILABLE'],
])('a stream %s is refused', async (_, path, query, headers, status, code) => {
  const client = new Client(tavro.url)
  await client.signIn(ann.login, ann.password)
  const response = await open(client, path, query, headers)
  expect([response.status, await response.json()]).toMatchObject([status, { code }])
})
