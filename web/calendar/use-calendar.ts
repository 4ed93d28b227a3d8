import { createContext, useContext, useEffect, useMemo, useState } from 'react'
import { useStore } from '../lib/use-store.ts'
import type { Calendar } from './calendar-store.ts'
import { type DayIndex, indexDays } from './day-index.ts'
import type { EventWindow } from './event-windows.ts'
import { LoadedEvents } from './loaded-events.ts'

export const CalendarContext = createContext<Calendar | null>(null)

const MINUTE_HALVED = 30_000

export function useCalendar(): Calendar {
  const calendar = useContext(CalendarContext)
  if (!calendar) throw new Error('Calendar missing')
  return calendar
}

/** Reads events for as long as the component is there. */
export function useLoadedEvents(windows: () => EventWindow[], failure: string): LoadedEvents {
  const calendar = useCalendar()
  const [events] = useState(() => new LoadedEvents(calendar, windows(), failure))
  useEffect(() => events.start(), [events])
  return events
}

export function useDayIndex(windows: EventWindow[]): DayIndex {
  const calendar = useCalendar()
  const filter = useStore(calendar, () => calendar.filter)
  const zone = useStore(calendar, ({ place }) => place.zone)
  return useMemo(() => indexDays(windows, filter, zone), [windows, filter, zone])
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
