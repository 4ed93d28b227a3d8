/*
 * Tests the shared reminder stream against a fake EventSource and fake timers. Subscriptions made
 * with listen open streams after a short delay, the test then sends server events through them,
 * and the recorded calls show what reached each mailbox. The subscription manager is created once
 * with its module, so its state outlasts a test and has to be wound down after each one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { reportConnectionHealth } from '../../api/connection-health.ts'
import { localTimeZone } from '../../lib/local-date-time.ts'
import { subscribeCalendarAlerts } from './calendar-alerts.ts'

const streams: FakeStream[] = []

/** An event stream that is controlled by the test. */
class FakeStream extends EventTarget {
  /**
   * AlertStream compares readyState with EventSource.CLOSED, which is this field while the stub is
   * in place.
   */
  static readonly CLOSED = 2
  readonly route: string
  readonly query: URLSearchParams
  readyState = 1

  constructor(url: URL) {
    super()
    this.route = url.pathname.split('/api/')[1]!
    this.query = url.searchParams
    streams.push(this)
  }

  close(): void {
    this.readyState = FakeStream.CLOSED
  }

  send(event: string, data: object = {}): void {
    // A closed stream delivers nothing, so events sent to it can't reach a listener by mistake.
    if (this.readyState !== FakeStream.CLOSED)
      this.dispatchEvent(new MessageEvent(event, { data: JSON.stringify(data) }))
  }

  refuse(): void {
    // Set before the event, because the error handler reads readyState to tell a rejected request
    // from a break after which the browser reconnects.
    this.readyState = FakeStream.CLOSED
    this.dispatchEvent(new Event('error'))
  }
}

const ends: (() => void)[] = []

/** Subscribes to the reminders of a connection and records the calls. */
function listen(connectionId: string) {
  const calls: string[] = []
  const end = subscribeCalendarAlerts({
    ...{ accounts: ['b'], connectionId, connectionVersion: '1' },
    ready: () => calls.push('ready'),
    error: () => calls.push('error'),
    notice: ({ id }) => calls.push(`${id}`),
  })
  ends.push(end)
  return { calls, end }
}

const open = () => streams.filter(({ readyState }) => readyState !== FakeStream.CLOSED)

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('EventSource', FakeStream)
})
afterEach(() => {
  // The order matters. Once the last subscription has ended, the pending timer finds no listeners
  // and closes the current stream, without scheduling another. The timers therefore have to run
  // while they are still fake.
  for (const end of ends.splice(0)) end()
  vi.runAllTimers()
  expect(open()).toEqual([])
  streams.length = 0
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('uses one stream for all mailboxes, and forwards reminders to the right one', () => {
  const [anna, ben] = [listen('anna'), listen('ben')]
  // Longer than the delay of 250 ms that collects subscriptions, so both mailboxes share one
  // stream.
  vi.advanceTimersByTime(1000)
  expect(streams.map(({ route, query }) => [route, query.getAll('source').length])).toEqual([
    ['calendar-alerts-connections', 2],
  ])
  const [sharedStream] = streams
  const identity = (connectionId: string) => ({ connectionId, connectionVersion: '1' })
  sharedStream!.send('sourceReady', identity('anna'))
  // An error counts as a response too. With both mailboxes answered, the shared stream becomes the
  // current one.
  sharedStream!.send('sourceError', { ...identity('ben'), code: 'CALENDAR_UNAVAILABLE' })
  sharedStream!.send('calendarAlert', { ...identity('anna'), notice: { id: 'call' } })
  expect([anna.calls, ben.calls]).toEqual([['ready', 'call'], ['error']])

  ben.end()
  vi.advanceTimersByTime(1000)
  const [, own] = streams
  expect([own!.route, Object.fromEntries(own!.query)]).toEqual([
    'calendar-alerts',
    {
      ...{ accountId: 'b', timeZone: localTimeZone(), connectionId: 'anna', connectionVersion: '1' },
      stream: expect.any(String),
    },
  ])
  // The shared stream stays open until its replacement is ready, so there is no gap.
  expect(open()).toEqual([sharedStream, own])
  own!.send('ready')
  expect(open()).toEqual([own])
})

test('opens the next stream before the server closes the current one', () => {
  const { calls } = listen('anna')
  vi.advanceTimersByTime(1000)
  streams[0]!.send('ready')
  streams[0]!.send('delivered', { time: 5 })
  // Renewal is due after three minutes, and the next one is scheduled only when the new stream is
  // ready. After 4.5 minutes there are therefore two streams, not more.
  vi.advanceTimersByTime(4.5 * 60_000)
  expect(open()).toHaveLength(2)
  expect(streams[1]!.query.get('since')).toBe('5')
  streams[0]!.send('calendarAlert', { id: 'call' })
  streams[1]!.send('ready')
  expect(open()).toEqual([streams[1]])
  expect(calls).toEqual(['ready', 'call', 'ready'])
})

test('renews the stream even if one of the mail servers is unavailable', () => {
  for (const mailbox of ['anna', 'ben']) listen(mailbox)
  vi.advanceTimersByTime(1000)
  const [sharedStream] = streams
  sharedStream!.send('sourceReady', { connectionId: 'anna', connectionVersion: '1' })
  // Repeats the error 90 times, every 3 seconds. Only the first completes the responses and starts
  // the renewal timer. If each one restarted it, the three minutes would never pass.
  for (let seconds = 0; seconds < 270; seconds += 3) {
    sharedStream!.send('sourceError', { connectionId: 'ben', connectionVersion: '1', code: 'CALENDAR_UNAVAILABLE' })
    vi.advanceTimersByTime(3000)
  }
  expect(open()).toHaveLength(2)
})

test('retries a rejected stream with growing delays, and immediately when the mail server is available again', () => {
  const { calls } = listen('anna')
  vi.advanceTimersByTime(1000)
  // The delay doubles after each rejection. The check one millisecond earlier shows that the retry
  // doesn't come too soon.
  for (const seconds of [30, 60, 120]) {
    streams.at(-1)!.refuse()
    vi.advanceTimersByTime(seconds * 1000 - 1)
    expect(open()).toEqual([])
    vi.advanceTimersByTime(1)
    expect(open()).toHaveLength(1)
  }
  expect(calls).toEqual(['error', 'error', 'error'])

  streams.at(-1)!.refuse()
  // The fourth rejection would wait 240 seconds. Recovery shortens that to 250 ms, but only for a
  // connection that was reported unavailable before.
  reportConnectionHealth('messages?connectionId=anna', 'unavailable')
  reportConnectionHealth('messages?connectionId=anna', 'ready')
  vi.advanceTimersByTime(1000)
  expect(open()).toHaveLength(1)
})
