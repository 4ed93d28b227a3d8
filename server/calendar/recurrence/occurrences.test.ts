/*
 * Runs a daily series in Berlin through windows given in UTC and compares the starts that come
 * back. The table covers clock changes, limits, excluded rules, the reader's zone and exceptions.
 * Two more tests cover rules that never apply or apply very often.
 */
import { expect, test } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { occurrences } from './occurrences.ts'

const zone = 'Europe/Berlin'
/**
 * 02:30 lies in the hour that Berlin skips in spring and repeats in autumn. It is 01:30 UTC in
 * winter and 00:30 in summer.
 */
const entry = { '@type': 'Event', title: 'Walk', start: '2025-03-24T02:30:00', duration: 'PT1H', timeZone: zone }
const daily = { ...entry, recurrenceRules: [{ frequency: 'daily' }] }
/**
 * The window runs from midnight to midnight in UTC, not in Berlin.
 */
const day = (date: string, days = 1) => {
  const from = Date.parse(`${date}T00:00:00Z`)
  return { from, to: from + days * 86_400_000, timeZone: zone, limit: 10 }
}

test.each<[string, JsonObject, ReturnType<typeof day>, string[]]>([
  [
    'an occurrence in a skipped hour starts an hour later',
    daily,
    day('2025-03-29', 3),
    ['29T01:30', '30T01:30', '31T00:30'],
  ],
  ['an occurrence in a repeated hour starts at the first time', daily, day('2025-10-26'), ['26T00:30']],
  ['occurrences long after the first one', daily, day('2045-01-01', 2), ['01T01:30', '02T01:30']],
  ['no more than the limit', daily, { ...day('2025-04-01', 30), limit: 2 }, ['01T00:30', '02T00:30']],
  ['a single event', entry, day('2025-03-24'), ['24T01:30']],
  ['nothing on other days', entry, day('2025-03-25'), []],
  [
    'the first occurrence, which a rule for other days does not exclude',
    { ...daily, excludedRecurrenceRules: [{ frequency: 'weekly', byDay: [{ day: 'tu' }] }] },
    day('2025-03-24', 3),
    ['24T01:30', '26T01:30'],
  ],
  [
    'days in the zone of the reader',
    { ...daily, start: '2025-03-24T00:00:00', duration: 'P1D', timeZone: null, showWithoutTime: true },
    { ...day('2025-04-01'), timeZone: 'Pacific/Auckland' },
    ['31T11:00', '01T11:00'],
  ],
  [
    'exceptions: moved here, moved away, removed, added',
    {
      ...daily,
      recurrenceOverrides: {
        '2025-05-01T02:30:00': { excluded: true },
        '2025-05-02T02:30:00': { start: '2025-06-02T02:30:00' },
        '2025-07-01T02:30:00': { start: '2025-05-02T09:00:00', title: 'Run' },
        '2025-05-02T20:00:00': {},
      },
    },
    day('2025-05-01', 2),
    ['02T07:00', '02T18:00'],
  ],
])('%s', (_, series, window, expected) => {
  // Keeps the day and time in UTC, such as `29T01:30`, so a wrong month would go unnoticed.
  expect(occurrences(series, window).map(({ start }) => new Date(start).toISOString().slice(8, 16))).toEqual(expected)
})

test('stops when a rule never applies or applies too often', () => {
  const ruled = (rule: JsonObject) => occurrences({ ...entry, recurrenceRules: [rule] }, day('2026-05-01'))
  expect(ruled({ frequency: 'daily', byMonth: ['2'], byMonthDay: [30] })).toEqual([])
  expect(() => ruled({ frequency: 'secondly' })).toThrow()
  const sixty = Array.from({ length: 60 }, (_, index) => index)
  // Gives 86,400 starts for a single day.
  const eachSecond = { byHour: sixty.slice(0, 24), byMinute: sixty, bySecond: sixty }
  expect(() => ruled({ frequency: 'monthly', ...eachSecond })).toThrow('too long')
})

test('returns all occurrences of a frequent rule, however many there are just before the window', () => {
  const minutely = { ...entry, duration: 'PT1M', recurrenceRules: [{ frequency: 'minutely' }] }
  // The limit is above the 1440 minutes of a day, so it can't hide surplus occurrences. Starts
  // from the hours before the window are also computed, and must be dropped before the limit
  // counts.
  const dates = occurrences(minutely, { ...day('2025-03-27'), limit: 2001 })
  expect(dates.length).toBe(1440)
})
