import type { EventPage, EventRange, EventSummary } from '../../../shared/calendar/calendar.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { addDays, type DateRange, dateOf, midnight, shiftDateByView, viewRange } from '../../lib/calendar-dates.ts'

/** A range of days and the events that have been loaded for it. */
export interface EventWindow extends DateRange {
  /** All loaded pages merged into one, with the position of the next page. */
  page: EventPage | null
}

/** Returns the events of a range page by page. */
export type PageSource = Pick<CalendarSource, 'list'>

type Filters = Pick<EventRange, 'timeZone' | 'calendarId' | 'query'>

/** The number of entries to load per range until the user asks for more. */
export const BATCH_SIZE = 100
const AGENDA_WINDOW_DAYS = 31
const MAX_AGENDA_WINDOWS = 13
const MONTH_WINDOW_DAYS = 42

export function agendaWindow(date: string): EventWindow {
  return createWindow(date, AGENDA_WINDOW_DAYS)
}

export function initialAgendaWindows(date: string): EventWindow[] {
  return [-AGENDA_WINDOW_DAYS, 0, AGENDA_WINDOW_DAYS].map((days) => agendaWindow(addDays(date, days)))
}

/** Adds a range at one end. If there are too many, one is removed at the other end. */
export function extendAgendaWindows(windows: EventWindow[], direction: 1 | -1): EventWindow[] {
  if (direction === 1) return [...windows, agendaWindow(dateOf(windows.at(-1)!.before))].slice(-MAX_AGENDA_WINDOWS)
  return [agendaWindow(addDays(dateOf(windows[0]!.after), -AGENDA_WINDOW_DAYS)), ...windows].slice(
    0,
    MAX_AGENDA_WINDOWS,
  )
}

/** Returns the visible days, followed by the same number of days before and after them. The visible days load first. */
export function gridWindows(date: string, view: 'week' | 'three-day'): EventWindow[] {
  return [0, -1, 1].map((steps) => ({ ...viewRange(shiftDateByView(date, view, steps), view), page: null }))
}

/**
 * Returns the twelve weeks that the month view renders. `date` is the first visible day, three weeks after their start.
 */
export function monthWindows(date: string): EventWindow[] {
  return [-MONTH_WINDOW_DAYS / 2, MONTH_WINDOW_DAYS / 2].map((days) =>
    createWindow(addDays(date, days), MONTH_WINDOW_DAYS),
  )
}

export function isComplete({ page }: EventWindow): boolean {
  return page !== null && page.nextPosition === null
}

function createWindow(date: string, days: number): EventWindow {
  return { after: midnight(date), before: midnight(addDays(date, days)), page: null }
}

/** Continues to load all ranges that are incomplete. Calls `onProgress` after each page. */
export async function loadEventWindow(
  source: PageSource,
  accountId: string,
  windows: EventWindow[],
  filters: Filters,
  signal: AbortSignal,
  onProgress: (windows: EventWindow[]) => void,
  maxEntries = BATCH_SIZE,
): Promise<void> {
  let current = windows
  for (const index of windows.keys()) {
    let scanned = 0
    while (!isComplete(current[index]!) && scanned < maxEntries) {
      const window = current[index]!
      const { after, before, page: loaded } = window
      const position = loaded && { position: loaded.nextPosition ?? undefined, queryState: loaded.queryState }
      const page = await source.list(accountId, { ...filters, after, before, ...position }, signal)
      if (signal.aborted) return
      if (isRepeatedPage(page, loaded?.queryState))
        throw new Error('The server repeated an event page. Refresh this view.')
      scanned += page.scanned
      current = current.with(index, { ...window, page: loaded ? mergePages(loaded, page) : page })
      onProgress(current)
    }
  }
}

/** Whether the server has returned the same page again, although it announced more. */
export function isRepeatedPage(
  { nextPosition, scanned, queryState }: Pick<EventPage, 'nextPosition' | 'scanned' | 'queryState'>,
  previous: string | undefined,
): boolean {
  return nextPosition !== null && (scanned <= 0 || queryState === previous)
}

function mergePages(loaded: EventPage, page: EventPage): EventPage {
  return { ...page, items: mergeById(loaded.items, page.items), tasks: mergeById(loaded.tasks, page.tasks) }
}

/** Items that are returned again keep their position. */
function mergeById<Item extends EventSummary>(loaded: Item[], next: Item[]): Item[] {
  return [...new Map([...loaded, ...next].map((item) => [item.id, item])).values()]
}
