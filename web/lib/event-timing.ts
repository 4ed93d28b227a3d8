import type { EventSummary } from '../../shared/calendar/calendar.ts'
import { addDays, dateOf } from './calendar-dates.ts'

/** The times of an event as they are stored. */
export type TimedRecord = Pick<EventSummary, 'start'> &
  Partial<Pick<EventSummary, 'duration' | 'showWithoutTime' | 'timeZone'>>

/** The times of an event in the displayed time zone. */
export interface EventTiming {
  start: Temporal.PlainDateTime
  end: Temporal.PlainDateTime
  /**
   * The first and the last day on which the event is shown. An event that ends at midnight isn't shown on the next day.
   */
  firstDay: string
  lastDay: string
  allDay: boolean
  /** The event has no time zone, so it takes place at the same local time everywhere. */
  floating: boolean
  /** In milliseconds since the epoch. Undefined for all-day events. */
  startInstant?: number
  endInstant?: number
}

/** Limits the days of a single event. No view shows more. */
const MAX_DAYS = 62

/** Lists need the timing of each event many times while they are sorted and rendered. */
const cachedTimings = new WeakMap<TimedRecord, { displayZone: string; timing: EventTiming | undefined }>()

/** Returns undefined if the event's times are invalid. */
export function eventTiming(event: TimedRecord, displayZone: string): EventTiming | undefined {
  const cached = cachedTimings.get(event)
  if (cached?.displayZone === displayZone) return cached.timing
  const timing = computeTiming(event, displayZone)
  cachedTimings.set(event, { displayZone, timing })
  return timing
}

function computeTiming(event: TimedRecord, displayZone: string): EventTiming | undefined {
  try {
    const start = Temporal.PlainDateTime.from(event.start)
    const duration = Temporal.Duration.from(event.duration || 'PT0S')
    if (duration.sign < 0) return undefined
    if (event.showWithoutTime) return { ...spanOf(start, start.add(duration)), allDay: true, floating: false }
    // When the clocks change, skipped times move forward, and of repeated times the first one is used.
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

/** Returns "Cancelled" or "Declined", or an empty text if the event takes place and the user attends. */
export function eventStatusLabel({ status, isDeclined }: Pick<EventSummary, 'status' | 'isDeclined'>): string {
  if (status === 'cancelled') return 'Cancelled'
  return isDeclined ? 'Declined' : ''
}

/**
 * Returns when an event starts. In the list of a later day, the label says when it ends instead, or "All day" if it
 * continues on the next one.
 */
export function eventTimeLabel(event: TimedRecord, zone: string, day = ''): string {
  const timing = eventTiming(event, zone)
  if (!timing) return 'Time unavailable'
  const { start, end, firstDay, allDay } = timing
  const isLaterDay = day > firstDay
  if (allDay || (isLaterDay && end.toPlainDate().toString() !== day)) return 'All day'
  return isLaterDay ? `Until ${timeLabelOf(end)}` : timeLabelOf(start)
}

const timeLabelOf = ({ hour, minute }: Temporal.PlainDateTime) => formatTimeOfDay(hour * 60 + minute)

/** Cached, because `toLocaleString` is slow and a calendar shows hundreds of times. */
const timeLabels: string[] = []

/** Formats a time of day, given in minutes after midnight, for the user's locale. */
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

/** Returns the days in a range on which an event is shown. */
export function daysCoveredByEvent(event: TimedRecord, zone: string, after: string, before: string): string[] {
  const timing = eventTiming(event, zone)
  if (!timing) return []
  const [, first = ''] = [timing.firstDay, dateOf(after)].sort()
  const isCovered = (day: string) => day <= timing.lastDay && day < dateOf(before)
  const days: string[] = []
  for (let day = first; isCovered(day) && days.length < MAX_DAYS; day = addDays(day, 1)) {
    days.push(day)
    // Most events last no longer than a day. This saves computing the next one.
    if (day === timing.lastDay) break
  }
  return days
}
