import { addDays, dateOf } from '../../lib/calendar-dates.ts'
import type { DayIndex } from '../loading/day-index.ts'
import { type EventWindow, isComplete } from '../loading/event-windows.ts'

/** Whether the events of a range have loaded. */
export type AgendaWindowState = 'failed' | 'loading' | 'ready' | 'incomplete'

export interface AgendaDay {
  day: string
  state: AgendaWindowState
  hasItems: boolean
}

export interface AgendaRow {
  kind: 'month' | 'day' | 'quiet' | 'unknown'
  day: string
  /** The last day, if the row combines several days. Otherwise the same as `day`. */
  end: string
  state: AgendaWindowState
}

interface LoadStatus {
  failed: boolean
  /** Whether the calendars have loaded. They determine which events are shown. */
  ready: boolean
  loading: boolean
}

/**
 * Combines consecutive days without events into one row, up to the end of the month. Days in `forced` always have their
 * own row.
 */
export function agendaRows(days: AgendaDay[], forced: Set<string>): AgendaRow[] {
  const rows: AgendaRow[] = []
  for (const { day, state, hasItems } of days) {
    if (rows.at(-1)?.day.slice(0, 7) !== day.slice(0, 7)) rows.push({ kind: 'month', day, end: day, state })
    const kind = hasItems || forced.has(day) ? 'day' : state === 'ready' ? 'quiet' : 'unknown'
    const last = rows.at(-1)!
    if (kind !== 'day' && last.kind === kind && last.state === state) last.end = day
    else rows.push({ kind, day, end: day, state })
  }
  return rows
}

export function agendaDays(windows: EventWindow[], { events, tasks }: DayIndex, status: LoadStatus): AgendaDay[] {
  return windows.flatMap((window) => {
    const state = windowState(window, status)
    const days: AgendaDay[] = []
    for (let day = dateOf(window.after); day < dateOf(window.before); day = addDays(day, 1))
      days.push({ day, state, hasItems: events.has(day) || tasks.has(day) })
    return days
  })
}

function windowState(window: EventWindow, { failed, ready, loading }: LoadStatus): AgendaWindowState {
  if (failed) return 'failed'
  if (!ready) return 'loading'
  if (isComplete(window)) return 'ready'
  return loading || !window.page ? 'loading' : 'incomplete'
}

/** Returns the nearest day with a match if a search has found nothing on the loaded days. */
export function nearestMatch(
  windows: EventWindow[],
  { allEvents, allTasks }: DayIndex,
  date: string,
): string | undefined {
  if (allEvents.length + allTasks.length > 0) return undefined
  const distance = (day: string) => Math.abs(Temporal.PlainDate.from(date).until(day).days)
  const days = windows.flatMap(({ page }) => page?.nearest ?? [])
  return days.sort((a, b) => distance(a) - distance(b))[0]
}
