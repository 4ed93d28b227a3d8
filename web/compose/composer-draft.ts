import { DEFAULT_DELIVERY, type DeliveryOptions } from '../../shared/mail/delivery.ts'
import type { DraftAttachment, DraftSaveInput } from '../../shared/mail/drafts.ts'

export interface ComposerAttachment extends DraftAttachment {
  /** Identifies the image in the editor. Unlike `cid`, it stays when the image is removed from the body. */
  editorImageId?: string
  /** The upload that the file was before the draft was saved. */
  firstUploadId?: string
  /** The image stays attached when it is deleted from the text, because the user has attached it as a file. */
  isFile?: true
  /** The image was deleted from the text. It isn't saved or sent, but stays in the composer, so that undo works. */
  isDeleted?: true
}

/** The draft as the composer edits it. */
export interface ComposerDraft extends Omit<DraftSaveInput, 'operationId'> {
  cc: string
  bcc: string
  replyTo: string
  attachments: ComposerAttachment[]
  /** The next save must create a new revision even if nothing was edited, e.g. after a scheduled send was canceled. */
  requiresNewRevision?: boolean
  /** This revision may have been sent. It may not be edited until that is known. */
  submissionPending?: boolean
}

/** A request to save the draft. Repeating it keeps its `operationId`. */
export interface DraftRequest extends ComposerDraft {
  operationId: string
}

/** The attachments without images that were deleted from the text. */
export function withoutDeleted(attachments: ComposerAttachment[]): ComposerAttachment[] {
  return attachments.filter(({ isDeleted }) => !isDeleted)
}

/** Identifies the content of a draft. It needs to be saved only if this has changed. */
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
    withoutDeleted(draft.attachments),
    notifications,
    requireTls,
    readReceipt,
    draft.sentAt ?? null,
  ])
}
