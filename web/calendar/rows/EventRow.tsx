import type { CSSProperties } from 'react'
import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import { eventStatusLabel, eventTimeLabel } from '../../lib/event-timing.ts'
import { useStore } from '../../lib/use-store.ts'
import { useCalendar, useEventContextMenu } from '../use-calendar.ts'
import './event-row.css'

/** An event in the list of a day. */
export function EventRow({ event }: { event: EventSummary }) {
  const calendar = useCalendar()
  const openMenu = useEventContextMenu()
  const zone = useStore(calendar, ({ place }) => place.zone)
  const time = eventTimeLabel(event, zone)
  const dropped = eventStatusLabel(event)
  const notes = [event.recurring && 'Repeats', dropped, event.isDraft && 'Draft']
  return (
    <button
      type="button"
      className={dropped ? 'event-row cancelled' : 'event-row'}
      title={`${time} · ${event.title}`}
      style={{ '--calendar-color': calendar.colorOf(event) } as CSSProperties}
      onClick={() => calendar.open(event)}
      onContextMenu={(clicked) => openMenu(clicked, event)}
    >
      <time>{time}</time>
      <strong>{event.title}</strong>
      <small>{[...notes, ...calendar.namesOf(event)].filter(Boolean).join(' · ')}</small>
    </button>
  )
}
