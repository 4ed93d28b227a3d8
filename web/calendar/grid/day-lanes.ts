import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import { eventTiming } from '../../lib/event-timing.ts'

/**
 * The position of an event in its day: start and end in minutes after midnight, and its lane among overlapping events.
 */
export interface LaneBlock {
  event: EventSummary
  start: number
  end: number
  lane: number
  lanes: number
}

type Span = Pick<LaneBlock, 'event' | 'start' | 'end'>

const MINUTES_PER_DAY = 1440
/** Shorter events are drawn this long, so that their titles can be read. */
const MIN_BLOCK_MINUTES = 30

/** Places overlapping events side by side. */
export function layoutDayLanes(events: EventSummary[], day: string, zone: string): LaneBlock[] {
  const spans = events.flatMap((event) => spanOf(event, day, zone) ?? [])
  spans.sort((a, b) => a.start - b.start || b.end - a.end || a.event.id.localeCompare(b.event.id))
  return groupOverlapping(spans).flatMap(assignLanes)
}

function spanOf(event: EventSummary, day: string, zone: string): Span | undefined {
  const timing = eventTiming(event, zone)
  if (!timing || timing.allDay || day < timing.firstDay || day > timing.lastDay) return undefined
  const minuteOf = (time: Temporal.PlainDateTime) => {
    const date = time.toPlainDate().toString()
    if (date !== day) return date < day ? 0 : MINUTES_PER_DAY
    return time.hour * 60 + time.minute
  }
  const [start, end] = [minuteOf(timing.start), minuteOf(timing.end)]
  return {
    event,
    start: Math.min(start, MINUTES_PER_DAY - MIN_BLOCK_MINUTES),
    end: Math.min(MINUTES_PER_DAY, Math.max(start + MIN_BLOCK_MINUTES, end)),
  }
}

/** Groups events that overlap directly or through other events. */
function groupOverlapping(spans: Span[]): Span[][] {
  const clusters: Span[][] = []
  let end = -1
  for (const span of spans) {
    if (span.start >= end) clusters.push([])
    clusters.at(-1)!.push(span)
    end = Math.max(end, span.end)
  }
  return clusters
}

function assignLanes(cluster: Span[]): LaneBlock[] {
  const ends: number[] = []
  const blocks = cluster.map((span) => {
    const freeLane = ends.findIndex((end) => end <= span.start)
    const lane = freeLane < 0 ? ends.length : freeLane
    ends[lane] = span.end
    return { ...span, lane }
  })
  return blocks.map((block) => ({ ...block, lanes: ends.length }))
}
