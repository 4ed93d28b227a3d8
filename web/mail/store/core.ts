import type { RefObject } from 'react'
import type { WritingOptions } from '../../../shared/mail.ts'
import type { MailMessage } from '../../api/message.ts'
import type { MailSource } from '../../api/source.ts'
import { Store } from '../../lib/store.ts'
import type { Surroundings } from '../../lib/surroundings.ts'
import type { Workspace } from '../../workspace/workspace.ts'
import type { MailController } from './record.ts'

/** What the store touches of the page. */
export interface StorePage extends Surroundings {
  /** Tells when a reading or layout preference changed, here or in another tab. */
  onPreferences(run: () => void): () => void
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
  | 'checked'
  | 'bulkProgress'
  | 'bulkTagsOpen'
  | 'tagEditor'
  | 'replyOpen'
  | 'readingLayout'
  | 'density'
  | 'showMessageListTags'
  | 'showAllTags'
  | 'savedSearches'

export interface MailState extends Pick<MailController, RecordFields> {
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

/** The state of one mail workspace, and the work that follows its changes. */
export class StoreCore extends Store<MailState> {
  readonly workspace: Workspace
  readonly page: StorePage
  /** What was confirmed of each changed message, for list answers that were asked for earlier. */
  readonly confirmed = new Map<string, Partial<MailMessage>>()
  pending: PendingSelection | null = null
  /** Rises with each choice of the user; what was chosen for them then no longer counts. */
  selections = 0
  /** Only the folder list that was asked for last is taken. */
  folderReads = 0
  /** The running load of the longer body. */
  bodyLoad: AbortController | null = null
  /** Looks for changes of the mail at once; set while the store polls. */
  checkMail = () => {}
  /** Set by the reader and the shell. */
  readonly readerScroll: RefObject<HTMLElement | null> = { current: null }
  readonly searchInput: RefObject<HTMLInputElement | null> = { current: null }

  constructor(workspace: Workspace, page: StorePage, state: MailState) {
    const { account, navigation, changes } = workspace
    super(state, account, navigation, changes)
    this.workspace = workspace
    this.page = page
  }

  get source(): MailSource {
    return this.workspace.account.state.source
  }

  get writingOptions(): WritingOptions | undefined {
    return this.workspace.account.state.writingOptions
  }

  get isShown(): boolean {
    return this.workspace.navigation.state.section === 'mail'
  }

  /** One change of mail runs at a time. */
  get busy(): boolean {
    return this.workspace.changes.isBusy('mail')
  }
}
