import { addDays, type CalendarSlot, dateOf, isoDateTime, midnight } from '../../lib/calendar-dates.ts'

type Times = CalendarSlot & { allDay: boolean; timeZone?: string }

/** Converts a local time to another time zone. Times without a time zone are the same everywhere. */
export function convertToZone(time: string, timeZone: string | null, zone: string): Temporal.PlainDateTime {
  const plain = Temporal.PlainDateTime.from(time)
  return timeZone ? plain.toZonedDateTime(timeZone).withTimeZone(zone).toPlainDateTime() : plain
}

/**
 * Switches an event between all-day and timed. All-day events end at midnight after their last day. A timed event gets
 * back the times of day in `previousTimes`, on its current dates. An event that was stored as all-day has none. It ends
 * on its last day, and gets a time zone, because its guests in other places would see another time without one.
 */
export function withAllDay(
  { start, end }: CalendarSlot,
  allDay: boolean,
  zone: string,
  previousTimes?: CalendarSlot,
): Times {
  const [first, last] = [dateOf(start), dateOf(end)]
  if (allDay) {
    const isUntilMidnight = last > first && end === midnight(last)
    return { allDay, start: midnight(first), end: midnight(isUntilMidnight ? last : addDays(last, 1)) }
  }
  if (!previousTimes)
    return { allDay, start: `${first}T09:00:00`, end: `${addDays(last, -1)}T10:00:00`, timeZone: zone }
  const days = withAllDay(previousTimes, true, zone)
  return {
    allDay,
    start: shiftTime(previousTimes.start, days.start, start),
    end: shiftTime(previousTimes.end, days.end, end),
  }
}

/** Shifts a time by the number of days between two dates. */
function shiftTime(time: string, from: string, to: string): string {
  const days = Temporal.PlainDate.from(dateOf(from)).until(dateOf(to)).days
  return `${addDays(dateOf(time), days)}${time.slice(10)}`
}

/** Changes the start and keeps the duration. */
export function withStart({ start, end }: CalendarSlot, newStart: string): CalendarSlot {
  const length = Temporal.PlainDateTime.from(start).until(end, { largestUnit: 'day' })
  return { start: newStart, end: isoDateTime(Temporal.PlainDateTime.from(newStart).add(length)) }
}
