/*
 * Sums up a set of loaded events: the footer counts them, and `LoadError` says why some are
 * missing. Both subscribe to the same `LoadedEvents`, so loading more or trying again updates them
 * together. The footer takes its counts from the day index, which therefore has to be built from
 * the same events.
 */
import type { EventSummary } from '../../shared/calendar/calendar.ts'
import { timeZoneName } from '../lib/local-date-time.ts'
import { pluralize } from '../lib/pluralize.ts'
import { useStore } from '../lib/use-store.ts'
import { Alert } from '../ui/Alert.tsx'
import { StatusLine } from '../ui/StatusLine.tsx'
import { Outage } from '../workspace/Outage.tsx'
import { LeftOutSeries } from './LeftOutSeries.tsx'
import type { DayIndex } from './loading/day-index.ts'
import type { LoadedEvents } from './loading/loaded-events.ts'
import { useCalendar } from './use-calendar.ts'
import '../ui/list-footer.css'

interface ScheduleFooterProps {
  events: LoadedEvents
  index: DayIndex
  /** The visible days, if more are loaded. Only their events are counted. */
  visibleDays?: string[]
  /** Says which days are counted, for example " on selected day". */
  countSuffix?: string
}

/** Shows the number of events and tasks, and the time zone. */
export function ScheduleFooter({ events, index, visibleDays, countSuffix = '' }: ScheduleFooterProps) {
  const calendar = useCalendar()
  const zone = useStore(calendar, (state) => state.selection.zone)
  const { loading, error } = useStore(events, (state) => state)
  const isSilent = useStore(events, () => events.isAutoRefreshed)
  // False during loading, so that neither the hint nor the button appears before the result is
  // known.
  const hasMore = !loading && !events.isComplete
  // An item can be listed under several days, so the IDs go into a set. Two visible days with the
  // events a, b and b, c give 3, not 4. A day without an entry adds nothing.
  const countItems = (items: EventSummary[], byDay: ReadonlyMap<string, EventSummary[]>) =>
    visibleDays ? new Set(visibleDays.flatMap((day) => byDay.get(day)?.map(({ id }) => id) ?? [])).size : items.length
  const eventCount = countItems(index.allEvents, index.events)
  const taskCount = countItems(index.allTasks, index.tasks)
  const tasks = taskCount > 0 ? ` · ${pluralize(taskCount, 'task')}` : ''
  // After an error the hint stays, but the button is hidden, as `LoadError` offers a retry.
  return (
    <footer className="list-footer">
      <StatusLine isSilent={isSilent}>
        {loading ? 'Loading events...' : `${pluralize(eventCount, 'event')}${tasks}`}
        {countSuffix}
        {hasMore && ' · More events have not loaded yet'}
      </StatusLine>
      {hasMore && !error && (
        <button type="button" className="link" onClick={events.loadMore}>
          Load more events
        </button>
      )}
      <Outage>{timeZoneName(zone).replaceAll('_', ' ')}</Outage>
    </footer>
  )
}

/** Explains why events are missing. */
export function LoadError({ events }: { events: LoadedEvents }) {
  const error = useStore(events, (state) => state.error)
  // A window may have no page yet and then counts as empty. If no window has items, the alert
  // doesn't mention events below it.
  const hasSome = useStore(events, ({ windows }) => windows.some(({ page }) => page?.items.length))
  const calendarsError = useStore(useCalendar(), (state) => state.calendarsError)
  // `CalendarWorkspace` already shows this error, with a button that reloads everything.
  if (!error || calendarsError) return <LeftOutSeries events={events} />
  return (
    <Alert onRetry={events.refresh}>
      {error}
      {hasSome && ' The events below may be incomplete.'}
    </Alert>
  )
}
