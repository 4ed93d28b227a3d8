import type { EventSummary } from '../../shared/calendar/calendar.ts'
import { addDays, dateOf } from './calendar-dates.ts'

/** An event's times as its record has them. */
export type TimedRecord = Pick<EventSummary, 'start'> &
  Partial<Pick<EventSummary, 'duration' | 'showWithoutTime' | 'timeZone'>>

/** When an event is, on the clock of the zone that is shown. */
export interface EventTiming {
  start: Temporal.PlainDateTime
  end: Temporal.PlainDateTime
  /** The days on which it is drawn. One that ends at midnight is not on the day that begins then. */
  firstDay: string
  lastDay: string
  allDay: boolean
  /** Without a zone of its own it is at the same time everywhere. */
  floating: boolean
  /** Milliseconds since the epoch; none for whole days. */
  startInstant?: number
  endInstant?: number
}

/** No event is drawn on more days at once. */
const MAX_DAYS = 62

/** Asked for again and again while lists are sorted and drawn. */
const cachedTimings = new WeakMap<TimedRecord, { zone: string; timing: EventTiming | undefined }>()

/** Nothing when the record cannot be understood. */
export function eventTiming(event: TimedRecord, displayZone: string): EventTiming | undefined {
  const cached = cachedTimings.get(event)
  if (cached?.zone === displayZone) return cached.timing
  const timing = computeTiming(event, displayZone)
  cachedTimings.set(event, { zone: displayZone, timing })
  return timing
}

function computeTiming(event: TimedRecord, displayZone: string): EventTiming | undefined {
  try {
    const start = Temporal.PlainDateTime.from(event.start)
    const duration = Temporal.Duration.from(event.duration || 'PT0S')
    if (duration.sign < 0) return undefined
    if (event.showWithoutTime) return { ...spanOf(start, start.add(duration)), allDay: true, floating: false }
    // A time that the clock skips moves on with it; of one that comes twice the first counts.
    const from = start.toZonedDateTime(event.timeZone || displayZone, { disambiguation: 'compatible' })
    const until = from.add(duration)
    return {
      ...spanOf(from.withTimeZone(displayZone).toPlainDateTime(), until.withTimeZone(displayZone).toPlainDateTime()),
      allDay: false,
      floating: !event.timeZone,
      startInstant: from.epochMilliseconds,
      endInstant: until.epochMilliseconds,
    }
  } catch {
    return undefined
  }
}

function spanOf(start: Temporal.PlainDateTime, end: Temporal.PlainDateTime) {
  const endsAtMidnight = end.toPlainTime().equals(new Temporal.PlainTime()) && !start.equals(end)
  const last = endsAtMidnight ? end.subtract({ days: 1 }) : end
  return { start, end, firstDay: start.toPlainDate().toString(), lastDay: last.toPlainDate().toString() }
}

/** Why nobody should wait for an event; empty for one that takes place with the user. */
export function eventStatusLabel({ status, isDeclined }: Pick<EventSummary, 'status' | 'isDeclined'>): string {
  if (status === 'cancelled') return 'Cancelled'
  return isDeclined ? 'Declined' : ''
}

export function eventTimeLabel(event: TimedRecord, zone: string): string {
  const timing = eventTiming(event, zone)
  if (!timing) return 'Time unavailable'
  return timing.allDay ? 'All day' : formatTimeOfDay(timing.start.hour * 60 + timing.start.minute)
}

/** To ask the language is slow, and a calendar has hundreds of times. */
const timeLabels: string[] = []

/** A time as the user's own clock shows it, given in minutes after midnight. */
export function formatTimeOfDay(minutes: number): string {
  timeLabels[minutes] ??= new Temporal.PlainTime(Math.floor(minutes / 60), minutes % 60).toLocaleString(undefined, {
    hour: 'numeric',
    minute: '2-digit',
  })
  return timeLabels[minutes]
}

export function endsOnDay(event: TimedRecord, day: string, zone: string): boolean {
  return eventTiming(event, zone)?.lastDay === day
}

/** The days within a range on which an event is drawn. */
export function daysCoveredByEvent(event: TimedRecord, zone: string, after: string, before: string): string[] {
  const timing = eventTiming(event, zone)
  if (!timing) return []
  const [, first = ''] = [timing.firstDay, dateOf(after)].sort()
  const isCovered = (day: string) => day <= timing.lastDay && day < dateOf(before)
  const days: string[] = []
  for (let day = first; isCovered(day) && days.length < MAX_DAYS; day = addDays(day, 1)) {
    days.push(day)
    // Most last no longer than a day, and to count on takes its time.
    if (day === timing.lastDay) break
  }
  return days
}
