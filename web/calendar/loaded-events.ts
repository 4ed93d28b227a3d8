import type { CalendarSource } from '../api/calendar-source.ts'
import { pause } from '../lib/clock.ts'
import { messageOf } from '../lib/message-of.ts'
import { Store } from '../lib/store.ts'
import type { Calendar } from './calendar-store.ts'
import { type EventWindow, isComplete, loadEventWindow, type PageSource } from './event-windows.ts'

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
    let refreshes = calendar.state.refreshes
    this.effect(
      () => [calendar.state.refreshes],
      () => {
        if (calendar.state.refreshes !== refreshes) this.refresh()
        refreshes = calendar.state.refreshes
        return undefined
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

  /** Shows them as soon as something of them is there. */
  follow(windows: EventWindow[]): void {
    this.set({ reading: { windows } })
  }

  more = (): void => this.show(this.state.windows)

  refresh = (): void => {
    const { windows } = this.state
    const empty = windows.map((window) => ({ ...window, page: null }))
    this.set({ reading: windows.some(({ page }) => page) ? { windows: empty, instead: windows } : { windows: empty } })
  }

  #read(): () => void {
    const load = new AbortController()
    this.set({ loading: true, error: '' })
    this.#load(this.state.reading, load.signal).then(
      () => load.signal.aborted || this.set({ loading: false }),
      (error) => load.signal.aborted || this.set({ loading: false, error: messageOf(error, this.#failure) }),
    )
    return () => load.abort()
  }

  async #load({ windows, instead }: Reading, signal: AbortSignal): Promise<void> {
    const { source, workspace } = this.#calendar
    const { accountId, zone: timeZone, calendarId, query } = this.#calendar.state.place
    if (!source) return
    if (query) await pause(workspace.surroundings.clock, TYPING_PAUSE, signal)
    let read = windows
    let portions = 0
    const isEnough = () =>
      read.every(isComplete) ||
      (portions >= this.#portions && (!instead || read.every((window, index) => reaches(window, instead[index]!))))
    do {
      await loadEventWindow(this.#pages(source), accountId, read, { timeZone, calendarId, query }, signal, (more) => {
        read = more
        if (!instead) this.set({ windows: read })
      })
      portions++
    } while (!signal.aborted && !isEnough())
    if (instead && !signal.aborted) this.set({ windows: read })
  }
}

function reaches(window: EventWindow, { page: old }: EventWindow): boolean {
  if (isComplete(window) || !old) return true
  return old.nextPosition !== null && (window.page?.nextPosition ?? 0) >= old.nextPosition
}
