import { type CSSProperties, memo } from 'react'
import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import { formatLongDate } from '../../lib/calendar-dates.ts'
import { eventStatusLabel, endsOnDay, eventTimeLabel } from '../../lib/event-timing.ts'
import { useStore } from '../../lib/use-store.ts'
import { useCalendar, useEventContextMenu } from '../use-calendar.ts'
import { type LaneBlock, layoutDayLanes } from './day-lanes.ts'
import { type DragPreview, type GridDrag, minutesOnDay, previewOf } from './grid-drag.ts'
import { SlotPicker } from './SlotPicker.tsx'

interface DayColumnProps {
  day: string
  events: EventSummary[] | undefined
  drag: GridDrag
  /** Beside those in sight. */
  hidden: boolean
  /** Of today: minutes since midnight. */
  currentMinute?: number
}

/** Where a day is opened: minutes since midnight. */
export const MORNING = 420
/** So many minutes have no room for two lines. */
const ONE_LINE = 38
/** A name takes so many, with the space above it. */
const ONE_NAME = 18
const PADDING = 3
/** So many have none for a grip. */
const NO_GRIP = 30
const LOWEST_PREVIEW = 15
const NONE: EventSummary[] = []

/** A day from midnight to midnight, a pixel for each minute. */
export function DayColumn({ day, events = NONE, drag, hidden, currentMinute }: DayColumnProps) {
  return (
    <section className="time-column" data-day={day} aria-label={formatLongDate(day)} inert={hidden}>
      <DayEvents day={day} events={events} drag={drag} />
      <DragVeil drag={drag} />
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
  drag: GridDrag
}

/** There can be hundreds in a week: they are drawn again only when there are others. */
const DayEvents = memo(function DayEvents({ day, events, drag }: DayEventsProps) {
  const calendar = useCalendar()
  const zone = useStore(calendar, ({ place }) => place.zone)
  const canCreate = useStore(calendar, () => calendar.canWriteEvents)
  // Their colours, and what may be done with them.
  useStore(calendar, ({ calendars }) => calendars)
  const blocks = layoutDayLanes(events, day, zone)
  const keys = keysOf(blocks)
  return (
    <div className="time-events">
      {canCreate && <SlotPicker day={day} />}
      {blocks.map((block, index) => (
        <EventBlock key={keys[index]} block={block} day={day} zone={zone} drag={drag} />
      ))}
    </div>
  )
}, holdSame)

/** The dates of a series get other ids when it moves: the block of a day stays, and the focus with it. */
function keysOf(blocks: LaneBlock[]): string[] {
  const seen = new Map<string, number>()
  return blocks.map(({ event: { uid } }) => {
    const number = seen.get(uid) ?? 0
    seen.set(uid, number + 1)
    return `${number} ${uid}`
  })
}

function holdSame({ day, events }: DayEventsProps, next: DayEventsProps): boolean {
  if (day !== next.day || events.length !== next.events.length) return false
  return events.every((event, index) => event === next.events[index])
}

interface EventBlockProps {
  block: LaneBlock
  day: string
  zone: string
  drag: GridDrag
}

function EventBlock({ block: { event, start, end, lane, lanes }, day, zone, drag }: EventBlockProps) {
  const calendar = useCalendar()
  const openMenu = useEventContextMenu()
  const movable = drag.mayMove(event)
  const isLeaving = useStore(
    calendar,
    ({ dialog }) => dialog?.kind === 'edit-event' && dialog.timeChange?.original === event,
  )
  const label = eventTimeLabel(event, zone)
  const dropped = eventStatusLabel(event)
  const name = [label, event.title, dropped].filter(Boolean)
  const classes = [
    'time-event',
    dropped && 'cancelled',
    end - start < ONE_LINE && 'short',
    movable && 'movable',
    movable && end - start > NO_GRIP && endsOnDay(event, day, zone) && 'resizable',
    isLeaving && 'leaving',
  ]
  const place = {
    '--calendar-color': calendar.colorOf(event),
    top: start,
    height: end - start - 2,
    left: `calc(${(lane / lanes) * 100}% + 2px)`,
    width: `calc(${100 / lanes}% - 4px)`,
    // The name of what has begun before stands where the day is opened.
    ...(start < MORNING && end - MORNING > ONE_NAME && { paddingTop: MORNING - start + PADDING }),
  } as CSSProperties
  return (
    <button
      type="button"
      className={classes.filter(Boolean).join(' ')}
      data-grid-event={event.id}
      style={place}
      aria-label={name.join(' ')}
      aria-description={
        movable
          ? 'Drag to move; drag the bottom edge to resize. On touch, hold first. Alt plus arrows moves; Alt Shift plus Up or Down resizes.'
          : undefined
      }
      title={name.join(' · ')}
      onClick={() => calendar.open(event)}
      onContextMenu={(clicked) => openMenu(clicked, event)}
      onKeyDown={(key) => drag.moveByKey(event, key)}
    >
      <strong>{event.title}</strong>
      <span>{label}</span>
    </button>
  )
}

function DragVeil({ drag }: { drag: GridDrag }) {
  return useStore(drag, ({ preview }) => preview !== null) && <i className="time-veil" />
}

/**
 * Where what is being dragged would land, as far as that is on this day. What was dropped stays there while the editor
 * is open for it.
 */
function PreviewBlock({ day, drag }: { day: string; drag: GridDrag }) {
  const calendar = useCalendar()
  const dragged = useStore(drag, ({ preview }) => (preview && isOnDay(preview, day) ? preview : null))
  const request = useStore(calendar, ({ dialog }) => (dialog?.kind === 'edit-event' ? dialog : null))
  const preview = dragged ?? (request && previewOf(request, calendar))
  if (!preview || !isOnDay(preview, day)) return null
  const [start, end] = minutesOnDay(preview, day)
  const place = {
    ...(preview.color && { '--calendar-color': preview.color }),
    translate: `0 ${start}px`,
    height: Math.max(LOWEST_PREVIEW, end - start),
  } as CSSProperties
  return (
    <div className="time-event time-preview" style={place}>
      <strong>{preview.title}</strong>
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
