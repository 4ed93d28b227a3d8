/*
 * Builds the line of text that tells when a meeting takes place. The same event is resolved by
 * eventTiming once in the local zone and, if it names a zone other than UTC, again in that zone.
 * The second reading is printed only when its clock times differ. Days and times both pass through
 * dateText and timesText, which leave out a date the reader has already seen.
 */
import { formatLongDate } from '../../../lib/calendar-dates.ts'
import { eventTiming, type TimedRecord } from '../../../lib/event-timing.ts'
import { isUtc, localTimeZone, timeZoneName } from '../../../lib/local-date-time.ts'

const DAY = { month: 'short', day: 'numeric' } as const
const TIME = { hour: 'numeric', minute: '2-digit' } as const

/** The time of a meeting in the local time zone and, if that differs, in the time zone of the event. */
export function meetingTimeLine(event: TimedRecord, localZone = localTimeZone()): string {
  const { timeZone, showWithoutTime } = event
  const timing = eventTiming(event, localZone)
  if (!timing) return 'Time unavailable'
  const { start, end } = timing
  const startDate = dateText(start, { weekday: 'long', ...DAY, year: 'numeric' })
  if (showWithoutTime) {
    // An all-day event that ends at midnight ends on the day before: from 3 March 0:00 to 4 March
    // 0:00, `last` is 3 March, so no second date is added.
    const endsAtMidnight = end.toPlainTime().equals(new Temporal.PlainTime())
    const last = (endsAtMidnight ? end.subtract({ days: 1 }) : end).toPlainDate()
    const isLater = Temporal.PlainDate.compare(last, start) > 0
    const endText = isLater ? ` – ${dateText(last, { ...DAY, year: 'numeric' })}` : ''
    return `${startDate}${endText} · All day`
  }
  const localText = `${startDate} · ${timesText(start, end, start)}`
  if (!timeZone) return `${localText} · Local time`
  if (isUtc(timeZone)) return `${localText} · ${nameOf(localZone)}`
  // The first call returned a timing for the same event, hence the assertion. Passing the local
  // start to timesText below adds a date only where the event's zone is on another day.
  const planned = eventTiming({ ...event }, timeZone)!
  const isSameTime = planned.start.equals(start) && planned.end.equals(end)
  if (isSameTime) return `${localText} · ${nameOf(timeZone)}`
  return `${localText} · ${nameOf(localZone)} · ${timesText(planned.start, planned.end, start)} ${nameOf(timeZone)}`
}

const dateText = (date: Temporal.PlainDateTime | Temporal.PlainDate, style: Intl.DateTimeFormatOptions) =>
  formatLongDate(date.toString().slice(0, 10), style)

const nameOf = (zone: string) => timeZoneName(zone).replaceAll('_', ' ')

/** The start and end time. Dates are included only if they differ from the one that is already shown. */
function timesText(
  start: Temporal.PlainDateTime,
  end: Temporal.PlainDateTime,
  shownDate: Temporal.PlainDateTime,
): string {
  const timeText = (time: Temporal.PlainDateTime, after: Temporal.PlainDateTime) => {
    const isSameDay = time.toPlainDate().equals(after.toPlainDate())
    return `${isSameDay ? '' : `${dateText(time, DAY)} `}${time.toLocaleString(undefined, TIME)}`
  }
  return `${timeText(start, shownDate)} – ${timeText(end, start)}`
}
