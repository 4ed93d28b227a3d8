/*
 * Checks which part of a series is left when an occurrence and all later ones are canceled. The
 * cases share one series and differ in rule, exceptions and cutoff, and expect a plan, null or a
 * refusal.
 */
import { expect, test } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { planFutureCancellation } from './cancellation-range.ts'

const start = '2032-05-03T10:00:00'
/**
 * Three weeks after `start`: 3, 10 and 17 May come earlier, so a weekly rule is left with a count
 * of 3.
 */
const fourth = '2032-05-24T10:00:00'
const weekly = { frequency: 'weekly' }
const series = (more: JsonObject): JsonObject => ({ start, timeZone: 'Europe/Berlin', ...more })

test.each([
  ['ten occurrences', { ...weekly, count: 10 }, { ...weekly, count: 3 }],
  ['no end', weekly, { ...weekly, count: 3 }],
  ['an `until`', { ...weekly, until: '2032-09-01T10:00:00' }, { ...weekly, count: 3 }],
  ['an end before the cancellation', { ...weekly, count: 2 }, { ...weekly, count: 2 }],
])('keeps exactly the earlier occurrences of a series with %s', (_, recurrenceRule, expected) => {
  const plan = { recurrenceOverrides: {}, recurrenceRule: expected }
  expect(planFutureCancellation(series({ recurrenceRule }), fourth)).toEqual(plan)
  // The same rule in a list must stay in a list.
  expect(planFutureCancellation(series({ recurrenceRules: [recurrenceRule] }), fourth)).toEqual({
    recurrenceOverrides: {},
    recurrenceRules: [expected],
  })
})

test('selects exceptions by their recurrence id, not by their new start', () => {
  // Moved to July, past the cutoff, but its id of 10 May is earlier, so it stays.
  const kept = { '2032-05-10T10:00:00': { start: '2032-07-01T10:00:00' } }
  const recurrenceOverrides = { ...kept, [fourth]: { start: '2032-05-04T10:00:00' } }
  const plan = planFutureCancellation(series({ recurrenceRule: weekly, recurrenceOverrides }), fourth)
  expect(plan).toMatchObject({ recurrenceOverrides: kept })
  // `toMatchObject` accepts extra keys, so the dropped exception needs its own check.
  expect(plan?.recurrenceOverrides).not.toHaveProperty([fourth])
})

test('keeps only added occurrences when the first one and all later ones are canceled', () => {
  const excluded = { '2032-05-01T10:00:00': { excluded: true } }
  expect(planFutureCancellation(series({ recurrenceRule: weekly, recurrenceOverrides: excluded }), start)).toBeNull()
  // An empty patch before the start adds an occurrence, unlike an excluded one, so the plan is not
  // null.
  const added = { '2032-05-01T10:00:00': {} }
  expect(planFutureCancellation(series({ recurrenceRule: weekly, recurrenceOverrides: added }), start)).toEqual({
    recurrenceOverrides: { ...added, [start]: { excluded: true } },
    recurrenceRule: { frequency: 'daily', count: 1 },
  })
})

// A minutely rule gives 30,240 occurrences in 21 days, above the limit of 10,000.
test.each([
  ['a count and an `until`', { recurrenceRule: { ...weekly, count: 3, until: fourth } }, fourth],
  ['a count of zero', { recurrenceRule: { ...weekly, count: 0 } }, fourth],
  ['two rules', { recurrenceRules: [weekly, weekly] }, fourth],
  ['too many occurrences', { recurrenceRule: { frequency: 'minutely' } }, fourth],
  ['an invalid date', { recurrenceRule: weekly }, '2033-02-30T10:00:00'],
  ['a time skipped by daylight saving', { recurrenceRule: weekly }, '2033-03-27T02:30:00'],
])('rejects %s', (_, more, cutoff) => {
  expect(() => planFutureCancellation(series(more), cutoff)).toThrow('cannot be verified')
})
