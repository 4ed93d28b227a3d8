import type { EventSummary } from '../../shared/calendar/calendar.ts'
import { pluralize } from '../lib/pluralize.ts'
import { useStore } from '../lib/use-store.ts'
import { Alert } from '../ui/Alert.tsx'
import { LeftOutSeries } from './LeftOutSeries.tsx'
import type { DayIndex } from './loading/day-index.ts'
import type { LoadedEvents } from './loading/loaded-events.ts'
import { useCalendar } from './use-calendar.ts'
import '../ui/list-footer.css'

interface ScheduleFooterProps {
  events: LoadedEvents
  index: DayIndex
  /** The days in sight, where more are loaded. */
  days?: string[]
  /** Which days are counted, where that is not plain. */
  place?: string
}

/** How much is shown, and on whose clock. */
export function ScheduleFooter({ events, index, days, place = '' }: ScheduleFooterProps) {
  const calendar = useCalendar()
  const zone = useStore(calendar, (state) => state.place.zone)
  const { loading, error } = useStore(events, (state) => state)
  const hasMore = !loading && !events.complete
  const shown = (all: EventSummary[], byDay: ReadonlyMap<string, EventSummary[]>) =>
    days ? new Set(days.flatMap((day) => byDay.get(day)?.map(({ id }) => id) ?? [])).size : all.length
  const eventCount = shown(index.allEvents, index.events)
  const taskCount = shown(index.allTasks, index.tasks)
  const tasks = taskCount > 0 ? ` · ${pluralize(taskCount, 'task')}` : ''
  return (
    <footer className="list-footer">
      <span role="status">
        {loading ? 'Loading events...' : `${pluralize(eventCount, 'event')}${tasks}`}
        {place}
        {hasMore && ' · More events have not loaded yet'}
      </span>
      {hasMore && !error && (
        <button type="button" className="link" onClick={events.more}>
          Load more events
        </button>
      )}
      <span>{zone.replaceAll('_', ' ')}</span>
    </footer>
  )
}

/** What is missing among the events, and why. */
export function LoadFailure({ events }: { events: LoadedEvents }) {
  const error = useStore(events, (state) => state.error)
  const hasSome = useStore(events, ({ windows }) => windows.some(({ page }) => page?.items.length))
  const calendarsError = useStore(useCalendar(), (state) => state.calendarsError)
  // Whoever tells of the calendars offers to read everything again.
  if (!error || calendarsError) return <LeftOutSeries events={events} />
  return (
    <Alert onRetry={events.refresh}>
      {error}
      {hasSome && ' The events below may be incomplete.'}
    </Alert>
  )
}
