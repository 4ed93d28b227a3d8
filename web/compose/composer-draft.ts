import { DEFAULT_DELIVERY, type DeliveryOptions } from '../../shared/mail/delivery.ts'
import type { DraftAttachment, DraftSaveInput } from '../../shared/mail/drafts.ts'

export interface ComposerAttachment extends DraftAttachment {
  /** Names the image in the editor, also while the body does not show it and it has no `cid`. */
  editorImageId?: string
}

/** The draft as the composer edits it. */
export interface ComposerDraft extends Omit<DraftSaveInput, 'operationId'> {
  cc: string
  bcc: string
  replyTo: string
  attachments: ComposerAttachment[]
  /** Its scheduled send was canceled: the next save must write, edits or not. */
  requiresNewRevision?: boolean
  /** A send of this revision was tried and its outcome is open: nothing may change but that. */
  submissionPending?: boolean
}

/** One attempt to save it; a repeated attempt keeps its `operationId`. */
export interface DraftRequest extends ComposerDraft {
  operationId: string
}

/** Two drafts with the same text need no save between them. */
export function draftFingerprint(draft: ComposerDraft): string {
  const { notifications, requireTls, readReceipt }: DeliveryOptions = draft.deliveryOptions ?? DEFAULT_DELIVERY
  return JSON.stringify([
    draft.identityId,
    draft.fromEmail || null,
    draft.replyTo,
    draft.mailboxId,
    draft.to,
    draft.cc,
    draft.bcc,
    draft.subject,
    draft.body,
    draft.html ?? null,
    draft.inReplyTo ?? [],
    draft.references ?? [],
    draft.attachments,
    notifications,
    requireTls,
    readReceipt,
    draft.sentAt ?? null,
  ])
}
