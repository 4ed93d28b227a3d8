/*
 * Checks in one pass that tasks land in the right group, that the groups keep their fixed order
 * and that the tasks within a group are sorted.
 */
import { expect, test } from 'vitest'
import type { TaskSummary } from '../../../shared/calendar/calendar.ts'
import { groupTasks } from './task-groups.ts'

const zone = 'Europe/Berlin'
/**
 * Noon in Berlin, which is 11:00 UTC on this winter date. A fixed time keeps the result
 * independent of when the test runs.
 */
const now = Temporal.ZonedDateTime.from(`2031-03-05T12:00[${zone}]`).epochMilliseconds

/**
 * The title doubles as the id. The start equals the due time unless it is overridden.
 */
function task(title: string, due: string, overrides: Partial<TaskSummary> = {}): TaskSummary {
  const defaults = { due, start: due, timeZone: null, showWithoutTime: false, progress: 'needs-action', priority: 0 }
  return { id: title, title, ...defaults, ...overrides } as TaskSummary
}

test('groups tasks by urgency in the displayed time zone', () => {
  const allDay = { showWithoutTime: true }
  // The task in Tokyo is due there at 03:00 on March 6, which is 19:00 on March 5 in Berlin, so it
  // counts as due today.
  const groups = groupTasks(
    [
      task('an hour ago', '2031-03-05T11:00:00'),
      task('the whole day', '2031-03-05T00:00:00', allDay),
      task('yesterday', '2031-03-04T00:00:00', allDay),
      task('today here, tomorrow there', '2031-03-06T03:00:00', { timeZone: 'Asia/Tokyo' }),
      task('later, whenever', '2031-03-07T09:00:00'),
      task('later, at last', '2031-03-07T09:00:00', { priority: 9 }),
      task('later, at first', '2031-03-07T09:00:00', { priority: 1 }),
      task('only begun', '', { start: '2031-03-01T09:00:00' }),
      task('nowhere', '2031-03-05T11:00:00', { timeZone: 'Nowhere/Land' }),
      task('done too late', '2031-03-01T09:00:00', { progress: 'completed' }),
    ],
    zone,
    now,
  )
  // The three later tasks share a due time, so their priorities 1, 9 and 0 decide, with 0 at the
  // end.
  expect(groups.map(({ name, tasks }) => [name, ...tasks.map(({ title }) => title)])).toEqual([
    ['Overdue', 'yesterday', 'an hour ago'],
    ['Today', 'the whole day', 'today here, tomorrow there'],
    ['Upcoming', 'later, at first', 'later, at last', 'later, whenever'],
    ['No due date', 'only begun'],
    ['Date unavailable', 'nowhere'],
    ['Completed and cancelled', 'done too late'],
  ])
})
