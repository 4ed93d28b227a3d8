import { addDays, formatLongDate } from '../../lib/calendar-dates.ts'
import type { DayIndex } from '../day-index.ts'
import { EventRow } from '../rows/EventRow.tsx'
import { TaskRows } from '../rows/TaskRows.tsx'
import type { AgendaRow, AgendaWindowState } from './agenda-model.ts'

interface AgendaRowProps {
  row: AgendaRow
  index: DayIndex
  today: string
}

const STATE_TEXTS: Record<AgendaWindowState, string> = {
  failed: 'These dates could not be fully loaded.',
  incomplete: 'More events have not loaded yet.',
  loading: 'Loading your schedule...',
  ready: 'Nothing planned. A little breathing room.',
}

export function AgendaRowView({ row, index, today }: AgendaRowProps) {
  const { kind, day, end, state } = row
  if (kind === 'month')
    return <h2 className="agenda-month">{formatLongDate(day, { month: 'long', year: 'numeric' })}</h2>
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
      ) : (
        <>
          <span>{rangeText(day, end)}</span>
          <span>{kind === 'quiet' ? quietText(day, end) : STATE_TEXTS[state]}</span>
        </>
      )}
    </section>
  )
}

/** "Dec 24 – Dec 30", or the one day. */
export function rangeText(first: string, last: string): string {
  const short = (day: string) => formatLongDate(day, { month: 'short', day: 'numeric' })
  return first === last ? short(first) : `${short(first)} – ${short(last)}`
}

function DateColumn({ day, today }: { day: string; today: string }) {
  const near = { [today]: 'Today', [addDays(today, 1)]: 'Tomorrow', [addDays(today, -1)]: 'Yesterday' }
  return (
    <div className="agenda-date">
      <span>{near[day] ?? formatLongDate(day, { weekday: 'short' })}</span>
      <strong>{Number(day.slice(8))}</strong>
      <span>{formatLongDate(day, { month: 'short' })}</span>
    </div>
  )
}

function DayItems({ row: { day, state }, index }: Pick<AgendaRowProps, 'row' | 'index'>) {
  const events = index.events.get(day) ?? []
  const tasks = index.tasks.get(day) ?? []
  const isEmpty = !events.length && !tasks.length
  return (
    <div className="agenda-items">
      {events.map((event) => (
        <EventRow key={event.id} event={event} />
      ))}
      <TaskRows tasks={tasks} />
      {(isEmpty || state !== 'ready') && <p>{STATE_TEXTS[state]}</p>}
    </div>
  )
}

function quietText(first: string, last: string): string {
  const days = Temporal.PlainDate.from(first).until(last).days + 1
  return days === 1 ? '1 quiet day' : `${days} quiet days`
}
