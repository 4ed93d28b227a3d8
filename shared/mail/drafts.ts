import type { DeliveryOptions } from './delivery.ts'
import type { MailAddress } from './mail.ts'

/** A file of a draft. */
export interface DraftAttachment {
  blobId: string
  size: number
  name: string
  type: string
  /** The Content-ID, for an image within the formatted body. */
  cid?: string
  /** For a file that was uploaded with this connection. */
  uploadId?: string
  /** For a file from another message: the ids of that message and of the part. */
  sourceId?: string
  partId?: string
}

export interface DraftUpload extends DraftAttachment {
  uploadId: string
}

/** A draft as the composer saves it. Addresses are separated by commas. */
export interface DraftSaveInput {
  /** A UUID that is the same for all revisions of the draft. */
  draftId: string
  /** A UUID for this change. It stays the same if the request is repeated. */
  operationId: string
  /** The id of the revision that is replaced. */
  id?: string
  identityId: string
  /** The address, for a sender that covers a whole domain. */
  fromEmail?: string
  mailboxId: string
  subject: string
  body: string
  html?: string
  to: string
  cc?: string
  bcc?: string
  /** By default the Reply-To of the sender. */
  replyTo?: string
  inReplyTo?: string[]
  references?: string[]
  attachments?: DraftAttachment[]
  deliveryOptions?: DeliveryOptions
  /** The date of the message in UTC, if it will be sent later. By default the current time. */
  sentAt?: string
}

/** A stored revision of a draft. */
export interface DraftRecord {
  /** Changes each time the draft is saved. */
  id: string
  draftId: string
  identityId: string
  fromEmail?: string
  mailboxId: string
  to: string
  cc: string
  bcc: string
  replyTo: string
  subject: string
  body: string
  html?: string
  inReplyTo: string[]
  references: string[]
  attachments: DraftAttachment[]
  attachmentFingerprint: string
  attachmentContentFingerprint: string | null
  deliveryOptions: DeliveryOptions
  /** The date of the message, if it is in the future. To send the message now, save the draft again first. */
  sentAt?: string
  /** Sending has started. */
  submissionPending: boolean
  /** Scheduled sending was canceled. The draft has to be saved again before it can be sent. */
  requiresNewRevision: boolean
}

export interface SavedDraft extends DraftRecord {
  /** An earlier request with the same operation id had already saved it. */
  recovered?: true
  /** Shown to the user. */
  warning?: string
}

export interface SendRequest {
  id: string
  draftId: string
  /** In UTC, for example "2030-01-31T09:00:00Z". By default the message is sent now. */
  sendAt?: string
}

/** A recipient whom the mail server has rejected. */
export interface RefusedRecipient {
  email: string
  /** The server's explanation. May be empty. */
  reason: string
}

export interface SendStatus {
  /** "unknown" means that the message may have been sent, so it must not be sent again. */
  status: 'accepted' | 'scheduled' | 'canceled' | 'unknown' | 'not-started'
  /** The outcome is unknown, but the attempt has certainly ended. */
  isOver?: true
  submissionId?: string
  sendAt?: string
  warning?: string
  /** The rejected recipients, if others were accepted. If all are rejected, sending fails with "SEND_REJECTED". */
  refused?: RefusedRecipient[]
}

export interface ScheduledItem {
  /** The id of the submission. `emailId` is the id of the message. */
  id: string
  emailId: string
  sendAt: string
  /** "final" means that the mail server has sent the message. */
  status: 'pending' | 'canceled' | 'final'
  subject: string
  /** The Bcc recipients if there are no others. */
  to: MailAddress[]
  draftId?: string
  editable: boolean
}

export interface ScheduledPage {
  items: ScheduledItem[]
  queryState: string
  nextPosition: number | null
}

/** Identifies a scheduled message as the user has seen it in the list. */
export interface ScheduledCancelAction {
  id: string
  emailId: string
  draftId: string
  sendAt: string
}

export interface ScheduledCancelResult {
  status: 'canceled'
  /** The id of the message, not of the submission. */
  id: string
  /** The message is back in Drafts and can be edited. */
  restoredDraft: boolean
  warning?: string
}
