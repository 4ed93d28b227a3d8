import type { AuthenticationSummary } from '../../shared/mail/authentication.ts'
import type { SenderIdentity } from '../../shared/mail/mail.ts'
import type { UnsubscribeOptions } from '../../shared/mail/unsubscribe.ts'
import type { DraftScope } from './draft-scope.ts'

/** A message as all parts of the page use it. */
export interface MailMessage {
  id: string
  threadId: string
  receivedAt: string
  keywords: Record<string, boolean>
  mailboxIds: Record<string, boolean>
  /** The sender's name, ready to be displayed. */
  from: string
  email: string
  subject: string
  preview: string
  addresses: { from: string[]; to: string[]; cc: string[]; bcc: string[]; replyTo: string[] }
  /** The recipients, each as "Name <address>" or just the address. */
  recipients: string[]
  messageIds: string[]
  references: string[]
  inReplyTo: string[]
  isDraft: boolean
  /** A draft that was saved by Tavro and can be opened in the composer again. */
  editableDraft: boolean
  /** The id that such a draft keeps when it is saved again, which replaces the message. */
  permanentDraftId?: string
  unread: boolean
  star: boolean
  /** The local time, or empty if the date is invalid. */
  time: string
  day: string
  /** The names of its folders. */
  folder: string
  /** The names of its folders that have no role. */
  labels: string[]
  files: MessageFile[]
  hasAttachment: boolean
  forwardAttachments: ForwardAttachment[]
  /** The images that the HTML body can reference by "cid:". */
  inlineImages: { cid: string; partId: string }[]
  calendarParts?: { partId: string; name: string }[]
  unsubscribe?: UnsubscribeOptions
  authentication?: AuthenticationSummary
  wasDelivered?: true
  /** The plain text, with one entry per body part. */
  body: string[]
  html?: string
  /** The server truncated a body part at its size limit. */
  truncated: boolean
  encodingProblem: boolean
  incompleteBody: boolean
  /** The sign-off line of a sample message. */
  sign: string

  /** The other messages of the conversation are still being loaded. Actions on the whole conversation wait for them. */
  threadPending?: true
  /** Only in lists that are grouped by conversation. */
  threadSize?: number
  threadMembers?: MailMessage[]
  threadMembersIncomplete?: true
  /** This message is one of the `threadMembers` of a row. */
  threadMember?: true
  /** Whether the body was loaded with the larger size limit. */
  expandedPreview?: boolean
  /** The account that the message belongs to, if several accounts are listed together. */
  origin?: MessageOrigin
  /** Only in the sample mailbox: shown as the latest message of a conversation. */
  thread?: true
}

export interface MessageFile {
  name: string
  /** Formatted for display. */
  size: string
  /** The icon. Always "file" outside the sample mailbox. */
  kind: 'file' | 'file-text' | 'image'
  partId?: string
  mediaType?: string
  bytes?: number
}

export interface ForwardAttachment {
  /** The id of the message that contains the part. */
  sourceId: string
  partId: string
  blobId: string
  name: string
  type: string
  size: number
}

interface MessageOrigin {
  key: DraftScope
  name: string
  username: string
  draftsEnabled: boolean
  senders: Pick<SenderIdentity, 'name' | 'email' | 'isGroup'>[]
}

/** The other messages of the conversation that a list row stands for. */
export type RowConversation = Pick<MailMessage, 'id' | 'threadSize' | 'threadMembers' | 'threadMembersIncomplete'>
