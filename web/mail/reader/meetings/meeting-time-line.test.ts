/*
 * Checks the text line for a meeting's time as a viewer in a given time zone reads it, including
 * meetings past midnight, in other zones, without a zone, all day and without a time.
 */
import { expect, test } from 'vitest'
import { meetingTimeLine } from './meeting-time-line.ts'

const newYork = { timeZone: 'America/New_York' }
const allDay = { showWithoutTime: true, timeZone: null }

// Tokyo is 13 hours ahead of New York in May, so 8:00 AM on May 7 is 7:00 PM on May 6. An all-day
// P2D ends before May 8, so May 7 is its last day.
test.each([
  ['2024-05-06T10:00:00', 'PT1H', newYork, 'Monday, May 6, 2024 · 10:00 AM – 11:00 AM · America/New York'],
  ['2024-05-06T22:00:00', 'PT3H', newYork, 'Monday, May 6, 2024 · 10:00 PM – May 7 1:00 AM · America/New York'],
  [
    '2024-05-06T22:30:00',
    'PT1H',
    { timeZone: 'Etc/UTC' },
    'Monday, May 6, 2024 · 6:30 PM – 7:30 PM · America/New York',
  ],
  [
    '2024-05-07T08:00:00',
    'PT1H',
    { timeZone: 'Asia/Tokyo' },
    'Monday, May 6, 2024 · 7:00 PM – 8:00 PM · America/New York · May 7 8:00 AM – 9:00 AM Asia/Tokyo',
  ],
  ['2024-05-06T10:00:00', 'PT1H', { timeZone: null }, 'Monday, May 6, 2024 · 10:00 AM – 11:00 AM · Local time'],
  ['2024-05-06T00:00:00', 'P2D', allDay, 'Monday, May 6, 2024 – May 7, 2024 · All day'],
  ['2024-05-06T00:00:00', 'P1D', allDay, 'Monday, May 6, 2024 · All day'],
  ['', '', {}, 'Time unavailable'],
])('describes a meeting at %s lasting %s', (start, duration, more, line) => {
  // The time format may put a narrow no-break space before AM and PM, which the expected lines
  // write as a normal space.
  expect(meetingTimeLine({ start, duration, ...more }, 'America/New_York').replaceAll('\u202f', ' ')).toBe(line)
})

// London is on UTC in January, so 10:00 is the same in both zones.
test('names the local time zone of a meeting in UTC, even where that is the same time', () => {
  const event = { start: '2027-01-05T10:00:00', duration: 'PT1H', timeZone: 'Etc/UTC' }
  expect(meetingTimeLine(event, 'Europe/London')).toMatch(/ · Europe\/London$/)
})
