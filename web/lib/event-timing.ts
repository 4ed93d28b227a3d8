import type { EventSummary } from '../../shared/calendar.ts'
import { dateOf } from './calendar-dates.ts'

/** An event's times as its record has them. */
export type TimedRecord = Pick<EventSummary, 'start'> &
  Partial<Pick<EventSummary, 'duration' | 'showWithoutTime' | 'timeZone'>>

/** When an event is, on the clock of the zone that is shown. */
export interface EventTiming {
  start: Temporal.PlainDateTime
  end: Temporal.PlainDateTime
  allDay: boolean
  /** Without a zone of its own it is at the same time everywhere. */
  floating: boolean
  /** Milliseconds since the epoch; none for whole days. */
  startInstant?: number
  endInstant?: number
}

/** No event is drawn on more days at once. */
const MOST_DAYS = 62

/** Asked for again and again while lists are sorted and drawn. */
const known = new WeakMap<TimedRecord, { zone: string; timing: EventTiming | undefined }>()

/** Nothing when the record cannot be understood. */
export function eventTiming(event: TimedRecord, zone: string): EventTiming | undefined {
  const before = known.get(event)
  if (before?.zone === zone) return before.timing
  const timing = timingOf(event, zone)
  known.set(event, { zone, timing })
  return timing
}

function timingOf(event: TimedRecord, zone: string): EventTiming | undefined {
  try {
    const start = Temporal.PlainDateTime.from(event.start)
    const duration = Temporal.Duration.from(event.duration || 'PT0S')
    if (duration.sign < 0) return undefined
    if (event.showWithoutTime) return { start, end: start.add(duration), allDay: true, floating: false }
    // A time that the clock skips moves on with it; of one that comes twice the first counts.
    const from = start.toZonedDateTime(event.timeZone || zone, { disambiguation: 'compatible' })
    const until = from.add(duration)
    return {
      start: from.withTimeZone(zone).toPlainDateTime(),
      end: until.withTimeZone(zone).toPlainDateTime(),
      allDay: false,
      floating: !event.timeZone,
      startInstant: from.epochMilliseconds,
      endInstant: until.epochMilliseconds,
    }
  } catch {
    return undefined
  }
}

export function eventTimeLabel(event: TimedRecord, zone: string): string {
  const timing = eventTiming(event, zone)
  if (!timing) return 'Time unavailable'
  return timing.allDay ? 'All day' : timeOfDay(timing.start.hour * 60 + timing.start.minute)
}

/** To ask the language is slow, and a calendar has hundreds of times. */
const timeLabels: string[] = []

/** A time as the user's own clock shows it, given in minutes after midnight. */
export function timeOfDay(minutes: number): string {
  timeLabels[minutes] ??= new Temporal.PlainTime(Math.floor(minutes / 60), minutes % 60).toLocaleString(undefined, {
    hour: 'numeric',
    minute: '2-digit',
  })
  return timeLabels[minutes]
}

/** One that ends at midnight ends on the day before that, too. */
export function endsOnDay(event: TimedRecord, day: string, zone: string): boolean {
  const timing = eventTiming(event, zone)
  if (!timing) return false
  const { end } = timing
  const isMidnight = end.toPlainTime().equals(new Temporal.PlainTime())
  const dates = isMidnight ? [end, end.subtract({ days: 1 })] : [end]
  return dates.some((date) => date.toPlainDate().toString() === day)
}

/** The days within a range on which an event is drawn. One that ends at midnight is not on the day that begins then. */
export function daysCoveredByEvent(event: TimedRecord, zone: string, after: string, before: string): string[] {
  const timing = eventTiming(event, zone)
  if (!timing) return []
  const { start, end } = timing
  const endsAtMidnight = end.toPlainTime().equals(new Temporal.PlainTime()) && !start.equals(end)
  const last = (endsAtMidnight ? end.subtract({ days: 1 }) : end).toPlainDate().toString()
  const [, first = ''] = [start.toPlainDate().toString(), dateOf(after)].sort()
  const days: string[] = []
  let day = Temporal.PlainDate.from(first)
  while (day.toString() < dateOf(before) && day.toString() <= last && days.length < MOST_DAYS) {
    days.push(day.toString())
    day = day.add({ days: 1 })
  }
  return days
}
