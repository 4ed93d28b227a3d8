import { eventTiming, type TimedRecord } from '../../../lib/event-timing.ts'
import { ownTimeZone } from '../../../lib/local-date-time.ts'

const DAY = { month: 'short', day: 'numeric' } as const
const TIME = { hour: 'numeric', minute: '2-digit' } as const

/** When a meeting is, on the clock of whoever planned it. */
export function meetingTimeLine(event: TimedRecord): string {
  const { timeZone, showWithoutTime } = event
  const timing = eventTiming(event, timeZone || ownTimeZone())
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
  const isSameDay = end.toPlainDate().equals(start.toPlainDate())
  const endDay = isSameDay ? '' : `${end.toLocaleString(undefined, DAY)} `
  const times = `${start.toLocaleString(undefined, TIME)} – ${endDay}${end.toLocaleString(undefined, TIME)}`
  return `${begins} · ${times} · ${timeZone?.replaceAll('_', ' ') || 'Local time'}`
}
