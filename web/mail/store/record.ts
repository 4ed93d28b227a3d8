import type { RefObject } from 'react'
import type { MessageFilter, SearchCriteria } from '../../../shared/mail/mail.ts'
import type { MembershipAction } from '../../../shared/mail/organising.ts'
import type { DraftScope } from '../../api/draft-scope.ts'
import type { MailMessage } from '../../api/message.ts'
import type { DownloadLink, FolderAccount, FolderAction, MailFolder, SourceError } from '../../api/source.ts'
import type { MailtoFields } from '../../safe-html/mailto.ts'
import type { QuickReply, ReplyMode } from '../../workspace/hand-overs.ts'
import type { ListDensity, ReadingLayout } from '../preferences.ts'
import type { SavedSearch } from './saved-searches.ts'

/**
 * What the mail screens read and do. Every change gives a new record; its functions stay the same for the life of the
 * store and read the state when they run. Optional members are absent while nothing offers them.
 */
export interface MailController
  extends AccountFields,
    ViewFields,
    ReadingFields,
    ChangeFields,
    BulkFields,
    FolderFields,
    LayoutFields,
    SavedSearchFields,
    SampleFields,
    WritingFields {}

export type Flag = '$seen' | '$flagged'
export type RoleMove = 'archive' | 'trash' | 'junk' | 'inbox' | 'drafts'
export type BulkKind = 'read' | 'unread' | 'star' | 'unstar' | RoleMove

interface AccountFields {
  /** Real mail, not the sample mailbox. */
  live: boolean
  /** The account that owns the open message. */
  imageScope: DraftScope
  mailAccountId: string
  mailboxes: MailFolder[]
  /** In the combined inbox: how each account fares. */
  folderAccounts: FolderAccount[]
  sourceErrors: SourceError[]
}

interface ViewFields {
  /** Mail is the workspace in front. */
  isShown: boolean
  folder: string
  folderName: string
  filter: MessageFilter
  query: string
  searchCriteria: SearchCriteria
  searching: boolean
  /** Where the search looks, as text. */
  searchLocation: string
  reverse: boolean
  /** The list shows one row for each conversation. */
  grouped: boolean
  /** Two moments with the same key show the same list. */
  viewKey: string
  rows: MailMessage[]
  total?: number | null
  hasMore: boolean
  loading: boolean
  loadingMore: boolean
  /** The rows are those of the list before, until this one has come. */
  outdated: boolean
  error: string
  /** The global search input; the shell sets it. */
  searchInput: RefObject<HTMLInputElement | null>
  changeFolder(folderId: string): void
  setFilter(filter: MessageFilter): void
  setQuery(text: string): void
  setReverse(reverse: boolean): void
  applySearch(query: string, criteria: SearchCriteria): void
  /** Loads folders and list again, and keeps the selection. */
  retry(): void
  loadMore(): Promise<void>
  /** Has the next pages ready before the user arrives there. */
  readAhead(): void
  /** Searches for what was typed without waiting for more. */
  searchNow(): void
}

interface ReadingFields {
  selected: string | null
  /** Whether the user opened the selected message: a new list selects its first row without opening it. */
  mailOpen: boolean
  message?: MailMessage
  /** The same or, when it could not be opened, what the list knows of it: enough to move it away. */
  known?: MailMessage
  /** The open message has been deleted elsewhere. */
  messageGone: boolean
  detailLoading: boolean
  detailError: string
  /** It came, but cannot be shown. */
  detailUnshowable: boolean
  /** The longer body of a shortened message is loading. */
  bodyLoading: boolean
  bodyError: string
  /** The reader fills the mail workspace. */
  readerExpanded: boolean
  /** The reader's scrolling element; the reader sets it. */
  readerScroll: RefObject<HTMLElement | null>
  select(id: string, open?: boolean): void
  deselect(): void
  /** Leaves the opened message and goes back to its row. */
  closeReader(): void
  /** Opens the next message or the one before. `focused` is the row that the keyboard is on. */
  navigate(step: 1 | -1, focused?: string): void
  retryDetail(): void
  expandMessage(): void
  cancelBodyLoad(): void
  setReaderExpanded(expanded: boolean): void
  messageFolderName(message: MailMessage): string
  messageLabels(message: MailMessage): string[]
  /** The ids of the folders that hold it. */
  messageMemberships(message: MailMessage): string[]
}

interface ChangeFields {
  /** One change runs at a time. */
  actionBusy: boolean
  setFlag(keyword: Flag, value: boolean, id?: string): Promise<void>
  permittedFlag(message: MailMessage, keyword: string): boolean
  moveToRole(role: RoleMove, id?: string): Promise<void>
  canRoleMove(role: RoleMove, message?: MailMessage): boolean
  organizationEnabled: boolean
  organizationMailboxes: MailFolder[]
  /** Those of the open message's account. */
  messageMailboxes: MailFolder[]
  organize(kind: 'move' | 'add' | 'remove', targetId: string, sourceId?: string): Promise<void>
  setTag(keyword: string, value: boolean, id?: string): Promise<void>
  canTag(message: MailMessage): boolean
  canLabel(message: MailMessage): boolean
  /** The tag dialog is open, for one message or for all tags. */
  tagEditor: { messageId?: string } | null
  /** False closes it. */
  editTags(messageId?: string | false): void
}

/** The request that takes one confirmed change back, and where the row stood when the change began. */
export interface UndoChange {
  item: MailMessage
  inverse: ChangeRequest
  view: string
  index: number
}

export type ChangeRequest =
  | { member: 'flag' | 'tag'; action: { id: string; keyword: string; value: boolean; expectedValue: boolean } }
  | { member: 'membership'; action: MembershipAction }

interface BulkFields {
  checked: string[]
  checkedRows: MailMessage[]
  selectionEnabled: boolean
  /** `through` takes the rows between along. */
  toggleChecked(id: string, through?: boolean): void
  /** Checks every row, or none when all were checked. */
  selectLoaded(): void
  clearChecked(): void
  /** "3 of 12" while a bulk change runs. */
  bulkProgress: string
  bulkAction(kind: BulkKind): Promise<void>
  canBulk(kind: BulkKind): boolean
  bulkReadKind: 'read' | 'unread'
  bulkStarKind: 'star' | 'unstar'
  bulkOrganize(kind: 'move' | 'add', targetId: string): Promise<void>
  canBulkOrganize: boolean
  /** Why the checked rows cannot be moved or labelled together. */
  bulkOrganizeBlocked: string
  bulkOrganizeMailboxes: MailFolder[]
  bulkTag(keyword: string, value: boolean, ids: string[], append?: boolean): Promise<BulkTagResult>
  bulkTagsOpen: boolean
  openBulkTags(): void
  closeBulkTags(): void
  exportGroups: ExportGroup[]
}

export interface BulkTagResult {
  completed: number
  /** The ids that could not be confirmed. */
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
  /** `originKey` says which account of the combined inbox gets it. */
  createLabel(name: string, originKey?: DraftScope): Promise<string>
  manageMailbox(action: FolderAction): Promise<void>
}

interface LayoutFields {
  readingLayout: ReadingLayout
  density: ListDensity
  showMessageListTags: boolean
  showAllTags: boolean
}

interface SavedSearchFields {
  savedSearches: SavedSearch[]
  saveSearch(name: string, query: string, criteria: SearchCriteria): void
  removeSearch(id: string): void
}

interface SampleFields {
  /** A reply is being written under a sample message. */
  replyOpen: boolean
  setReplyOpen(open: boolean): void
  /** Puts the sample mailbox back as it was. */
  reset?(): void
}

/** What is written about the open message. */
interface WritingFields {
  replyEnabled: boolean
  composeEmailLink(fields: MailtoFields): void
  /** Answers the open message. */
  respond(mode: ReplyMode, quick?: QuickReply): void
  /** Opens the selected draft. */
  editDraft(): void
}
