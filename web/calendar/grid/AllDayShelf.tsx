/*
 * Shows the events without a time above the hours, in one section per visible day. The events of
 * each day are filtered from the map, and all sections share one expanded state, so both the
 * header button and a "+n more" link open or shorten every day together. That state starts from
 * the navigation memory and is written back on each change.
 */
import { type CSSProperties, useState } from 'react'
import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import { formatLongDate } from '../../lib/calendar-dates.ts'
import { useNavigationMemory } from '../../ui/navigation-memory.ts'
import { useCalendar, useEventContextMenu } from '../use-calendar.ts'

interface AllDayShelfProps {
  view: 'week' | 'three-day'
  /** The visible days. */
  days: string[]
  /**
   * Keyed by day. A day may be missing, and timed events may be included, as they are filtered out
   * here.
   */
  events: Map<string, EventSummary[]>
}

/**
 * Applies to each day separately: with 6 events, a collapsed day shows 4 and "+2 more".
 */
const MAX_COLLAPSED_EVENTS = 4

/** The all-day events above the time grid. */
export function AllDayShelf({ view, days, events }: AllDayShelfProps) {
  const calendar = useCalendar()
  const openMenu = useEventContextMenu()
  // The key contains the view, so the week and the 3-day view remember their state separately.
  const memory = useNavigationMemory<{ expanded: boolean }>(calendar.scope, `calendar-${view}-all-day-display`)
  const [expanded, setExpanded] = useState(memory.saved?.expanded ?? false)
  const expand = (next: boolean) => {
    setExpanded(next)
    memory.save({ expanded: next })
  }
  // Has one list per entry of `days`, in the same order, empty if the day has no events. The
  // lookups by index below rely on this.
  const allDay = days.map((day) => events.get(day)?.filter(({ showWithoutTime }) => showWithoutTime) ?? [])
  // An event that is listed on three days counts once.
  const count = new Set(allDay.flat().map(({ id }) => id)).size
  // Has to stay below the hooks, which must run on every render.
  if (!count) return null
  return (
    <section className={expanded ? 'all-day-shelf expanded' : 'all-day-shelf'} aria-label="All-day events">
      <header>
        All day {count}
        {allDay.some(({ length }) => length > MAX_COLLAPSED_EVENTS) && (
          <button type="button" className="link" aria-expanded={expanded} onClick={() => expand(!expanded)}>
            {expanded ? 'Show less' : `Show all ${count}`}
          </button>
        )}
      </header>
      {days.map((day, index) => (
        <section key={day} aria-label={`All day ${formatLongDate(day)}`}>
          {allDay[index]!.slice(0, expanded ? undefined : MAX_COLLAPSED_EVENTS).map((event) => (
            <button
              key={event.id}
              type="button"
              className="time-event"
              title={event.title}
              style={{ '--calendar-color': calendar.colorOf(event) } as CSSProperties}
              onClick={() => calendar.openEvent(event)}
              onContextMenu={(clicked) => openMenu(clicked, event)}
            >
              <strong dir="auto">{event.title}</strong>
            </button>
          ))}
          {!allDay[index]!.length && <p>No all-day events</p>}
          {!expanded && allDay[index]!.length > MAX_COLLAPSED_EVENTS && (
            <button type="button" className="link" onClick={() => expand(true)}>
              +{allDay[index]!.length - MAX_COLLAPSED_EVENTS} more
            </button>
          )}
        </section>
      ))}
    </section>
  )
}
