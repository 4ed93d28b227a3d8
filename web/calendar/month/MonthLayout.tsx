/*
 * Combines two separately loaded sets of events: those of the selected day, for the card and the
 * footer, and those of the weeks around the visible month, for the grid. Selecting a date changes
 * the first set, while scrolling the grid changes the second. The scroll position goes to the
 * navigation memory, from which the next mount can restore it.
 */
import { useState } from 'react'
import { monthGridDays, viewRange } from '../../lib/calendar-dates.ts'
import { useStore } from '../../lib/use-store.ts'
import { useNavigationMemory } from '../../ui/navigation-memory.ts'
import type { Calendar } from '../calendar-store.ts'
import { monthWindows } from '../loading/event-windows.ts'
import { UndatedItems } from '../rows/UndatedItems.tsx'
import { LoadError, ScheduleFooter } from '../ScheduleFooter.tsx'
import { DayCard } from '../today/DayCard.tsx'
import {
  useCalendar,
  useDayIndex,
  useEventRange,
  useLoadedEvents,
  useScheduleStatus,
  useToday,
} from '../use-calendar.ts'
import { MonthView } from './MonthView.tsx'
import './month.css'

/** The first visible week, remembered for the selected date. */
interface MonthPosition {
  key: string
  week: string
}

/**
 * The date is part of the key, so a week saved for one selected day isn't restored for another.
 */
const monthKey = (calendar: Calendar) => JSON.stringify([calendar.positionKey, calendar.state.selection.date])

/** The month view with the selected day next to it. */
export function MonthLayout() {
  const calendar = useCalendar()
  const date = useStore(calendar, ({ selection }) => selection.date)
  const today = useToday()
  const range = viewRange(date, 'day')
  const events = useEventRange(range)
  const schedule = useScheduleStatus(events, range)
  const index = useDayIndex(useStore(events, ({ windows }) => windows))

  const memory = useNavigationMemory<MonthPosition>(calendar.scope, 'calendar-month-position')
  // Evaluated only on mount. Later saves don't change `week`, because `MonthView` tracks scrolling
  // in its own state and needs just a starting point.
  const [week] = useState(() => {
    const { saved } = memory
    return saved?.key === monthKey(calendar) ? saved.week : monthGridDays(date)[0]!
  })
  // These are only the initial ranges. `MonthView` replaces them through `showWhenLoaded` when its
  // week changes.
  const monthEvents = useLoadedEvents(() => monthWindows(week), 'Month events could not load.')
  const monthIndex = useDayIndex(useStore(monthEvents, ({ windows }) => windows))
  // While the day is loading, show its events from the month view.
  const dayIndex = schedule.busy && monthIndex.events.has(date) ? monthIndex : index
  return (
    <>
      <LoadError events={events} />
      <div className="month-layout scroller">
        <MonthView
          firstWeek={week}
          onWeekChange={(first) => memory.save({ key: monthKey(calendar), week: first })}
          events={monthEvents}
          index={monthIndex}
        />
        <div>
          <DayCard day={date} today={today} index={dayIndex} schedule={schedule} />
          <UndatedItems index={index} />
        </div>
      </div>
      <ScheduleFooter events={events} index={index} countSuffix=" on selected day" />
    </>
  )
}
