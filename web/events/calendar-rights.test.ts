/*
 * Checks when an event counts as being in a further calendar that isn't in the user's list.
 */
import { expect, test } from 'vitest'
import type { CalendarItem, EventSummary } from '../../shared/calendar/calendar.ts'
import { isAlsoInHiddenCalendar } from './calendar-rights.ts'

test('explains why an event cannot be changed only if another calendar is the reason', () => {
  // Since `mayWriteOwn` is false, `mayWriteAll` alone decides whether the calendar is writable.
  const calendar = (mayWriteAll: boolean) =>
    [{ id: 'team', myRights: { mayReadItems: true, mayWriteAll, mayWriteOwn: false } }] as CalendarItem[]
  const event = (...calendarIds: string[]) => ({ calendarIds }) as EventSummary
  expect(isAlsoInHiddenCalendar(event('team', 'private'), calendar(true))).toBe(true)
  expect(isAlsoInHiddenCalendar(event('team'), calendar(true))).toBe(false)
  // One calendar is missing here too, but the one that is found can't be written.
  expect(isAlsoInHiddenCalendar(event('team', 'private'), calendar(false))).toBe(false)
  // The calendars are still loading.
  expect(isAlsoInHiddenCalendar(event('team'), [])).toBe(false)
})
