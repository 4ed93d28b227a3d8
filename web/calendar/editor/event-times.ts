import { addDays, type CalendarSlot, dateOf, isoDateTime, midnight } from '../../lib/calendar-dates.ts'

type Times = CalendarSlot & { allDay: boolean }

/** Programs write single dates in UTC whatever clock they were made on: nobody lives by it, so it is not shown. */
export function isUtc(timeZone: unknown): boolean {
  return timeZone === 'Etc/UTC' || timeZone === 'UTC'
}

/** A time of one zone on the clock of another. Without a zone of its own it is the same on every clock. */
export function inZone(time: string, timeZone: string | null, zone: string): Temporal.PlainDateTime {
  const plain = Temporal.PlainDateTime.from(time)
  return timeZone ? plain.toZonedDateTime(timeZone).withTimeZone(zone).toPlainDateTime() : plain
}

/** Whole days end at the midnight after the last one. The hours that an event had `before` come back, on its days of now. */
export function withAllDay({ start, end }: CalendarSlot, allDay: boolean, before?: CalendarSlot): Times {
  const [first, last] = [dateOf(start), dateOf(end)]
  if (allDay) return { allDay, start: midnight(first), end: midnight(first === last ? addDays(first, 1) : last) }
  if (!before) return { allDay, start: `${first}T09:00:00`, end: `${last}T10:00:00` }
  const days = withAllDay(before, true)
  return { allDay, start: shifted(before.start, days.start, start), end: shifted(before.end, days.end, end) }
}

/** A time as many days on as there are from one date to another. */
function shifted(time: string, from: string, to: string): string {
  const days = Temporal.PlainDate.from(dateOf(from)).until(dateOf(to)).days
  return `${addDays(dateOf(time), days)}${time.slice(10)}`
}

/** The event keeps its length. */
export function withStart({ start, end }: CalendarSlot, newStart: string): CalendarSlot {
  const length = Temporal.PlainDateTime.from(start).until(end, { largestUnit: 'day' })
  return { start: newStart, end: isoDateTime(Temporal.PlainDateTime.from(newStart).add(length)) }
}
