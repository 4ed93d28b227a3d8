import type { JsonObject } from '../../../shared/lib/json.ts'
import type { WritingOptions } from '../../../shared/mail/mail.ts'
import { SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import { isEditableFolder } from '../drafts/draft-input.ts'
import type { RevisionMetadata } from '../drafts/draft-jmap.ts'

/** The folder for a message that is filed as sent but reached nobody. */
export function findDraftFolder({ draftMailboxes }: WritingOptions): string | undefined {
  return draftMailboxes.find((folder) => isEditableFolder(folder) && folder.rights.maySetKeywords)?.id
}

/** Returns the patch that turns a submitted message back into a draft that can be sent. */
export function restorePatch(folderId: string): JsonObject {
  return { mailboxIds: { [folderId]: true }, 'keywords/$draft': true, [`keywords/${SEND_PENDING}`]: null }
}

export function isRestored({ keywords, mailboxIds }: RevisionMetadata, folderId: string): boolean {
  const canBeSent = keywords.includes('$draft') && !keywords.includes(SEND_PENDING)
  return canBeSent && mailboxIds.length === 1 && mailboxIds[0] === folderId
}
