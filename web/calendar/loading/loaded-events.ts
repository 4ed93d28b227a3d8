import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { pause } from '../../lib/clock.ts'
import { reuseIfEqual } from '../../lib/reuse-if-equal.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { Store } from '../../lib/store.ts'
import type { Calendar } from '../calendar-store.ts'
import { type EventMoveDraft, movedEvent } from '../event-move.ts'
import { ENTRY_BUDGET, type EventWindow, isComplete, loadEventWindow, type PageSource } from './event-windows.ts'

interface LoadedState {
  /** What is shown. */
  windows: EventWindow[]
  loading: boolean
  error: string
  reading: Reading
}

/** What is to be read next. Another object is another reading, which ends the one before. */
interface Reading {
  windows: EventWindow[]
  /** Shown until the new windows reach as far as these. */
  instead?: EventWindow[]
  /** Shown until there is as much of the first new window as will be read, and then for those that are still to come. */
  before?: EventWindow[]
  /** Those of `before` that are among the new ones count as read. */
  goesOn?: boolean
}

const TYPING_PAUSE = 250

/** The events that a view of the calendar shows. What is read again stays in sight until the new is there. */
export class LoadedEvents extends Store<LoadedState> {
  readonly #calendar: Calendar
  readonly #failure: string
  readonly #portions: number
  readonly #pages: (source: CalendarSource) => PageSource

  /** A view whose days must be whole reads several portions before somebody has to ask for more. */
  constructor(
    calendar: Calendar,
    windows: EventWindow[],
    failure: string,
    portions = 1,
    pages = (source: CalendarSource): PageSource => source,
  ) {
    super({ windows, loading: true, error: '', reading: { windows } }, calendar)
    this.#calendar = calendar
    this.#failure = failure
    this.#portions = portions
    this.#pages = pages
    this.effect(
      () => [calendar.state.moved],
      (moved) => {
        if (moved) this.#move(moved)
      },
    )
    const count = () => calendar.state.refreshes + calendar.state.changes
    let lastCount = count()
    this.effect(
      () => [count()],
      (newCount) => {
        if (newCount !== lastCount) this.refresh()
        lastCount = newCount
      },
    )
    this.effect(
      () => [this.state.reading],
      () => this.#read(),
    )
  }

  get complete(): boolean {
    return this.state.windows.every(isComplete)
  }

  /** Shows these windows at once, with what they hold already. */
  show(windows: EventWindow[]): void {
    this.set({ windows, reading: { windows } })
  }

  /** Shows them when the first of them is there. Days that are known already stay in sight until then. */
  follow(windows: EventWindow[]): void {
    const { windows: before, loading, error, reading } = this.state
    // What a refresh has not read anew yet may have changed.
    const isOld = (loading || error !== '') && !reading.goesOn
    this.set({ reading: { windows, before, goesOn: !isOld } })
  }

  more = (): void => this.show(this.state.windows)

  refresh = (): void => {
    const { windows, reading } = this.state
    const empty = reading.windows.map((window) => ({ ...window, page: null }))
    if (!empty.every((window, index) => coversSame(window, windows[index])))
      this.set({ reading: { windows: empty, before: windows } })
    else if (windows.some(({ page }) => page)) this.set({ reading: { windows: empty, instead: windows } })
    else this.show(empty)
  }

  #move(move: EventMoveDraft): void {
    const now = movedEvent(move)
    const windows = this.state.windows.map((window) => {
      const { page } = window
      const index = page ? page.items.indexOf(move.original) : -1
      return page && index >= 0 ? { ...window, page: { ...page, items: page.items.with(index, now) } } : window
    })
    this.set({ windows })
  }

  #read(): () => void {
    this.set({ loading: true, error: '' })
    return this.request(
      (signal) => this.#load(this.state.reading, signal),
      () => this.set({ loading: false }),
      (error) => this.set({ loading: false, error: errorMessage(error, this.#failure) }),
    )
  }

  async #load({ windows, instead, before = [], goesOn }: Reading, signal: AbortSignal): Promise<void> {
    const { source, workspace } = this.#calendar
    const { accountId, zone: timeZone, calendarId, query } = this.#calendar.state.place
    if (!source) return
    if (query) await pause(workspace.environment.clock, TYPING_PAUSE, signal)
    const pages = recognising(this.#pages(source), this.state.windows)
    const filters = { timeZone, calendarId, query }
    let read = windows
    const readOn = (from: EventWindow[]) => {
      read = from
      const progress = (more: EventWindow[]) => {
        read = more
        if (before.length > 0) this.#showAmong(read, before)
        else if (!instead) this.set({ windows: read })
      }
      return loadEventWindow(pages, accountId, from, filters, signal, progress, this.#portions * ENTRY_BUDGET)
    }
    const known = (window: EventWindow) => before.find((old) => coversSame(old, window)) ?? window
    await readOn(goesOn ? windows.map(known) : windows)
    while (!signal.aborted && instead && !read.every((window, index) => reaches(window, instead[index]!)))
      await readOn(read)
    if (!signal.aborted) this.set({ windows: read })
  }

  #showAmong(read: EventWindow[], before: EventWindow[]): void {
    const isFirstRead = isComplete(read[0]!) || read[1]?.page
    // What lies beside it comes as a whole.
    if (!isFirstRead || read[0] === this.state.windows[0]) return
    const known = (window: EventWindow) => before.find((old) => coversSame(old, window))
    this.set({ windows: read.map((window) => (reaches(window, known(window)) ? window : known(window)!)) })
  }
}

/** A refresh mostly brings what was there before. */
function recognising(source: PageSource, windows: EventWindow[]): PageSource {
  const items = windows.flatMap(({ page }) => (page ? [...page.items, ...page.tasks] : []))
  const known = new Map(items.map((item) => [item.id, item]))
  const recognise = <Item extends EventSummary>(item: Item) => reuseIfEqual(known.get(item.id) as Item | undefined, item)
  return {
    async list(...question) {
      const page = await source.list(...question)
      return { ...page, items: page.items.map(recognise), tasks: page.tasks.map(recognise) }
    },
  }
}

function coversSame(window: EventWindow, other: EventWindow | undefined): boolean {
  return window.after === other?.after && window.before === other.before
}

function reaches(window: EventWindow, known: EventWindow | undefined): boolean {
  const old = known?.page
  if (isComplete(window) || !old) return true
  return old.nextPosition !== null && (window.page?.nextPosition ?? 0) >= old.nextPosition
}
