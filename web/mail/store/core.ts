import type { RefObject } from 'react'
import type { WritingOptions } from '../../../shared/mail/mail.ts'
import type { MailMessage } from '../../api/message.ts'
import type { MailPage, MailSource } from '../../api/source.ts'
import { remembered } from '../../lib/remembered.ts'
import { Store } from '../../lib/store.ts'
import type { Surroundings } from '../../lib/surroundings.ts'
import { PagedList } from '../../workspace/paged-list.ts'
import type { Workspace } from '../../workspace/workspace.ts'
import type { WaitingChange } from './change-queue.ts'
import type { FillingIn } from './conversations.ts'
import type { EarlyRead } from './read-on.ts'
import type { MailController } from './record.ts'
import { rowKey } from './row-order.ts'
import { type PendingChange, shownRows, withPending } from './shown-mail.ts'
import { viewKey, watchChanges } from './view.ts'

/** What the store touches of the page. */
export interface StorePage extends Surroundings {
  /** Tells when a reading or layout preference changed, here or in another tab. */
  onPreferences(run: () => void): () => void
  focusRow(id: string): void
  /** A message may be opened although that has brought the page down. */
  forgetCrash(thing: string): void
  /** Makes a change that may take away what the keyboard is on; it goes on beside that then. */
  keepPlace(change: () => void): void
}

/** The open message that was marked read and so left the list; its row stays while it is selected. */
interface KeptRow {
  message: MailMessage
  /** Where it stood. */
  index: number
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
  | 'selected'
  | 'mailOpen'
  | 'messageGone'
  | 'detailLoading'
  | 'detailError'
  | 'detailUnshowable'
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
  /** Why they could not load. */
  folderError: string
  kept: KeptRow | null
  pending: readonly PendingChange[]
  /** The selected message with its body. */
  opened?: MailMessage
  /** Rises to load the message again. */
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
  /** What stood beside the selected row when the list had that last. */
  neighbours?: { of: string; before?: string; after?: string }
  /** The way in which somebody goes from message to message; absent once one was chosen by itself. */
  direction?: 1 | -1
  early?: EarlyRead
  /** Messages were changed here since the list was compared with the server's. */
  changedHere = false
  /** The running load of the longer body. */
  endBodyLoad = () => {}
  /** The new folder that was asked for last, while no answer came. */
  unansweredFolder = ''
  /** Looks for changes of the mail at once; set while the store polls. */
  checkMail = () => {}
  /** Set by the reader and the shell. */
  readonly readerScroll: RefObject<HTMLElement | null> = { current: null }
  readonly searchInput: RefObject<HTMLInputElement | null> = { current: null }

  /** As the mail server has confirmed it. */
  readonly list: PagedList<MailMessage, MailPage>
  /** What waits to be sent. */
  readonly waiting: WaitingChange[] = []
  /** By the ids of rows: ends when what was asked of them last has come to wait there. */
  readonly beginning = new Map<string, Promise<void>>()
  fillingIn: FillingIn | undefined
  readonly #rows = remembered((listed: MailMessage[], _view: string, ..._seen: unknown[]) =>
    shownRows(listed, this.state, this.source),
  )
  readonly #opened = remembered(withPending<MailMessage | undefined>)

  constructor(workspace: Workspace, page: StorePage, state: MailState) {
    const { account, navigation, changes } = workspace
    const list = new PagedList<MailMessage, MailPage>(page, {
      key: rowKey,
      failures: { first: 'Mail could not load.', more: 'More mail could not load.' },
      watch: () => watchChanges(this),
      isMended: (answer, before) => errorsIn(answer) < errorsIn(before),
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

  /** Something runs that other such work must not meet: folders are managed, many messages changed. */
  get busy(): boolean {
    return this.workspace.changes.isBusy(ALONE)
  }

  /** The rows as the user sees them. */
  get rows(): MailMessage[] {
    const { kept, pending, selected, mailboxes } = this.state
    return this.#rows(this.list.state.rows, viewKey(this.state), kept, pending, selected, mailboxes, this.source)
  }

  /** The open message as the user sees it. */
  get opened(): MailMessage | undefined {
    const { opened, selected, pending, mailboxes } = this.state
    return this.#opened(opened?.id === selected ? opened : undefined, pending, mailboxes)
  }

  /** The same or, when it could not be opened, what the list knows of it. */
  get known(): MailMessage | undefined {
    const { selected, detailError } = this.state
    return this.opened ?? (detailError ? this.rows.find(({ id }) => id === selected) : undefined)
  }
}

export const ALONE = 'mail alone'

function errorsIn(page?: MailPage): number {
  return page?.sourceErrors?.length ?? 0
}
