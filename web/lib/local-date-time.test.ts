import { expect, test } from 'vitest'
import { localReplyDate, timeZoneName, utcReplyDate } from './local-date-time.ts'

const BERLIN = 'Europe/Berlin'

test.each([
  ['2030-07-01T09:30', '2030-07-01T07:30:00Z'],
  ['2030-01-01T09:30:15.750', '2030-01-01T08:30:15Z'],
  ['', null],
])('converts %s in Berlin to %s', (text, instant) => {
  expect(utcReplyDate(text, BERLIN)).toBe(instant)
})

test.each([
  ['skipped', '2030-03-31T02:30'],
  ['repeated', '2030-10-27T02:30'],
  ['incomplete', '2030-10-'],
])('rejects a time that is %s', (_, text) => {
  expect(() => utcReplyDate(text, BERLIN)).toThrow(
    'That time is missing or occurs twice when the clocks change. Choose another time.',
  )
})

test('an unchanged field keeps its original instant, even in a repeated hour', () => {
  const instant = '2030-10-27T01:30:00.5Z'
  const formatted = localReplyDate(instant, BERLIN)
  expect(formatted).toBe('2030-10-27T02:30:00')
  expect(utcReplyDate(formatted, BERLIN, instant)).toBe(instant)
  expect(localReplyDate(null, BERLIN)).toBe('')
})

test.each([
  ['Etc/GMT+2', 'GMT-2'],
  ['Etc/GMT-12', 'GMT+12'],
  ['Etc/GMT', 'Etc/GMT'],
  ['America/New_York', 'America/New_York'],
])('shows the time zone %s as %s', (zone, name) => {
  expect(timeZoneName(zone)).toBe(name)
})
