/*
 * Plays minutes of requests against the limits that `counted` learns and `pauseForOthers` applies.
 * Every moment is passed in, so nothing really waits. Learned limits and counts live in the module
 * and outlast a test, so each user gets a session address of its own. A moment in another minute
 * clears the counts of all users.
 */
import { expect, test } from 'vitest'
import { counted, pauseForOthers } from './allowance.ts'
import type { JmapConnection } from './connection.ts'
import { tooMany } from './protocol.ts'

/** A minute that has just begun. */
const START = Date.UTC(2026, 2, 1, 9)

function userAt(sessionUrl: string, legacyCalendarAlerts = true) {
  const session = { username: 'anna', legacyCalendarAlerts }
  const connection = (isLongWork: boolean) =>
    ({ server: { sessionUrl }, session, isLongWork }) as Partial<JmapConnection> as JmapConnection
  return {
    pause: (now: number, isLongWork = true) => pauseForOthers(connection(isLongWork), now),
    async ask(times: number, now: number, answer = async () => {}) {
      for (let time = 0; time < times; time++) await counted(connection(true), answer, now).catch(() => {})
    },
  }
}

const refuse = () => Promise.reject(tooMany('RATE_LIMITED', 'Busy.', new Headers()))

test('long work spreads the last requests of a minute, and holds up nobody who reads beside it', async () => {
  const { ask, pause } = userAt('usual')
  await ask(740, START)
  expect(pause(START)).toBe(0)
  await ask(85, START)
  // 825 of 1000 is halfway between 75% and 90%, so the next request is due after half of 50
  // seconds: 25,000 less the 5000 that have passed.
  expect([pause(START + 5000), pause(START + 5000, false)]).toEqual([20_000, 0])
  expect([pause(START + 30_000), pause(START + 60_000)]).toEqual([0, 0])
})

test('a mail server that takes more shows it in the first minute, also where each answer takes long', async () => {
  const { ask, pause } = userAt('far')
  const next = START + 60_000
  // The pauses let request 1001 go out shortly after 58.5 seconds, and its success lifts the limit
  // for the next minute.
  for (let now = START; now < next; now += 40 + pause(now)) await ask(1, now)
  await ask(1000, next)
  expect(pause(next)).toBe(0)
})

test('a mail server that takes more shows it at the end of a minute, and one that does not is believed', async () => {
  const [free, strict] = [userAt('free'), userAt('strict')]
  for (const { ask, pause } of [free, strict]) {
    await ask(1000, START)
    expect([pause(START + 50_000), pause(START + 59_000)]).toEqual([8500, 0])
  }
  await free.ask(1, START + 59_000)
  await strict.ask(1, START + 59_000, refuse)
  const next = START + 60_000
  for (const { ask } of [free, strict]) await ask(1000, next)
  // The refusal of request 1001 made 1000 a known limit, so `strict` waits for the full minute,
  // not just 58.5 seconds.
  expect([free.pause(next), strict.pause(next + 59_000)]).toEqual([0, 1000])

  // Another program had taken the rest.
  const shared = userAt('shared')
  await shared.ask(600, START)
  // Request 601 is refused before 900, so 601 becomes the limit, but one that may still be tried.
  await shared.ask(1, START, refuse)
  await shared.ask(601, next)
  expect([shared.pause(next), shared.pause(next + 59_000)]).toEqual([58_500, 0])
  // Request 602 succeeds and restores the usual 1000, of which 620 or so need no pause.
  await shared.ask(20, next + 59_000)
  expect(shared.pause(next)).toBe(0)
})

test('other mail servers have no limit before they refuse', async () => {
  const { ask, pause } = userAt('other', false)
  await ask(5000, START)
  expect(pause(START)).toBe(0)
  await ask(1, START, refuse)
  expect(pause(START)).toBeGreaterThan(0)
})
