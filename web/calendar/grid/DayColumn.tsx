import { type CSSProperties, useMemo } from 'react'
import type { EventSummary } from '../../../shared/calendar.ts'
import { formatLongDate } from '../../lib/calendar-dates.ts'
import { eventTimeLabel } from '../../lib/event-timing.ts'
import { useStore } from '../../lib/use-store.ts'
import { useCalendar, useEventContextMenu } from '../use-calendar.ts'
import { type LaneBlock, layoutDayLanes } from './day-lanes.ts'

interface DayColumnProps {
  day: string
  events: EventSummary[] | undefined
  /** Beside those in sight. */
  hidden: boolean
  /** Of today: minutes since midnight. */
  currentMinute?: number
}

/** So many minutes have no room for two lines. */
const ONE_LINE = 38
const NONE: EventSummary[] = []

/** A day from midnight to midnight, a pixel for each minute. */
export function DayColumn({ day, events = NONE, hidden, currentMinute }: DayColumnProps) {
  const calendar = useCalendar()
  const zone = useStore(calendar, ({ place }) => place.zone)
  const blocks = useMemo(() => layoutDayLanes(events, day, zone), [events, day, zone])
  return (
    <section className="time-column" aria-label={formatLongDate(day)} inert={hidden}>
      {blocks.map((block) => (
        <EventBlock key={block.event.id} block={block} zone={zone} />
      ))}
      {currentMinute !== undefined && (
        <i role="img" className="time-now" aria-label="Current time" style={{ top: currentMinute }} />
      )}
    </section>
  )
}

function EventBlock({ block: { event, start, end, lane, lanes }, zone }: { block: LaneBlock; zone: string }) {
  const calendar = useCalendar()
  const openMenu = useEventContextMenu()
  const label = eventTimeLabel(event, zone)
  const classes = ['time-event', event.status === 'cancelled' && 'cancelled', end - start < ONE_LINE && 'short']
  const place = {
    '--calendar-color': calendar.colorOf(event),
    top: start,
    height: end - start - 2,
    left: `calc(${(lane / lanes) * 100}% + 2px)`,
    width: `calc(${100 / lanes}% - 4px)`,
  } as CSSProperties
  return (
    <button
      type="button"
      className={classes.filter(Boolean).join(' ')}
      data-grid-event={event.id}
      style={place}
      aria-label={`${label} ${event.title}`}
      title={`${label} · ${event.title}`}
      onClick={() => calendar.open(event)}
      onContextMenu={(clicked) => openMenu(clicked, event)}
    >
      <strong>{event.title}</strong>
      <span>{label}</span>
    </button>
  )
}
