/*
 * Checks the arithmetic behind dragging in the time grid: the slot for a new event, then moves and
 * resizes of existing ones. Moves are tested in both directions, by computing the new local times
 * and by reading the resulting event back.
 */
import { expect, test } from 'vitest'
import type { EventSummary } from '../../shared/calendar/calendar.ts'
import { eventTiming } from '../lib/event-timing.ts'
import { computeEventMove, movedEvent, slotFromDrag } from './event-move.ts'

// The start is rounded down and the end to the nearest half hour: 125 gives 120, 200 gives 210, so
// 90 minutes. The last two rows leave the day and are clamped to 0 and 1440, and a click without
// movement still gets 30 minutes.
test.each([
  [125, 200, 120, 90],
  [600, 540, 540, 60],
  [545, 545, 540, 30],
  [1425, 1600, 1410, 30],
  [-40, 70, 0, 60],
])('a drag from minute %d to %d selects whole half hours', (from, to, minutes, duration) => {
  expect(slotFromDrag('2024-05-06', from, to)).toEqual({ day: '2024-05-06', minutes, duration })
})

// Days and minutes are the drag distance. Minutes below 7.5 count as none, so -4 keeps 8:50,
// whereas 20 takes 10:07 to 10:27 and then to the quarter hour 10:30. Across the clock change,
// eight hours from 23:00 end at 06:00 instead of 07:00.
test.each([
  ['to the next day', 'floating', '2024-05-06T10:07', 'PT1H', 'move', 1, 0, '05-07T10:07', '05-07T11:07'],
  ['by a shaky hand', 'floating', '2024-05-06T08:50', 'PT45M', 'move', 1, -4, '05-07T08:50', '05-07T09:35'],
  ['by minutes', 'floating', '2024-05-06T10:07', 'PT1H', 'move', 0, 20, '05-06T10:30', '05-06T11:30'],
  ['past midnight', 'Europe/Berlin', '2024-05-06T23:50', 'PT30M', 'move', 0, 20, '05-07T00:15', '05-07T00:45'],
  ['in another time zone', 'America/New_York', '2024-05-06T10:00', 'PT1H', 'move', 0, 15, '05-06T16:15', '05-06T17:15'],
  [
    'keeps its duration when the clocks are set back',
    'Europe/Berlin',
    '2024-10-25T23:00',
    'PT8H',
    'move',
    1,
    0,
    '10-26T23:00',
    '10-27T06:00',
  ],
  ['shorter than the minimum', 'floating', '2024-05-06T10:00', 'PT30M', 'resize', 0, -30, '05-06T10:00', '05-06T10:15'],
  ['longer', 'floating', '2024-05-06T10:00', 'PT30M', 'resize', 0, 15, '05-06T10:00', '05-06T10:45'],
] as const)('moves or resizes an event: %s', (_, timeZone, start, duration, kind, days, minutes, newStart, newEnd) => {
  const zone = timeZone === 'floating' ? null : timeZone
  const event = { start: `${start}:00`, duration, timeZone: zone, showWithoutTime: false } as EventSummary
  const move = computeEventMove(event, 'Europe/Berlin', kind, days, minutes)!
  expect(move).toMatchObject({ start: `2024-${newStart}:00`, end: `2024-${newEnd}:00` })
  // The moved event stores its start in its own time zone, so 16:15 in Berlin becomes 10:15 in New
  // York. Reading it back for Berlin must give the times of the draft again.
  const timing = eventTiming(movedEvent(move), 'Europe/Berlin')!
  expect([`${timing.start}`, `${timing.end}`]).toEqual([move.start, move.end])
})

test('an all-day event cannot be moved', () => {
  const event = { start: '2024-05-06T00:00:00', duration: 'P1D', showWithoutTime: true } as EventSummary
  expect(computeEventMove(event, 'Europe/Berlin', 'move', 1, 0)).toBeUndefined()
})
