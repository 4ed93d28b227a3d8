/*
 * Checks which exceptions `moveExceptions` keeps when a series gets a new start or rule, and under
 * which dates. The table runs a rule through `moveRule` first, while the later tests write the
 * moved series by hand. Exceptions follow the occurrence they belong to, and those whose
 * occurrence no longer exists are expected to vanish.
 */
import { expect, test } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { moveExceptions } from './move-exceptions.ts'
import { moveRule } from './move-rule.ts'

const excluded = { excluded: true }
const weekdays = (...days: string[]) => days.map((day) => ({ day }))

// Each row has a name, the rule, the old and new start, and the exceptions before and after. The
// distance is not always fixed: from the first Monday to the second Tuesday is one day in April
// 2031 (7th to 8th), but eight in September (1st to 9th). In the first row an explicit start moves
// only if it equals its date, and the added date on the 27th stays.
test.each<[string, JsonObject, string, string, JsonObject, JsonObject]>([
  [
    'an hour later',
    { frequency: 'weekly' },
    '2031-03-03T09:00:00',
    '2031-03-03T10:00:00',
    {
      '2031-03-10T09:00:00': excluded,
      '2031-03-17T09:00:00': { start: '2031-03-18T15:00:00' },
      '2031-03-24T09:00:00': { start: '2031-03-24T09:00:00', title: 'Long' },
      '2031-03-27T12:00:00': {},
    },
    {
      '2031-03-10T10:00:00': excluded,
      '2031-03-17T10:00:00': { start: '2031-03-18T15:00:00' },
      '2031-03-24T10:00:00': { start: '2031-03-24T10:00:00', title: 'Long' },
      '2031-03-27T12:00:00': {},
    },
  ],
  [
    'from Monday to Friday',
    { frequency: 'weekly', byDay: weekdays('mo') },
    '2031-03-03T09:00:00',
    '2031-03-07T09:00:00',
    { '2031-03-10T09:00:00': excluded },
    { '2031-03-14T09:00:00': excluded },
  ],
  [
    'three days by one',
    { frequency: 'weekly', byDay: weekdays('mo', 'we', 'fr') },
    '2031-03-03T09:00:00',
    '2031-03-04T09:00:00',
    { '2031-03-12T09:00:00': excluded },
    { '2031-03-13T09:00:00': excluded },
  ],
  [
    'to begin two weeks later',
    { frequency: 'weekly' },
    '2031-03-03T09:00:00',
    '2031-03-17T09:00:00',
    { '2031-03-10T09:00:00': excluded, '2031-03-24T09:00:00': excluded },
    { '2031-03-24T09:00:00': excluded },
  ],
  [
    'each day, late in the evening',
    { frequency: 'daily' },
    '2031-03-03T09:00:00',
    '2031-03-04T22:00:00',
    { '2031-03-10T09:00:00': excluded },
    { '2031-03-10T22:00:00': excluded },
  ],
  [
    'from the first Monday to the second Tuesday',
    { frequency: 'monthly', byDay: [{ day: 'mo', nthOfPeriod: 1 }] },
    '2031-03-03T09:00:00',
    '2031-03-11T09:00:00',
    { '2031-04-07T09:00:00': excluded, '2031-09-01T09:00:00': excluded },
    { '2031-04-08T09:00:00': excluded, '2031-09-09T09:00:00': excluded },
  ],
  [
    'nowhere, but ends earlier',
    { frequency: 'weekly', count: 3 },
    '2031-03-03T09:00:00',
    '2031-03-03T09:00:00',
    { '2031-03-10T09:00:00': excluded, '2031-03-24T09:00:00': { title: 'Last' }, '2031-03-27T12:00:00': {} },
    { '2031-03-10T09:00:00': excluded, '2031-03-27T12:00:00': {} },
  ],
])('moves exceptions with a series that moves %s', (_, recurrenceRule, start, to, recurrenceOverrides, expected) => {
  // The old series has no count, so only the new one ends. With a count of 3 it has the 3rd, 10th
  // and 17th, and the exception on the 24th is dropped, while the added date on the 27th remains.
  const before = { start, recurrenceRule: { ...recurrenceRule, count: undefined }, recurrenceOverrides }
  const after = { ...before, start: to, recurrenceRule: moveRule(recurrenceRule, start, to) }
  expect(moveExceptions(before, after)).toEqual(expected)
})

test.each([{ count: 4 }, {}])(
  'the changed, deleted and added days of a course move with it to another week: %j',
  (end) => {
    // The course runs from the 3rd to the 6th, so the excursion on the 8th is an added day. It
    // moves by a week but keeps 15:00, as the lab keeps 11:00, though the series itself starts an
    // hour later.
    const recurrenceOverrides = {
      '2031-03-04T09:00:00': { start: '2031-03-04T11:00:00', title: 'Lab' },
      '2031-03-05T09:00:00': excluded,
      '2031-03-08T15:00:00': { title: 'Excursion' },
    }
    const course = {
      start: '2031-03-03T09:00:00',
      recurrenceRule: { frequency: 'daily', count: 4 },
      recurrenceOverrides,
    }
    const moved = { start: '2031-03-10T10:00:00', recurrenceRule: { frequency: 'daily', ...end } }
    expect(moveExceptions(course, { ...course, ...moved })).toEqual({
      '2031-03-11T10:00:00': { start: '2031-03-11T11:00:00', title: 'Lab' },
      '2031-03-12T10:00:00': excluded,
      '2031-03-15T15:00:00': { title: 'Excursion' },
    })
  },
)

test('a task that is planned again in another week is open', () => {
  // Unlike a title, the progress of a date is not carried over to the new week, so no exception is
  // left.
  const recurrenceOverrides = { '2031-03-03T09:00:00': { progress: 'completed' } }
  const recurrenceRule = { frequency: 'daily', count: 2 }
  const task = { '@type': 'Task', start: '2031-03-03T09:00:00', recurrenceRule, recurrenceOverrides }
  expect(moveExceptions(task, { ...task, start: '2031-03-10T09:00:00' })).toEqual({})
})

test('an occurrence with its own due date keeps its start', () => {
  // The exception names no start, so it has that of its date, 09:00. Under the new date this would
  // become 14:00, after the due time of 11:30, which is why the old start is expected to be
  // written out.
  const date = { due: '2031-03-10T11:30:00' }
  const recurrenceOverrides = { '2031-03-10T09:00:00': date }
  const recurrenceRule = { frequency: 'weekly' }
  const before = { start: '2031-03-03T09:00:00', due: '2031-03-03T10:00:00', recurrenceRule, recurrenceOverrides }
  const after = { ...before, start: '2031-03-03T14:00:00', due: '2031-03-03T15:00:00' }
  const moved = { '2031-03-10T14:00:00': { ...date, start: '2031-03-10T09:00:00' } }
  expect(moveExceptions(before, after)).toEqual(moved)
})
