import type { ReactNode } from 'react'
import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import { addDays, formatLongDate } from '../../lib/calendar-dates.ts'
import type { DayIndex } from '../loading/day-index.ts'
import { EmptyDay } from '../rows/EmptyDay.tsx'
import { EventRow } from '../rows/EventRow.tsx'
import { TaskRows } from '../rows/TaskRows.tsx'
import type { Schedule } from '../use-calendar.ts'
import { DayWeatherChip } from '../weather/DayWeatherChip.tsx'
import './day-card.css'

interface DayCardProps {
  day: string
  today: string
  index: DayIndex
  schedule: Schedule
  /** Leaves out what is told beside the card. */
  shows?(event: EventSummary): boolean
  /** Folds what is over. */
  isOver?(event: EventSummary): boolean
}

/** All that a day holds. */
export function DayCard({ day, today, index, schedule, shows = () => true, isOver = () => false }: DayCardProps) {
  const events = (index.events.get(day) ?? []).filter(shows)
  const tasks = index.tasks.get(day) ?? []
  const over = events.filter(isOver)
  const ahead = events.filter((event) => !over.includes(event))
  return (
    <section className="day-card" aria-label={formatLongDate(day)}>
      <header>
        <h2>{nameOf(day, today)}</h2>
        <span>{formatLongDate(day, { month: 'short', day: 'numeric' })}</span>
        <DayWeatherChip date={day} />
        {over.length > 0 && <small>{over.length} finished</small>}
      </header>
      <EventRows events={ahead} />
      {!ahead.length && !tasks.length && (isOpen(schedule) ? <p>{scheduleText(schedule)}</p> : <EmptyDay day={day} />)}
      <TaskRows tasks={tasks} />
      {over.length > 0 && (
        <details>
          <summary>Earlier today</summary>
          <EventRows events={over} />
        </details>
      )}
    </section>
  )
}

/** There may be more than is known. */
export function isOpen({ busy, failed, incomplete }: Schedule): boolean {
  return busy || failed || incomplete
}

/** Why. */
export function scheduleText({ busy, failed }: Schedule): string {
  if (busy) return 'Loading your schedule...'
  return failed ? 'The schedule could not be fully loaded.' : 'More events have not loaded yet.'
}

function EventRows({ events }: { events: EventSummary[] }): ReactNode {
  return events.map((event) => <EventRow key={event.id} event={event} />)
}

function nameOf(day: string, today: string): string {
  if (day === today) return 'Today'
  return day === addDays(today, 1) ? 'Tomorrow' : formatLongDate(day, { weekday: 'long' })
}
