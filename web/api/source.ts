import type { ShareAction, ShareDetail, SharePeople, ShareResult } from '../../shared/accounts/sharing.ts'
import type {
  DraftRecord,
  DraftSaveInput,
  DraftUpload,
  SavedDraft,
  ScheduledCancelAction,
  ScheduledCancelResult,
  ScheduledPage,
  SendRequest,
  SendStatus,
} from '../../shared/mail/drafts.ts'
import type { IdentityActionResult, IdentityCreateAction, IdentitySaveAction } from '../../shared/mail/identities.ts'
import type {
  InlineImage,
  Mailbox,
  MessageFilter,
  QuotaItem,
  SearchCriteria,
  TnefFile,
  WritingOptions,
} from '../../shared/mail/mail.ts'
import type { ExportScope } from '../../shared/mail/mail-transfer.ts'
import type {
  ImageTrustAction,
  ImageTrustDocument,
  KeywordAction,
  MailboxAction,
  MailboxActionResult,
  MembershipAction,
  MessageActionOutcome,
  TagCatalogAction,
  TagCatalogDocument,
} from '../../shared/mail/organizing.ts'
import type { MailTemplateAction, MailTemplateLibrary, MailTemplateResult } from '../../shared/mail/templates.ts'
import type { CalendarSource } from './calendar-source.ts'
import type { ContactsSource } from './contacts-source.ts'
import type { DraftScope } from './draft-scope.ts'
import type { FilesSource } from './files-source.ts'
import type { MailImportMembers } from './mail-import.ts'
import type { AutomaticReplyMembers, RuleMembers } from './mail-rules.ts'
import type { MeetingMembers } from './meetings.ts'
import type { MailMessage, RowConversation } from './message.ts'

/**
 * The page's only access to mail: of one account, of several accounts together, or of the sample mailbox. A feature is
 * available if its member is defined.
 */
export type MailSource = LiveSource | SampleSource

interface SourceMembers extends ReadingMembers, OrganizingMembers, WritingMembers, TransferMembers {
  accountName: string
  username: string
  /** The contacts, calendars and files of the same sign-in. */
  contacts?: ContactsSource
  calendar?: CalendarSource
  files?: FilesSource
  meetings?: MeetingMembers
}

/** The mail of one account, or of all signed-in accounts if `unified` is defined. */
export interface LiveSource extends SourceMembers {
  mode: 'live'
  draftScope: DraftScope
  accountId: string
  /** All signed-in mail accounts, if there are several. */
  peers?: Peer[]
  /** If this account belongs to somebody else, the user's own one of the same sign-in, unless it can't have drafts. */
  ownAccount?: LiveSource
  unified?: UnifiedMembers
}

/** Sample mail for trying out Tavro. All changes stay in memory. */
export interface SampleSource extends SourceMembers {
  mode: 'demo'
  /** Resets the sample mailbox. */
  reset(): void
  inMailbox(message: MailMessage, folderId: string): boolean
}

export interface Peer {
  key: DraftScope
  name: string
  username: string
  source: LiveSource
}

interface ReadingMembers {
  /** Returns a text that changes whenever the account's mail changes. */
  mailState?(signal?: AbortSignal): Promise<string>
  mailboxes(signal?: AbortSignal): Promise<MailFolder[]>
  /**
   * Whether the folders or their contents have changed since `mailboxes` was called, according to the last `mailState`.
   */
  foldersChanged?(): boolean
  page(query: MailQuery, signal?: AbortSignal): Promise<MailPage>
  /**
   * Loads the other messages of the conversations that are still pending. Deleted conversations have no `threadSize`.
   */
  conversations?(rows: MailMessage[], mailboxId: string, signal?: AbortSignal): Promise<RowConversation[]>
  /** Lists all mail, newest first. */
  tagPage?(position: number, signal?: AbortSignal): Promise<MailPage>
  message(id: string, signal?: AbortSignal, preview?: 'standard' | 'expanded'): Promise<MailMessage>
  conversation?(id: string, position?: number, state?: string, signal?: AbortSignal): Promise<MailConversationPage>
  inlineImage?(id: string, partId: string, signal?: AbortSignal): Promise<InlineImage>
  /** Loads an attachment into the page for a preview. */
  attachment?(id: string, partId: string, signal?: AbortSignal): Promise<FetchedFile>
  /** Prepares a link for the browser's own download manager. */
  attachmentDownload?(id: string, partId: string, signal?: AbortSignal): Promise<DownloadLink>
  originalMessage?(id: string, signal?: AbortSignal): Promise<DownloadLink>
  /** Returns the files in an Outlook attachment (winmail.dat). */
  tnefFiles?(id: string, partId: string, signal?: AbortSignal): Promise<TnefFile[]>
  tnefFile?(id: string, partId: string, index: number, signal?: AbortSignal): Promise<FetchedFile>
  unsubscribe?(id: string): Promise<{ status: 'requested'; host: string }>
  writingOptions?(signal?: AbortSignal): Promise<WritingOptions>
  /** Returns what `writingOptions` has returned last, if it was called before. */
  lastWritingOptions?(): WritingOptions | undefined
  quota?(signal?: AbortSignal): Promise<{ items: QuotaItem[] }>
}

interface OrganizingMembers {
  /** Each message may occur only once, and has its own outcome. */
  flag?(actions: KeywordAction[]): Promise<MessageActionOutcome[]>
  tag?(actions: KeywordAction[]): Promise<MessageActionOutcome[]>
  membership?(actions: MembershipAction[]): Promise<MessageActionOutcome[]>
  manageMailbox?(action: FolderAction): Promise<MailboxActionResult>
  mailboxSharing?: {
    load(id: string, signal?: AbortSignal): Promise<ShareDetail>
    people(id: string, query: string, signal?: AbortSignal): Promise<SharePeople>
    save(action: ShareAction): Promise<ShareResult>
  }
  tagCatalogSync?: SyncedDocument<TagCatalogDocument, TagCatalogAction>
  imageTrust?: SyncedDocument<ImageTrustDocument, ImageTrustAction>
  rules?: RuleMembers
  automaticReplies?: AutomaticReplyMembers
}

interface WritingMembers {
  loadDraft?(id: string, signal?: AbortSignal): Promise<DraftRecord>
  /** Loads a draft that another device may have saved again. */
  loadCurrentDraft?(draftId: string): Promise<DraftRecord>
  saveDraft?(draft: DraftSaveInput): Promise<SavedDraft>
  uploadDraftFile?(file: File, signal?: AbortSignal, onProgress?: (bytes: number) => void): Promise<DraftUpload>
  sendDraft?(request: SendRequest): Promise<SendStatus>
  sendStatus?(request: SendRequest): Promise<SendStatus>
  scheduled?(query: ScheduledQuery, signal?: AbortSignal): Promise<ScheduledPage>
  cancelScheduled?(action: ScheduledCancelAction): Promise<ScheduledCancelResult>
  templates?: TemplateMembers
  createIdentity?(action: IdentityCreateAction): Promise<IdentityActionResult>
  saveIdentity?(action: IdentitySaveAction): Promise<IdentityActionResult>
}

/** Message templates. The Tavro server stores them itself. */
export interface TemplateMembers {
  list(signal?: AbortSignal): Promise<MailTemplateLibrary>
  act(action: MailTemplateAction): Promise<MailTemplateResult>
}

export interface ScheduledQuery {
  status: 'pending' | 'canceled'
  position?: number
  /** From the previous page. */
  queryState?: string
}

interface TransferMembers {
  exportMessages?(ids: string[], signal?: AbortSignal): Promise<DownloadLink>
  exportScope?(scope: ExportScope, signal?: AbortSignal): Promise<PreparedExport>
  mailImport?: MailImportMembers
}

export interface PreparedExport extends DownloadLink {
  /** The number of messages in the archive. */
  count: number
}

/** A setting that the mail server stores for all devices. */
interface SyncedDocument<Document, Action> {
  writable: boolean
  read(signal?: AbortSignal): Promise<Document>
  save(action: Action): Promise<Document>
}

/** Additional members of the combined inbox. Its message, conversation and folder ids include the account. */
interface UnifiedMembers {
  defaultSource: LiveSource
  sources: LiveSource[]
  /** Throws if the account no longer exists. */
  owner(id: string): { source: LiveSource; id: string }
  /** Returns a message with the ids that it has in its own account. */
  ownMessage(message: MailMessage): MailMessage
  inMailbox(message: MailMessage, folderId: string): boolean
  folderAccounts(): FolderAccount[]
  /**
   * Returns the account to write new messages in: the open one or else the default one. If nothing can be written
   * there, it is the first one that allows it.
   */
  newMessageAccount(openAccount?: DraftScope): { source: LiveSource; options: WritingOptions } | undefined
  /** Returns the id that a message of the default account has here. */
  defaultMessageId(id: string): string
}

export interface FolderAccount {
  key: DraftScope
  name: string
  username: string
  isDefault: boolean
  canManage: boolean
  canAddTopFolder: boolean
  canLabel: boolean
  /** The error if its folders or writing options could not be loaded. */
  error?: string
}

export interface MailFolder extends Mailbox {
  /** The account that the folder belongs to, if several accounts are listed together. */
  originKey?: DraftScope
  originName?: string
  /** "All inboxes", which doesn't exist on any server. */
  virtual?: true
}

/** In the combined inbox, creating a folder requires an account. */
export type FolderAction = MailboxAction & { originKey?: DraftScope }

export interface MailQuery {
  mailboxId: string
  query: string
  search: SearchCriteria
  filter: MessageFilter
  /** Oldest first. */
  reverse: boolean
  /** Whether each conversation is shown as one row. */
  collapse?: true
  /**
   * The user is waiting, so the rows may be returned without the other messages of their conversations. `conversations`
   * loads them later.
   */
  rowsFirst?: boolean
  position?: number
  /** From the previous page. */
  queryState?: string
}

export interface MailPage {
  items: MailMessage[]
  /** Only on the first page: the `mailState` just before it was loaded. */
  state?: string | undefined
  queryState: string
  total: number | null
  nextPosition: number | null
  grouped?: true
  /** The accounts that are missing from a combined list or can't be changed. */
  sourceErrors?: SourceError[]
}

export interface SourceError {
  name: string
  message: string
}

export interface MailConversationPage {
  items: MailMessage[]
  total: number
  state: string
  nextPosition: number | null
}

export interface DownloadLink {
  name: string
  size: number
  url: string
}

export interface FetchedFile {
  name: string
  blob: Blob
}
