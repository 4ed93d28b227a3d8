import { useStore } from '../../lib/use-store.ts'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { isFeedCalendarId } from '../added-calendars.ts'
import type { CalendarPlace } from '../calendar-store.ts'
import { useCalendar } from '../use-calendar.ts'
import './feed-notices.css'

/** What is to be said of the subscribed calendars, below the events. */
export function FeedNotices() {
  const notices = useStore(useCalendar(), ({ feedNotices, place }) =>
    hasFeeds(place) ? feedNotices[place.accountId] : undefined,
  )
  if (!notices?.length) return null
  return (
    <div className="feed-notices">
      {notices.map(({ id, name, message }) => (
        <StatusLine key={id}>
          <strong>{name}:</strong> {message}
        </StatusLine>
      ))}
    </div>
  )
}

/** What is shown can come from a subscribed calendar. */
function hasFeeds({ view, calendarId }: CalendarPlace): boolean {
  return view !== 'tasks' && (!calendarId || isFeedCalendarId(calendarId))
}
