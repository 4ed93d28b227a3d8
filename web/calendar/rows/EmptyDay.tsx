import { formatLongDate } from '../../lib/calendar-dates.ts'
import { useStore } from '../../lib/use-store.ts'
import { useCalendar } from '../use-calendar.ts'
import './empty-day.css'

/** A day that is known to hold nothing: it invites to put something there. */
export function EmptyDay({ day }: { day: string }) {
  const calendar = useCalendar()
  const mayAdd = useStore(calendar, () => calendar.canWriteEvents)
  const isSearch = useStore(calendar, ({ place }) => place.query.trim() !== '')
  // There may well be something else.
  const finding = isSearch ? 'No events match your search' : 'Nothing planned'
  if (!mayAdd) return <p>{isSearch ? `${finding}.` : `${finding}. A little breathing room.`}</p>
  return (
    <button
      type="button"
      className="empty-day"
      aria-label={`Add event on ${formatLongDate(day)}`}
      onClick={() => calendar.openDialog({ kind: 'edit-event', date: day })}
    >
      <strong>{finding}</strong>
      <small>Add something to this day</small>
      <span aria-hidden="true">+</span>
    </button>
  )
}
