import type { AuthenticationSummary } from '../../shared/mail/authentication.ts'
import type { UnsubscribeOptions } from '../../shared/mail/unsubscribe.ts'
import type { DraftScope } from './draft-scope.ts'

/** A message as every screen of the page reads it. */
export interface MailMessage {
  id: string
  threadId: string
  receivedAt: string
  keywords: Record<string, boolean>
  mailboxIds: Record<string, boolean>
  /** Who sent it, as a name to show. */
  from: string
  email: string
  subject: string
  preview: string
  addresses: { from: string[]; to: string[]; cc: string[]; bcc: string[]; replyTo: string[] }
  /** The people it went to, each as "Name <address>" or the bare address. */
  recipients: string[]
  messageIds: string[]
  references: string[]
  inReplyTo: string[]
  isDraft: boolean
  /** A draft that the composer saved and can open again. */
  editableDraft: boolean
  unread: boolean
  star: boolean
  /** Local clock time; empty without a valid date. */
  time: string
  day: string
  /** The names of the folders that hold it. */
  folder: string
  /** The names of the folders without a role that hold it. */
  labels: string[]
  files: MessageFile[]
  hasAttachment: boolean
  forwardAttachments: ForwardAttachment[]
  /** The images that the HTML body may name by "cid:". */
  inlineImages: { cid: string; partId: string }[]
  calendarParts?: { partId: string; name: string }[]
  unsubscribe?: UnsubscribeOptions
  authentication?: AuthenticationSummary
  /** The plain text, one entry for each part. */
  body: string[]
  html?: string
  /** The server cut a body part at its size limit. */
  truncated: boolean
  encodingProblem: boolean
  incompleteBody: boolean
  /** The sign-off line of a sample message. */
  sign: string

  /** The row came first, and what else its conversation holds is on its way: whatever takes that along waits for it. */
  threadPending?: true
  /** On a row of a list folded into conversations. */
  threadSize?: number
  threadMembers?: MailMessage[]
  threadMembersIncomplete?: true
  /** This message stands in the `threadMembers` of a row. */
  threadMember?: true
  /** Whether the body was asked for at its larger size. */
  expandedPreview?: boolean
  /** Which account it belongs to, where several are listed together. */
  origin?: MessageOrigin
  /** Sample mailbox: the reader shows it as the latest of a conversation. */
  thread?: true
}

export interface MessageFile {
  name: string
  /** As text to show. */
  size: string
  /** The icon: "file" for live mail. */
  kind: 'file' | 'file-text' | 'image'
  partId?: string
  mediaType?: string
  bytes?: number
}

export interface ForwardAttachment {
  /** The message that holds the part. */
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
}

/** What the row of a conversation stands for, beside its own message. */
export type RowConversation = Pick<MailMessage, 'id' | 'threadSize' | 'threadMembers' | 'threadMembersIncomplete'>
