/*
 * Checks the choice of the next event, the end of events and the wording of start times. Today is
 * 6 May 2024 in Berlin throughout, and the current time is passed in, so no result depends on the
 * real clock.
 */
import { expect, test } from 'vitest'
import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import { eventIsOver, pickUpNext, upNextTime } from './up-next.ts'

const timeZone = 'Europe/Berlin'
/**
 * Makes a timed event of one hour unless the overrides, which are spread last, say otherwise.
 */
const event = (title: string, start: string, overrides: Partial<EventSummary> = {}) =>
  ({ title, start: `${start}:00`, duration: 'PT1H', timeZone, showWithoutTime: false, ...overrides }) as EventSummary
const allDay = { showWithoutTime: true, duration: 'P1D', timeZone: null }
const at = (time: string) => Temporal.ZonedDateTime.from(`2024-05-06T${time}[${timeZone}]`).epochMilliseconds

test.each([
  ['skips the current event', [event('a', '2024-05-06T09:00'), event('b', '2024-05-06T10:30')], '09:40', 'b'],
  [
    'skips all-day events of today',
    [event('a', '2024-05-06T00:00', allDay), event('b', '2024-05-07T08:00')],
    '09:40',
    'b',
  ],
  [
    'an all-day event comes before one at midnight',
    [event('a', '2024-05-07T00:00'), event('b', '2024-05-07T00:00', allDay)],
    '09:40',
    'b',
  ],
  [
    'skips canceled and distant events',
    [event('a', '2024-05-06T12:00', { status: 'cancelled' }), event('b', '2024-06-06T08:00')],
    '09:40',
    undefined,
  ],
  [
    'skips declined events',
    [event('a', '2024-05-06T12:00', { isDeclined: true }), event('b', '2024-05-06T13:00')],
    '09:40',
    'b',
  ],
])('%s', (_, events, time, title) => {
  // An undefined title means that no event qualifies. The limit is 6 May plus 31 days, which is 6
  // June and itself excluded.
  expect(pickUpNext(events, '2024-05-06', timeZone, at(time))?.title).toBe(title)
})

// The event starts at 09:00 and lasts an hour, so it counts as over at exactly 10:00.
test('a timed event is over when it ends, an all-day event never is', () => {
  const isOver = (event: EventSummary, time: string) => eventIsOver(event, timeZone, at(time))
  const timed = event('a', '2024-05-06T09:00')
  expect([
    isOver(timed, '09:59'),
    isOver(timed, '10:00'),
    isOver(event('b', '2024-05-05T00:00', allDay), '10:00'),
  ]).toEqual([false, true, false])
})

// Today is 6 May in each row. In the second, the event follows the page's day but is today. In the
// third, it is two days away.
test.each([
  ['2024-05-06', '2024-05-07', /^Tomorrow · /],
  ['2024-05-05', '2024-05-06', /^(?!Tomorrow).* · /],
  ['2024-05-07', '2024-05-08', /^(?!Tomorrow).* · /],
])('on the page of %s, an event on %s is "Tomorrow" only if that is the day after today', (page, day, text) => {
  expect(upNextTime(event('a', `${day}T10:00`), page, '2024-05-06', timeZone, at('09:00'))).toMatch(text)
})
