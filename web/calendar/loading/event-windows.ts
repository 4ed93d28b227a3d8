import type { EventPage, EventRange, EventSummary } from '../../../shared/calendar/calendar.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { addDays, type DateRange, dateOf, midnight, shiftDateByView, viewRange } from '../../lib/calendar-dates.ts'

/** A stretch of days, and what was read of it. */
export interface EventWindow extends DateRange {
  /** Everything so far, with the place where the next page begins. */
  page: EventPage | null
}

/** Answers what there is in a window, page by page. */
export type PageSource = Pick<CalendarSource, 'list'>

type Filters = Pick<EventRange, 'timeZone' | 'calendarId' | 'query'>

/** So many entries of a window are looked at before somebody asks for more. */
export const ENTRY_BUDGET = 100
const MONTH = 31
const MOST_MONTHS = 13
const HALF_SHEET = 42

export function agendaWindow(date: string): EventWindow {
  return windowOf(date, MONTH)
}

export function initialAgendaWindows(date: string): EventWindow[] {
  return [-MONTH, 0, MONTH].map((days) => agendaWindow(addDays(date, days)))
}

/** Adds a window at one end; the other end goes when there are too many. */
export function extendAgendaWindows(windows: EventWindow[], direction: 1 | -1): EventWindow[] {
  if (direction === 1) return [...windows, agendaWindow(dateOf(windows.at(-1)!.before))].slice(-MOST_MONTHS)
  return [agendaWindow(addDays(dateOf(windows[0]!.after), -MONTH)), ...windows].slice(0, MOST_MONTHS)
}

/** The days that a grid shows, and as many before and after them. What is in sight is read first. */
export function gridWindows(date: string, view: 'week' | 'three-day'): EventWindow[] {
  return [0, -1, 1].map((steps) => ({ ...viewRange(shiftDateByView(date, view, steps), view), page: null }))
}

/** The twelve weeks around the week that stands at the top of the month sheet. */
export function monthWindows(date: string): EventWindow[] {
  return [-HALF_SHEET / 2, HALF_SHEET / 2].map((days) => windowOf(addDays(date, days), HALF_SHEET))
}

export function isComplete({ page }: EventWindow): boolean {
  return page !== null && page.nextPosition === null
}

function windowOf(date: string, days: number): EventWindow {
  return { after: midnight(date), before: midnight(addDays(date, days)), page: null }
}

/** Reads on in every window that is not complete, and tells of each page. */
export async function loadEventWindow(
  source: PageSource,
  accountId: string,
  windows: EventWindow[],
  filters: Filters,
  signal: AbortSignal,
  onProgress: (windows: EventWindow[]) => void,
  budget = ENTRY_BUDGET,
): Promise<void> {
  let current = windows
  for (const index of windows.keys()) {
    let scanned = 0
    while (!isComplete(current[index]!) && scanned < budget) {
      const window = current[index]!
      const { after, before, page: known } = window
      const place = known && { position: known.nextPosition ?? undefined, queryState: known.queryState }
      const page = await source.list(accountId, { ...filters, after, before, ...place }, signal)
      if (signal.aborted) return
      if (standsStill(page, known?.queryState)) throw new Error('The server repeated an event page. Refresh this view.')
      scanned += page.scanned
      current = current.with(index, { ...window, page: known ? joined(known, page) : page })
      onProgress(current)
    }
  }
}

/** Whether a page ends where the one before did, though more is to come. */
export function standsStill(
  { nextPosition, scanned, queryState }: Pick<EventPage, 'nextPosition' | 'scanned' | 'queryState'>,
  previous: string | undefined,
): boolean {
  return nextPosition !== null && (scanned <= 0 || queryState === previous)
}

function joined(known: EventPage, page: EventPage): EventPage {
  return { ...page, items: byId(known.items, page.items), tasks: byId(known.tasks, page.tasks) }
}

/** What comes again takes the place that it had. */
function byId<Item extends EventSummary>(known: Item[], more: Item[]): Item[] {
  return [...new Map([...known, ...more].map((item) => [item.id, item])).values()]
}
