/*
 * Tests the time arithmetic behind the event editor: switching between all-day and timed, moving
 * the start, and the range in which guests are checked. All-day ends are exclusive, so a single
 * day runs from one midnight to the next, and many of the expected values follow from that.
 */
import { expect, test } from 'vitest'
import { availabilityWindow } from './availability-window.ts'
import { withAllDay, withStart } from './event-times.ts'

const zone = 'Europe/Berlin'
/**
 * Takes a day and time in May 2033, such as 04T14:00, and adds the seconds that the stored format
 * has.
 */
const slot = (start: string, end: string) => ({ start: `2033-05-${start}:00`, end: `2033-05-${end}:00` })

test('all-day events end at midnight after their last day, and become timed in the morning of the time zone', () => {
  const days = withAllDay(slot('04T14:00', '04T15:00'), true, zone)
  expect(days).toEqual({ allDay: true, ...slot('04T00:00', '05T00:00') })
  // Without previous times, the end goes back from midnight on the 5th to the 4th, the last day,
  // at 10:00.
  expect(withAllDay(days, false, zone)).toEqual({ allDay: false, timeZone: zone, ...slot('04T09:00', '04T10:00') })
})

// An end at 02:00 on the 6th makes the 6th the last day, so the event ends at midnight on the 7th.
// An end at midnight on the 6th is already exclusive and stays.
test.each([
  ['06T02:00', '07T00:00'],
  ['06T00:00', '06T00:00'],
])('an event until %s that becomes all-day keeps its last day', (until, end) => {
  expect(withAllDay(slot('04T22:00', until), true, zone)).toMatchObject(slot('04T00:00', end))
})

test.each([
  [0, slot('04T14:00', '04T15:30'), slot('04T14:00', '04T15:30')],
  [0, slot('04T22:00', '06T02:00'), slot('04T22:00', '06T02:00')],
  [3, slot('04T14:00', '04T15:30'), slot('07T14:00', '07T15:30')],
])('an all-day event that moved by %i days gets back its times of day', (days, before, expected) => {
  const allDay = withAllDay(before, true, zone)
  // Whole seconds match the format of the expected strings, as they are compared as text.
  const move = (time: string) => Temporal.PlainDateTime.from(time).add({ days }).toString({ smallestUnit: 'second' })
  const moved = { start: move(allDay.start), end: move(allDay.end) }
  // The times before the switch are passed as previous times. In the last case, the all-day start
  // went from the 4th to the 7th, so 14:00 on the 4th becomes 14:00 on the 7th.
  expect(withAllDay(moved, false, zone, before)).toEqual({ allDay: false, ...expected })
})

test.each(['02T08:00', '04T14:30', '06T23:30'])('an event that starts at %s instead keeps its duration', (start) => {
  const { end } = withStart(slot('04T14:00', '04T15:00'), `2033-05-${start}:00`)
  expect(Temporal.PlainDateTime.from(`2033-05-${start}`).until(end).toString()).toBe('PT1H')
})

// Midnight in Berlin is 22:00 UTC on the day before, as summer time is two hours ahead. On March
// 27 the clocks there jump from 02:00 to 03:00, so 02:30 does not exist.
test.each([
  ['an all-day event', { ...slot('04T00:00', '05T00:00'), allDay: true }, { utcStart: '2033-05-03T22:00:00Z' }],
  ['eight days', slot('04T14:00', '12T14:00'), { error: 'Choose an end after the start, within seven days.' }],
  [
    'a time that is skipped by daylight saving',
    { start: '2033-03-27T02:30:00', end: '2033-03-27T04:00:00' },
    { error: /^Choose valid/ },
  ],
])('checks guests for %s', (_, times, expected) => {
  const window = availabilityWindow({ allDay: false, timeZone: 'Europe/Berlin', ...times }, 'UTC')
  for (const [name, value] of Object.entries(expected))
    expect(window).toHaveProperty(name, value instanceof RegExp ? expect.stringMatching(value) : value)
})
