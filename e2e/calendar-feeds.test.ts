/*
 * Subscribes to calendar feeds through a running server and checks when it downloads them, when it
 * answers from its cache and how it reports failures. A local HTTP server stands behind the feed
 * addresses, and the tests steer it with shared variables: the recurrence rule that it serves, two
 * request counters and an offset for the server's clock. The tests depend on their order, since
 * the second expects a single event in its week and so needs the weekly rule that the first one
 * leaves behind.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { ann } from '../mailserver/test-people.ts'
import { localTransport } from '../server/http/testing.ts'
import type { FeedAction, FeedEvents, FeedSubscriptionList } from '../shared/calendar/calendar-feeds.ts'
import { Client, startTavro, type Tavro, testServer } from './tavro.ts'

const MINUTE = 60_000
const directory = mkdtempSync(join(tmpdir(), 'tavro-feeds-'))
let mail: MailServer
let host: Server
let tavro: Tavro
let rule = 'FREQ=DAILY'
let downloads = 0
let slowRequests = 0
/**
 * Added to the real time in the server's `now`, so a test can make a feed due without waiting.
 */
let clockOffset = 0

beforeAll(async () => {
  host = createServer(({ url }, response) => {
    // Leaves the response open, so the read hangs until a client or the teardown ends it. These
    // requests do not count as downloads.
    if (url === '/slow') return void slowRequests++
    downloads++
    const lines = ['UID:a', 'SUMMARY:Tide', 'DTSTART:20310303T090000Z', 'DURATION:PT1H', `RRULE:${rule}`]
    response.end(['BEGIN:VCALENDAR', 'BEGIN:VEVENT', ...lines, 'END:VEVENT', 'END:VCALENDAR', ''].join('\r\n'))
  })
  await new Promise<void>((listening) => host.listen(0, '127.0.0.1', listening))
  mail = await startMailServer({ accounts: [ann], rateLimits: false })
  const now = () => Date.now() + clockOffset
  const options = { sessionDirectory: directory, feedTransport: localTransport(host).transport, now }
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)], options)
})
afterAll(async () => {
  await tavro?.close()
  await mail?.close()
  // Requests to /slow get no response, and `close` alone would leave their connections open.
  host?.closeAllConnections()
  host?.close()
  rmSync(directory, { recursive: true })
})

test('refreshes a subscribed calendar when it is due, and keeps the last valid events', async () => {
  const client = new Client(tavro.url)
  const { primaryCalendarAccountId, calendarFeedsAvailable } = await client.signIn(ann.login, ann.password)
  expect(calendarFeedsAvailable).toBe(true)
  const accountId = primaryCalendarAccountId!
  const act = (action: FeedAction) => client.post<FeedSubscriptionList>('api/calendar-feeds', { accountId, action })
  const feed = {
    name: ' Tides ',
    url: 'webcal://tides.example/a ',
    color: '#00AAFF',
    visible: true,
    refreshMinutes: 60,
  }
  const save: FeedAction = { kind: 'save', id: crypto.randomUUID(), expectedRevision: null, feed }
  const { items } = (await act(save)).body
  expect(items).toMatchObject([{ name: 'Tides', url: 'https://tides.example/a', color: '#00aaff' }])
  // Repeating a save with the same id changes nothing, while a new id for the same address is
  // refused.
  expect((await act(save)).body.items).toEqual(items)
  expect((await act({ ...save, id: crypto.randomUUID() })).body).toMatchObject({ code: 'FEED_EXISTS' })
  expect((await client.get('api/calendar-feeds', { accountId })).body).toMatchObject({ items })

  const [{ id, revision }] = items as [FeedSubscriptionList['items'][0]]
  const from = Date.parse('2031-03-03T00:00:00Z')
  const range = { from, to: from + 7 * 24 * 60 * MINUTE, timeZone: 'Europe/Berlin' }
  const query = { accountId, id, revision, range }
  const events = async (force = false) =>
    (await client.post<FeedEvents>('api/calendar-feed-events', { ...query, force })).body
  // The daily event at 09:00 UTC falls on 3 to 9 March, which gives seven events within the range.
  expect(await events()).toMatchObject({ events: Array(7).fill({ title: 'Tide' }), stale: false, errorCode: null })
  // Six seconds after the first download, even a forced refresh must not fetch the feed again.
  clockOffset += MINUTE / 10
  await events(true)
  expect(downloads).toBe(1)

  // A malicious calendar must not block other requests.
  rule = 'FREQ=SECONDLY'
  // Reaches the feed's `refreshMinutes` of 60, so the next read downloads the rule with an event
  // per second.
  clockOffset += 60 * MINUTE
  // Not awaited yet, so that the next request competes with the processing of this feed.
  const refresh = events()
  const startTime = performance.now()
  expect(await client.get('api/calendars', { accountId })).toMatchObject({ status: 200 })
  expect(performance.now() - startTime).toBeLessThan(2000)
  const cached = await refresh
  expect(cached).toMatchObject({ stale: true, errorCode: expect.stringMatching(/^FEED_(PARSE|COMPLEXITY)$/) })
  // The seven events of the daily rule survive the failed refresh.
  expect(cached.events).toHaveLength(7)
  expect(downloads).toBe(2)
  // The clock is set back.
  clockOffset -= 120 * MINUTE
  expect(await events()).toMatchObject({ events: cached.events, stale: true })

  rule = 'FREQ=WEEKLY'
  // One minute after the failed read is enough for a new attempt, although the clock is still
  // about an hour behind. The weekly rule leaves one event in the range.
  clockOffset += MINUTE
  expect(await events()).toMatchObject({ events: [{ title: 'Tide' }], stale: false })
  expect((await act({ kind: 'delete', id, expectedRevision: revision })).body.items).toEqual([])
  expect(await events()).toMatchObject({ code: 'FEED_CHANGED' })
}, 40_000)

test('still delivers reminders and cached events while other calendars are slow to load', async () => {
  const client = new Client(tavro.url)
  const accountId = (await client.signIn(ann.login, ann.password)).primaryCalendarAccountId!
  const from = Date.parse('2031-03-03T00:00:00Z')
  const range = { from, to: from + 7 * 24 * 60 * MINUTE, timeZone: 'Europe/Berlin' }
  const controller = new AbortController()
  const subscribe = async (url: string) => {
    const feed = { name: url, url, color: '#00AAFF', visible: true, refreshMinutes: 60 }
    const save: FeedAction = { kind: 'save', id: crypto.randomUUID(), expectedRevision: null, feed }
    const { items } = (await client.post<FeedSubscriptionList>('api/calendar-feeds', { accountId, action: save })).body
    // The list also holds the user's other feeds, so the new one is found by the id chosen here.
    return items.find((item) => item.id === save.id)!
  }
  const events = ({ id, revision }: { id: string; revision: string }, cachedOnly = false) => {
    const body = { accountId, id, revision, range, force: false, kept: cachedOnly }
    const request = { method: 'POST', body: JSON.stringify(body), signal: controller.signal }
    return client.request('api/calendar-feed-events', { ...request, headers: { 'content-type': 'application/json' } })
  }
  const tides = await subscribe('https://tides.example/b')
  await events(tides)
  const slowReads = ['one', 'two'].map(async (name) => events(await subscribe(`https://${name}.example/slow`)))
  // Handles the rejections from the start, because both reads fail when the controller aborts.
  const slowResults = Promise.allSettled(slowReads)
  // Both requests must be hanging before the checks below mean anything.
  await expect.poll(() => slowRequests).toBe(2)
  const cookie = Array.from(client.cookies, (pair) => pair.join('=')).join('; ')
  const url = new URL(`api/calendar-alerts?accountId=${accountId}`, tavro.url)
  // `fetch` resolves once the headers arrive, so this shows that the stream opens while both reads
  // hang. Its body stays open until the abort.
  const stream = await fetch(url, { headers: { cookie }, signal: controller.signal })
  expect(stream.status).toBe(200)

  expect((await events(tides)).body).toMatchObject({ events: [{ title: 'Tide' }], isDue: false })
  clockOffset += 60 * MINUTE
  // The feed is due now, but the two hanging reads leave no room for its download. Asking for kept
  // events still works, and `isDue` tells that they need a refresh.
  expect((await events(tides)).body).toMatchObject({ code: 'FEED_BUSY' })
  expect((await events(tides, true)).body).toMatchObject({ events: [{ title: 'Tide' }], isDue: true })
  controller.abort()
  await slowResults
})
