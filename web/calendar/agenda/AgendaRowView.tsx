/*
 * Draws one row of the agenda as a month heading, a single day, a run of quiet days, or a run
 * whose events are not there yet. The row brings only dates and a state, while a day's events and
 * tasks are looked up in the index. Except for month headings, rows carry `data-day` and
 * `data-end`, by which the scroll code finds the row that covers a date.
 */
import { addDays, formatLongDate } from '../../lib/calendar-dates.ts'
import { useStore } from '../../lib/use-store.ts'
import type { DayIndex } from '../loading/day-index.ts'
import { EmptyDay } from '../rows/EmptyDay.tsx'
import { EventRow } from '../rows/EventRow.tsx'
import { TaskRows } from '../rows/TaskRows.tsx'
import { useCalendar } from '../use-calendar.ts'
import { DayWeatherChip } from '../weather/DayWeatherChip.tsx'
import type { AgendaRow, AgendaWindowState } from './agenda-rows.ts'

interface AgendaRowProps {
  row: AgendaRow
  index: DayIndex
  today: string
}

/** Explains why a day may have more events than it shows. */
const STATE_TEXTS: Partial<Record<AgendaWindowState, string>> = {
  failed: 'These dates could not be fully loaded.',
  incomplete: 'More events have not loaded yet.',
  loading: 'Loading your schedule...',
}

export function AgendaRowView({ row, index, today }: AgendaRowProps) {
  const { kind, day, end, state } = row
  if (kind === 'month')
    return <h2 className="agenda-month">{formatLongDate(day, { month: 'long', year: 'numeric' })}</h2>
  // ISO dates sort as text, so a run counts as past only once its last day is before today.
  const classes = ['agenda-row', kind !== 'day' && 'run', end < today && 'past', day === today && 'today']
  return (
    <section
      className={classes.filter(Boolean).join(' ')}
      aria-label={formatLongDate(day)}
      data-day={day}
      data-end={end}
    >
      {kind === 'day' ? (
        <>
          <DateColumn day={day} today={today} />
          <DayItems row={row} index={index} />
        </>
      ) : kind === 'quiet' ? (
        <QuietDays first={day} last={end} />
      ) : (
        <>
          <span dir="auto">{rangeText(day, end)}</span>
          <span>{STATE_TEXTS[state]}</span>
        </>
      )}
    </section>
  )
}

/** Returns a range such as "Dec 24 – Dec 30", or a single day. */
export function rangeText(first: string, last: string): string {
  const format = (day: string) => formatLongDate(day, { month: 'short', day: 'numeric' })
  return first === last ? format(first) : `${format(first)} – ${format(last)}`
}

function DateColumn({ day, today }: { day: string; today: string }) {
  // With today at 2024-05-01, the keys are 2024-05-01, 2024-05-02 and 2024-04-30. Other days fall
  // back to their weekday.
  const relativeNames = { [today]: 'Today', [addDays(today, 1)]: 'Tomorrow', [addDays(today, -1)]: 'Yesterday' }
  return (
    <div className="agenda-date">
      <span>{relativeNames[day] ?? formatLongDate(day, { weekday: 'short' })}</span>
      <strong>{Number(day.slice(8))}</strong>
      <span>{formatLongDate(day, { month: 'short' })}</span>
    </div>
  )
}

/**
 * A day that is missing from the index has no items. It is called empty only in the state `ready`,
 * because otherwise events may still arrive.
 */
function DayItems({ row: { day, state }, index }: Pick<AgendaRowProps, 'row' | 'index'>) {
  const events = index.events.get(day) ?? []
  const tasks = index.tasks.get(day) ?? []
  return (
    <div className="agenda-items">
      <DayWeatherChip date={day} />
      {events.map((event) => (
        <EventRow key={event.id} event={event} day={day} />
      ))}
      <TaskRows tasks={tasks} />
      {state !== 'ready' && <p>{STATE_TEXTS[state]}</p>}
      {state === 'ready' && !events.length && !tasks.length && <EmptyDay day={day} />}
    </div>
  )
}

function QuietDays({ first, last }: { first: string; last: string }) {
  const calendar = useCalendar()
  const canAdd = useStore(calendar, () => calendar.canWriteEvents)
  // `until` leaves out one end, hence the 1: from 2024-04-28 to 2024-04-29 it gives 1, but the row
  // covers 2 days.
  const days = Temporal.PlainDate.from(first).until(last).days + 1
  const text = (
    <>
      <span dir="auto">{rangeText(first, last)}</span>
      <span>{days === 1 ? '1 quiet day' : `${days} quiet days`}</span>
    </>
  )
  // The button adds an event on the first day of the run, so it needs a calendar that can be
  // written to.
  if (!canAdd) return text
  return (
    <button
      type="button"
      className="quiet-days"
      aria-label={`Add event on ${formatLongDate(first)}`}
      onClick={() => calendar.openDialog({ kind: 'edit-event', date: first })}
    >
      {text}
      <span aria-hidden="true">+</span>
    </button>
  )
}
