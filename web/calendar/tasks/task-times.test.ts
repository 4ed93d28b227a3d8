/*
 * Checks how the start and due fields affect each other when one is switched, moved or filled in.
 * The cases rest on the rule that both dates have a time of day or neither has, and on which time
 * zone a new time receives.
 */
import { expect, test } from 'vitest'
import {
  moveTaskTime,
  switchTaskTimeMode,
  type TaskSide,
  type TaskTimes,
  type TimeMode,
  withStart,
} from './task-times.ts'

/**
 * The date and zone apply only where the task itself has nothing to offer.
 */
const defaults = { date: '2031-03-05', zone: 'Europe/Berlin' }
const undated: TaskTimes = { start: null, due: null, allDay: false, timeZone: null }
const byFriday = { ...undated, due: '2031-03-07T00:00:00', allDay: true }
/**
 * Has a time but no time zone, unlike a task without any time. The two must be told apart when a
 * start is added.
 */
const floating = { ...undated, due: '2031-03-07T12:00:00' }

// Each row lists the expected fields that differ from an undated task. In the third, the start
// takes its day from the due date, and the due date moves from midnight to 17:00, because it can't
// stay without a time.
test.each<[string, TaskTimes, TaskSide, TimeMode, Partial<TaskTimes>]>([
  ['a due date without a time', undated, 'due', 'day', { due: '2031-03-05T00:00:00', allDay: true }],
  ['a due date with a time', undated, 'due', 'time', { due: '2031-03-05T17:00:00', timeZone: defaults.zone }],
  [
    'a start time also adds a time to the due date',
    byFriday,
    'start',
    'time',
    { start: '2031-03-07T09:00:00', due: '2031-03-07T17:00:00', timeZone: defaults.zone },
  ],
  [
    'a start time has no time zone if the due date has none',
    floating,
    'start',
    'time',
    { start: '2031-03-07T09:00:00', due: floating.due },
  ],
  ['removing the last date resets everything', byFriday, 'due', 'none', {}],
  [
    'removing one date keeps the other',
    { ...byFriday, start: byFriday.due },
    'due',
    'none',
    { start: byFriday.due, allDay: true },
  ],
])('%s', (_, times, side, mode, expected) => {
  // Compares the complete result, so a leftover allDay or timeZone would also fail the test.
  expect(switchTaskTimeMode(times, side, mode, defaults)).toEqual({ ...undated, ...expected })
})

test('the start moves along with the due time if both are the same', () => {
  const earlier = '2031-03-07T08:00:00'
  expect(moveTaskTime({ ...floating, start: floating.due }, 'due', earlier)).toEqual({ start: earlier, due: earlier })
  // With a start at 08:00 and a due time at 12:00 the two differ, so the change contains the due
  // time alone.
  expect(moveTaskTime({ ...floating, start: earlier }, 'due', earlier)).toEqual({ due: earlier })
})

test('a repeating task starts when it is due, or on the selected day', () => {
  expect(withStart(floating, defaults)).toEqual({ ...floating, start: floating.due })
  // Without any date, the selected day is combined with the default start of 09:00 and the
  // displayed zone.
  expect(withStart(undated, defaults)).toEqual({ ...undated, start: '2031-03-05T09:00:00', timeZone: defaults.zone })
})
