import { expect, test } from 'vitest'
import { switchTaskTimeMode, type TaskSide, type TaskTimes, type TimeMode, withStart } from './task-times.ts'

const shown = { date: '2031-03-05', zone: 'Europe/Berlin' }
const never: TaskTimes = { start: null, due: null, allDay: false, timeZone: null }
const byFriday = { ...never, due: '2031-03-07T00:00:00', allDay: true }
const floating = { ...never, due: '2031-03-07T12:00:00' }

test.each<[string, TaskTimes, TaskSide, TimeMode, Partial<TaskTimes>]>([
  ['a first due day', never, 'due', 'day', { due: '2031-03-05T00:00:00', allDay: true }],
  ['a first due time', never, 'due', 'time', { due: '2031-03-05T17:00:00', timeZone: shown.zone }],
  [
    'a start time gives the due day one, too',
    byFriday,
    'start',
    'time',
    { start: '2031-03-07T09:00:00', due: '2031-03-07T17:00:00', timeZone: shown.zone },
  ],
  [
    'a start time beside a floating due time floats',
    floating,
    'start',
    'time',
    { start: '2031-03-07T09:00:00', due: floating.due },
  ],
  ['nothing is left of the last date', byFriday, 'due', 'none', {}],
  ['the other date stays', { ...byFriday, start: byFriday.due }, 'due', 'none', { start: byFriday.due, allDay: true }],
])('%s', (_, times, side, mode, expected) => {
  expect(switchTaskTimeMode(times, side, mode, shown)).toEqual({ ...never, ...expected })
})

test('what repeats starts when it is due, or on the selected day', () => {
  expect(withStart(floating, shown)).toEqual({ ...floating, start: floating.due })
  expect(withStart(never, shown)).toEqual({ ...never, start: '2031-03-05T09:00:00', timeZone: shown.zone })
})
