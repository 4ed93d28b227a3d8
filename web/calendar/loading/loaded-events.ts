import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { pause } from '../../lib/clock.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { reuseIfEqual } from '../../lib/reuse-if-equal.ts'
import { Store } from '../../lib/store.ts'
import type { Calendar } from '../calendar-store.ts'
import { type EventMoveDraft, movedEvent } from '../event-move.ts'
import { BATCH_SIZE, type EventWindow, isComplete, loadEventWindow, type PageSource } from './event-windows.ts'

interface LoadedState {
  /** The displayed ranges. */
  windows: EventWindow[]
  loading: boolean
  error: string
  plan: LoadPlan
}

/** What to load. Setting a new object cancels the current load. */
interface LoadPlan {
  windows: EventWindow[]
  /** The same ranges before a refresh. They stay visible until the new ones contain as many events. */
  staleWindows?: EventWindow[]
  /**
   * The ranges of the previous view. They stay visible until the first new range has loaded. After that, they stand in
   * for new ranges that are still loading.
   */
  previousWindows?: EventWindow[]
  /** Whether the previous ranges are up to date, so that those among the new ones don't load again. */
  reusesPrevious?: boolean
}

const SEARCH_DELAY_MS = 250

/** The events of a calendar view. During a refresh, the old events stay visible until the new ones have loaded. */
export class LoadedEvents extends Store<LoadedState> {
  readonly #calendar: Calendar
  readonly #fallbackError: string
  readonly #maxBatches: number
  readonly #toPageSource: (source: CalendarSource) => PageSource

  /**
   * `maxBatches` is the number of batches to load until the user asks for more. Views that should show complete days
   * load several.
   */
  constructor(
    calendar: Calendar,
    windows: EventWindow[],
    fallbackError: string,
    maxBatches = 1,
    toPageSource = (source: CalendarSource): PageSource => source,
  ) {
    super({ windows, loading: true, error: '', plan: { windows } }, calendar)
    this.#calendar = calendar
    this.#fallbackError = fallbackError
    this.#maxBatches = maxBatches
    this.#toPageSource = toPageSource
    this.effect(
      () => [calendar.state.savedMove],
      (savedMove) => {
        if (savedMove) this.#applyMove(savedMove)
      },
    )
    const count = () => calendar.state.reloadCount + calendar.state.changeCount
    let lastCount = count()
    this.effect(
      () => [count()],
      (newCount) => {
        if (newCount !== lastCount) this.refresh()
        lastCount = newCount
      },
    )
    this.effect(
      () => [this.state.plan],
      () => this.#startLoading(),
    )
  }

  get isComplete(): boolean {
    return this.state.windows.every(isComplete)
  }

  /** Whether the same events were loaded again automatically. Screen readers would announce that every minute. */
  get isAutoRefreshed(): boolean {
    return this.state.plan.staleWindows !== undefined && this.#calendar.state.isAutoRefreshed
  }

  /** Shows these ranges immediately, and loads what they are missing. */
  show(windows: EventWindow[]): void {
    this.set({ windows, plan: { windows } })
  }

  /** Shows these ranges once the first one has loaded. Days that are also among the previous ones stay visible. */
  showWhenLoaded(windows: EventWindow[]): void {
    const { windows: previousWindows, loading, error, plan } = this.state
    // Events may be outdated if a refresh hasn't finished or has failed.
    const isOutdated = (loading || error !== '') && !plan.reusesPrevious
    this.set({ plan: { windows, previousWindows, reusesPrevious: !isOutdated } })
  }

  loadMore = (): void => this.show(this.state.windows)

  refresh = (): void => {
    const { windows, plan } = this.state
    const empty = plan.windows.map((window) => ({ ...window, page: null }))
    if (!empty.every((window, index) => isSameRange(window, windows[index])))
      this.set({ plan: { windows: empty, previousWindows: windows } })
    else if (windows.some(({ page }) => page)) this.set({ plan: { windows: empty, staleWindows: windows } })
    else this.show(empty)
  }

  #applyMove(move: EventMoveDraft): void {
    const moved = movedEvent(move)
    const windows = this.state.windows.map((window) => {
      const { page } = window
      const index = page ? page.items.indexOf(move.original) : -1
      return page && index >= 0 ? { ...window, page: { ...page, items: page.items.with(index, moved) } } : window
    })
    this.set({ windows })
  }

  #startLoading(): () => void {
    this.set({ loading: true, error: '' })
    return this.request(
      (signal) => this.#load(this.state.plan, signal),
      () => this.set({ loading: false }),
      (error) => this.set({ loading: false, error: errorMessage(error, this.#fallbackError) }),
    )
  }

  async #load(
    { windows, staleWindows, previousWindows = [], reusesPrevious }: LoadPlan,
    signal: AbortSignal,
  ): Promise<void> {
    const { source, workspace } = this.#calendar
    const { accountId, zone, calendarId, query } = this.#calendar.state.selection
    if (!source) return
    if (query) await pause(workspace.environment.clock, SEARCH_DELAY_MS, signal)
    const pageSource = reuseItems(this.#toPageSource(source), this.state.windows)
    const filters = { timeZone: zone, calendarId, query }
    let current = windows
    const loadNext = (start: EventWindow[]) => {
      current = start
      const onProgress = (next: EventWindow[]) => {
        current = next
        if (previousWindows.length > 0) this.#showLoaded(current, previousWindows)
        else if (!staleWindows) this.set({ windows: current })
      }
      return loadEventWindow(pageSource, accountId, start, filters, signal, onProgress, this.#maxBatches * BATCH_SIZE)
    }
    const reusable = (window: EventWindow) => previousWindows.find((old) => isSameRange(old, window)) ?? window
    await loadNext(reusesPrevious ? windows.map(reusable) : windows)
    while (
      !signal.aborted &&
      staleWindows &&
      !current.every((window, index) => hasCaughtUp(window, staleWindows[index]!))
    )
      await loadNext(current)
    if (!signal.aborted) this.set({ windows: current })
  }

  #showLoaded(loaded: EventWindow[], previous: EventWindow[]): void {
    const isFirstRead = isComplete(loaded[0]!) || loaded[1]?.page
    // Once the first range is shown, all others are shown together at the end.
    if (!isFirstRead || loaded[0] === this.state.windows[0]) return
    const previousOf = (window: EventWindow) => previous.find((old) => isSameRange(old, window))
    this.set({
      windows: loaded.map((window) => (hasCaughtUp(window, previousOf(window)) ? window : previousOf(window)!)),
    })
  }
}

/** A refresh usually returns the same items. Reusing the old objects avoids rendering them again. */
function reuseItems(source: PageSource, windows: EventWindow[]): PageSource {
  const items = windows.flatMap(({ page }) => (page ? [...page.items, ...page.tasks] : []))
  const loadedItems = new Map(items.map((item) => [item.id, item]))
  const reuse = <Item extends EventSummary>(item: Item) =>
    reuseIfEqual(loadedItems.get(item.id) as Item | undefined, item)
  return {
    async list(...args) {
      const page = await source.list(...args)
      return { ...page, items: page.items.map(reuse), tasks: page.tasks.map(reuse) }
    },
  }
}

function isSameRange(window: EventWindow, other: EventWindow | undefined): boolean {
  return window.after === other?.after && window.before === other.before
}

function hasCaughtUp(window: EventWindow, previous: EventWindow | undefined): boolean {
  const oldPage = previous?.page
  if (isComplete(window) || !oldPage) return true
  return oldPage.nextPosition !== null && (window.page?.nextPosition ?? 0) >= oldPage.nextPosition
}
