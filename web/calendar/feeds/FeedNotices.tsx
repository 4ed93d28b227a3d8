import { useStore } from '../../lib/use-store.ts'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useCalendar } from '../use-calendar.ts'
import './feed-notices.css'

/** What is to be said of the subscribed calendars, below the events. */
export function FeedNotices() {
  const notices = useStore(useCalendar(), ({ feedNotices, place }) => feedNotices[place.accountId])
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
