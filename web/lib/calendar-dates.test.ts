import { expect, test } from 'vitest'
import * as dates from './calendar-dates.ts'
import { daysCoveredByEvent, eventTimeLabel, eventTiming, type TimedRecord } from './event-timing.ts'

test.each([
  ['en-US', 0, '2024-05-05', '2024-04-28'],
  ['en-GB', 1, '2024-04-29', '2024-04-29'],
])('weeks in %s start on day %i', (locale, first, week, month) => {
  expect(dates.localeFirstWeekday(locale)).toBe(first)
  expect(dates.startOfWeek('2024-05-05', first)).toBe(week)
  expect(dates.startOfWeek('2024-05-01', first)).toBe(month)
})

test.each([
  [dates.defaultSlot('2024-05-06', 1439, 20_000), '2024-05-06T23:30:00', '2024-05-13T23:30:00'],
  [dates.defaultSlot('2024-05-06', 45, 5), '2024-05-06T00:30:00', '2024-05-06T00:45:00'],
  [dates.defaultSlot('2024-05-06'), '2024-05-06T09:00:00', '2024-05-06T10:00:00'],
])('a new event gets the default times %j', (slot, start, end) => expect(slot).toEqual({ start, end }))

test.each([
  ['Asia/Calcutta', 'Asia/Kolkata', true],
  ['UTC', 'Etc/UTC', true],
  ['Europe/Berlin', 'Europe/Vienna', false],
  ['Europe/Berlin', '(UTC+01:00) Berlin', false],
])('%s and %s are the same time zone: %s', (one, other, expected) => {
  expect(dates.isSameTimeZone(one, other)).toBe(expected)
})

test.each([
  ['en-US', 'gregory'],
  ['fa-IR', 'gregory'],
  ['th-TH', 'buddhist'],
])('in %s, months belong to the days of the calendar views', (locale, calendar) => {
  expect(dates.calendarForDates(locale)).toBe(calendar)
})

test('each view steps by its own length and loads the days it shows', () => {
  expect(dates.shiftDateByView('2024-01-31', 'month', 1)).toBe('2024-02-29')
  expect(dates.shiftDateByView('2024-05-17', 'agenda', -1)).toBe('2024-04-16')
  expect(dates.stepMonthKeepingDay('2024-03-31', '2024-03-01', -1)).toBe('2024-02-29')
  const between = ({ after, before }: dates.DateRange) => [after.slice(0, 10), before.slice(0, 10)]
  expect(between(dates.viewRange('2024-05-17', 'agenda'))).toEqual(['2024-05-17', '2024-06-17'])
  expect(between(dates.agendaRange('2024-05-17'))).toEqual(['2024-05-16', '2024-06-18'])
})

const at = (start: string, more: Partial<TimedRecord> = {}): TimedRecord => ({ start, timeZone: null, ...more })
const berlin = { timeZone: 'Europe/Berlin' }

test.each([
  ['another time zone', at('2024-05-06T09:00:00', { ...berlin, duration: 'PT1H' }), '2024-05-06T03:00:00'],
  ['no time zone', at('2024-05-06T09:00:00'), '2024-05-06T09:00:00'],
  ['all-day dates', at('2024-05-06T00:00:00', { ...berlin, showWithoutTime: true }), '2024-05-06T00:00:00'],
  ['a time that is skipped when the clocks change', at('2024-03-10T02:30:00'), '2024-03-10T03:30:00'],
  ['a negative duration', at('2024-05-06T09:00:00', { duration: '-PT1H' }), undefined],
  ['an unknown time zone', at('2024-05-06T09:00:00', { timeZone: 'Nowhere' }), undefined],
])('an event with %s has the right start time in New York', (_, event, start) => {
  expect(eventTiming(event, 'America/New_York')?.start.toString({ smallestUnit: 'second' })).toBe(start)
  if (start === undefined) expect(eventTimeLabel(event, 'UTC')).toBe('Time unavailable')
})

test.each([
  ['until midnight', at('2024-05-06T22:00:00', { duration: 'PT2H' }), ['06']],
  ['past midnight', at('2024-05-06T22:00:00', { duration: 'PT2H30M' }), ['06', '07']],
  ['two full days', at('2024-05-06T00:00:00', { duration: 'P2D', showWithoutTime: true }), ['06', '07']],
  ['no time, starting at midnight', at('2024-05-06T00:00:00'), ['06']],
  ['36 days, starting before the range', at('2024-04-01T00:00:00', { duration: 'P36D' }), ['05', '06']],
])('an event that lasts %s is shown on the right days', (_, event, days) => {
  const covered = daysCoveredByEvent(event, 'UTC', '2024-05-05T00:00:00', '2024-06-01T00:00:00')
  expect(covered.map((day) => day.slice(8))).toEqual(days)
})

test('a night shift starts on its first day only', () => {
  const labels = (event: TimedRecord) => ['06', '07', '08'].map((day) => eventTimeLabel(event, 'UTC', `2024-05-${day}`))
  const shift = at('2024-05-06T22:00:00', { duration: 'PT8H' })
  expect(labels(shift).slice(0, 2)).toEqual(['10:00 PM', 'Until 6:00 AM'])
  expect(labels({ ...shift, duration: 'PT32H' })).toEqual(['10:00 PM', 'All day', 'Until 6:00 AM'])
  expect(labels({ ...shift, duration: 'PT26H' }).slice(0, 2)).toEqual(['10:00 PM', 'All day'])
})
