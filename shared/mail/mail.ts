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

/** A message in a list. */
export interface MessageSummary {
  id: string
  threadId: string
  mailboxIds: Record<string, boolean>
  keywords: Record<string, boolean>
  from: MailAddress[] | null
  to: MailAddress[] | null
  /** Only for drafts and sent messages. */
  bcc: MailAddress[] | null
  subject: string | null
  receivedAt: string
  preview: string
  hasAttachment: boolean
  messageId: string[] | null
  /** If the list is grouped by conversation: the number of messages in the conversation, in all folders. */
  threadSize?: number
  /** The other messages of the conversation in the same folder, newest first. */
  threadMembers?: ThreadMember[]
  /** Some messages are missing in `threadMembers`, since the conversations on the page are too long. */
  threadMembersIncomplete?: true
}

export type ThreadMember = Pick<
  MessageSummary,
  'id' | 'threadId' | 'mailboxIds' | 'keywords' | 'receivedAt' | 'messageId'
>

/** Identifies a row in a list that is grouped by conversation. */
export type ConversationRow = Pick<MessageSummary, 'id' | 'threadId'>

export type ConversationContents = ConversationRow &
  Pick<MessageSummary, 'threadSize' | 'threadMembers' | 'threadMembersIncomplete'>

export interface MessagePage {
  items: MessageSummary[]
  grouped?: true
  /** Only on the first page: the state just before it was read, as in the response to `mail-state`. */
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

/** The fields of the advanced search. */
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

/** A complete message. */
export interface MessageRecord extends MessageSummary {
  textBody: MailFilePart[]
  htmlBody: MailFilePart[]
  bodyValues: Record<string, BodyValue>
  attachments: MailFilePart[]
  cc: MailAddress[] | null
  replyTo: MailAddress[] | null
  inReplyTo: string[] | null
  references: string[] | null
  'header:X-Tavro-Draft-Id:asText'?: string | null
  calendarParts: { partId: string; name: string }[]
  unsubscribe?: UnsubscribeOptions
  authentication?: AuthenticationSummary
  /** Whether a mail server has marked it as received. Not all of them do. */
  wasDelivered?: true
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
  /** Changes with the content. The download needs it. */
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
  /** The formatted signature is too large for the mail server, which only stores its text. Tavro stores the rest. */
  signatureKeptHere?: true
  /** The address belongs to a group of the user, who isn't the only one to receive its mail. */
  isGroup?: true
}

/** What the composer needs to know about an account. */
export interface WritingOptions {
  uploadsEnabled: boolean
  deliveryCapabilities: { dsn: boolean; requireTls: boolean }
  /** In seconds. 0 if messages can't be scheduled. */
  maxDelayedSend: number
  sendingEnabled: boolean
  sentMailbox: Mailbox | null
  maxRecipients: number
  submissionAvailable: boolean
  accountReadOnly: boolean
  mailActionsEnabled: boolean
  /** Whether folders can be created at the top level. That isn't possible if somebody only shares some folders. */
  topFoldersEnabled: boolean
  /** Whether a message can be in several folders. Most IMAP providers only allow one. */
  labelsEnabled: boolean
  identityEditingEnabled: boolean
  /** Whether senders can be added. IMAP mailboxes have only one, which Tavro stores. */
  identityCreationEnabled: boolean
  draftsEnabled: boolean
  identities: SenderIdentity[]
  draftMailboxes: { id: string; name: string; rights: MailboxRights }[]
  limits: { uploadBytes: number; attachmentsBytes: number; objectsPerSet: number | null }
}
