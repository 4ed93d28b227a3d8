import { errorMessage } from '../lib/error-message.ts'
import { randomId } from '../lib/random-id.ts'
import type { DraftScope } from './draft-scope.ts'
import { isSearch } from './is-search.ts'
import type { MailMessage } from './message.ts'
import { ApiError, isListChanged } from './request.ts'
import { runWithConcurrency } from './run-with-concurrency.ts'
import type { MailPage, MailQuery, SourceError } from './source.ts'
import { UNIFIED_INBOX_ID, type UnifiedAccount, type UnifiedAccounts } from './unified-accounts.ts'

const MOST_CURSORS = 4
const MOST_EMPTY_PAGES = 32
const OVERLAP = 5
/** Stands for the state of an account that does not answer. */
export const UNAVAILABLE_STATE = 'unavailable'

export const NO_MAILBOX = 'None of the connected mailboxes could load. Refresh or reconnect in account settings.'

/** How far one merged list has been handed out. */
interface Cursor {
  /** The query that it belongs to. */
  options: string
  position: number
  queues: Queue[]
}

/** The part of one account in a list. */
interface Queue {
  account: UnifiedAccount
  query: MailQuery
  /** Fetched, but not handed out yet. */
  buffer: MailMessage[]
  /** Where its next page begins; null at its end. */
  next: number | null
  /** What its first page answered. */
  state?: string
  /** How the account's mail stood before that. */
  asOf?: string
  total: number | null
  /** The last message that was fetched. */
  last?: string
  failed?: string
}

/** Merges the lists of several accounts by date, page by page. */
export class UnifiedPages {
  readonly #accounts: UnifiedAccounts
  readonly #pageSize: number
  #cursors = new Map<string, Cursor>()
  /** The accounts that the last list lacked something of. */
  readonly #lacking = new Set<DraftScope>()
  /** Rises when an account begins to be missing. One lost request is no change of the mail, but worth another look. */
  #gaps = 0
  /** How the mail of each account stood when that was told last. */
  readonly #told = new Map<DraftScope, string>()

  constructor(accounts: UnifiedAccounts, pageSize: number) {
    this.#accounts = accounts
    this.#pageSize = pageSize
  }

  /** Ends all lists: their next pages are refused. */
  forget(): void {
    this.#cursors = new Map()
  }

  /** How all the mail stands, with what the accounts have just told of theirs. */
  stateWith(told: (string | undefined)[], gaps = this.#gaps): string {
    const states = this.#accounts.all.map(({ key, error }, index) => {
      const state = told[index] ?? this.#told.get(key)
      if (state !== undefined) this.#told.set(key, state)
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
    const cursor = first ? this.#begin(view) : this.#resume(key, view, position)

    const items = await this.#take(cursor, view.reverse, signal)
    const working = cursor.queues.filter(({ failed }) => failed === undefined)
    if (cursor.queues.length && !working.length) throw new Error(NO_MAILBOX)
    cursor.position += items.length
    cursors.set(key, cursor)
    if (cursors.size > MOST_CURSORS) cursors.delete(cursors.keys().next().value ?? '')

    const more = working.some(({ buffer, next }) => buffer.length > 0 || next !== null)
    const sourceErrors = errorsOf(cursor.queues)
    this.#noteGaps(cursor.queues)
    const total = sourceErrors.length ? null : sum(cursor.queues.map((queue) => queue.total))
    const told = this.#accounts.all.map(({ key }) => cursor.queues.find(({ account }) => account.key === key)?.asOf)
    return {
      items,
      ...(first && { state: this.stateWith(told, gaps) }),
      queryState: key,
      nextPosition: more ? cursor.position : null,
      total,
      sourceErrors,
    }
  }

  #noteGaps(queues: Queue[]): void {
    for (const { account, failed } of queues) {
      if ((failed ?? account.warning) === undefined) this.#lacking.delete(account.key)
      else if (!this.#lacking.has(account.key)) {
        this.#lacking.add(account.key)
        this.#gaps++
      }
    }
  }

  #begin(view: MailQuery): Cursor {
    const queues = this.#accounts.all.flatMap((account): Queue[] => {
      const query = this.#queryFor(account, view)
      const failed = account.error
      return query ? [{ account, query, buffer: [], next: failed === undefined ? 0 : null, total: null, failed }] : []
    })
    return { options: JSON.stringify(view), position: 0, queues }
  }

  /** A copy: when the page fails or is not wanted any more, the same page can be asked for again. */
  #resume(key: string, view: MailQuery, position: number): Cursor {
    const cursor = this.#cursors.get(key)
    if (!cursor || cursor.options !== JSON.stringify(view) || cursor.position !== position)
      throw new ApiError(409, 'UNIFIED_PAGE_CHANGED', 'The combined inbox changed. Refresh to continue.')
    return { ...cursor, queues: cursor.queues.map((queue) => ({ ...queue, buffer: [...queue.buffer] })) }
  }

  async #take({ queues }: Cursor, oldestFirst: boolean, signal?: AbortSignal): Promise<MailMessage[]> {
    const rows: MailMessage[] = []
    while (rows.length < this.#pageSize) {
      const drained = queues.filter(({ buffer, next }) => !buffer.length && next !== null)
      if (drained.length) await runWithConcurrency(drained, (queue) => this.#fill(queue, signal))
      signal?.throwIfAborted()
      const [next] = queues.filter(({ buffer }) => buffer.length).sort(byHead(oldestFirst))
      const row = next?.buffer.shift()
      if (!row) break
      rows.push(row)
    }
    return rows
  }

  async #fill(queue: Queue, signal?: AbortSignal): Promise<void> {
    try {
      for (let pages = 0; queue.next !== null && !queue.buffer.length; pages++) {
        if (pages > MOST_EMPTY_PAGES) throw new Error('This mailbox has too many empty pages. Refresh to retry.')
        await this.#fetch(queue, queue.next, signal)
      }
    } catch (error) {
      // A sign-in that has ended is the trouble of its account only.
      if (signal?.aborted || isListChanged(error)) throw error
      queue.failed = errorMessage(error, 'This mailbox could not load.')
      queue.next = null
    }
  }

  async #fetch(queue: Queue, position: number, signal?: AbortSignal): Promise<void> {
    const { account } = queue
    const { items, state: asOf = queue.asOf, ...page } = await this.#pageAt(queue, position, signal)
    const { queryState, nextPosition, total } = page
    if (nextPosition !== null && nextPosition <= position) throw changedMeanwhile()
    Object.assign(queue, { asOf, state: queryState, total, next: nextPosition, last: items.at(-1)?.id ?? queue.last })
    queue.buffer.push(...items.map((item) => this.#accounts.message(account, item)))
  }

  async #pageAt({ account, query, state, last }: Queue, position: number, signal?: AbortSignal): Promise<MailPage> {
    const read = (place: Partial<MailQuery>) => account.source.page({ ...query, ...place }, signal)
    if (state === undefined) return read({})
    try {
      return await read({ position, queryState: state })
    } catch (error) {
      if (!isListChanged(error)) throw error
    }
    // Where mail comes in all the time, a page that begins earlier shows where the list goes on.
    const page = await read({ position: Math.max(1, position - OVERLAP) })
    const known = page.items.findIndex(({ id }) => id === last)
    if (known < 0) throw changedMeanwhile()
    return { ...page, items: page.items.slice(known + 1) }
  }

  /** What the account is asked for; nothing when it has no part in the list. */
  #queryFor(account: UnifiedAccount, view: MailQuery): MailQuery | undefined {
    const inbox = account.boxes.find(({ role }) => role === 'inbox')?.id
    const folder = (id: string): string | undefined => {
      // An account without folders because it failed takes part, to be named.
      if (id === UNIFIED_INBOX_ID) return inbox ?? (account.error === undefined ? undefined : '')
      const owner = this.#accounts.owner(id)
      return owner.account === account ? owner.id : undefined
    }
    const { mailboxId, ...search } = view.search
    const searched = mailboxId ? folder(mailboxId) : ''
    const listed = isSearch(view.query, view.search) ? (inbox ?? '') : folder(view.mailboxId)
    if (searched === undefined || listed === undefined) return undefined
    return { ...view, mailboxId: listed, search: searched ? { ...search, mailboxId: searched } : search }
  }
}

function changedMeanwhile(): ApiError {
  return new ApiError(409, 'UNIFIED_PAGE_CHANGED', 'A mailbox changed while loading. Refresh the combined inbox.')
}

function byHead(oldestFirst: boolean): (one: Queue, other: Queue) => number {
  return (one, other) => {
    const later = headTime(other) - headTime(one)
    return (oldestFirst ? -later : later) || one.account.key.localeCompare(other.account.key)
  }
}

function headTime({ buffer }: Queue): number {
  return Date.parse(buffer[0]?.receivedAt ?? '') || 0
}

function errorsOf(queues: Queue[]): SourceError[] {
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
