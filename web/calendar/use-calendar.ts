import { createContext, type MouseEvent, useContext, useEffect, useMemo, useState } from 'react'
import type { EventSummary } from '../../shared/calendar/calendar.ts'
import type { CalendarSource } from '../api/calendar-source.ts'
import { type DateRange, todayInZone } from '../lib/calendar-dates.ts'
import { useStore } from '../lib/use-store.ts'
import { openContextMenu } from '../ui/context-menu.ts'
import { eventMenu } from './calendar-actions.ts'
import type { Calendar } from './calendar-store.ts'
import { type DayIndex, indexDays } from './loading/day-index.ts'
import type { EventWindow, PageSource } from './loading/event-windows.ts'
import { LoadedEvents } from './loading/loaded-events.ts'

export const CalendarContext = createContext<Calendar | null>(null)

const MINUTE_HALVED = 30_000

export function useCalendar(): Calendar {
  const calendar = useContext(CalendarContext)
  if (!calendar) throw new Error('Calendar missing')
  return calendar
}

/** Opens the menu of an event where it was clicked. */
export function useEventContextMenu(): (clicked: MouseEvent, event: EventSummary) => void {
  const calendar = useCalendar()
  return (clicked, event) => openContextMenu(clicked, eventMenu(calendar, event))
}

/** Reads events for as long as the component is there. */
export function useLoadedEvents(
  windows: () => EventWindow[],
  failure: string,
  portions?: number,
  pages?: (source: CalendarSource) => PageSource,
): LoadedEvents {
  const calendar = useCalendar()
  const [events] = useState(() => new LoadedEvents(calendar, windows(), failure, portions, pages))
  useEffect(() => events.start(), [events])
  return events
}

export function useDayIndex(windows: EventWindow[]): DayIndex {
  const calendar = useCalendar()
  const filter = useStore(calendar, () => calendar.filter)
  const zone = useStore(calendar, ({ place }) => place.zone)
  return useMemo(() => indexDays(windows, filter, zone), [windows, filter, zone])
}

/** The same for one stretch of days. The one before stays until something of the next is there. */
export function useEventRange({ after, before }: DateRange): LoadedEvents {
  return useEventWindows([{ after, before, page: null }])
}

/** The same for several stretches, the most important first. */
export function useEventWindows(windows: EventWindow[], portions?: number): LoadedEvents {
  const events = useLoadedEvents(() => windows, 'Events could not load.', portions)
  const { after, before } = windows[0]!
  // biome-ignore lint/correctness/useExhaustiveDependencies: the others lie around the first
  useEffect(() => {
    const [wanted] = events.state.reading.windows
    if (wanted?.after !== after || wanted.before !== before) events.follow(windows)
  }, [events, after, before])
  return events
}

/** How far the events of a day are known. */
export interface Schedule {
  busy: boolean
  failed: boolean
  incomplete: boolean
}

export function useSchedule(events: LoadedEvents, { after }: DateRange): Schedule {
  const calendar = useCalendar()
  const calendarsReady = useStore(calendar, (state) => state.calendarsReady)
  const calendarsError = useStore(calendar, (state) => state.calendarsError)
  const { windows, loading, error } = useStore(events, (state) => state)
  const failed = Boolean(error || calendarsError)
  const isThere = calendarsReady && windows[0]?.after === after && windows[0].page !== null
  const incomplete = !events.complete
  // What is read once more stays true until then.
  return { busy: !failed && (!isThere || (loading && incomplete)), failed, incomplete }
}

/** Milliseconds since the epoch, looked at twice a minute. */
export function useNow(): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), MINUTE_HALVED)
    return () => clearInterval(timer)
  }, [])
  return now
}

/** The date on the clock that is shown, also after midnight. */
export function useToday(): string {
  useNow()
  return useStore(useCalendar(), ({ place }) => todayInZone(place.zone))
}
