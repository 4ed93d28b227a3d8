import type { EventSummary } from '../../shared/calendar/calendar.ts'
import { isoDateTime } from '../lib/calendar-dates.ts'
import { type EventTiming, eventTiming } from '../lib/event-timing.ts'

/** The new time of an event that was dragged in the time grid. */
export interface EventMoveDraft {
  /** "resize" changes only the end. */
  kind: 'move' | 'resize'
  /** The event as it was displayed before. */
  original: EventSummary
  /** Local times in `zone`, with seconds. */
  start: string
  end: string
  zone: string
}

/** The day and time of a new event. `minutes` are counted from midnight. */
interface DragSlot {
  day: string
  minutes: number
  duration: number
}

interface Span {
  start: Temporal.PlainDateTime
  end: Temporal.PlainDateTime
}

const MINUTES_PER_DAY = 1440
/** New events start and end on half hours, moved ones on quarter hours. */
const HALF_HOUR = 30
const QUARTER_HOUR = 15

/** Returns the half hours that a drag over empty space covers. The drag may have left the day. */
export function slotFromDrag(day: string, from: number, to: number): DragSlot {
  const first = Math.floor(Math.min(from, to) / HALF_HOUR) * HALF_HOUR
  const minutes = Math.min(MINUTES_PER_DAY - HALF_HOUR, Math.max(0, first))
  const end = Math.min(MINUTES_PER_DAY, roundToMultiple(Math.max(from, to), HALF_HOUR))
  return { day, minutes, duration: Math.max(HALF_HOUR, end - minutes) }
}

/** Returns undefined for all-day events and those with invalid times. */
export function computeEventMove(
  event: EventSummary,
  zone: string,
  kind: EventMoveDraft['kind'],
  days: number,
  minutes: number,
): EventMoveDraft | undefined {
  const timing = eventTiming(event, zone)
  if (!timing || timing.allDay) return undefined
  // A drag to another day is never quite level, which must not round the time of a lesson from 8:50 to 8:45.
  const offset = Math.abs(minutes) < QUARTER_HOUR / 2 ? 0 : minutes
  const { start, end } = kind === 'move' ? moveTimes(timing, zone, days, offset) : resizeTimes(timing, offset)
  return { kind, original: event, start: isoDateTime(start), end: isoDateTime(end), zone }
}

/** Returns the event as the server will list it once the move is saved. */
export function movedEvent({ original, start, end, zone }: EventMoveDraft): EventSummary {
  const [from, until] = [start, end].map((time) => Temporal.PlainDateTime.from(time).toZonedDateTime(zone)) as [
    Temporal.ZonedDateTime,
    Temporal.ZonedDateTime,
  ]
  const localStart = from.withTimeZone(original.timeZone ?? zone).toPlainDateTime()
  return {
    ...original,
    start: isoDateTime(localStart),
    duration: from.until(until, { largestUnit: 'hour' }).toString(),
  }
}

function moveTimes(timing: EventTiming, zone: string, days: number, minutes: number): Span {
  const start = (minutes ? shiftToQuarterHour(timing.start, minutes) : timing.start).add({ days })
  if (timing.floating) return { start, end: start.add(timing.start.until(timing.end)) }
  // Keep the exact duration, even across a daylight-saving change.
  const milliseconds = timing.endInstant! - timing.startInstant!
  return { start, end: start.toZonedDateTime(zone).add({ milliseconds }).toPlainDateTime() }
}

function resizeTimes({ start, end }: EventTiming, minutes: number): Span {
  const earliestEnd = start.add({ minutes: QUARTER_HOUR })
  const newEnd = minutes ? shiftToQuarterHour(end, minutes) : end
  return { start, end: Temporal.PlainDateTime.compare(newEnd, earliestEnd) < 0 ? earliestEnd : newEnd }
}

function shiftToQuarterHour(time: Temporal.PlainDateTime, offset: number): Temporal.PlainDateTime {
  const minutes = roundToMultiple(time.hour * 60 + time.minute + offset, QUARTER_HOUR)
  return time.toPlainDate().toPlainDateTime().add({ minutes })
}

/** Halfway values are rounded up. */
function roundToMultiple(value: number, unit: number): number {
  return Math.round(value / unit) * unit
}
