import { isListChanged } from '../api/request.ts'
import { pause } from '../lib/clock.ts'
import type { Environment } from '../lib/environment.ts'
import { errorMessage } from '../lib/error-message.ts'
import { Store } from '../lib/store.ts'
import {
  appendNewRows,
  type ListPage,
  type ListPosition,
  type LoadedRows,
  mergeFirstPage,
  type RowKey,
  reuseEqualItems,
} from './merge-first-page.ts'

interface ListState<Item, Page> {
  rows: Item[]
  /** Null or absent when nobody counts. */
  total?: number | null
  /** Null until the first page has come; rows that are there before that are those that were seen last. */
  position: ListPosition | null
  loading: boolean
  /** The rows are those of the list before, until this one has come. */
  outdated: boolean
  loadingMore: boolean
  /** Why the list, or more of it, could not load; the rows stay. */
  error: string
  /** What the pages have told beside their rows: the last word on each thing. */
  lastPage?: Page
}

interface ListOptions<Item, Page> {
  key?: RowKey<Item>
  /** What is said when nothing else tells why the first page, or another, could not load. */
  errorMessages: { first: string; more: string }
  /** Called when rows are asked for. What it gives puts into the answer what was changed here meanwhile. */
  watch?(): (answer: Page) => Page
  /** Something that was missing all over the list is back, so that all rows are asked for again. */
  needsReload?(answer: Page, before?: Page): boolean
}

export interface Listing<Page> {
  /** Two with the same name are the same list. */
  name: string
  /**
   * The first page, or the one that goes on where another ended. When somebody waits for rows that were not there
   * before, they may come without what can be filled in afterwards.
   */
  page(from: { position?: number; queryState?: string }, signal?: AbortSignal, awaited?: boolean): Promise<Page>
}

/** A page, with what was changed here since it was asked for; nothing when the list has changed on the server. */
type Answered<Page> = (() => Page) | null

const PAGE_SIZE = 50
/** A changed list is loaded again up to where it was, and one page further. */
const MOST_RELOADED = 2000
const LONGEST_WAIT = 4000
const MOST_SEEN = 20
const MOST_AHEAD = 3
/** Where a list goes on changing, the next page begins so many rows earlier, to show that it follows. */
const OVERLAP = 5

const NOTHING = {
  rows: [],
  total: undefined,
  position: null,
  outdated: false,
  loadingMore: false,
  error: '',
  answer: undefined,
}

/**
 * A list that a server gives page by page, and that changes meanwhile: every row appears once, in the server's order,
 * whatever came or went there.
 */
export class PagedList<Item extends { id: string }, Page extends ListPage<Item> = ListPage<Item>> extends Store<
  ListState<Item, Page>
> {
  readonly #environment: Environment
  readonly #options: ListOptions<Item, Page>
  readonly #key: RowKey<Item>
  #listing: Listing<Page> | null = null
  #shown = new AbortController()
  #begin = () => {}
  /** The first pages of the lists that were shown last. */
  readonly #seen = new Map<string, () => Page>()
  /** The pages that were asked for before the user arrived there, by where they begin. */
  readonly #ahead = new Map<string, Promise<Answered<Page>>>()
  #readingAhead = false

  constructor(environment: Environment, options: ListOptions<Item, Page>) {
    super({ ...NOTHING, loading: true })
    this.#environment = environment
    this.#options = options
    this.#key = options.key ?? (({ id }) => id)
  }

  /**
   * Shows a list from its beginning: at once what was seen of it before, then what the server says now. With a wait,
   * for words that are still being typed, the rows before stay until then.
   */
  open(listing: Listing<Page>, wait = 0): void {
    this.close()
    const seen = this.#seen.get(listing.name)?.()
    const before = wait > 0 && this.state.rows.length > 0 ? { outdated: true, rows: this.state.rows } : undefined
    const again = seen && { outdated: false, rows: seen.items, total: seen.total, answer: seen }
    this.set({ ...NOTHING, ...before, ...again })
    this.set({ loading: true })
    this.#listing = listing
    const { signal } = this.#shown
    this.#begin = () => {
      this.#begin = () => {}
      this.#loadFirst(listing, signal, seen === undefined)
    }
    if (wait === 0) this.#begin()
    else this.#environment.clock.after(wait, () => signal.aborted || this.#begin())
  }

  /** Asks at once for a list that waits. */
  openNow(): void {
    this.#begin()
  }

  /** Asks anew for the list, from its beginning. */
  reopen = (): void => {
    if (this.#listing) this.open(this.#listing)
  }

  /** What is still on its way for the list no longer reaches it. */
  close(): void {
    this.#remember()
    this.#shown.abort()
    this.#shown = new AbortController()
    this.#begin = () => {}
    this.#listing = null
    this.#ahead.clear()
  }

  /** Keeps nothing of the list: it is gone, or no longer for the user to see. */
  clear(): void {
    if (this.#listing) this.#seen.delete(this.#listing.name)
    this.set(NOTHING)
  }

  /** Loads the next page. */
  loadMore = async (): Promise<void> => {
    const { position, loadingMore, rows } = this.state
    if (!position || position.nextPosition === null || loadingMore) return
    this.set({ loadingMore: true, error: '' })
    const isShown = () => this.state.position === position
    try {
      const page = position.stale ? null : await this.#page(position, rows.at(-1))
      this.#ahead.delete(placeOf(position))
      if (!isShown()) return
      if (page) this.#add(page())
      else await this.reload(rows.length + PAGE_SIZE, isShown)
    } catch (error) {
      if (isShown()) this.set({ error: errorMessage(error, this.#options.errorMessages.more), loadingMore: false })
    }
  }

  /** Has the next pages ready before the user arrives there. */
  prefetch = async (): Promise<void> => {
    if (this.#readingAhead) return
    this.#readingAhead = true
    const { signal } = this.#shown
    let from: ListPosition | null = this.state.position
    let last = this.state.rows.at(-1)
    for (let pages = 0; from && from.nextPosition !== null && !from.stale && pages < MOST_AHEAD; pages++) {
      // What fails here is asked for again when it is wanted.
      const answer: Answered<Page> = await this.#page(from, last).catch(() => null)
      const page = signal.aborted ? undefined : answer?.()
      last = page?.items.at(-1)
      from = page ?? null
    }
    this.#readingAhead = false
  }

  /** Puts a fresh first page on the loaded rows. False when something else changed the list meanwhile. */
  refresh = async (signal = this.#shown.signal): Promise<boolean> => {
    const { position } = this.state
    const isShown = () => !signal.aborted && this.state.position === position && !this.state.loadingMore
    if (!position || !isShown() || !this.#listing) return false
    const correct = this.#watch()
    const answer = await this.#listing.page({}, signal)
    if (!isShown()) return false

    const { rows, total } = this.state
    if (this.#options.needsReload?.(answer, this.state.lastPage)) return this.reload(rows.length, isShown)
    this.#show(mergeFirstPage(this.#key, { rows, total, position }, correct(answer)), answer)
    return true
  }

  /** Brings in what others have changed, and a list that could not load. The next time does what fails. */
  sync = async (): Promise<void> => {
    const { position, loading, rows } = this.state
    const listing = this.#listing
    const isShown = () => this.#listing === listing
    if (!listing || loading) return
    try {
      if (position) await this.refresh()
      if (isShown() && (!position || this.state.position?.stale)) await this.reload(rows.length, isShown)
    } catch {
      // What is shown stays, unless it was taken away meanwhile: then it is said why.
      if (isShown() && !this.state.position && !this.state.error) this.reopen()
    }
  }

  /** Asks again for as many rows. False when the list changed meanwhile and did not take them. */
  async reload(length: number, isShown: () => boolean): Promise<boolean> {
    const correct = this.#watch()
    const page = await this.#read(length, isShown)
    if (!isShown()) return false
    const { items, total, queryState, nextPosition } = correct(page)
    // Of a very long list only the beginning is asked for again; the rows below it stay.
    const { rows } = this.state
    const last = nextPosition !== null && items.length < length ? items.at(-1) : undefined
    const end = last ? rows.findIndex((row) => this.#key(row) === this.#key(last)) : -1
    const all = end < 0 ? items : appendNewRows(this.#key, items, rows.slice(end + 1))
    const next = all.length > items.length ? all.length : nextPosition
    this.#show({ rows: all, total, position: { queryState, nextPosition: next } }, page)
    return true
  }

  #watch(): (answer: Page) => Page {
    return this.#options.watch?.() ?? ((answer) => answer)
  }

  #remember(): void {
    const { lastPage, position, rows } = this.state
    if (!this.#listing || !lastPage || !position) return
    const { name } = this.#listing
    const page = { ...lastPage, items: rows.slice(0, PAGE_SIZE), total: this.state.total }
    const correct = this.#watch()
    this.#seen.delete(name)
    this.#seen.set(name, () => correct(page))
    if (this.#seen.size > MOST_SEEN) this.#seen.delete(this.#seen.keys().next().value ?? '')
  }

  #show({ rows, total, position }: LoadedRows<Item>, lastPage: Page): void {
    const shown = { loading: false, loadingMore: false, outdated: false, error: '' }
    this.set({ ...shown, rows: reuseEqualItems(this.state.rows, rows), total, position, lastPage })
  }

  async #loadFirst({ page }: Listing<Page>, signal: AbortSignal, awaited: boolean): Promise<void> {
    const correct = this.#watch()
    try {
      const answer = await page({}, signal, awaited)
      if (signal.aborted) return
      const { items, total, queryState, nextPosition } = correct(answer)
      this.#show({ rows: items, total, position: { queryState, nextPosition } }, answer)
    } catch (error) {
      if (signal.aborted) return
      const { outdated, rows } = this.state
      const failed = { error: errorMessage(error, this.#options.errorMessages.first), loading: false, outdated: false }
      this.set({ ...failed, rows: outdated ? [] : rows })
    }
  }

  #add(page: Page): void {
    const { items, total, queryState, nextPosition } = page
    const rows = appendNewRows(this.#key, this.state.rows, items)
    // At the end, but not all there: something changed among the earlier rows without a trace.
    const lacksSome = nextPosition === null && rows.length < Math.min(total ?? 0, MOST_RELOADED)
    const position: ListPosition = lacksSome
      ? { queryState, nextPosition: rows.length, stale: true }
      : { queryState, nextPosition }
    this.#show({ rows, total, position }, { ...this.state.lastPage, ...page })
  }

  /** The page that begins there, after that row. Nothing when the list has changed too much on the server. */
  #page(from: ListPosition, last: Item | undefined): Promise<Answered<Page>> {
    const place = placeOf(from)
    const known = this.#ahead.get(place)
    if (known) return known
    const page = this.#ask(from, last)
    this.#ahead.set(place, page)
    page.catch(() => this.#ahead.delete(place))
    return page
  }

  async #ask(from: ListPosition, last: Item | undefined): Promise<Answered<Page>> {
    const correct = this.#watch()
    const answer = await this.#next(from, last, true)
    return answer && (() => correct(answer))
  }

  async #next({ nextPosition, queryState }: ListPosition, last?: Item, awaited = false): Promise<Page | null> {
    const { page } = this.#listing!
    const unlessChanged = (error: unknown) => {
      if (!isListChanged(error)) throw error
      return null
    }
    const next = await page({ position: nextPosition ?? undefined, queryState }, undefined, awaited).catch(
      unlessChanged,
    )
    if (next || !nextPosition || !last) return next
    const overlapping = await page({ position: Math.max(1, nextPosition - OVERLAP) }, undefined, awaited).catch(
      unlessChanged,
    )
    return overlapping?.items.some((row) => this.#key(row) === this.#key(last)) ? overlapping : null
  }

  /** All pages up to that length as one. When the list changes meanwhile, it waits for an end of that and begins anew. */
  async #read(length: number, isShown: () => boolean, wait = 1000): Promise<Page> {
    const listing = this.#listing!
    let page = await listing.page({})
    for (let pages = 0; page.nextPosition !== null && page.items.length < length; pages++) {
      if (!isShown() || pages === MOST_RELOADED / PAGE_SIZE) break
      const { items } = page
      const next = await this.#next(page, items.at(-1))
      if (!next) {
        if (wait > LONGEST_WAIT) throw new Error(this.#options.errorMessages.more)
        await pause(this.#environment.clock, wait, this.lifetime)
        return this.#read(length, isShown, 2 * wait)
      }
      page = { ...page, ...next, items: appendNewRows(this.#key, items, next.items) }
    }
    return page
  }
}

function placeOf({ queryState, nextPosition }: ListPosition): string {
  return `${nextPosition} ${queryState}`
}
