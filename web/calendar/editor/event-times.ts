import { addDays, type CalendarSlot, dateOf, dateTimeText, midnight } from '../../lib/calendar-dates.ts'

/** Whole days end at the midnight after the last one. */
export function withAllDay({ start, end }: CalendarSlot, allDay: boolean): CalendarSlot & { allDay: boolean } {
  const [first, last] = [dateOf(start), dateOf(end)]
  if (!allDay) return { allDay, start: `${first}T09:00:00`, end: `${last}T10:00:00` }
  return { allDay, start: midnight(first), end: midnight(first === last ? addDays(first, 1) : last) }
}

/** The event keeps its length. */
export function withStart({ start, end }: CalendarSlot, newStart: string): CalendarSlot {
  const length = Temporal.PlainDateTime.from(start).until(end, { largestUnit: 'day' })
  return { start: newStart, end: dateTimeText(Temporal.PlainDateTime.from(newStart).add(length)) }
}
