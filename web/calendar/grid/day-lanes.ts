import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import { eventTiming } from '../../lib/event-timing.ts'

/** Where an event stands on its day: minutes since midnight, and its place among those beside it. */
export interface LaneBlock {
  event: EventSummary
  start: number
  end: number
  lane: number
  lanes: number
}

type Span = Pick<LaneBlock, 'event' | 'start' | 'end'>

const DAY = 1440
/** Shorter ones are drawn as long as this, so that their names can be read. */
const SHORTEST = 30

/** Puts the events of a day that overlap side by side. */
export function layoutDayLanes(events: EventSummary[], day: string, zone: string): LaneBlock[] {
  const spans = events.flatMap((event) => spanOf(event, day, zone) ?? [])
  spans.sort((a, b) => a.start - b.start || b.end - a.end || a.event.id.localeCompare(b.event.id))
  return clustersOf(spans).flatMap(inLanes)
}

function spanOf(event: EventSummary, day: string, zone: string): Span | undefined {
  const timing = eventTiming(event, zone)
  if (!timing || timing.allDay || day < timing.firstDay || day > timing.lastDay) return undefined
  const minuteOf = (time: Temporal.PlainDateTime) => {
    const date = time.toPlainDate().toString()
    if (date !== day) return date < day ? 0 : DAY
    return time.hour * 60 + time.minute
  }
  const [start, end] = [minuteOf(timing.start), minuteOf(timing.end)]
  return { event, start: Math.min(start, DAY - SHORTEST), end: Math.min(DAY, Math.max(start + SHORTEST, end)) }
}

/** Events that overlap, if only by way of others. */
function clustersOf(spans: Span[]): Span[][] {
  const clusters: Span[][] = []
  let end = -1
  for (const span of spans) {
    if (span.start >= end) clusters.push([])
    clusters.at(-1)!.push(span)
    end = Math.max(end, span.end)
  }
  return clusters
}

function inLanes(cluster: Span[]): LaneBlock[] {
  const ends: number[] = []
  const placed = cluster.map((span) => {
    const free = ends.findIndex((end) => end <= span.start)
    const lane = free < 0 ? ends.length : free
    ends[lane] = span.end
    return { ...span, lane }
  })
  return placed.map((block) => ({ ...block, lanes: ends.length }))
}
