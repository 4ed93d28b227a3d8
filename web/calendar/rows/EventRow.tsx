/*
 * Renders one event as a button with its time, title and a line of details, tinted with the
 * calendar's color. The shared calendar object supplies the time zone, color and calendar names,
 * and receives the click that opens the event.
 */
import type { CSSProperties } from 'react'
import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import { eventStatusLabel, eventTimeLabel } from '../../lib/event-timing.ts'
import { useStore } from '../../lib/use-store.ts'
import { useCalendar, useEventContextMenu } from '../use-calendar.ts'
import './event-row.css'

interface EventRowProps {
  event: EventSummary
  /** The day in whose list the event is shown. Undefined outside of such a list. */
  day?: string
}

/** An event in the list of a day. */
export function EventRow({ event, day }: EventRowProps) {
  const calendar = useCalendar()
  const openMenu = useEventContextMenu()
  const zone = useStore(calendar, ({ selection }) => selection.zone)
  const time = eventTimeLabel(event, zone, day)
  // A label of any kind gives the row the `cancelled` class; without one the row looks normal.
  const statusLabel = eventStatusLabel(event)
  // Entries that don't apply are falsy and get filtered out below, so a repeating draft in "Work"
  // without a status reads "Repeats · Draft · Work".
  const labels = [event.recurring && 'Repeats', statusLabel, event.isDraft && 'Draft']
  return (
    <button
      type="button"
      className={statusLabel ? 'event-row cancelled' : 'event-row'}
      title={`${time} · ${event.title}`}
      style={{ '--calendar-color': calendar.colorOf(event) } as CSSProperties}
      onClick={() => calendar.openEvent(event)}
      onContextMenu={(clicked) => openMenu(clicked, event)}
    >
      <time>{time}</time>
      <strong dir="auto">{event.title}</strong>
      <small>{[...labels, ...calendar.calendarNamesOf(event)].filter(Boolean).join(' · ')}</small>
    </button>
  )
}
