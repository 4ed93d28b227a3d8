/*
 * Checks which repeating events count as too frequent. A table runs single rules against the
 * expected answer, and a second test uses a series without a rule, whose times all come from added
 * occurrences.
 */
import { expect, test } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { isTooFrequent } from './too-frequent.ts'

const each = (count: number, step: number) => Array.from({ length: count }, (_, index) => index * step)
const minutes = (count: number) =>
  each(count, 1).map((minute) => [`2031-03-03T00:${String(minute).padStart(2, '0')}:00`, {}])

// A series is dense only if some start has another one 100 places before it, less than 100 hours
// earlier. With a count of 100 no start has one that far back, so even one each minute passes.
test.each<[string, JsonObject, boolean]>([
  ['each workday', { frequency: 'weekly', byDay: [{ day: 'mo' }, { day: 'fr' }] }, false],
  ['each hour', { frequency: 'hourly' }, false],
  ['a dozen times each morning', { frequency: 'daily', byHour: [8], byMinute: each(12, 5) }, false],
  ['each minute, a hundred times', { frequency: 'minutely', count: 100 }, false],
  ['each minute', { frequency: 'minutely' }, true],
  ['each minute of a day', { frequency: 'daily', byHour: each(24, 1), byMinute: each(60, 1) }, true],
  ['each minute of each leap day', { frequency: 'minutely', byMonth: ['2'], byMonthDay: [29] }, true],
  ['each second of Fridays the 13th', { frequency: 'secondly', byDay: [{ day: 'fr' }], byMonthDay: [13] }, true],
])('an event %s', (_, recurrenceRule, expected) => {
  expect(isTooFrequent({ start: '2031-03-03T08:00:00', recurrenceRule })).toBe(expected)
})

test('counts added occurrences, too', () => {
  const dates = [0, 1, 2].flatMap((hour) =>
    minutes(60).map(([date, patch]) => [String(date).replace('T00', `T0${hour}`), patch]),
  )
  const event = (most: number) => ({
    start: '2031-03-03T08:00:00',
    recurrenceOverrides: Object.fromEntries(dates.slice(0, most)),
  })
  // 90 added dates stay below the threshold of 100, so no starts are calculated. Of 180, the 101st
  // is only 100 minutes after the first.
  expect(isTooFrequent(event(90))).toBe(false)
  expect(isTooFrequent(event(180))).toBe(true)
})
