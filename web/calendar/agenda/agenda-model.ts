import { addDays, dateOf } from '../../lib/calendar-dates.ts'
import type { DayIndex } from '../loading/day-index.ts'
import { type EventWindow, isComplete } from '../loading/event-windows.ts'

/** How much of a stretch of days is known. */
export type AgendaWindowState = 'failed' | 'loading' | 'ready' | 'incomplete'

export interface AgendaDay {
  day: string
  state: AgendaWindowState
  hasItems: boolean
}

export interface AgendaRow {
  kind: 'month' | 'day' | 'quiet' | 'unknown'
  day: string
  /** The last day of a run; the same day for all others. */
  end: string
  state: AgendaWindowState
}

interface Progress {
  failed: boolean
  /** The calendars are there, so that it is known what is shown. */
  ready: boolean
  loading: boolean
}

/** Days without anything are told in one row, up to the end of their month; `forced` ones always have their own. */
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

export function agendaDays(windows: EventWindow[], { events, tasks }: DayIndex, progress: Progress): AgendaDay[] {
  return windows.flatMap((window) => {
    const state = stateOf(window, progress)
    const days: AgendaDay[] = []
    for (let day = dateOf(window.after); day < dateOf(window.before); day = addDays(day, 1))
      days.push({ day, state, hasItems: events.has(day) || tasks.has(day) })
    return days
  })
}

function stateOf(window: EventWindow, { failed, ready, loading }: Progress): AgendaWindowState {
  if (failed) return 'failed'
  if (!ready) return 'loading'
  if (isComplete(window)) return 'ready'
  return loading || !window.page ? 'loading' : 'incomplete'
}

/** The nearest day with a match, when a search has found nothing on all the days that are shown. */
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
