import { useStore } from '../lib/use-store.ts'
import { Alert } from '../ui/Alert.tsx'
import type { LoadedEvents } from './loading/loaded-events.ts'
import { useCalendar } from './use-calendar.ts'

/** More alerts would leave no room for the calendar. Once a series is removed, the next one is shown. */
const MAX_ALERTS = 2

/**
 * Reports series that repeat so often that the mail server can't list them. Anybody can send such an invitation. The
 * user can remove it in the event details.
 */
export function LeftOutSeries({ events }: { events: LoadedEvents }) {
  const calendar = useCalendar()
  const windows = useStore(events, (state) => state.windows)
  const series = new Map(windows.flatMap(({ page }) => page?.leftOut ?? []).map((event) => [event.id, event]))
  return [...series.values()].slice(0, MAX_ALERTS).map((event) => (
    <Alert
      key={event.id}
      action={
        <button type="button" onClick={() => calendar.openEvent(event)}>
          Open “<bdi>{event.title}</bdi>”
        </button>
      }
    >
      “<bdi>{event.title}</bdi>” repeats so often that it cannot be shown with your other events. Open it to remove it
      from your calendar.
    </Alert>
  ))
}
