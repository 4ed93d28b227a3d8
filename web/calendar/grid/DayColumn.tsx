import { type CSSProperties, memo } from 'react'
import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import { formatLongDate } from '../../lib/calendar-dates.ts'
import { endsOnDay, eventStatusLabel, eventTimeLabel } from '../../lib/event-timing.ts'
import { useStore } from '../../lib/use-store.ts'
import { useCalendar, useEventContextMenu } from '../use-calendar.ts'
import { type LaneBlock, layoutDayLanes } from './day-lanes.ts'
import { createPreview, type DragPreview, minutesOnDay } from './drag-preview.ts'
import type { EventMoves } from './event-moves.ts'
import type { GridDrag } from './grid-drag.ts'
import { SlotPicker } from './SlotPicker.tsx'

interface DayColumnProps {
  day: string
  events: EventSummary[] | undefined
  drag: GridDrag
  moves: EventMoves
  /** Whether scrolling sideways can end here. */
  isSnapTarget: boolean
  /** Whether the column can't be focused or clicked, because it is out of sight. */
  isInert: boolean
  /** In minutes after midnight. Undefined unless the column shows today. */
  currentMinute?: number
}

/** The time that the grid first scrolls to, in minutes after midnight. */
export const INITIAL_MINUTE = 420
/** In pixels, each of which is a minute. Shorter events show title and time in one line. */
const MIN_TWO_LINE_HEIGHT = 38
/** The height of a title with its padding. */
const TITLE_HEIGHT = 18
const PADDING = 3
/** Shorter events have no room for a resize handle. */
const MIN_RESIZABLE_HEIGHT = 30
const MIN_PREVIEW_HEIGHT = 15
const NO_EVENTS: EventSummary[] = []

/** A day of the time grid. Each minute is one pixel high. */
export function DayColumn(props: DayColumnProps) {
  const { day, events = NO_EVENTS, drag, moves, isSnapTarget, isInert, currentMinute } = props
  const className = isSnapTarget ? 'time-column snap' : 'time-column'
  return (
    <section className={className} data-day={day} aria-label={formatLongDate(day)} inert={isInert}>
      <DayEvents day={day} events={events} moves={moves} />
      <DragOverlay drag={drag} />
      <PreviewBlock day={day} drag={drag} />
      {currentMinute !== undefined && (
        <i role="img" className="time-now" aria-label="Current time" style={{ top: currentMinute }} />
      )}
    </section>
  )
}

interface DayEventsProps {
  day: string
  events: EventSummary[]
  moves: EventMoves
}

/** A week can have hundreds of events, so they render only when they have changed. */
const DayEvents = memo(function DayEvents({ day, events, moves }: DayEventsProps) {
  const calendar = useCalendar()
  const zone = useStore(calendar, ({ selection }) => selection.zone)
  const canCreate = useStore(calendar, () => calendar.canWriteEvents)
  // The calendars determine the colors and permissions.
  useStore(calendar, ({ calendars }) => calendars)
  const blocks = layoutDayLanes(events, day, zone)
  const keys = blockKeys(blocks)
  return (
    <div className="time-events">
      {canCreate && <SlotPicker day={day} />}
      {blocks.map((block, index) => (
        <EventBlock key={keys[index]} block={block} day={day} zone={zone} moves={moves} />
      ))}
    </div>
  )
}, haveSameEvents)

/** When a series is moved, its occurrences get new ids. These keys stay the same, so that the event keeps the focus. */
function blockKeys(blocks: LaneBlock[]): string[] {
  const counts = new Map<string, number>()
  return blocks.map(({ event: { uid } }) => {
    const number = counts.get(uid) ?? 0
    counts.set(uid, number + 1)
    return `${number} ${uid}`
  })
}

function haveSameEvents({ day, events }: DayEventsProps, next: DayEventsProps): boolean {
  if (day !== next.day || events.length !== next.events.length) return false
  return events.every((event, index) => event === next.events[index])
}

interface EventBlockProps {
  block: LaneBlock
  day: string
  zone: string
  moves: EventMoves
}

function EventBlock({ block: { event, start, end, lane, lanes }, day, zone, moves }: EventBlockProps) {
  const calendar = useCalendar()
  const openMenu = useEventContextMenu()
  const canMove = moves.canMove(event)
  const isBeingMoved = useStore(
    calendar,
    ({ dialog }) => dialog?.kind === 'edit-event' && dialog.timeChange?.original === event,
  )
  const timeLabel = eventTimeLabel(event, zone, day)
  const statusLabel = eventStatusLabel(event)
  const description = [timeLabel, event.title, statusLabel].filter(Boolean)
  const classes = [
    'time-event',
    statusLabel && 'cancelled',
    end - start < MIN_TWO_LINE_HEIGHT && 'short',
    canMove && 'movable',
    canMove && end - start > MIN_RESIZABLE_HEIGHT && endsOnDay(event, day, zone) && 'resizable',
    isBeingMoved && 'leaving',
  ]
  const style = {
    '--calendar-color': calendar.colorOf(event),
    top: start,
    height: end - start - 2,
    left: `calc(${(lane / lanes) * 100}% + 2px)`,
    width: `calc(${100 / lanes}% - 4px)`,
    // If an event begins earlier than the grid is first scrolled to, move its title into view.
    ...(start < INITIAL_MINUTE &&
      end - INITIAL_MINUTE > TITLE_HEIGHT && { paddingTop: INITIAL_MINUTE - start + PADDING }),
  } as CSSProperties
  return (
    <button
      type="button"
      className={classes.filter(Boolean).join(' ')}
      data-grid-event={event.id}
      style={style}
      aria-label={description.join(' ')}
      aria-description={
        canMove
          ? 'Drag to move; drag the bottom edge to resize. On touch, hold first. Alt plus arrows moves; Alt Shift plus Up or Down resizes.'
          : undefined
      }
      title={description.join(' · ')}
      onClick={() => calendar.openEvent(event)}
      onContextMenu={(clicked) => openMenu(clicked, event)}
      onKeyDown={(key) => moves.moveByKey(event, key)}
    >
      <strong dir="auto">{event.title}</strong>
      <span>{timeLabel}</span>
    </button>
  )
}

function DragOverlay({ drag }: { drag: GridDrag }) {
  return useStore(drag, ({ preview }) => preview !== null) && <i className="time-veil" />
}

/**
 * Shows where the dragged event would be placed, if that is on this day. After the drop, it stays until the editor is
 * closed.
 */
function PreviewBlock({ day, drag }: { day: string; drag: GridDrag }) {
  const calendar = useCalendar()
  const dragged = useStore(drag, ({ preview }) => (preview && isOnDay(preview, day) ? preview : null))
  const request = useStore(calendar, ({ dialog }) => (dialog?.kind === 'edit-event' ? dialog : null))
  const preview = dragged ?? (request && createPreview(request, calendar))
  if (!preview || !isOnDay(preview, day)) return null
  const [start, end] = minutesOnDay(preview, day)
  const place = {
    ...(preview.color && { '--calendar-color': preview.color }),
    translate: `0 ${start}px`,
    height: Math.max(MIN_PREVIEW_HEIGHT, end - start),
  } as CSSProperties
  return (
    <div className="time-event time-preview" style={place}>
      <strong dir="auto">{preview.title}</strong>
      <span>
        {preview.start.slice(11, 16)} – {preview.end.slice(11, 16)}
      </span>
    </div>
  )
}

function isOnDay(preview: DragPreview, day: string): boolean {
  const [start, end] = minutesOnDay(preview, day)
  return end > start
}
