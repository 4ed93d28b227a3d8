import type { EventEditorView } from '../../../shared/calendar/calendar.ts'
import { type CalendarSlot, isoDateTime } from '../../lib/calendar-dates.ts'
import { eventTiming } from '../../lib/event-timing.ts'
import type { EventMoveDraft } from '../event-move.ts'
import { inZone } from './event-times.ts'

const CHANGED = 'The event time changed. Review its current dates before moving it.'
const AMBIGUOUS =
  'That time crosses an ambiguous or missing daylight-saving hour. Choose an unambiguous time in the editor.'

/**
 * Where a drag leads on the clock of the event itself, which may stand in another zone than the grid. Throws when the
 * event is no longer where it was drawn, or when a clock skips the new time or has it twice.
 */
export function applyEventMove({ fields, recurring, scope }: EventEditorView, move: EventMoveDraft): CalendarSlot {
  const { timeZone, allDay } = fields
  const { zone, original } = move
  const drawn = eventTiming(original, zone)
  if (!drawn || allDay) throw new Error(CHANGED)

  const start = inZone(fields.start, timeZone, zone)
  const end = inZone(fields.end, timeZone, zone)
  const isSeries = recurring && scope === 'series'
  const isInPlace = start.equals(drawn.start) && end.equals(drawn.end) && timeZone === original.timeZone
  if (!isSeries && !isInPlace) throw new Error(CHANGED)
  try {
    const moved = isSeries ? movedSeries(fields, { start, end }, move, drawn) : plainTimes(move)
    return { start: stored(moved.start, timeZone, zone), end: stored(moved.end, timeZone, zone) }
  } catch {
    throw new Error(AMBIGUOUS)
  }
}

interface Times {
  start: Temporal.PlainDateTime
  end: Temporal.PlainDateTime
}

function plainTimes({ start, end }: CalendarSlot): Times {
  return { start: Temporal.PlainDateTime.from(start), end: Temporal.PlainDateTime.from(end) }
}

/** The first date of a series goes as far as the dragged one went. */
function movedSeries(
  stored: CalendarSlot & { timeZone: string | null },
  first: Times,
  move: EventMoveDraft,
  drawn: Times,
) {
  const target = plainTimes(move)
  if (move.kind === 'resize') return { start: first.start, end: first.end.add(difference(drawn.end, target.end)) }

  const start = first.start.add(difference(drawn.start, target.start))
  const { timeZone } = stored
  if (!timeZone) return { start, end: start.add(difference(first.start, first.end)) }
  const [from, until] = [stored.start, stored.end].map((time) => placed(time, timeZone).toInstant())
  const end = exactly(start, move.zone).add(from!.until(until!))
  return { start, end: end.toPlainDateTime() }
}

const difference = (from: Temporal.PlainDateTime, to: Temporal.PlainDateTime) => from.until(to, { largestUnit: 'day' })
const placed = (time: string, zone: string) => Temporal.PlainDateTime.from(time).toZonedDateTime(zone)
const exactly = (time: Temporal.PlainDateTime, zone: string) => time.toZonedDateTime(zone, { disambiguation: 'reject' })

function stored(time: Temporal.PlainDateTime, timeZone: string | null, zone: string): string {
  return isoDateTime(timeZone ? exactly(time, zone).withTimeZone(timeZone).toPlainDateTime() : time)
}
