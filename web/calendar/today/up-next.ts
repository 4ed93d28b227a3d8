import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import { addDays } from '../../lib/calendar-dates.ts'
import { eventStatusLabel, eventTiming } from '../../lib/event-timing.ts'

const MAX_DAYS_AHEAD = 31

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

/** All-day events never count as over. */
export function eventIsOver(event: EventSummary, zone: string, now: number): boolean {
  const end = eventTiming(event, zone)?.endInstant
  return end !== undefined && end <= now
}
