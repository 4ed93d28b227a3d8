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
} from '../../shared/mail/organising.ts'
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
 * The one object through which the page reaches the mail of an account, of several at once, or the sample mailbox.
 * A feature exists exactly when its member does.
 */
export type MailSource = LiveSource | SampleSource

interface SourceMembers extends ReadingMembers, OrganisingMembers, WritingMembers, TransferMembers {
  accountName: string
  username: string
  /** The contacts, calendars and files of the same sign-in. */
  contacts?: ContactsSource
  calendar?: CalendarSource
  files?: FilesSource
  meetings?: MeetingMembers
}

/** The mail of one account, or of all signed-in accounts when it carries `unified`. */
export interface LiveSource extends SourceMembers {
  mode: 'live'
  draftScope: DraftScope
  accountId: string
  /** Every signed-in mail account, when there is more than one. */
  peers?: Peer[]
  unified?: UnifiedMembers
}

/** Mail to try the screens with; every change stays in memory. */
export interface SampleSource extends SourceMembers {
  mode: 'demo'
  /** Puts all mail back as it was. */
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
  /** A text that changes whenever the account's mail changes. */
  mailState?(signal?: AbortSignal): Promise<string>
  mailboxes(signal?: AbortSignal): Promise<MailFolder[]>
  /** Whether the folders, or what they hold, are others by now than `mailboxes` gave, as `mailState` has told last. */
  foldersChanged?(): boolean
  page(query: MailQuery, signal?: AbortSignal): Promise<MailPage>
  /** What awaited rows of a folder stand for. Of a conversation that is gone nothing is told. */
  conversations?(rows: MailMessage[], mailboxId: string, signal?: AbortSignal): Promise<RowConversation[]>
  /** All mail, newest first. */
  tagPage?(position: number, signal?: AbortSignal): Promise<MailPage>
  message(id: string, signal?: AbortSignal, preview?: 'standard' | 'expanded'): Promise<MailMessage>
  conversation?(id: string, position?: number, state?: string, signal?: AbortSignal): Promise<MailConversationPage>
  inlineImage?(id: string, partId: string, signal?: AbortSignal): Promise<InlineImage>
  /** Fetches a part into the page, to preview it. */
  attachment?(id: string, partId: string, signal?: AbortSignal): Promise<FetchedFile>
  /** Prepares a link that the browser itself downloads. */
  attachmentDownload?(id: string, partId: string, signal?: AbortSignal): Promise<DownloadLink>
  originalMessage?(id: string, signal?: AbortSignal): Promise<DownloadLink>
  /** The files inside an Outlook attachment. */
  tnefFiles?(id: string, partId: string, signal?: AbortSignal): Promise<TnefFile[]>
  tnefFile?(id: string, partId: string, index: number, signal?: AbortSignal): Promise<FetchedFile>
  unsubscribe?(id: string): Promise<{ status: 'requested'; host: string }>
  writingOptions?(signal?: AbortSignal): Promise<WritingOptions>
  quota?(signal?: AbortSignal): Promise<{ items: QuotaItem[] }>
}

interface OrganisingMembers {
  /** Each message at most once; each is answered for itself. */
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

/** Reusable messages, which this installation of Tavro keeps itself. */
export interface TemplateMembers {
  list(signal?: AbortSignal): Promise<MailTemplateLibrary>
  act(action: MailTemplateAction): Promise<MailTemplateResult>
}

export interface ScheduledQuery {
  status: 'pending' | 'canceled'
  position?: number
  /** What the page before has answered. */
  queryState?: string
}

interface TransferMembers {
  exportMessages?(ids: string[], signal?: AbortSignal): Promise<DownloadLink>
  exportScope?(scope: ExportScope, signal?: AbortSignal): Promise<PreparedExport>
  mailImport?: MailImportMembers
}

export interface PreparedExport extends DownloadLink {
  /** Messages in the archive. */
  count: number
}

/** A setting that the mail server keeps for all devices. */
interface SyncedDocument<Document, Action> {
  writable: boolean
  read(signal?: AbortSignal): Promise<Document>
  save(action: Action): Promise<Document>
}

/** What the combined inbox adds. Its message, conversation and folder ids name the account that they belong to. */
interface UnifiedMembers {
  defaultSource: LiveSource
  sources: LiveSource[]
  /** Throws for an id of an account that is gone. */
  owner(id: string): { source: LiveSource; id: string }
  inMailbox(message: MailMessage, folderId: string): boolean
  folderAccounts(): FolderAccount[]
  /** The id under which a message of the default account is listed here. */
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
  /** Why its folders or its writing options could not load. */
  error?: string
}

export interface MailFolder extends Mailbox {
  /** Which account it belongs to, where several are listed together. */
  originKey?: DraftScope
  originName?: string
  /** "All inboxes", which no server knows. */
  virtual?: true
}

/** In the combined inbox a new folder says which account it is for. */
export type FolderAction = MailboxAction & { originKey?: DraftScope }

export interface MailQuery {
  mailboxId: string
  query: string
  search: SearchCriteria
  filter: MessageFilter
  /** Oldest first. */
  reverse: boolean
  /** One row for each conversation. */
  collapse?: true
  /** Somebody waits: rows may come before what else their conversations hold, which `conversations` then gives. */
  rowsFirst?: boolean
  position?: number
  /** What the page before has answered. */
  queryState?: string
}

export interface MailPage {
  items: MailMessage[]
  /** Of a first page: how the mail stood just before, as `mailState` tells it. */
  state?: string | undefined
  queryState: string
  total: number | null
  nextPosition: number | null
  grouped?: true
  /** The accounts that are missing from a combined list, or that cannot be changed. */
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
