import { expect, test } from 'vitest'
import { availabilityWindow } from './availability-window.ts'
import { withAllDay, withStart } from './event-times.ts'

const slot = (start: string, end: string) => ({ start: `2033-05-${start}:00`, end: `2033-05-${end}:00` })

test('whole days end at the midnight after the last one; hours come back as a morning', () => {
  const days = withAllDay(slot('04T14:00', '04T15:00'), true)
  expect(days).toEqual({ allDay: true, ...slot('04T00:00', '05T00:00') })
  expect(withAllDay(days, false)).toEqual({ allDay: false, ...slot('04T09:00', '05T10:00') })
  expect(withAllDay(slot('04T22:00', '06T02:00'), true)).toMatchObject(slot('04T00:00', '06T00:00'))
})

test.each([
  [0, slot('04T14:00', '04T15:30'), slot('04T14:00', '04T15:30')],
  [0, slot('04T22:00', '06T02:00'), slot('04T22:00', '06T02:00')],
  [3, slot('04T14:00', '04T15:30'), slot('07T14:00', '07T15:30')],
])('after whole days that moved by %i, an event has its hours again', (days, before, expected) => {
  const whole = withAllDay(before, true)
  const move = (time: string) => Temporal.PlainDateTime.from(time).add({ days }).toString({ smallestUnit: 'second' })
  const moved = { start: move(whole.start), end: move(whole.end) }
  expect(withAllDay(moved, false, before)).toEqual({ allDay: false, ...expected })
})

test.each(['02T08:00', '04T14:30', '06T23:30'])('an event that begins at %s instead keeps its length', (start) => {
  const { end } = withStart(slot('04T14:00', '04T15:00'), `2033-05-${start}:00`)
  expect(Temporal.PlainDateTime.from(`2033-05-${start}`).until(end).toString()).toBe('PT1H')
})

test.each([
  ['a whole day', { ...slot('04T00:00', '05T00:00'), allDay: true }, { utcStart: '2033-05-03T22:00:00Z' }],
  ['eight days', slot('04T14:00', '12T14:00'), { error: 'Choose an end after the start, within seven days.' }],
  ['an hour that is skipped', { start: '2033-03-27T02:30:00', end: '2033-03-27T04:00:00' }, { error: /^Choose valid/ }],
])('guests are looked up for %s', (_, times, expected) => {
  const window = availabilityWindow({ allDay: false, timeZone: 'Europe/Berlin', ...times }, 'UTC')
  for (const [name, value] of Object.entries(expected))
    expect(window).toHaveProperty(name, value instanceof RegExp ? expect.stringMatching(value) : value)
})
