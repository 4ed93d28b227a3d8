/*
 * Shows one day as a card with its remaining events, its tasks and a collapsed list of past
 * events. The events come from the index, are narrowed by the caller's includes and are then split
 * by isPast. If neither upcoming events nor tasks remain, the load status decides between an
 * explanation and the empty day, so a day isn't called empty while events may still be missing.
 */
import type { ReactNode } from 'react'
import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import { addDays, formatLongDate } from '../../lib/calendar-dates.ts'
import type { DayIndex } from '../loading/day-index.ts'
import { EmptyDay } from '../rows/EmptyDay.tsx'
import { EventRow } from '../rows/EventRow.tsx'
import { TaskRows } from '../rows/TaskRows.tsx'
import type { ScheduleStatus } from '../use-calendar.ts'
import { DayWeatherChip } from '../weather/DayWeatherChip.tsx'
import './day-card.css'

interface DayCardProps {
  day: string
  today: string
  index: DayIndex
  schedule: ScheduleStatus
  /** Returns false for events that are already shown next to the card. */
  includes?(event: EventSummary): boolean
  /** Past events are collapsed. */
  isPast?(event: EventSummary): boolean
}

/** The events and tasks of a day. */
export function DayCard({ day, today, index, schedule, includes = () => true, isPast = () => false }: DayCardProps) {
  // The index may have no entry for a day, which is treated like an empty list. Filtering before
  // the split keeps excluded events out of the count of finished ones too.
  const events = (index.events.get(day) ?? []).filter(includes)
  const tasks = index.tasks.get(day) ?? []
  const past = events.filter(isPast)
  // The complement of the past events, so each event is in exactly one of the two lists and isPast
  // runs once per event.
  const upcoming = events.filter((event) => !past.includes(event))
  // Past events don't prevent the empty state: a day with two finished events and nothing else
  // shows it above "Earlier today".
  return (
    <section className="day-card" aria-label={formatLongDate(day)}>
      <header>
        <h2>{dayName(day, today)}</h2>
        <span>
          <bdi>{formatLongDate(day, { month: 'short', day: 'numeric' })}</bdi>
        </span>
        <DayWeatherChip date={day} />
        {past.length > 0 && <small>{past.length} finished</small>}
      </header>
      <EventRows events={upcoming} day={day} />
      {!upcoming.length &&
        !tasks.length &&
        (isUncertain(schedule) ? <p>{scheduleText(schedule)}</p> : <EmptyDay day={day} />)}
      <TaskRows tasks={tasks} />
      {past.length > 0 && (
        <details>
          <summary>Earlier today</summary>
          <EventRows events={past} day={day} />
        </details>
      )}
    </section>
  )
}

/** Whether there may be more events than those that have loaded. */
export function isUncertain({ busy, failed, incomplete }: ScheduleStatus): boolean {
  return busy || failed || incomplete
}

/** Explains why there may be more events. */
export function scheduleText({ busy, failed }: ScheduleStatus): string {
  // Expects a status for which isUncertain is true, because the last text is also the fallback if
  // no flag is set. Loading takes precedence over an earlier failure.
  if (busy) return 'Loading your schedule...'
  return failed ? 'The schedule could not be fully loaded.' : 'More events have not loaded yet.'
}

function EventRows({ events, day }: { events: EventSummary[]; day: string }): ReactNode {
  return events.map((event) => <EventRow key={event.id} event={event} day={day} />)
}

function dayName(day: string, today: string): string {
  if (day === today) return 'Today'
  // Days other than today and tomorrow, including past ones, are named by their weekday.
  return day === addDays(today, 1) ? 'Tomorrow' : formatLongDate(day, { weekday: 'long' })
}
