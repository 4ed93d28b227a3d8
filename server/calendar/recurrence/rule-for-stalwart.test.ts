/*
 * Checks how the end of a recurrence rule is rewritten for a server that compares it in UTC with
 * local starts. Timed series with an end go through `ended`, which also feeds each result back in;
 * the rest call `ruleForStalwart` directly.
 */
import { expect, test } from 'vitest'
import { ruleForStalwart } from './rule-for-stalwart.ts'

const ended = (until: string, start: string, timeZone: string | null, more = {}) => {
  // `more` is spread last so that it can replace the weekly frequency.
  const recurrenceRule = { frequency: 'weekly', until, ...more }
  const rule = ruleForStalwart({ recurrenceRule, start, timeZone }) as { until: string }
  // A correct end doesn't change again.
  expect(ruleForStalwart({ recurrenceRule: rule, start, timeZone })).toEqual(rule)
  return rule.until
}

test('moves the end so that it includes the last occurrence if it is read as UTC', () => {
  const evening = '2031-03-03T18:00:00'
  expect(ended('2031-04-14T18:00:00', evening, 'Europe/Berlin')).toBe('2031-04-14T20:00:00')
  // This end is 14:59:59 in UTC, before the 18:00 start, so it becomes 18:00 UTC on Tokyo's clock.
  expect(ended('2031-04-14T23:59:59', evening, 'Asia/Tokyo')).toBe('2031-04-15T03:00:00')
  // The clocks change in the following night.
  expect(ended('2031-03-29T23:30:00', '2031-03-01T23:30:00', 'Europe/Berlin')).toBe('2031-03-30T00:30:00')
})

test('moves the end in the west so that it excludes the next occurrence', () => {
  const morning = '2031-03-03T06:00:00'
  // In UTC this end is 06:59:59 on the 15th, which would let in a start at 06:00 that day.
  expect(ended('2031-04-14T23:59:59', morning, 'America/Los_Angeles')).toBe('2031-04-14T06:00:00')
  expect(ended('2031-04-14T05:00:00', morning, 'America/Los_Angeles')).toBe('2031-04-13T06:00:00')
})

test('keeps ends that need no change, and those of hourly rules', () => {
  const start = '2031-03-03T18:00:00'
  expect(ended('2031-04-14T18:00:00', start, null)).toBe('2031-04-14T18:00:00')
  // 21:59:59 in UTC is still after the 18:00 start, so the last occurrence stays the same.
  expect(ended('2031-04-14T23:59:59', start, 'Europe/Berlin')).toBe('2031-04-14T23:59:59')
  expect(ended('2031-03-03T21:00:00', start, 'Europe/Berlin', { frequency: 'hourly' })).toBe('2031-03-03T21:00:00')
  expect(ruleForStalwart({ recurrenceRule: { frequency: 'daily', count: 3 }, start })).toEqual({
    frequency: 'daily',
    count: 3,
  })
})

test.each([
  ['Exchange in Berlin', '2031-04-13T22:00:00'],
  ['Exchange in New York', '2031-04-14T04:00:00'],
  ['Google', '2031-04-14T23:59:59'],
  ['Tavro', '2031-04-14T00:00:00'],
])('ends an all-day series of %s with its last day', (_, until) => {
  const series = { start: '2031-03-03T00:00:00', showWithoutTime: true, recurrenceRule: { frequency: 'weekly', until } }
  expect(ruleForStalwart(series)).toEqual({ frequency: 'weekly', until: '2031-04-14T00:00:00' })
})
