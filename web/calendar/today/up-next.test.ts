import { expect, test } from 'vitest'
import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import { eventIsOver, pickUpNext } from './up-next.ts'

const timeZone = 'Europe/Berlin'
const event = (title: string, start: string, more: Partial<EventSummary> = {}) =>
  ({ title, start: `${start}:00`, duration: 'PT1H', timeZone, showWithoutTime: false, ...more }) as EventSummary
const allDay = { showWithoutTime: true, duration: 'P1D', timeZone: null }
const at = (time: string) => Temporal.ZonedDateTime.from(`2024-05-06T${time}[${timeZone}]`).epochMilliseconds

test.each([
  ['the one that runs is not next', [event('a', '2024-05-06T09:00'), event('b', '2024-05-06T10:30')], '09:40', 'b'],
  [
    'a whole day of today is told elsewhere',
    [event('a', '2024-05-06T00:00', allDay), event('b', '2024-05-07T08:00')],
    '09:40',
    'b',
  ],
  [
    'a whole day goes before its midnight',
    [event('a', '2024-05-07T00:00'), event('b', '2024-05-07T00:00', allDay)],
    '09:40',
    'b',
  ],
  [
    'what is cancelled or far away does not count',
    [event('a', '2024-05-06T12:00', { status: 'cancelled' }), event('b', '2024-06-06T08:00')],
    '09:40',
    undefined,
  ],
  [
    'the user does not go to what was declined',
    [event('a', '2024-05-06T12:00', { isDeclined: true }), event('b', '2024-05-06T13:00')],
    '09:40',
    'b',
  ],
])('%s', (_, events, time, title) => {
  expect(pickUpNext(events, '2024-05-06', timeZone, at(time))?.title).toBe(title)
})

test('an event is over at its end, a whole day never', () => {
  const over = (one: EventSummary, time: string) => eventIsOver(one, timeZone, at(time))
  const timed = event('a', '2024-05-06T09:00')
  expect([over(timed, '09:59'), over(timed, '10:00'), over(event('b', '2024-05-05T00:00', allDay), '10:00')]).toEqual([
    false,
    true,
    false,
  ])
})
