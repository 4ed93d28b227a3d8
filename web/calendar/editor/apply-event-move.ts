/*
 * Works out what to store after an event was dragged or resized on a grid that may show another
 * time zone. The stored times are first converted to the grid's zone and compared with what was
 * displayed. A single event or occurrence then takes the dropped times directly, whereas a series
 * shifts its first occurrence by the difference. Both results are converted back to the event's
 * zone at the end.
 */
import type { EventEditorView } from '../../../shared/calendar/calendar.ts'
import { type CalendarSlot, isoDateTime } from '../../lib/calendar-dates.ts'
import { eventTiming } from '../../lib/event-timing.ts'
import type { EventMoveDraft } from '../event-move.ts'
import { convertToZone } from './event-times.ts'

const TIME_CHANGED = 'The event time changed. Review its current dates before moving it.'
const AMBIGUOUS =
  'That time crosses an ambiguous or missing daylight-saving hour. Choose an unambiguous time in the editor.'

/**
 * Returns the new times in the event's own time zone, which may differ from that of the grid. Throws if the event has
 * changed since it was displayed, or if daylight saving skips or repeats the new time.
 */
export function applyEventMove({ fields, recurring, scope }: EventEditorView, move: EventMoveDraft): CalendarSlot {
  const { timeZone, allDay } = fields
  const { zone, original } = move
  const displayed = eventTiming(original, zone)
  if (!displayed || allDay) throw new Error(TIME_CHANGED)

  const start = convertToZone(fields.start, timeZone, zone)
  const end = convertToZone(fields.end, timeZone, zone)
  const isSeries = recurring && scope === 'series'
  // Compared on the grid's clock, where the displayed times are. The zone is compared too, because
  // two zones can agree on these times and differ on the new date.
  const isUnchanged = start.equals(displayed.start) && end.equals(displayed.end) && timeZone === original.timeZone
  // A whole series is exempt: its fields hold the first occurrence, while the dragged one may be
  // weeks later.
  if (!isSeries && !isUnchanged) throw new Error(TIME_CHANGED)
  try {
    const times = isSeries ? moveSeries(fields, { start, end }, move, displayed) : parseSlot(move)
    return { start: toStoredTime(times.start, timeZone, zone), end: toStoredTime(times.end, timeZone, zone) }
  } catch {
    throw new Error(AMBIGUOUS)
  }
}

interface Times {
  start: Temporal.PlainDateTime
  end: Temporal.PlainDateTime
}

function parseSlot({ start, end }: CalendarSlot): Times {
  return { start: Temporal.PlainDateTime.from(start), end: Temporal.PlainDateTime.from(end) }
}

/** Moves the first occurrence of a series by as much as the dragged one. */
function moveSeries(
  stored: CalendarSlot & { timeZone: string | null },
  first: Times,
  move: EventMoveDraft,
  displayed: Times,
) {
  const target = parseSlot(move)
  // A resize leaves the start alone. If the dragged end goes from 05:00 to 05:45, the first
  // occurrence also ends 45 minutes later.
  if (move.kind === 'resize') return { start: first.start, end: first.end.add(difference(displayed.end, target.end)) }

  const start = first.start.add(difference(displayed.start, target.start))
  const { timeZone } = stored
  if (!timeZone) return { start, end: start.add(difference(first.start, first.end)) }
  // The length is measured between instants in the event's own zone, so it is elapsed time even if
  // the clocks change during the event.
  const [from, until] = [stored.start, stored.end].map((time) => inZone(time, timeZone).toInstant())
  const end = inZoneExactly(start, move.zone).add(from!.until(until!))
  return { start, end: end.toPlainDateTime() }
}

/**
 * Counts in days and then hours on the wall clock: from June 4, 04:00 to June 5, 05:00 is one day
 * and one hour.
 */
const difference = (from: Temporal.PlainDateTime, to: Temporal.PlainDateTime) => from.until(to, { largestUnit: 'day' })
const inZone = (time: string, zone: string) => Temporal.PlainDateTime.from(time).toZonedDateTime(zone)
const inZoneExactly = (time: Temporal.PlainDateTime, zone: string) =>
  time.toZonedDateTime(zone, { disambiguation: 'reject' })

function toStoredTime(time: Temporal.PlainDateTime, timeZone: string | null, zone: string): string {
  // The time is read on the grid's clock, which throws if it skips or repeats that time, and the
  // same instant is then expressed in the event's zone.
  return isoDateTime(timeZone ? inZoneExactly(time, zone).withTimeZone(timeZone).toPlainDateTime() : time)
}
