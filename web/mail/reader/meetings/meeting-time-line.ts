import { eventTiming, type TimedRecord } from '../../../lib/event-timing.ts'
import { localTimeZone } from '../../../lib/local-date-time.ts'

const DAY = { month: 'short', day: 'numeric' } as const
const TIME = { hour: 'numeric', minute: '2-digit' } as const

/** When a meeting is: on the reader's own clock, then on that of whoever planned it, where it shows another time. */
export function meetingTimeLine(event: TimedRecord, ownZone = localTimeZone()): string {
  const { timeZone, showWithoutTime } = event
  const timing = eventTiming(event, ownZone)
  if (!timing) return 'Time unavailable'
  const { start, end } = timing
  const begins = start.toLocaleString(undefined, { weekday: 'long', ...DAY, year: 'numeric' })
  if (showWithoutTime) {
    const endsAtMidnight = end.toPlainTime().equals(new Temporal.PlainTime())
    const last = (endsAtMidnight ? end.subtract({ days: 1 }) : end).toPlainDate()
    const isLater = Temporal.PlainDate.compare(last, start) > 0
    const until = isLater ? ` – ${last.toLocaleString(undefined, { ...DAY, year: 'numeric' })}` : ''
    return `${begins}${until} · All day`
  }
  const own = `${begins} · ${timesText(start, end, start)}`
  if (!timeZone) return `${own} · Local time`
  const planned = eventTiming({ ...event }, timeZone)!
  const isOwnTime = planned.start.equals(start) && planned.end.equals(end)
  const other = isOwnTime ? '' : ` · ${timesText(planned.start, planned.end, start)} ${nameOf(timeZone)}`
  return `${own} · ${nameOf(isOwnTime ? timeZone : ownZone)}${other}`
}

const nameOf = (zone: string) => zone.replaceAll('_', ' ')

/** From when to when, with the days that are not the one named already. */
function timesText(start: Temporal.PlainDateTime, end: Temporal.PlainDateTime, named: Temporal.PlainDateTime): string {
  const timeText = (time: Temporal.PlainDateTime, after: Temporal.PlainDateTime) => {
    const isSameDay = time.toPlainDate().equals(after.toPlainDate())
    return `${isSameDay ? '' : `${time.toLocaleString(undefined, DAY)} `}${time.toLocaleString(undefined, TIME)}`
  }
  return `${timeText(start, named)} – ${timeText(end, start)}`
}
