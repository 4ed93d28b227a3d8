import { useState } from 'react'
import { monthGridDays, viewRange } from '../../lib/calendar-dates.ts'
import { useStore } from '../../lib/use-store.ts'
import { useNavigationMemory } from '../../ui/navigation-memory.ts'
import type { Calendar } from '../calendar-store.ts'
import { monthWindows } from '../loading/event-windows.ts'
import { Undated } from '../rows/Undated.tsx'
import { LoadFailure, ScheduleFooter } from '../ScheduleFooter.tsx'
import { DayCard } from '../today/DayCard.tsx'
import { useCalendar, useDayIndex, useEventRange, useLoadedEvents, useSchedule, useToday } from '../use-calendar.ts'
import { MonthView } from './MonthView.tsx'
import './month.css'

/** The weeks that were in sight when this date was chosen. */
interface MonthPosition {
  key: string
  week: string
}

const monthKey = (calendar: Calendar) => JSON.stringify([calendar.positionKey, calendar.state.place.date])

/** The sheet of weeks, and the chosen day beside it. */
export function MonthLayout() {
  const calendar = useCalendar()
  const date = useStore(calendar, ({ place }) => place.date)
  const today = useToday()
  const range = viewRange(date, 'day')
  const events = useEventRange(range)
  const schedule = useSchedule(events, range)
  const index = useDayIndex(useStore(events, ({ windows }) => windows))

  const memory = useNavigationMemory<MonthPosition>(calendar.scope, 'calendar-month-position')
  const [week] = useState(() => {
    const { saved } = memory
    return saved?.key === monthKey(calendar) ? saved.week : monthGridDays(date)[0]!
  })
  const sheet = useLoadedEvents(() => monthWindows(week), 'Month events could not load.')
  const sheetIndex = useDayIndex(useStore(sheet, ({ windows }) => windows))
  // What the sheet knows of the day is there at once.
  const known = schedule.busy && sheetIndex.events.has(date) ? sheetIndex : index
  return (
    <>
      <LoadFailure events={events} />
      <div className="month-layout scroller">
        <MonthView
          firstWeek={week}
          onWeek={(first) => memory.save({ key: monthKey(calendar), week: first })}
          events={sheet}
          index={sheetIndex}
        />
        <div>
          <DayCard day={date} today={today} index={known} schedule={schedule} />
          <Undated index={index} />
        </div>
      </div>
      <ScheduleFooter events={events} index={index} place=" on selected day" />
    </>
  )
}
