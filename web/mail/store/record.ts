import type { RefObject } from 'react'
import type { IdentityCreateAction, IdentitySaveAction } from '../../../shared/identities.ts'
import type { MessageFilter, SearchCriteria, SenderIdentity, WritingOptions } from '../../../shared/mail.ts'
import type { MembershipAction } from '../../../shared/organising.ts'
import type { DraftScope } from '../../api/draft-scope.ts'
import type { MailMessage } from '../../api/message.ts'
import type {
  DownloadLink,
  FolderAccount,
  FolderAction,
  LiveSource,
  MailFolder,
  SourceError,
} from '../../api/source.ts'
import type { MailtoFields } from '../../safe-html/mailto.ts'
import type { ListDensity, ReadingLayout } from '../preferences.ts'
import type { SavedSearch } from '../search/saved-searches.ts'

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
    SourceFields,
    LayoutFields,
    SavedSearchFields,
    SampleFields,
    ComposingFields {}

export type Flag = '$seen' | '$flagged'
export type RoleMove = 'archive' | 'trash' | 'junk' | 'inbox'
export type BulkKind = 'read' | 'unread' | 'star' | 'unstar' | RoleMove

interface AccountFields {
  /** Tells live mail from the sample mailbox; it does not say that mail cannot be changed. */
  readOnly: boolean
  draftScope?: DraftScope
  /** The account that the other workspaces and the settings belong to. */
  workspaceScope?: DraftScope
  /** The account that owns the open message. */
  imageScope?: DraftScope
  accountName: string
  username: string
  mailAccountId: string
  mailboxes: MailFolder[]
  /** In the combined inbox: how each account fares. */
  folderAccounts: FolderAccount[]
  sourceErrors: SourceError[]
  writingOptions?: WritingOptions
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
}

interface ReadingFields {
  selected: string | null
  /** Whether the user opened the selected message: a new list selects its first row without opening it. */
  mailOpen: boolean
  message?: MailMessage
  detailLoading: boolean
  detailError: string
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
  navigate(step: 1 | -1): void
  retryDetail(): void
  expandMessage(): Promise<void>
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
  toggleChecked(id: string): void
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

/** Members of the source that screens call through the record. */
interface SourceFields {
  loadConversation?: LiveSource['conversation']
  loadInlineImage?: LiveSource['inlineImage']
  downloadOriginalMessage?: LiveSource['originalMessage']
  unsubscribeMessage?: LiveSource['unsubscribe']
  previewAttachment?: LiveSource['attachment']
  downloadAttachment?: LiveSource['attachmentDownload']
  tnefFiles?: LiveSource['tnefFiles']
  tnefFile?: LiveSource['tnefFile']
  quota?: LiveSource['quota']
  mailboxSharing?: LiveSource['mailboxSharing']
  /** The synced image permissions of one account. */
  imageTrustForScope(scope: DraftScope): LiveSource['imageTrust']
  /** The account sources behind the list: one, or all of the combined inbox. */
  accountSources: LiveSource[]
}

interface LayoutFields {
  readingLayout: ReadingLayout
  setReadingLayout(layout: ReadingLayout): boolean
  density: ListDensity
  setDensity(density: ListDensity): boolean
  showMessageListTags: boolean
  setShowMessageListTags(shown: boolean): boolean
  showAllTags: boolean
  setShowAllTags(shown: boolean): boolean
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

/** Writing mail: what the composer is opened on, and through which account it writes. */
interface ComposingFields extends ComposeState {
  setComposeOpen(open: boolean): void
  replyEnabled: boolean
  newDraft(): void
  composeTo(address: string): void
  composeEmailLink(fields: MailtoFields): void
  /** Throws when another message is being written. */
  composeWithAttachment(file: File, subject: string, body: string): void
  /** Answers the open message. */
  respond(mode: ReplyMode, quick?: QuickReply): void
  forward(): void
  /** Opens the selected draft. */
  editDraft(): void
  editScheduledDraft(source: LiveSource, id: string): Promise<void>
  /** Goes on with the message in another signed-in mailbox. */
  switchComposeAccount(key: DraftScope, identityId: string, draft: MailtoFields, notice?: string): Promise<void>
  otherSenders: OtherSenders[]

  composeScope?: DraftScope
  composeAccountName: string
  loadDraft?: LiveSource['loadDraft']
  saveDraft?: LiveSource['saveDraft']
  uploadDraftFile?: LiveSource['uploadDraftFile']
  downloadDraftAttachment?: LiveSource['attachment']
  sendDraft?: LiveSource['sendDraft']
  sendStatus?: LiveSource['sendStatus']
  /** The accounts whose scheduled mail can be listed and canceled. */
  scheduledSources: LiveSource[]

  refreshWritingOptions(): Promise<WritingOptions>
  /** Gives the sender as the server confirmed it. */
  createIdentity(action: IdentityCreateAction): Promise<SenderIdentity>
  saveIdentity(action: IdentitySaveAction): Promise<void>
}

export interface ComposeState {
  composeOpen: boolean
  draftIntent?: DraftIntent
  draftToEdit?: string
  /** The To address of a new message. */
  newRecipient: string
  mailtoDraft?: MailtoFields
  /** A file that another workspace hands to a new message. */
  preparedAttachment?: File
  /** The sender to begin with. */
  composeIdentity: string
  /** What the composer says when it was opened from another one. */
  composeNotice: string
}

export type ReplyMode = 'reply' | 'reply-all' | 'forward'

export interface DraftIntent {
  mode: ReplyMode
  message: MailMessage
  quick?: QuickReply
}

/** A reply that was begun under the message. */
export interface QuickReply {
  /** Names its text in the page's memory. */
  key: string
  body: string
  /** Send it as soon as it is ready. */
  send: boolean
}

/** The senders of another signed-in mailbox. */
export interface OtherSenders {
  key: DraftScope
  name: string
  username: string
  identities: Pick<SenderIdentity, 'id' | 'name' | 'email'>[]
}
