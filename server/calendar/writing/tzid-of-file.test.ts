/*
 * Runs a moved occurrence through `withTzidOfFile` and checks the file form that comes back.
 */
import { expect, test } from 'vitest'
import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { convertedProperties } from '../entries/file-form.ts'
import { withTzidOfFile } from './tzid-of-file.ts'

test('a moved date of a series begins and ends in the time zone of the file', () => {
  const office = { parameters: { tzid: 'Office' } }
  const iCalendar = { name: 'vevent', convertedProperties: { start: office } }
  const participants = { guest: { calendarAddress: 'mailto:mira@tavro.test' } }
  const series = { start: '2032-05-03T10:00:00', recurrenceRule: { frequency: 'weekly' }, participants, iCalendar }
  // `keepTzid` adds the TZID to an end only if the exception already has a form for `duration`,
  // and keeps its name.
  const end = { name: 'vevent', convertedProperties: { duration: { name: 'dtend' } } }
  const moved = { start: '2032-05-11T10:00:00', duration: 'PT1H', iCalendar: end }
  // No `timeZone` is set anywhere, so the zone counts as unchanged and the TZID stays.
  const change = withTzidOfFile(series, { recurrenceOverrides: { '2032-05-10T10:00:00': moved } }, series)
  const [exception] = Object.values(overridesOf(change))
  // `start` and `recurrenceId` are added even though the exception had neither form.
  expect(convertedProperties(exception)).toEqual({
    start: office,
    duration: { name: 'dtend', ...office },
    recurrenceId: office,
  })
})
