/*
 * Checks the minutes and lanes that events get on one day, including events that cross midnight or
 * are shorter than a block.
 */
import { expect, test } from 'vitest'
import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import { layoutDayLanes } from './day-lanes.ts'

/**
 * The start, such as "05T23:50", also serves as the id, so it has to be unique within a case.
 */
const event = (start: string, duration: string) =>
  ({ id: start, start: `2024-05-${start}:00`, duration, timeZone: null, showWithoutTime: false }) as EventSummary

// Expected blocks read "start-end lane/lanes". An event at 23:50 starts at 1410 instead of 1430 to
// keep its 30 minutes.
test.each([
  ['past midnight, first day', [event('05T23:50', 'PT30M')], '05', ['1410-1440 0/1']],
  ['past midnight, next day', [event('05T23:50', 'PT30M')], '06', ['0-30 0/1']],
  ['until midnight, next day', [event('05T22:00', 'PT2H')], '06', []],
  ['without duration', [event('06T10:00', 'PT0S')], '06', ['600-630 0/1']],
  ['short events', [event('06T10:00', 'PT15M'), event('06T10:15', 'PT15M')], '06', ['600-630 0/2', '615-645 1/2']],
  [
    'a chain of overlaps',
    [event('06T09:00', 'PT1H'), event('06T09:30', 'PT1H'), event('06T10:00', 'PT1H')],
    '06',
    ['540-600 0/2', '570-630 1/2', '600-660 0/2'],
  ],
])('places events side by side: %s', (_, events, day, expected) => {
  const blocks = layoutDayLanes(events, `2024-05-${day}`, 'Europe/Berlin')
  expect(blocks.map(({ start, end, lane, lanes }) => `${start}-${end} ${lane}/${lanes}`)).toEqual(expected)
})
