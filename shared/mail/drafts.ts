import type { DeliveryOptions } from './delivery.ts'
import type { MailAddress } from './mail.ts'

/** One file of a draft. */
export interface DraftAttachment {
  blobId: string
  size: number
  name: string
  type: string
  /** Makes the file an image inside the formatted body. */
  cid?: string
  /** Names a file that this connection has uploaded. */
  uploadId?: string
  /** The message and the part of it that the file comes from. */
  sourceId?: string
  partId?: string
}

export interface DraftUpload extends DraftAttachment {
  uploadId: string
}

/** What the composer writes. Addresses are one text, separated by commas. */
export interface DraftSaveInput {
  /** A UUID that stays the same through all revisions of the draft. */
  draftId: string
  /** A UUID for this attempt to save; a retry of the same attempt sends the same one. */
  operationId: string
  /** The revision that this save replaces. */
  id?: string
  identityId: string
  /** Needed by a sender that stands for a whole domain. */
  fromEmail?: string
  mailboxId: string
  subject: string
  body: string
  html?: string
  to: string
  cc?: string
  bcc?: string
  /** The sender's own Reply-To when left out. */
  replyTo?: string
  inReplyTo?: string[]
  references?: string[]
  attachments?: DraftAttachment[]
  deliveryOptions?: DeliveryOptions
  /** When it is going to leave: the date that it carries, in UTC. That of the save when left out. */
  sentAt?: string
}

/** A stored revision of a draft. */
export interface DraftRecord {
  /** Changes with every save. */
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
  /** Its date, when that lies ahead. To leave at once it has to be saved anew. */
  sentAt?: string
  /** An attempt to send it has begun. */
  submissionPending: boolean
  /** Its scheduled send was canceled: it can be sent once it is saved again. */
  requiresNewRevision: boolean
}

export interface SavedDraft extends DraftRecord {
  /** An earlier attempt with the same operation id had saved it already. */
  recovered?: true
  /** A sentence for the user. */
  warning?: string
}

export interface SendRequest {
  id: string
  draftId: string
  /** UTC, as in "2030-01-31T09:00:00Z"; at once when left out. */
  sendAt?: string
}

/** Somebody whom the mail server did not take the message for. */
export interface RefusedRecipient {
  email: string
  /** What the server said; empty when it said nothing. */
  reason: string
}

export interface SendStatus {
  /** "unknown": an attempt was made and nobody can tell its outcome yet, so nothing may be sent. */
  status: 'accepted' | 'scheduled' | 'canceled' | 'unknown' | 'not-started'
  /** Nothing of an attempt with an unknown outcome can still be on its way. */
  isOver?: true
  submissionId?: string
  sendAt?: string
  warning?: string
  /** Whom it does not reach, though others get it. When nobody does, that is a refusal: "SEND_REJECTED". */
  refused?: RefusedRecipient[]
}

export interface ScheduledItem {
  /** The submission; `emailId` is the message that it sends. */
  id: string
  emailId: string
  sendAt: string
  /** "final": the server has released the message meanwhile. */
  status: 'pending' | 'canceled' | 'final'
  subject: string
  to: MailAddress[]
  draftId?: string
  editable: boolean
}

export interface ScheduledPage {
  items: ScheduledItem[]
  queryState: string
  nextPosition: number | null
}

/** A listed row, as the user was shown it. */
export interface ScheduledCancelAction {
  id: string
  emailId: string
  draftId: string
  sendAt: string
}

export interface ScheduledCancelResult {
  status: 'canceled'
  /** The message, not the submission. */
  id: string
  /** The message is back in Drafts and can be edited. */
  restoredDraft: boolean
  warning?: string
}
