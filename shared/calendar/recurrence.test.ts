import { expect, test } from 'vitest'
import type { JsonObject } from '../lib/json.ts'
import { ruleStarts } from './recurrence.ts'

test.each<[string, JsonObject, string, string[]]>([
  [
    'the last working day of each month',
    {
      frequency: 'monthly',
      byDay: ['mo', 'tu', 'we', 'th', 'fr'].map((day) => ({ day })),
      bySetPosition: [-1],
      count: 3,
    },
    '2025-01-31T10:00:00',
    ['2025-01-31T10:00:00', '2025-02-28T10:00:00', '2025-03-31T10:00:00'],
  ],
  [
    'the last Friday, with an inclusive end',
    { frequency: 'monthly', byDay: [{ day: 'fr', nthOfPeriod: -1 }], until: '2032-07-30T17:00:00' },
    '2032-05-28T17:00:00',
    ['2032-05-28T17:00:00', '2032-06-25T17:00:00', '2032-07-30T17:00:00'],
  ],
  [
    'a first start that does not match the rule',
    { frequency: 'weekly', byDay: [{ day: 'mo' }], count: 3 },
    '2025-01-01T10:00:00',
    ['2025-01-01T10:00:00', '2025-01-06T10:00:00', '2025-01-13T10:00:00'],
  ],
  [
    'the 31st, which most months lack',
    { frequency: 'monthly', count: 3 },
    '2025-01-31T02:30:00',
    ['2025-01-31T02:30:00', '2025-03-31T02:30:00', '2025-05-31T02:30:00'],
  ],
  [
    'a start before 1970, as in the time zones of Outlook',
    { frequency: 'yearly', byDay: [{ day: 'su', nthOfPeriod: -1 }], byMonth: ['3'], count: 2 },
    '1601-03-25T02:30:00',
    ['1601-03-25T02:30:00', '1602-03-31T02:30:00'],
  ],
  [
    'hours of a day before 1970',
    { frequency: 'hourly', byHour: [9, 17], count: 3 },
    '1969-12-30T09:30:00',
    ['1969-12-30T09:30:00', '1969-12-30T17:30:00', '1969-12-31T09:30:00'],
  ],
  [
    'a leap day',
    { frequency: 'yearly', byMonth: ['2'], byMonthDay: [29], count: 2 },
    '2024-02-29T00:00:00',
    ['2024-02-29T00:00:00', '2028-02-29T00:00:00'],
  ],
  [
    'every other week with Sunday first',
    { frequency: 'weekly', interval: 2, firstDayOfWeek: 'su', byDay: [{ day: 'su' }, { day: 'tu' }], count: 4 },
    '1997-08-05T09:00:00',
    ['1997-08-05T09:00:00', '1997-08-17T09:00:00', '1997-08-19T09:00:00', '1997-08-31T09:00:00'],
  ],
])('%s', (_, rule, start, expected) => {
  expect(ruleStarts(rule, start, { limit: 10 })).toEqual(expected)
})

test('returns one week of a series that started long ago', () => {
  const week = { from: '2026-03-02T00:00:00', to: '2026-03-08T23:59:59', limit: 10 }
  const rule = { frequency: 'weekly', byDay: [{ day: 'mo' }, { day: 'we' }] }
  expect(ruleStarts(rule, '1990-01-01T10:00:00', week)).toEqual(['2026-03-02T10:00:00', '2026-03-04T10:00:00'])
  expect(ruleStarts({ ...rule, count: 3 }, '1990-01-01T10:00:00', week)).toEqual([])
})

test('throws for a day that never comes', () => {
  const never = { frequency: 'daily', byMonth: ['2'], byMonthDay: [30] }
  expect(() => ruleStarts(never, '2025-01-01T10:00:00', { limit: 10 })).toThrow()
})

const numbers = (first: number, last: number) => Array.from({ length: last - first + 1 }, (_, index) => first + index)
const places = numbers(-53, 53).filter((place) => place !== 0)

test.each<[string, JsonObject]>([
  ['every second', { frequency: 'secondly' }],
  ['a leap day of a week that never has one', { frequency: 'secondly', byYearDay: [366], byWeekNo: [20] }],
  [
    'each second of each day',
    { frequency: 'yearly', byHour: numbers(0, 23), bySecond: numbers(0, 59), byMinute: numbers(0, 59) },
  ],
  [
    'hundreds of weekdays, of which few are in May',
    { frequency: 'daily', byMonth: ['5'], byDay: places.map((nthOfPeriod) => ({ day: 'mo', nthOfPeriod })) },
  ],
  [
    'places in each minute',
    { frequency: 'minutely', interval: 61, byMonth: ['4'], byHour: [17], bySetPosition: numbers(1, 366) },
  ],
])('gives up early on %s', (_, rule) => {
  const started = performance.now()
  for (const from of [undefined, '2026-03-01T00:00:00']) {
    try {
      ruleStarts(rule, '0001-01-01T10:00:00', { from, limit: Number.POSITIVE_INFINITY })
    } catch (error) {
      expect(error).toBeInstanceOf(RangeError)
    }
  }
  expect(performance.now() - started).toBeLessThan(1500)
})
