import type { RefObject } from 'react'
import type { WritingOptions } from '../../../shared/mail.ts'
import type { MailMessage } from '../../api/message.ts'
import type { LiveSource, MailSource } from '../../api/source.ts'
import type { Clock } from '../../lib/clock.ts'
import type { ComposeState, MailController, OtherSenders } from './record.ts'

/** What the store touches of the page. */
export interface StorePage {
  clock: Clock
  visible(): boolean
  /** Tells when the user or the network comes back; the result ends it. */
  onReturn(run: () => void): () => void
  /** Tells when a reading or layout preference changed, here or in another tab. */
  onPreferences(run: () => void): () => void
  /** The sidebar lies over the list instead of beside it. */
  narrow(): boolean
  focusRow(id: string): void
}

/** Where a list stands on the server. */
export interface ListPosition {
  queryState: string
  nextPosition: number | null
  /** The rows no longer follow the server's list: before the next page, all of them are asked for again. */
  stale?: true
}

type RecordFields =
  | 'section'
  | 'folder'
  | 'filter'
  | 'query'
  | 'searchCriteria'
  | 'reverse'
  | 'grouped'
  | 'mailboxes'
  | 'folderAccounts'
  | 'rows'
  | 'total'
  | 'sourceErrors'
  | 'loading'
  | 'loadingMore'
  | 'error'
  | 'selected'
  | 'mailOpen'
  | 'detailLoading'
  | 'detailError'
  | 'bodyLoading'
  | 'bodyError'
  | 'readerExpanded'
  | 'actionBusy'
  | 'actionError'
  | 'notice'
  | 'toastAnchor'
  | 'undoEntry'
  | 'checked'
  | 'bulkProgress'
  | 'bulkTagsOpen'
  | 'tagEditor'
  | 'replyOpen'
  | 'readingLayout'
  | 'density'
  | 'showMessageListTags'
  | 'showAllTags'
  | 'sidebarShown'
  | 'sidebarCollapsed'
  | 'savedSearches'

export interface MailState extends Pick<MailController, RecordFields>, ComposeState {
  writingOptions?: WritingOptions
  /** The account that the composer writes with, where it is not the one that is shown. */
  composeSource?: LiveSource
  composeOptions?: WritingOptions
  otherSenders: OtherSenders[]
  /** Whether they are those of this source and since the last reload: a list is read only then. */
  foldersLoaded: boolean
  /** Absent until the first page of the view has come. */
  list: ListPosition | null
  /** The open message that was marked read and so left the list; its row stays while it is selected. */
  keptRow: string | null
  /** The selected message with its body. */
  opened?: MailMessage
  /** Rise to load again. */
  reloads: number
  detailReloads: number
  preferenceChanges: number
}

/** A message to select when the first page of its view arrives. */
interface PendingSelection {
  view: string
  id: string | null
}

interface Effect {
  inputs(): unknown[]
  run(): (() => void) | undefined
  last?: unknown[]
  end?: () => void
}

/** The state of one mail workspace, and the work that follows its changes. */
export class StoreCore {
  readonly page: StorePage
  source: MailSource
  state: MailState
  /** What was confirmed of each changed message, for list answers that were asked for earlier. */
  readonly confirmed = new Map<string, Partial<MailMessage>>()
  pending: PendingSelection | null = null
  /** Rises with each choice of the user; what was chosen for them then no longer counts. */
  selections = 0
  /** Only the folder list that was asked for last is taken. */
  folderReads = 0
  /** The running load of the longer body. */
  bodyLoad: AbortController | null = null
  cancelNotice = () => {}
  /** Looks for changes of the mail at once; set while the store polls. */
  checkMail = () => {}
  /** Ends with the store; a new one begins when it starts again. */
  lifetime = AbortSignal.abort()
  /** Set by the reader and the shell. */
  readonly readerScroll: RefObject<HTMLElement | null> = { current: null }
  readonly searchInput: RefObject<HTMLInputElement | null> = { current: null }
  #end = () => {}
  readonly #listeners = new Set<() => void>()
  readonly #effects: Effect[] = []
  #settling = false

  constructor(source: MailSource, page: StorePage, state: MailState) {
    this.source = source
    this.page = page
    this.state = state
  }

  set(changes: Partial<MailState>): void {
    this.state = { ...this.state, ...changes }
    if (this.#settling) return
    if (this.running) this.#settle()
    for (const listener of this.#listeners) listener()
  }

  /** Runs now and whenever one of the inputs changes; what `run` returns ends the run before. */
  effect(inputs: () => unknown[], run: () => (() => void) | undefined): void {
    this.#effects.push({ inputs, run })
  }

  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  get running(): boolean {
    return !this.lifetime.aborted
  }

  start(): void {
    const life = new AbortController()
    this.lifetime = life.signal
    this.#end = () => life.abort()
    this.set({})
  }

  stop(): void {
    this.#end()
    for (const effect of this.#effects) {
      effect.end?.()
      effect.end = undefined
      effect.last = undefined
    }
  }

  /** An effect may change the state, which may concern another. */
  #settle(): void {
    this.#settling = true
    try {
      for (let seen: MailState | undefined; seen !== this.state; ) {
        seen = this.state
        for (const effect of this.#effects) this.#follow(effect)
      }
    } finally {
      this.#settling = false
    }
  }

  #follow(effect: Effect): void {
    const inputs = effect.inputs()
    if (effect.last && inputs.every((input, index) => Object.is(input, effect.last?.[index]))) return
    effect.end?.()
    effect.last = inputs
    effect.end = effect.run()
  }
}
