import { errorMessage } from '../lib/error-message.ts'
import { randomId } from '../lib/random-id.ts'
import type { DraftScope } from './draft-scope.ts'
import { isSearch } from './is-search.ts'
import type { MailMessage } from './message.ts'
import { ApiError, isListChanged } from './request.ts'
import { runWithConcurrency } from './run-with-concurrency.ts'
import type { MailPage, MailQuery, SourceError } from './source.ts'
import { UNIFIED_INBOX_ID, type UnifiedAccount, type UnifiedAccounts } from './unified-accounts.ts'

const MAX_CURSORS = 4
const MAX_EMPTY_PAGES = 32
const OVERLAP = 5
/** The state of an account that doesn't respond. */
export const UNAVAILABLE_STATE = 'unavailable'

export const NO_MAILBOX_LOADED = 'None of the connected mailboxes could load. Refresh or reconnect in account settings.'

/** The current position in a merged list. */
interface Cursor {
  /** The query of the list, as JSON. */
  options: string
  position: number
  queues: Queue[]
}

/** The messages of one account in a list. */
interface Queue {
  account: UnifiedAccount
  query: MailQuery
  /** Loaded, but not returned yet. */
  buffer: MailMessage[]
  /** The position of its next page, or null at the end. */
  next: number | null
  /** The `queryState` of its last page. */
  state?: string
  /** The account's `mailState` before the first page was loaded. */
  mailState?: string
  total: number | null
  /** The id of the last message that was loaded. */
  last?: string
  failed?: string
}

/** Merges the lists of several accounts by date, page by page. */
export class UnifiedPages {
  readonly #accounts: UnifiedAccounts
  readonly #pageSize: number
  #cursors = new Map<string, Cursor>()
  /** The accounts that the last list was missing or had a warning for. */
  readonly #incompleteAccounts = new Set<DraftScope>()
  /**
   * Incremented when an account starts to fail. This changes the combined state, so that the list is checked again
   * soon.
   */
  #gaps = 0
  /** The last known `mailState` of each account. */
  readonly #mailStates = new Map<DraftScope, string>()

  constructor(accounts: UnifiedAccounts, pageSize: number) {
    this.#accounts = accounts
    this.#pageSize = pageSize
  }

  /** Invalidates all lists, so that their next pages are rejected. */
  forget(): void {
    this.#cursors = new Map()
  }

  /** Returns the combined state of all accounts, updated with the given ones. */
  stateWith(mailStates: (string | undefined)[], gaps = this.#gaps): string {
    const states = this.#accounts.all.map(({ key, error }, index) => {
      const state = mailStates[index] ?? this.#mailStates.get(key)
      if (state !== undefined) this.#mailStates.set(key, state)
      return error === undefined ? state : UNAVAILABLE_STATE
    })
    return [...states, gaps].join('|')
  }

  async page({ position, queryState, rowsFirst: _, ...view }: MailQuery, signal?: AbortSignal): Promise<MailPage> {
    const cursors = this.#cursors
    const gaps = this.#gaps
    await this.#accounts.load(signal)
    const first = position === undefined
    const key = first || queryState === undefined ? randomId() : queryState
    const cursor = first ? this.#createCursor(view) : this.#resumeCursor(key, view, position)

    const items = await this.#takeRows(cursor, view.reverse, signal)
    const available = cursor.queues.filter(({ failed }) => failed === undefined)
    // In a folder of one account, the others may still work.
    if (cursor.queues.length && !available.length)
      throw new Error(cursor.queues.length === 1 ? cursor.queues[0]!.failed : NO_MAILBOX_LOADED)
    cursor.position += items.length
    cursors.set(key, cursor)
    if (cursors.size > MAX_CURSORS) cursors.delete(cursors.keys().next().value ?? '')

    const hasMore = available.some(({ buffer, next }) => buffer.length > 0 || next !== null)
    const sourceErrors = sourceErrorsOf(cursor.queues)
    this.#countGaps(cursor.queues)
    const total = sourceErrors.length ? null : sum(cursor.queues.map((queue) => queue.total))
    const mailStates = this.#accounts.all.map(
      ({ key }) => cursor.queues.find(({ account }) => account.key === key)?.mailState,
    )
    return {
      items,
      ...(first && { state: this.stateWith(mailStates, gaps) }),
      queryState: key,
      nextPosition: hasMore ? cursor.position : null,
      total,
      sourceErrors,
    }
  }

  #countGaps(queues: Queue[]): void {
    for (const { account, failed } of queues) {
      if ((failed ?? account.warning) === undefined) this.#incompleteAccounts.delete(account.key)
      else if (!this.#incompleteAccounts.has(account.key)) {
        this.#incompleteAccounts.add(account.key)
        this.#gaps++
      }
    }
  }

  #createCursor(view: MailQuery): Cursor {
    const queues = this.#accounts.all.flatMap((account): Queue[] => {
      const query = this.#queryFor(account, view)
      const { error } = account
      return query
        ? [{ account, query, buffer: [], next: error === undefined ? 0 : null, total: null, failed: error }]
        : []
    })
    return { options: JSON.stringify(view), position: 0, queues }
  }

  /** Returns a copy, so that the same page can be requested again if it fails or is canceled. */
  #resumeCursor(key: string, view: MailQuery, position: number): Cursor {
    const cursor = this.#cursors.get(key)
    if (!cursor || cursor.options !== JSON.stringify(view) || cursor.position !== position)
      throw new ApiError(409, 'UNIFIED_PAGE_CHANGED', 'The combined inbox changed. Refresh to continue.')
    return { ...cursor, queues: cursor.queues.map((queue) => ({ ...queue, buffer: [...queue.buffer] })) }
  }

  async #takeRows({ queues }: Cursor, oldestFirst: boolean, signal?: AbortSignal): Promise<MailMessage[]> {
    const rows: MailMessage[] = []
    while (rows.length < this.#pageSize) {
      const emptyQueues = queues.filter(({ buffer, next }) => !buffer.length && next !== null)
      if (emptyQueues.length) await runWithConcurrency(emptyQueues, (queue) => this.#fillBuffer(queue, signal))
      signal?.throwIfAborted()
      const [next] = queues.filter(({ buffer }) => buffer.length).sort(compareQueues(oldestFirst))
      const row = next?.buffer.shift()
      if (!row) break
      rows.push(row)
    }
    return rows
  }

  async #fillBuffer(queue: Queue, signal?: AbortSignal): Promise<void> {
    try {
      for (let pages = 0; queue.next !== null && !queue.buffer.length; pages++) {
        if (pages > MAX_EMPTY_PAGES) throw new Error('This mailbox has too many empty pages. Refresh to retry.')
        await this.#fetchPage(queue, queue.next, signal)
      }
    } catch (error) {
      // An expired sign-in only affects its own account.
      if (signal?.aborted || isListChanged(error)) throw error
      queue.failed = errorMessage(error, 'This mailbox could not load.')
      queue.next = null
    }
  }

  async #fetchPage(queue: Queue, position: number, signal?: AbortSignal): Promise<void> {
    const { account } = queue
    const { items, state: mailState = queue.mailState, ...page } = await this.#readPage(queue, position, signal)
    const { queryState, nextPosition, total } = page
    if (nextPosition !== null && nextPosition <= position) throw listChangedError()
    Object.assign(queue, {
      mailState,
      state: queryState,
      total,
      next: nextPosition,
      last: items.at(-1)?.id ?? queue.last,
    })
    queue.buffer.push(...items.map((item) => this.#accounts.message(account, item)))
  }

  async #readPage({ account, query, state, last }: Queue, position: number, signal?: AbortSignal): Promise<MailPage> {
    const read = (position: Partial<MailQuery>) => account.source.page({ ...query, ...position }, signal)
    if (state === undefined) return read({})
    try {
      return await read({ position, queryState: state })
    } catch (error) {
      if (!isListChanged(error)) throw error
    }
    // New mail can arrive between two requests. The next page then starts a few rows earlier, to find the row where the
    // list continues.
    const page = await read({ position: Math.max(1, position - OVERLAP) })
    const lastIndex = page.items.findIndex(({ id }) => id === last)
    if (lastIndex < 0) throw listChangedError()
    return { ...page, items: page.items.slice(lastIndex + 1) }
  }

  /** Returns the query for an account, or undefined if none of its folders are in the list. */
  #queryFor(account: UnifiedAccount, view: MailQuery): MailQuery | undefined {
    const inbox = account.boxes.find(({ role }) => role === 'inbox')?.id
    const accountFolderId = (id: string): string | undefined => {
      // An account whose folders could not be loaded stays in the list, so that its error is shown.
      if (id === UNIFIED_INBOX_ID) return inbox ?? (account.error === undefined ? undefined : '')
      const owner = this.#accounts.owner(id)
      return owner.account === account ? owner.id : undefined
    }
    const { mailboxId, ...search } = view.search
    const searchFolder = mailboxId ? accountFolderId(mailboxId) : ''
    const listFolder = isSearch(view.query, view.search) ? (inbox ?? '') : accountFolderId(view.mailboxId)
    if (searchFolder === undefined || listFolder === undefined) return undefined
    return { ...view, mailboxId: listFolder, search: searchFolder ? { ...search, mailboxId: searchFolder } : search }
  }
}

function listChangedError(): ApiError {
  return new ApiError(409, 'UNIFIED_PAGE_CHANGED', 'A mailbox changed while loading. Refresh the combined inbox.')
}

function compareQueues(oldestFirst: boolean): (one: Queue, other: Queue) => number {
  return (one, other) => {
    const difference = nextTime(other) - nextTime(one)
    return (oldestFirst ? -difference : difference) || one.account.key.localeCompare(other.account.key)
  }
}

function nextTime({ buffer }: Queue): number {
  return Date.parse(buffer[0]?.receivedAt ?? '') || 0
}

function sourceErrorsOf(queues: Queue[]): SourceError[] {
  const failures = queues.flatMap(({ account, failed }) =>
    failed === undefined ? [] : [{ name: account.name, message: failed }],
  )
  const warnings = queues.flatMap(({ account: { name, warning }, failed }) =>
    failed === undefined && warning ? [{ name, message: warning }] : [],
  )
  return [...failures, ...warnings]
}

function sum(totals: (number | null)[]): number | null {
  return totals.reduce((all, total) => (all === null || total === null ? null : all + total), 0)
}
