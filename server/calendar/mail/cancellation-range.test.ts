import { expect, test } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { planFutureCancellation } from './cancellation-range.ts'

const start = '2032-05-03T10:00:00'
const fourth = '2032-05-24T10:00:00'
const weekly = { frequency: 'weekly' }
const series = (more: JsonObject): JsonObject => ({ start, timeZone: 'Europe/Berlin', ...more })

test.each([
  ['ten dates', { ...weekly, count: 10 }, { ...weekly, count: 3 }],
  ['no end', weekly, { ...weekly, count: 3 }],
  ['a last day', { ...weekly, until: '2032-09-01T10:00:00' }, { ...weekly, count: 3 }],
  ['an end before the cut', { ...weekly, count: 2 }, { ...weekly, count: 2 }],
])('a series with %s keeps exactly its earlier dates', (_, recurrenceRule, expected) => {
  const plan = { recurrenceOverrides: {}, recurrenceRule: expected }
  expect(planFutureCancellation(series({ recurrenceRule }), fourth)).toEqual(plan)
  expect(planFutureCancellation(series({ recurrenceRules: [recurrenceRule] }), fourth)).toEqual({
    recurrenceOverrides: {},
    recurrenceRules: [expected],
  })
})

test('an exception stays or goes by the date that it is of, not by where it has moved it', () => {
  const kept = { '2032-05-10T10:00:00': { start: '2032-07-01T10:00:00' } }
  const recurrenceOverrides = { ...kept, [fourth]: { start: '2032-05-04T10:00:00' } }
  const plan = planFutureCancellation(series({ recurrenceRule: weekly, recurrenceOverrides }), fourth)
  expect(plan).toMatchObject({ recurrenceOverrides: kept })
  expect(plan?.recurrenceOverrides).not.toHaveProperty([fourth])
})

test('from the first date on nothing is left but dates that were added before it', () => {
  const excluded = { '2032-05-01T10:00:00': { excluded: true } }
  expect(planFutureCancellation(series({ recurrenceRule: weekly, recurrenceOverrides: excluded }), start)).toBeNull()
  const added = { '2032-05-01T10:00:00': {} }
  expect(planFutureCancellation(series({ recurrenceRule: weekly, recurrenceOverrides: added }), start)).toEqual({
    recurrenceOverrides: { ...added, [start]: { excluded: true } },
    recurrenceRule: { frequency: 'daily', count: 1 },
  })
})

test.each([
  ['a count and a last day', { recurrenceRule: { ...weekly, count: 3, until: fourth } }, fourth],
  ['no count', { recurrenceRule: { ...weekly, count: 0 } }, fourth],
  ['two rules', { recurrenceRules: [weekly, weekly] }, fourth],
  ['too many dates', { recurrenceRule: { frequency: 'minutely' } }, fourth],
  ['a day that does not exist', { recurrenceRule: weekly }, '2033-02-30T10:00:00'],
  ['a time that the clock skips', { recurrenceRule: weekly }, '2033-03-27T02:30:00'],
])('nothing is planned for %s', (_, more, cutoff) => {
  expect(() => planFutureCancellation(series(more), cutoff)).toThrow('cannot be verified')
})
