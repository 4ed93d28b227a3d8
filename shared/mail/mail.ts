import type { AuthenticationSummary } from './authentication.ts'
import type { UnsubscribeOptions } from './unsubscribe.ts'

export interface MailAddress {
  name?: string | null
  email: string
}

export interface MailboxRights {
  mayReadItems: boolean
  mayAddItems: boolean
  mayRemoveItems: boolean
  maySetSeen: boolean
  maySetKeywords: boolean
  mayCreateChild: boolean
  mayRename: boolean
  mayDelete: boolean
  maySubmit: boolean
  mayShare?: boolean
}

export interface Mailbox {
  id: string
  name: string
  parentId: string | null
  role: string | null
  sortOrder: number
  totalEmails: number
  unreadEmails: number
  myRights: MailboxRights
}

/** A message as lists show it. */
export interface MessageSummary {
  id: string
  threadId: string
  mailboxIds: Record<string, boolean>
  keywords: Record<string, boolean>
  from: MailAddress[] | null
  to: MailAddress[] | null
  subject: string | null
  receivedAt: string
  preview: string
  hasAttachment: boolean
  /** On a page folded into conversations: how many messages this one has, in any folder. */
  threadSize?: number
  /** The conversation's other messages in the viewed folder, newest first. */
  threadMembers?: ThreadMember[]
  /** Some members were not read because the conversations of the page are too long. */
  threadMembersIncomplete?: true
}

export type ThreadMember = Pick<MessageSummary, 'id' | 'threadId' | 'mailboxIds' | 'keywords' | 'receivedAt'>

/** A row of a folder page, and what it stands for. */
export type ConversationRow = Pick<MessageSummary, 'id' | 'threadId'>

export type ConversationContents = ConversationRow &
  Pick<MessageSummary, 'threadSize' | 'threadMembers' | 'threadMembersIncomplete'>

export interface MessagePage {
  items: MessageSummary[]
  grouped?: true
  /** Of a first page: how the mail stood just before, as `api/mail-state` tells it. */
  state?: string | undefined
  queryState: string
  total: number | null
  nextPosition: number | null
}

export interface ConversationPage {
  items: MessageSummary[]
  total: number
  state: string
  nextPosition: number | null
}

export type MessageFilter = 'all' | 'unread' | 'attachments' | 'starred'

/** The advanced-search form as it travels; every field may be left out. */
export interface SearchCriteria {
  keyword?: string
  from?: string
  to?: string
  subject?: string
  mailboxId?: string
  after?: string
  before?: string
  unread?: boolean
  starred?: boolean
  attachments?: boolean
}

export interface MailFilePart {
  partId?: string | null
  blobId?: string | null
  size?: number
  type?: string | null
  name?: string | null
  cid?: string | null
  charset?: string | null
  disposition?: string | null
}

export interface MailFileSource {
  attachments?: MailFilePart[]
  textBody?: MailFilePart[]
  htmlBody?: MailFilePart[]
}

export interface BodyValue {
  value: string
  isTruncated?: boolean
  isEncodingProblem?: boolean
}

/** One message as the reader receives it. */
export interface MessageRecord extends MessageSummary {
  textBody: MailFilePart[]
  htmlBody: MailFilePart[]
  bodyValues: Record<string, BodyValue>
  attachments: MailFilePart[]
  cc: MailAddress[] | null
  /** Of drafts and of what was sent. */
  bcc: MailAddress[] | null
  replyTo: MailAddress[] | null
  messageId: string[] | null
  inReplyTo: string[] | null
  references: string[] | null
  'header:X-Tavro-Draft-Id:asText'?: string | null
  calendarParts: { partId: string; name: string }[]
  unsubscribe?: UnsubscribeOptions
  authentication?: AuthenticationSummary
}

/** A file inside an Outlook attachment. */
export interface TnefFile {
  index: number
  name: string
  mediaType: string
  size: number
}

export interface PreparedDownload {
  name: string
  size: number
  /** Changes with the content; the download quotes it. */
  revision: string
}

export interface InlineImage {
  cid: string
  dataUrl: string
}

export interface QuotaItem {
  resource: 'octets' | 'count'
  scope: 'account' | 'domain' | 'global'
  used: number
  limit: number
  warnAt?: number
  softLimit?: number
}

export interface SenderIdentity {
  id: string
  name: string
  email: string
  replyTo: MailAddress[]
  bcc: MailAddress[]
  textSignature: string
  htmlSignature: string
  /** The mail server has no room for the formatted signature, and keeps its words alone. */
  signatureKeptHere?: true
}

/** What the account lets the composer do. */
export interface WritingOptions {
  uploadsEnabled: boolean
  deliveryCapabilities: { dsn: boolean; requireTls: boolean }
  /** Seconds; 0 when sends cannot be scheduled. */
  maxDelayedSend: number
  sendingEnabled: boolean
  sentMailbox: Mailbox | null
  maxRecipients: number
  submissionAvailable: boolean
  accountReadOnly: boolean
  mailActionsEnabled: boolean
  /** Folders that lie in no other can be made; not where somebody shares a few. */
  topFoldersEnabled: boolean
  /** A message can lie in several folders; mail providers mostly keep it in one. */
  labelsEnabled: boolean
  identityEditingEnabled: boolean
  /** Providers without accounts of their own here have one sender for each mailbox, which Tavro keeps. */
  identityCreationEnabled: boolean
  draftsEnabled: boolean
  identities: SenderIdentity[]
  draftMailboxes: { id: string; name: string; rights: MailboxRights }[]
  limits: { uploadBytes: number; attachmentsBytes: number; objectsPerSet: number | null }
}
