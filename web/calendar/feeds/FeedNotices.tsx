/*
 * Lists the feed messages of the selected account, or renders nothing if there are none. A
 * selector takes them from the calendar store, after checking that the current selection can
 * contain feed events at all.
 */
import { useStore } from '../../lib/use-store.ts'
import { StatusLine } from '../../ui/StatusLine.tsx'
import type { CalendarSelection } from '../calendar-store.ts'
import { useCalendar } from '../use-calendar.ts'
import { isFeedCalendarId } from '../virtual-calendars.ts'
import './feed-notices.css'

/** Messages about subscribed calendars, shown below the events. */
export function FeedNotices() {
  const notices = useStore(useCalendar(), ({ feedNotices, selection }) =>
    canShowFeeds(selection) ? feedNotices[selection.accountId] : undefined,
  )
  // Covers a selection without feeds and an account without an entry, both undefined, as well as
  // an empty list.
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

/** Whether the selection can include events of subscribed calendars. */
function canShowFeeds({ view, calendarId }: CalendarSelection): boolean {
  // The tasks view rules feeds out even if a feed is selected. Otherwise, having no calendar
  // selected counts as including them.
  return view !== 'tasks' && (!calendarId || isFeedCalendarId(calendarId))
}
