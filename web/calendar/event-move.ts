import type { EventSummary } from '../../shared/calendar/calendar.ts'
import { isoDateTime } from '../lib/calendar-dates.ts'
import { type EventTiming, eventTiming } from '../lib/event-timing.ts'

/** A new time for an event, as it was dragged there. */
export interface EventMoveDraft {
  /** "resize" changes the end alone. */
  kind: 'move' | 'resize'
  /** As it was drawn. */
  original: EventSummary
  /** Local date-times in `zone`, to the second. */
  start: string
  end: string
  zone: string
}

/** Where a new event begins: minutes after midnight, and as many as it lasts. */
interface DragSlot {
  day: string
  minutes: number
  duration: number
}

interface Span {
  start: Temporal.PlainDateTime
  end: Temporal.PlainDateTime
}

const DAY = 1440
/** New events begin and end on half hours, and moved ones on quarters. */
const HALF_HOUR = 30
const QUARTER = 15

/** The half hours that a drag over empty space covers; it may have left the day. */
export function slotFromDrag(day: string, from: number, to: number): DragSlot {
  const first = Math.floor(Math.min(from, to) / HALF_HOUR) * HALF_HOUR
  const minutes = Math.min(DAY - HALF_HOUR, Math.max(0, first))
  const end = Math.min(DAY, snap(Math.max(from, to), HALF_HOUR))
  return { day, minutes, duration: Math.max(HALF_HOUR, end - minutes) }
}

/** Nothing for events that last whole days or whose time cannot be understood. */
export function computeEventMove(
  event: EventSummary,
  zone: string,
  kind: EventMoveDraft['kind'],
  days: number,
  minutes: number,
): EventMoveDraft | undefined {
  const timing = eventTiming(event, zone)
  if (!timing || timing.allDay) return undefined
  const { start, end } = kind === 'move' ? moved(timing, zone, days, minutes) : resized(timing, minutes)
  return { kind, original: event, start: isoDateTime(start), end: isoDateTime(end), zone }
}

/** The event as it will be listed when the move is saved. */
export function movedEvent({ original, start, end, zone }: EventMoveDraft): EventSummary {
  const [from, until] = [start, end].map((time) => Temporal.PlainDateTime.from(time).toZonedDateTime(zone)) as [
    Temporal.ZonedDateTime,
    Temporal.ZonedDateTime,
  ]
  const own = from.withTimeZone(original.timeZone ?? zone).toPlainDateTime()
  return { ...original, start: isoDateTime(own), duration: from.until(until, { largestUnit: 'hour' }).toString() }
}

function moved(timing: EventTiming, zone: string, days: number, minutes: number): Span {
  const start = (minutes ? onQuarter(timing.start, minutes) : timing.start).add({ days })
  if (timing.floating) return { start, end: start.add(timing.start.until(timing.end)) }
  // It lasts as long as before, also when the clocks change meanwhile.
  const milliseconds = timing.endInstant! - timing.startInstant!
  return { start, end: start.toZonedDateTime(zone).add({ milliseconds }).toPlainDateTime() }
}

function resized({ start, end }: EventTiming, minutes: number): Span {
  const shortest = start.add({ minutes: QUARTER })
  const wanted = minutes ? onQuarter(end, minutes) : end
  return { start, end: Temporal.PlainDateTime.compare(wanted, shortest) < 0 ? shortest : wanted }
}

function onQuarter(time: Temporal.PlainDateTime, later: number): Temporal.PlainDateTime {
  const minutes = snap(time.hour * 60 + time.minute + later, QUARTER)
  return time.toPlainDate().toPlainDateTime().add({ minutes })
}

/** What lies halfway goes up. */
function snap(value: number, unit: number): number {
  return Math.round(value / unit) * unit
}
