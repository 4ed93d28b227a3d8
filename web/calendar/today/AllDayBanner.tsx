/*
 * Shows all-day events as buttons that open the event, or its menu on a right click. The first is
 * always visible, and the rest sit in a native details element that keeps its own open state, so
 * no React state is needed.
 */
import type { CSSProperties } from 'react'
import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import { useCalendar, useEventContextMenu } from '../use-calendar.ts'

/** Shows the first all-day event. The others can be expanded. */
export function AllDayBanner({ events: [first, ...others] }: { events: EventSummary[] }) {
  // With an empty list, first is undefined and the banner takes up no space.
  if (!first) return null
  return (
    <div className="all-day-banner">
      <AllDayEvent event={first} />
      {others.length > 0 && (
        <details>
          <summary>
            {others.length} more all-day {others.length === 1 ? 'event' : 'events'}
          </summary>
          {others.map((event) => (
            <AllDayEvent key={event.id} event={event} />
          ))}
        </details>
      )}
    </div>
  )
}

/**
 * Passes the calendar color on as a CSS variable, so the style sheet decides where it appears.
 */
function AllDayEvent({ event }: { event: EventSummary }) {
  const calendar = useCalendar()
  const openMenu = useEventContextMenu()
  return (
    <button
      type="button"
      className="all-day-event"
      style={{ '--calendar-color': calendar.colorOf(event) } as CSSProperties}
      onClick={() => calendar.openEvent(event)}
      onContextMenu={(clicked) => openMenu(clicked, event)}
    >
      <i />
      <strong dir="auto">{event.title}</strong>
      <small>All day</small>
    </button>
  )
}
