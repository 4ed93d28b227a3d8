import type { RefObject } from 'react'
import type { WritingOptions } from '../../../shared/mail/mail.ts'
import type { MailMessage } from '../../api/message.ts'
import type { MailPage, MailSource } from '../../api/source.ts'
import type { Environment } from '../../lib/environment.ts'
import { memoizeLast } from '../../lib/memoize-last.ts'
import { Store } from '../../lib/store.ts'
import { PagedList } from '../../workspace/paged-list.ts'
import type { Workspace } from '../../workspace/workspace.ts'
import type { QueuedChange } from './change-queue.ts'
import type { ConversationLoad } from './conversations.ts'
import type { ScreenState } from './mail-controller.ts'
import { applyPendingChanges, type PendingChange, visibleRows } from './pending-changes.ts'
import type { Prefetch } from './prefetch.ts'
import { rowKey } from './row-order.ts'
import { trackPageChanges, viewKey } from './view.ts'

/** The parts of the page that the store uses. Tests replace them. */
export interface StorePage extends Environment {
  /** Calls `run` when a reading or layout preference changes, here or in another tab. */
  onPreferences(run: () => void): () => void
  focusRow(id: string): void
  /** Allows opening a message again that has crashed the page. */
  forgetCrash(contentId: string): void
}

/** The open message after it was marked read in a list of unread mail. Its row stays until another one is selected. */
interface KeptRow {
  message: MailMessage
  /** Its position in the list. */
  index: number
}

export interface MailState extends ScreenState {
  /**
   * Whether the folders were loaded from the current source since the last reload. The list is loaded only after them.
   */
  foldersLoaded: boolean
  /** Why the folders could not load. */
  folderError: string
  kept: KeptRow | null
  pendingChanges: readonly PendingChange[]
  /** The selected message with its body. */
  opened?: MailMessage
  /** The id of the message that the user has last replied to or forwarded, or whose invitation they have answered. */
  respondedTo?: string
  /** Incremented to load the message again. */
  detailReloads: number
  preferenceChanges: number
}

/** A message to select when the first page of its view arrives. */
interface PendingSelection {
  view: string
  id: string | null
  /** Set if the message is a draft, which may have been replaced or sent. */
  draft?: MailMessage
  /** Set if its folder was renamed. Some IMAP servers, such as Courier, then change the ids of all messages in it. */
  row?: MailMessage
}

/** The state of the mail section. The modules beside this one add its effects and commands. */
export class StoreCore extends Store<MailState> {
  readonly workspace: Workspace
  readonly page: StorePage
  /**
   * The confirmed state of each changed message by id, to correct list responses that were requested before the change.
   */
  readonly confirmedChanges = new Map<string, Partial<MailMessage>>()
  pendingSelection: PendingSelection | null = null
  /** Incremented whenever the user selects a message. An automatic selection that was pending is then dropped. */
  selectionCount = 0
  /** Incremented with each request for the folders. */
  folderRequests = 0
  /** The request whose response is shown. Responses to earlier ones are outdated. */
  shownFolderRequest = 0
  /** The rows next to the selected one, kept for when it leaves the list. */
  neighbors?: { of: string; before?: string; after?: string }
  /** The direction in which the user goes through the messages. Undefined after selecting one directly. */
  direction?: 1 | -1
  prefetched?: Prefetch
  /** Whether this page has changed messages since the list was last compared with the server. */
  hasOwnChanges = false
  /** Cancels the request for the complete body. */
  abortBodyLoad = () => {}
  /** The last folder that was to be created, if its response never arrived. */
  unconfirmedFolder = ''
  /** Settles when the archive folders that are being created exist. */
  archiveCreation: Promise<void> = Promise.resolve()
  /** Checks for new mail immediately. Set while the store polls. */
  checkMail = () => {}
  /** Set by the reader and the shell. */
  readonly readerScroll: RefObject<HTMLElement | null> = { current: null }
  readonly searchInput: RefObject<HTMLInputElement | null> = { current: null }

  /** The list as the mail server has confirmed it. */
  readonly list: PagedList<MailMessage, MailPage>
  /** Changes that have not been sent yet. */
  readonly changeQueue: QueuedChange[] = []
  /** By row id: resolves when the latest change of the row has been added to the queue. */
  readonly startingChanges = new Map<string, Promise<void>>()
  conversationLoad: ConversationLoad | undefined
  readonly #rows = memoizeLast((loadedRows: MailMessage[], _view: string, ..._dependencies: unknown[]) =>
    visibleRows(loadedRows, this.state, this.source),
  )
  readonly #opened = memoizeLast(applyPendingChanges<MailMessage | undefined>)

  constructor(workspace: Workspace, page: StorePage, state: MailState) {
    const { account, navigation, changes } = workspace
    const list = new PagedList<MailMessage, MailPage>(page, {
      key: rowKey,
      errorMessages: { first: 'Mail could not load.', more: 'More mail could not load.' },
      startTracking: () => trackPageChanges(this),
      needsReload: (page, oldPage) => errorCount(page) < errorCount(oldPage),
    })
    super(state, account, navigation, changes, list)
    this.workspace = workspace
    this.page = page
    this.list = list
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

  /**
   * Whether work is running that must not overlap with similar work, such as managing folders or changing many
   * messages.
   */
  get isBusy(): boolean {
    return this.workspace.changes.isBusy(EXCLUSIVE)
  }

  /** The rows as the user sees them, including changes that are not confirmed yet. */
  get rows(): MailMessage[] {
    const { kept, pendingChanges, selected, tagEditor, mailboxes } = this.state
    const dependencies = [kept, pendingChanges, selected, tagEditor, mailboxes, this.source]
    return this.#rows(this.list.state.rows, viewKey(this.state), ...dependencies)
  }

  /** The open message as the user sees it, including changes that are not confirmed yet. */
  get opened(): MailMessage | undefined {
    const { opened, selected, pendingChanges, mailboxes } = this.state
    return this.#opened(opened?.id === selected ? opened : undefined, pendingChanges, mailboxes)
  }

  /** The open message or, if it could not load, its row in the list. */
  get selectedMessage(): MailMessage | undefined {
    const { selected, detailError } = this.state
    return this.opened ?? (detailError ? this.rows.find(({ id }) => id === selected) : undefined)
  }
}

export const EXCLUSIVE = 'exclusive mail change'

function errorCount(page?: MailPage): number {
  return page?.sourceErrors?.length ?? 0
}
