import type { ReactNode } from 'react'
import type { EventSummary } from '../../../shared/calendar.ts'
import { addDays, formatLongDate } from '../../lib/calendar-dates.ts'
import type { DayIndex } from '../day-index.ts'
import { EventRow } from '../rows/EventRow.tsx'
import { TaskRows } from '../rows/TaskRows.tsx'
import type { Schedule } from '../use-calendar.ts'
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
        {over.length > 0 && <small>{over.length} finished</small>}
      </header>
      <EventRows events={ahead} />
      {!ahead.length && !tasks.length && <p>{scheduleText(schedule)}</p>}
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

export function scheduleText({ busy, failed, incomplete }: Schedule): string {
  if (busy) return 'Loading your schedule...'
  if (failed) return 'The schedule could not be fully loaded.'
  return incomplete ? 'More events have not loaded yet.' : 'Nothing planned. A little breathing room.'
}

function EventRows({ events }: { events: EventSummary[] }): ReactNode {
  return events.map((event) => <EventRow key={event.id} event={event} />)
}

function nameOf(day: string, today: string): string {
  if (day === today) return 'Today'
  return day === addDays(today, 1) ? 'Tomorrow' : formatLongDate(day, { weekday: 'long' })
}
