import { createContext, type MouseEvent, useContext, useEffect, useMemo, useState } from 'react'
import type { EventSummary } from '../../shared/calendar/calendar.ts'
import type { CalendarSource } from '../api/calendar-source.ts'
import { type DateRange, todayInZone } from '../lib/calendar-dates.ts'
import { useStore } from '../lib/use-store.ts'
import { openContextMenu } from '../ui/context-menu.ts'
import { eventContextMenu } from './calendar-actions.ts'
import type { Calendar } from './calendar-store.ts'
import { type DayIndex, indexDays } from './loading/day-index.ts'
import type { EventWindow, PageSource } from './loading/event-windows.ts'
import { LoadedEvents } from './loading/loaded-events.ts'

export const CalendarContext = createContext<Calendar | null>(null)

const CLOCK_INTERVAL_MS = 30_000

export function useCalendar(): Calendar {
  const calendar = useContext(CalendarContext)
  if (!calendar) throw new Error('Calendar missing')
  return calendar
}

/** Returns a function that opens the context menu of an event. */
export function useEventContextMenu(): (clicked: MouseEvent, event: EventSummary) => void {
  const calendar = useCalendar()
  return (clicked, event) => openContextMenu(clicked, eventContextMenu(calendar, event))
}

/** Loads events while the component is mounted. */
export function useLoadedEvents(
  windows: () => EventWindow[],
  fallbackError: string,
  maxBatches?: number,
  toPageSource?: (source: CalendarSource) => PageSource,
): LoadedEvents {
  const calendar = useCalendar()
  const [events] = useState(() => new LoadedEvents(calendar, windows(), fallbackError, maxBatches, toPageSource))
  useEffect(() => events.start(), [events])
  return events
}

export function useDayIndex(windows: EventWindow[]): DayIndex {
  const calendar = useCalendar()
  const filter = useStore(calendar, () => calendar.filter)
  const zone = useStore(calendar, ({ selection }) => selection.zone)
  return useMemo(() => indexDays(windows, filter, zone), [windows, filter, zone])
}

/** Loads the events of a range. When the range changes, the previous events stay visible until new ones have loaded. */
export function useEventRange({ after, before }: DateRange): LoadedEvents {
  return useEventWindows([{ after, before, page: null }])
}

/** Loads several ranges, the most important first. */
export function useEventWindows(windows: EventWindow[], maxBatches?: number): LoadedEvents {
  const events = useLoadedEvents(() => windows, 'Events could not load.', maxBatches)
  const { after, before } = windows[0]!
  // biome-ignore lint/correctness/useExhaustiveDependencies: the other windows follow from the first
  useEffect(() => {
    const [requested] = events.state.plan.windows
    if (requested?.after !== after || requested.before !== before) events.showWhenLoaded(windows)
  }, [events, after, before])
  return events
}

/** Whether the events of a range have loaded. */
export interface ScheduleStatus {
  busy: boolean
  failed: boolean
  incomplete: boolean
}

export function useScheduleStatus(events: LoadedEvents, { after }: DateRange): ScheduleStatus {
  const calendar = useCalendar()
  const calendarsReady = useStore(calendar, (state) => state.calendarsReady)
  const calendarsError = useStore(calendar, (state) => state.calendarsError)
  const { windows, loading, error } = useStore(events, (state) => state)
  const failed = Boolean(error || calendarsError)
  const isLoaded = calendarsReady && windows[0]?.after === after && windows[0].page !== null
  const incomplete = !events.isComplete
  // Complete events remain valid while they are being reloaded.
  return { busy: !failed && (!isLoaded || (loading && incomplete)), failed, incomplete }
}

/** Returns the current time in milliseconds since the epoch. Updates twice a minute. */
export function useNow(): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), CLOCK_INTERVAL_MS)
    return () => clearInterval(timer)
  }, [])
  return now
}

/** Returns today's date in the displayed time zone. Updates after midnight. */
export function useToday(): string {
  useNow()
  return useStore(useCalendar(), ({ selection }) => todayInZone(selection.zone))
}
