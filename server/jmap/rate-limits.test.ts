/*
 * Checks how long work is delayed as requests use up a minute's limit, and how that limit is
 * learned from outcomes. Times are passed in, so nothing waits. Counts and learned limits live in
 * the module and outlast a test, so each user here has a session URL of its own.
 */
import { expect, test } from 'vitest'
import type { JmapConnection } from './connection.ts'
import { rateLimitFailure } from './protocol.ts'
import { longWorkDelay, sendCounted } from './rate-limits.ts'

/** The start of a minute. */
const START = Date.UTC(2026, 2, 1, 9)

function userAt(sessionUrl: string, isStalwart = true) {
  const session = { username: 'anna' }
  const connection = (isLongWork: boolean) =>
    ({ server: { sessionUrl }, session, isStalwart, isLongWork }) as Partial<JmapConnection> as JmapConnection
  return {
    delay: (now: number, isLongWork = true) => longWorkDelay(connection(isLongWork), now),
    async send(times: number, now: number, respond = async () => {}) {
      // A rejection is ignored here because `sendCounted` has already learned from it.
      for (let time = 0; time < times; time++) await sendCounted(connection(true), respond, now).catch(() => {})
    },
  }
}

const reject = () => Promise.reject(rateLimitFailure('RATE_LIMITED', 'Busy.', new Headers()))

test('long work spreads its last requests over the minute, and other work is never delayed', async () => {
  const { send, delay } = userAt('default')
  await send(740, START)
  expect(delay(START)).toBe(0)
  // 825 of 1000 is halfway between the shares 0.75 and 0.9, so work resumes at half of 50 seconds:
  // 25,000 − 5000 = 20,000.
  await send(85, START)
  expect([delay(START + 5000), delay(START + 5000, false)]).toEqual([20_000, 0])
  expect([delay(START + 30_000), delay(START + 60_000)]).toEqual([0, 0])
})

test('a distant server with a higher limit is recognized within the first minute', async () => {
  const { send, delay } = userAt('distant')
  const next = START + 60_000
  // Each request takes 40 ms plus its delay. The 1001st is accepted before the minute ends, which
  // lifts the limit.
  for (let now = START; now < next; now += 40 + delay(now)) await send(1, now)
  await send(1000, next)
  expect(delay(next)).toBe(0)
})

test('the limit is tested at the end of a minute', async () => {
  const [unlimited, limited] = [userAt('unlimited'), userAt('limited')]
  for (const { send, delay } of [unlimited, limited]) {
    await send(1000, START)
    // The whole assumed limit is used, so work resumes at 58.5 seconds.
    expect([delay(START + 50_000), delay(START + 59_000)]).toEqual([8500, 0])
  }
  await unlimited.send(1, START + 59_000)
  await limited.send(1, START + 59_000, reject)
  const next = START + 60_000
  for (const { send } of [unlimited, limited]) await send(1000, next)
  // A confirmed limit of 1000 is not tested again: work waits for the full minute.
  expect([unlimited.delay(next), limited.delay(next + 59_000)]).toEqual([0, 1000])

  // Another program has used up the rest, so the limit is tested again.
  const shared = userAt('shared')
  await shared.send(600, START)
  // Request 601 sets the limit to 601, but below 900 it stays unconfirmed.
  await shared.send(1, START, reject)
  await shared.send(601, next)
  expect([shared.delay(next), shared.delay(next + 59_000)]).toEqual([58_500, 0])
  // Request 602 is accepted, which restores the limit of 1000. 621 requests are then below 75
  // percent.
  await shared.send(20, next + 59_000)
  expect(shared.delay(next)).toBe(0)
})

test('other mail servers have no limit until they reject a request', async () => {
  const { send, delay } = userAt('other', false)
  await send(5000, START)
  expect(delay(START)).toBe(0)
  await send(1, START, reject)
  expect(delay(START)).toBeGreaterThan(0)
})
