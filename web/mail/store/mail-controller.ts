import type { RefObject } from 'react'
import type { MessageFilter, SearchCriteria } from '../../../shared/mail/mail.ts'
import type { MembershipAction } from '../../../shared/mail/organizing.ts'
import type { DraftScope } from '../../api/draft-scope.ts'
import type { MailMessage } from '../../api/message.ts'
import type { DownloadLink, FolderAccount, FolderAction, MailFolder, SourceError } from '../../api/source.ts'
import type { MailtoFields } from '../../safe-html/mailto.ts'
import type { QuickReply, ReplyMode } from '../../workspace/workspace-commands.ts'
import type { ListDensity, ReadingLayout } from '../preferences.ts'
import type { SavedSearch } from './saved-searches.ts'

/**
 * What the mail screens read and do. Each change creates a new object, but its functions stay the same while the store
 * exists, and read the state when they are called.
 */
export interface MailController
  extends ScreenState,
    AccountFields,
    ListFields,
    MessageFields,
    ChangeFields,
    BulkFields,
    FolderFields,
    SavedSearchFields,
    SampleFields,
    WritingFields {}

/** The part of the store's state that the screens read as it is. */
export interface ScreenState {
  folder: string
  filter: MessageFilter
  query: string
  searchCriteria: SearchCriteria
  /** Oldest first. */
  reverse: boolean
  /** The list shows one row for each conversation. */
  grouped: boolean
  mailboxes: MailFolder[]
  /** The accounts of the combined inbox, with their errors. */
  folderAccounts: FolderAccount[]
  savedSearches: SavedSearch[]

  /** The id of the selected message. */
  selected: string | null
  /** Whether the user has opened the selected message. A new list selects its first row without opening it. */
  mailOpen: boolean
  /** The open message has been deleted elsewhere. */
  messageGone: boolean
  detailLoading: boolean
  detailError: string
  /** The message was loaded, but cannot be shown. */
  detailUnshowable: boolean
  /** The rest of a truncated message is loading. */
  bodyLoading: boolean
  bodyError: string
  /** The reader fills the mail section. */
  readerExpanded: boolean
  /** A reply is being written under a sample message. */
  replyOpen: boolean

  /** The ids of the checked rows. */
  checked: string[]
  /** "3 of 12" while a bulk change runs. */
  bulkProgress: string
  bulkTagsOpen: boolean
  /** The open tag dialog, for one message or for all tags. */
  tagEditor: { messageId?: string } | null

  readingLayout: ReadingLayout
  density: ListDensity
  showMessageListTags: boolean
  showAllTags: boolean
}

export type Flag = '$seen' | '$flagged'
export type RoleMove = 'archive' | 'trash' | 'junk' | 'inbox' | 'drafts'
export type BulkKind = 'read' | 'unread' | 'star' | 'unstar' | RoleMove

interface AccountFields {
  /** Real mail, not the sample mailbox. */
  live: boolean
  /**
   * The `DraftScope` of the account that the open message belongs to. The reader uses the reading settings of that
   * account, for example whether images are loaded.
   */
  imageScope: DraftScope
  mailAccountId: string
  /** The accounts of the combined inbox whose mail could not load. */
  sourceErrors: SourceError[]
}

interface ListFields {
  /** Whether the mail section is visible, not the calendar or another one. */
  isShown: boolean
  folderName: string
  searching: boolean
  /** The name of the folder that is searched. */
  searchLocation: string
  /** Identifies the folder, search and filter that are shown. */
  viewKey: string
  rows: MailMessage[]
  total?: number | null
  hasMore: boolean
  loading: boolean
  loadingMore: boolean
  /** The rows belong to the previous list, until the new one has loaded. */
  outdated: boolean
  error: string
  /** Changes whenever mail may have changed on the server. */
  mailState?: string | undefined
  /** The global search field, set by the shell. */
  searchInput: RefObject<HTMLInputElement | null>
  changeFolder(folderId: string): void
  setFilter(filter: MessageFilter): void
  setQuery(text: string): void
  setReverse(reverse: boolean): void
  applySearch(query: string, criteria: SearchCriteria): void
  /** Reloads the folders and the list, and keeps the selection. */
  retry(): void
  loadMore(): Promise<void>
  /** Loads the next pages before the user reaches them. */
  readAhead(): void
  /** Searches immediately instead of waiting for the user to stop typing. */
  searchNow(): void
}

interface MessageFields {
  /** The open message with its body. */
  message?: MailMessage
  /** The open message or, if it could not load, its row in the list: enough to move or delete it. */
  selectedMessage?: MailMessage
  /** The reader's scrolling element, set by the reader. */
  readerScroll: RefObject<HTMLElement | null>
  select(id: string, open?: boolean): void
  deselect(): void
  /** Closes the open message and returns to its row. */
  closeReader(): void
  /** Opens the next or previous message. `focused` is the id of the row that has the focus. */
  navigate(step: 1 | -1, focused?: string): void
  /** Whether the list has a message before or after the open one. */
  hasNeighbor(step: 1 | -1): boolean
  retryDetail(): void
  expandMessage(): void
  cancelBodyLoad(): void
  setReaderExpanded(expanded: boolean): void
  messageFolderName(message: MailMessage): string
  messageLabels(message: MailMessage): string[]
  /** The ids of the folders that the message is in. */
  messageMemberships(message: MailMessage): string[]
}

interface ChangeFields {
  /** A change is running, and no other one may be started. */
  actionBusy: boolean
  setFlag(keyword: Flag, value: boolean, id?: string): Promise<void>
  permittedFlag(message: MailMessage, keyword: string): boolean
  moveToRole(role: RoleMove, id?: string): Promise<void>
  canRoleMove(role: RoleMove, message?: MailMessage): boolean
  organizationEnabled: boolean
  organizationMailboxes: MailFolder[]
  /** The folders of the account that the open message belongs to. */
  messageMailboxes: MailFolder[]
  organize(kind: 'move' | 'add' | 'remove', targetId: string, sourceId?: string): Promise<void>
  setTag(keyword: string, value: boolean, id?: string): Promise<void>
  canTag(message: MailMessage): boolean
  canLabel(message: MailMessage): boolean
  /** Opens the tag dialog for one message or for all tags; `false` closes it. */
  editTags(messageId?: string | false): void
}

/** The request that undoes a confirmed change, and the position that the row had in the list. */
export interface UndoChange {
  item: MailMessage
  inverse: ChangeRequest
  view: string
  index: number
}

/**
 * The change of one message that is requested from the mail server. `type` is also the name of the function of
 * `MailSource` that sends it.
 */
export type ChangeRequest =
  | { type: 'flag' | 'tag'; change: { id: string; keyword: string; value: boolean; expectedValue: boolean } }
  | { type: 'membership'; change: MembershipAction }

interface BulkFields {
  checkedRows: MailMessage[]
  selectionEnabled: boolean
  /** `through` also checks the rows between this one and the last one that was checked. */
  toggleChecked(id: string, through?: boolean): void
  /** Also checks the message that the user has opened if none was checked. */
  toggleAnotherChecked(id: string): void
  /** Checks all loaded rows, or unchecks them if all were checked. */
  selectLoaded(): void
  clearChecked(): void
  bulkAction(kind: BulkKind): Promise<void>
  canBulk(kind: BulkKind): boolean
  bulkReadKind: 'read' | 'unread'
  bulkStarKind: 'star' | 'unstar'
  bulkOrganize(kind: 'move' | 'add', targetId: string): Promise<void>
  canBulkOrganize: boolean
  /** Why the checked rows cannot be moved or labeled together. */
  bulkOrganizeBlocked: string
  bulkOrganizeMailboxes: MailFolder[]
  bulkTag(keyword: string, value: boolean, ids: string[], append?: boolean): Promise<BulkTagResult>
  openBulkTags(): void
  closeBulkTags(): void
  exportGroups: ExportGroup[]
}

export interface BulkTagResult {
  completed: number
  /** The ids of messages whose change could not be confirmed. */
  failed: string[]
}

export interface ExportGroup {
  key: string
  name: string
  count: number
  available: boolean
  prepare(signal?: AbortSignal): Promise<DownloadLink>
}

interface FolderFields {
  mailboxManagementEnabled: boolean
  /** Whether the mail server allows new folders at the top level of the account. */
  mayAddTopFolder(originKey?: DraftScope): boolean
  /** `originKey` selects the account in the combined inbox. */
  createLabel(name: string, originKey?: DraftScope): Promise<string>
  manageMailbox(action: FolderAction): Promise<void>
}

interface SavedSearchFields {
  saveSearch(name: string, query: string, criteria: SearchCriteria): void
  removeSearch(id: string): void
}

interface SampleFields {
  setReplyOpen(open: boolean): void
  /** Restores the sample mailbox. Undefined for real mail. */
  reset?(): void
}

/** Replying to the open message, and continuing drafts. */
interface WritingFields {
  draftsEnabled: boolean
  replyEnabled: boolean
  composeEmailLink(fields: MailtoFields): void
  /** Replies to the open message, or forwards it. */
  respond(mode: ReplyMode, quick?: QuickReply): void
  /** Called when the user answers the invitation in the open message. */
  noteResponse(): void
  /** Opens the selected draft. */
  editDraft(): void
}
