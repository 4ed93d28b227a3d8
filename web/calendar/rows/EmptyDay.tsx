import { formatLongDate } from '../../lib/calendar-dates.ts'
import { useStore } from '../../lib/use-store.ts'
import { useCalendar } from '../use-calendar.ts'
import './empty-day.css'

/** Shown on a day without events. Clicking it creates an event, if the user may do so. */
export function EmptyDay({ day }: { day: string }) {
  const calendar = useCalendar()
  const canAdd = useStore(calendar, () => calendar.canWriteEvents)
  const isSearch = useStore(calendar, ({ selection }) => selection.query.trim() !== '')
  // The day may have events that don't match the search.
  const text = isSearch ? 'No events match your search' : 'Nothing planned'
  if (!canAdd) return <p>{isSearch ? `${text}.` : `${text}. A little breathing room.`}</p>
  return (
    <button
      type="button"
      className="empty-day"
      aria-label={`Add event on ${formatLongDate(day)}`}
      onClick={() => calendar.openDialog({ kind: 'edit-event', date: day })}
    >
      <strong>{text}</strong>
      <small>Add something to this day</small>
      <span aria-hidden="true">+</span>
    </button>
  )
}
