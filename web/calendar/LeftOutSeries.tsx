import { useStore } from '../lib/use-store.ts'
import { Alert } from '../ui/Alert.tsx'
import type { LoadedEvents } from './loading/loaded-events.ts'
import { useCalendar } from './use-calendar.ts'

/** More would leave no room for the calendar; the next one takes the place of one that was removed. */
const MOST = 2

/** Series that the mail server cannot list with the others, which anybody can send. Their details can remove them. */
export function LeftOutSeries({ events }: { events: LoadedEvents }) {
  const calendar = useCalendar()
  const windows = useStore(events, (state) => state.windows)
  const series = new Map(windows.flatMap(({ page }) => page?.leftOut ?? []).map((each) => [each.id, each]))
  return [...series.values()].slice(0, MOST).map((each) => (
    <Alert
      key={each.id}
      action={
        <button type="button" onClick={() => calendar.open(each)}>
          Open “{each.title}”
        </button>
      }
    >
      “{each.title}” repeats so often that it cannot be shown with your other events. Open it to remove it from your
      calendar.
    </Alert>
  ))
}
