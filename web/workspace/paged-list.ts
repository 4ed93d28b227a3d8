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
  /** Null or undefined if the server doesn't count the items. */
  total?: number | null
  /** Null until the first page is loaded. Rows that are shown before that are from the last visit. */
  position: ListPosition | null
  loading: boolean
  /** Whether the rows still belong to the previous list. */
  outdated: boolean
  loadingMore: boolean
  /** The error if the list or its next page could not be loaded. The rows are kept. */
  error: string
  /** The merged properties of all pages other than their rows. Later pages override earlier ones. */
  lastPage?: Page
}

interface ListOptions<Item, Page> {
  key?: RowKey<Item>
  /** Shown if the first page or a later one fails with an error without a message. */
  errorMessages: { first: string; more: string }
  /**
   * Called before rows are requested. The returned function adds the changes that were made in this page since then.
   */
  startTracking?(): (response: Page) => Page
  /**
   * Whether all rows have to be loaded again, because something that was missing from the entire list is available
   * again.
   */
  needsReload?(page: Page, before?: Page): boolean
}

export interface Listing<Page> {
  /** Identifies the list. */
  name: string
  /**
   * Loads the first page, or the page at a position. If the user is waiting for new rows, they may be returned without
   * details that can be loaded later.
   */
  page(from: { position?: number; queryState?: string }, signal?: AbortSignal, isUserWaiting?: boolean): Promise<Page>
}

/**
 * Returns a loaded page including the changes that were made in this page since it was requested. Null if the list has
 * changed on the server.
 */
type PageResult<Page> = (() => Page) | null

const PAGE_SIZE = 50
/** A list that has changed is loaded again up to this number of rows. */
const MAX_RELOADED_ROWS = 2000
/** If many rows are new, the list is loaded down to the old ones, but only up to this number of rows. */
const MAX_NEW_ROWS = 500
const MAX_WAIT_MS = 4000
const MAX_REMEMBERED_LISTS = 20
const MAX_PREFETCHED_PAGES = 3
/** If the list keeps changing, the next page starts this many rows earlier, to find where it continues. */
const OVERLAP = 5

const EMPTY_LIST = {
  rows: [],
  total: undefined,
  position: null,
  outdated: false,
  loadingMore: false,
  error: '',
  lastPage: undefined,
}

/**
 * A list that is loaded page by page while it can change on the server. Each row appears once and in the server's
 * order.
 */
export class PagedList<Item extends { id: string }, Page extends ListPage<Item> = ListPage<Item>> extends Store<
  ListState<Item, Page>
> {
  readonly #environment: Environment
  readonly #options: ListOptions<Item, Page>
  readonly #key: RowKey<Item>
  #listing: Listing<Page> | null = null
  #controller = new AbortController()
  #startLoading = () => {}
  /** The first pages of recently shown lists, by name. */
  readonly #firstPages = new Map<string, () => Page>()
  /** Pages that were loaded in advance, by their position. */
  readonly #prefetched = new Map<string, Promise<PageResult<Page>>>()
  #isPrefetching = false

  constructor(environment: Environment, options: ListOptions<Item, Page>) {
    super({ ...EMPTY_LIST, loading: true })
    this.#environment = environment
    this.#options = options
    this.#key = options.key ?? (({ id }) => id)
  }

  /**
   * Opens a list at the top. If it was open before, its old rows are shown until the new ones are loaded. With a delay
   * (while the user is typing a search), the rows of the previous list stay until then.
   */
  open(listing: Listing<Page>, delayMs = 0): void {
    this.close()
    const remembered = this.#firstPages.get(listing.name)?.()
    const previous = delayMs > 0 && this.state.rows.length > 0 ? { outdated: true, rows: this.state.rows } : undefined
    const fromMemory = remembered && {
      outdated: false,
      rows: remembered.items,
      total: remembered.total,
      lastPage: remembered,
    }
    this.set({ ...EMPTY_LIST, ...previous, ...fromMemory })
    this.set({ loading: true })
    this.#listing = listing
    const { signal } = this.#controller
    this.#startLoading = () => {
      this.#startLoading = () => {}
      this.#loadFirst(listing, signal, remembered === undefined)
    }
    if (delayMs === 0) this.#startLoading()
    else this.#environment.clock.after(delayMs, () => signal.aborted || this.#startLoading())
  }

  /** Loads a list immediately that is waiting for its delay. */
  openNow(): void {
    this.#startLoading()
  }

  /** Loads the list again from the top. */
  reopen = (): void => {
    if (this.#listing) this.open(this.#listing)
  }

  /** Closes the list. Responses that are still pending are ignored. */
  close(): void {
    this.#remember()
    this.#controller.abort()
    this.#controller = new AbortController()
    this.#startLoading = () => {}
    this.#listing = null
    this.#prefetched.clear()
  }

  /** Removes all rows, because the list was deleted or the user may no longer see it. */
  clear(): void {
    if (this.#listing) this.#firstPages.delete(this.#listing.name)
    this.set(EMPTY_LIST)
  }

  /** Loads the next page. */
  loadMore = async (): Promise<void> => {
    const { position, loadingMore, rows } = this.state
    if (!position || position.nextPosition === null || loadingMore) return
    this.set({ loadingMore: true, error: '' })
    const isCurrent = () => this.state.position === position
    try {
      const page = position.stale ? null : await this.#loadPage(position, rows.at(-1))
      this.#prefetched.delete(pageKey(position))
      if (!isCurrent()) return
      if (page) this.#appendPage(page())
      else await this.reload(rows.length + PAGE_SIZE, isCurrent)
    } catch (error) {
      if (isCurrent()) this.set({ error: errorMessage(error, this.#options.errorMessages.more), loadingMore: false })
    }
  }

  /** Loads the next pages in advance. */
  prefetch = async (): Promise<void> => {
    if (this.#isPrefetching) return
    this.#isPrefetching = true
    const { signal } = this.#controller
    let from: ListPosition | null = this.state.position
    let last = this.state.rows.at(-1)
    for (let pages = 0; from && from.nextPosition !== null && !from.stale && pages < MAX_PREFETCHED_PAGES; pages++) {
      // If this fails, the page is loaded again when the user gets there.
      const response: PageResult<Page> = await this.#loadPage(from, last).catch(() => null)
      const page = signal.aborted ? undefined : response?.()
      last = page?.items.at(-1)
      from = page ?? null
    }
    this.#isPrefetching = false
  }

  /** Merges a new first page into the loaded rows. Returns false if the list has changed otherwise meanwhile. */
  refresh = async (signal = this.#controller.signal): Promise<boolean> => {
    const { position } = this.state
    const isCurrent = () => !signal.aborted && this.state.position === position && !this.state.loadingMore
    if (!position || !isCurrent() || !this.#listing) return false
    const withLocalChanges = this.#startTracking()
    const response = await this.#listing.page({}, signal)
    if (!isCurrent()) return false

    if (this.#options.needsReload?.(response, this.state.lastPage))
      return this.reload(this.state.rows.length, isCurrent)
    const page = await this.#readDownToOldRows(response, isCurrent)
    if (!isCurrent()) return false
    const { rows, total } = this.state
    this.#show(mergeFirstPage(this.#key, { rows, total, position }, withLocalChanges(page)), page)
    return true
  }

  /** Loads more pages if the first one has only new rows. Otherwise, the old rows would be lost. */
  async #readDownToOldRows(firstPage: Page, isCurrent: () => boolean): Promise<Page> {
    // A conversation with a new message has the same key, but another id.
    const oldIds = new Set(this.state.rows.map(({ id }) => id))
    const hasOldRow = (items: Item[]) => items.some(({ id }) => oldIds.has(id))
    if (oldIds.size === 0 || hasOldRow(firstPage.items)) return firstPage
    return this.#readPages((items) => hasOldRow(items) || items.length >= MAX_NEW_ROWS, isCurrent, firstPage)
  }

  /** Loads changes by others, and a list that could not be loaded before. Failures are left to the next call. */
  sync = async (): Promise<void> => {
    const { position, loading, rows } = this.state
    const listing = this.#listing
    const isCurrent = () => this.#listing === listing
    if (!listing || loading) return
    try {
      if (position) await this.refresh()
      if (isCurrent() && (!position || this.state.position?.stale)) await this.reload(rows.length, isCurrent)
    } catch {
      // The rows stay. If they were removed meanwhile, load the list again to show the error.
      if (isCurrent() && !this.state.position && !this.state.error) this.reopen()
    }
  }

  /** Loads the given number of rows again. Returns false if the list has changed otherwise meanwhile. */
  async reload(length: number, isCurrent: () => boolean): Promise<boolean> {
    const withLocalChanges = this.#startTracking()
    const page = await this.#readPages((items) => items.length >= length, isCurrent)
    if (!isCurrent()) return false
    const { items, total, queryState, nextPosition } = withLocalChanges(page)
    // Only the first part of a very long list is loaded again. The rows below it are kept.
    const { rows } = this.state
    const last = nextPosition !== null && items.length < length ? items.at(-1) : undefined
    const end = last ? rows.findIndex((row) => this.#key(row) === this.#key(last)) : -1
    const allRows = end < 0 ? items : appendNewRows(this.#key, items, rows.slice(end + 1))
    const next = allRows.length > items.length ? allRows.length : nextPosition
    this.#show({ rows: allRows, total, position: { queryState, nextPosition: next } }, page)
    return true
  }

  #startTracking(): (response: Page) => Page {
    return this.#options.startTracking?.() ?? ((response) => response)
  }

  #remember(): void {
    const { lastPage, position, rows } = this.state
    if (!this.#listing || !lastPage || !position) return
    const { name } = this.#listing
    const page = { ...lastPage, items: rows.slice(0, PAGE_SIZE), total: this.state.total }
    const withLocalChanges = this.#startTracking()
    this.#firstPages.delete(name)
    this.#firstPages.set(name, () => withLocalChanges(page))
    if (this.#firstPages.size > MAX_REMEMBERED_LISTS)
      this.#firstPages.delete(this.#firstPages.keys().next().value ?? '')
  }

  #show({ rows, total, position }: LoadedRows<Item>, lastPage: Page): void {
    const loadedState = { loading: false, loadingMore: false, outdated: false, error: '' }
    this.set({ ...loadedState, rows: reuseEqualItems(this.state.rows, rows), total, position, lastPage })
  }

  async #loadFirst({ page }: Listing<Page>, signal: AbortSignal, isUserWaiting: boolean): Promise<void> {
    const withLocalChanges = this.#startTracking()
    try {
      const response = await page({}, signal, isUserWaiting)
      if (signal.aborted) return
      const { items, total, queryState, nextPosition } = withLocalChanges(response)
      this.#show({ rows: items, total, position: { queryState, nextPosition } }, response)
    } catch (error) {
      if (signal.aborted) return
      const { outdated, rows } = this.state
      const errorState = {
        error: errorMessage(error, this.#options.errorMessages.first),
        loading: false,
        outdated: false,
      }
      this.set({ ...errorState, rows: outdated ? [] : rows })
    }
  }

  #appendPage(page: Page): void {
    const { items, total, queryState, nextPosition } = page
    const rows = appendNewRows(this.#key, this.state.rows, items)
    // This is the last page, but rows are missing, so something has changed among the earlier ones.
    const isIncomplete = nextPosition === null && rows.length < Math.min(total ?? 0, MAX_RELOADED_ROWS)
    const position: ListPosition = isIncomplete
      ? { queryState, nextPosition: rows.length, stale: true }
      : { queryState, nextPosition }
    this.#show({ rows, total, position }, { ...this.state.lastPage, ...page })
  }

  /** Returns the page after the last row, or null if the list has changed too much on the server. */
  #loadPage(from: ListPosition, last: Item | undefined): Promise<PageResult<Page>> {
    const key = pageKey(from)
    const existing = this.#prefetched.get(key)
    if (existing) return existing
    const page = this.#requestPage(from, last)
    this.#prefetched.set(key, page)
    page.catch(() => this.#prefetched.delete(key))
    return page
  }

  async #requestPage(from: ListPosition, last: Item | undefined): Promise<PageResult<Page>> {
    const withLocalChanges = this.#startTracking()
    const response = await this.#readPageAfter(from, last, true)
    return response && (() => withLocalChanges(response))
  }

  async #readPageAfter(
    { nextPosition, queryState }: ListPosition,
    last?: Item,
    isUserWaiting = false,
  ): Promise<Page | null> {
    const { page } = this.#listing!
    const nullIfChanged = (error: unknown) => {
      if (!isListChanged(error)) throw error
      return null
    }
    const next = await page({ position: nextPosition ?? undefined, queryState }, undefined, isUserWaiting).catch(
      nullIfChanged,
    )
    if (next || !nextPosition || !last) return next
    const overlapping = await page({ position: Math.max(1, nextPosition - OVERLAP) }, undefined, isUserWaiting).catch(
      nullIfChanged,
    )
    return overlapping?.items.some((row) => this.#key(row) === this.#key(last)) ? overlapping : null
  }

  /** Loads pages until there are enough rows. If the list changes meanwhile, it waits and starts again. */
  async #readPages(
    isEnough: (items: Item[]) => boolean,
    isCurrent: () => boolean,
    firstPage?: Page,
    retryDelayMs = 1000,
  ): Promise<Page> {
    let page = firstPage ?? (await this.#listing!.page({}))
    for (let pages = 0; page.nextPosition !== null && !isEnough(page.items); pages++) {
      if (!isCurrent() || pages === MAX_RELOADED_ROWS / PAGE_SIZE) break
      const { items } = page
      const next = await this.#readPageAfter(page, items.at(-1))
      if (!next) {
        if (retryDelayMs > MAX_WAIT_MS) throw new Error(this.#options.errorMessages.more)
        await pause(this.#environment.clock, retryDelayMs, this.lifetime)
        return this.#readPages(isEnough, isCurrent, undefined, 2 * retryDelayMs)
      }
      page = { ...page, ...next, items: appendNewRows(this.#key, items, next.items) }
    }
    return page
  }
}

function pageKey({ queryState, nextPosition }: ListPosition): string {
  return `${nextPosition} ${queryState}`
}
