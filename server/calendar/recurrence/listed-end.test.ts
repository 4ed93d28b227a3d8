/*
 * Checks the end that `listedRule` gives to series in zones east and west of UTC, and which rules
 * it leaves alone. The cases go through `ended`, which also applies the function to its own
 * result, so an end must not drift when it is adjusted again.
 */
import { expect, test } from 'vitest'
import { listedRule } from './listed-end.ts'

const ended = (until: string, start: string, timeZone: string | null, more = {}) => {
  const recurrenceRule = { frequency: 'weekly', until, ...more }
  const rule = listedRule({ recurrenceRule, start, timeZone }) as { until: string }
  // What is right already stays as it is.
  expect(listedRule({ recurrenceRule: rule, start, timeZone })).toEqual(rule)
  return rule.until
}

test('ends a series so that its last date counts also where the end is taken for one in UTC', () => {
  const evening = '2031-03-03T18:00:00'
  // 18:00 in Berlin is 16:00 in UTC, too early for a start at 18:00. 18:00 in UTC is 20:00 in
  // Berlin, so the end moves there.
  expect(ended('2031-04-14T18:00:00', evening, 'Europe/Berlin')).toBe('2031-04-14T20:00:00')
  expect(ended('2031-04-14T23:59:59', evening, 'Asia/Tokyo')).toBe('2031-04-15T03:00:00')
  // The clocks go forward in the night after.
  expect(ended('2031-03-29T23:30:00', '2031-03-01T23:30:00', 'Europe/Berlin')).toBe('2031-03-30T00:30:00')
})

test('ends a series in the west before the next date would count', () => {
  const morning = '2031-03-03T06:00:00'
  // This end is 06:59:59 in UTC on the 15th, late enough for one more start at 06:00.
  expect(ended('2031-04-14T23:59:59', morning, 'America/Los_Angeles')).toBe('2031-04-14T06:00:00')
  expect(ended('2031-04-14T05:00:00', morning, 'America/Los_Angeles')).toBe('2031-04-13T06:00:00')
})

test('leaves ends that come out right, and rules of hours', () => {
  const start = '2031-03-03T18:00:00'
  expect(ended('2031-04-14T18:00:00', start, null)).toBe('2031-04-14T18:00:00')
  expect(ended('2031-04-14T23:59:59', start, 'Europe/Berlin')).toBe('2031-04-14T23:59:59')
  expect(ended('2031-03-03T21:00:00', start, 'Europe/Berlin', { frequency: 'hourly' })).toBe('2031-03-03T21:00:00')
  expect(listedRule({ recurrenceRule: { frequency: 'daily', count: 3 }, start })).toEqual({
    frequency: 'daily',
    count: 3,
  })
})
