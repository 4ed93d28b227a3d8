import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import { addDays, formatLongDate } from '../../lib/calendar-dates.ts'
import { eventStatusLabel, eventTimeLabel, eventTiming } from '../../lib/event-timing.ts'

const MAX_DAYS_AHEAD = 31
const MINUTE_MS = 60_000

/**
 * Returns the next event after `now`, or after the start of `date` if that is later. Leaves out all-day events on
 * `date` itself, which are shown elsewhere.
 */
export function pickUpNext(events: EventSummary[], date: string, zone: string, now: number): EventSummary | undefined {
  const startOf = (day: string) => Temporal.PlainDate.from(day).toZonedDateTime(zone).epochMilliseconds
  const from = Math.max(startOf(date), now)
  const limit = addDays(date, MAX_DAYS_AHEAD)
  let next: { event: EventSummary; at: number; allDay: boolean } | undefined
  for (const event of events) {
    const timing = eventStatusLabel(event) ? undefined : eventTiming(event, zone)
    if (!timing) continue
    const { allDay, startInstant } = timing
    const day = timing.firstDay
    const at = startInstant ?? startOf(day)
    if (day >= limit || (allDay ? day <= date : at < from)) continue
    if (!next || at < next.at || (at === next.at && allDay && !next.allDay)) next = { event, at, allDay }
  }
  return next?.event
}

/** Returns when the next event on the page of `date` starts. "Tomorrow" is the day after today, whichever page it is on. */
export function upNextTime(event: EventSummary, date: string, today: string, zone: string, now: number): string {
  const { firstDay, startInstant = 0 } = eventTiming(event, zone)!
  const label = eventTimeLabel(event, zone)
  if (firstDay !== date) {
    const isTomorrow = firstDay === addDays(today, 1)
    return `${isTomorrow ? 'Tomorrow' : formatLongDate(firstDay, { month: 'short', day: 'numeric' })} · ${label}`
  }
  const minutes = Math.ceil((startInstant - now) / MINUTE_MS)
  return date === today && minutes >= 0 && minutes <= 60 ? `In ${minutes} min` : `At ${label}`
}

/** All-day events never count as over. */
export function eventIsOver(event: EventSummary, zone: string, now: number): boolean {
  const end = eventTiming(event, zone)?.endInstant
  return end !== undefined && end <= now
}
