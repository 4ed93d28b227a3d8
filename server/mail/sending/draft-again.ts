import type { JsonObject } from '../../../shared/lib/json.ts'
import type { WritingOptions } from '../../../shared/mail/mail.ts'
import { SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import { isEditableFolder } from '../drafts/draft-input.ts'
import type { RevisionMetadata } from '../drafts/draft-jmap.ts'

/** The folder to which a message returns that was filed as sent and has reached nobody. */
export function returnFolder({ draftMailboxes }: WritingOptions): string | undefined {
  return draftMailboxes.find((folder) => isEditableFolder(folder) && folder.rights.maySetKeywords)?.id
}

/** Makes a submitted message a draft, which may be sent, in one write. */
export function draftAgain(folderId: string): JsonObject {
  return { mailboxIds: { [folderId]: true }, 'keywords/$draft': true, [`keywords/${SEND_PENDING}`]: null }
}

export function isDraftAgain({ keywords, mailboxIds }: RevisionMetadata, folderId: string): boolean {
  const isFree = keywords.includes('$draft') && !keywords.includes(SEND_PENDING)
  return isFree && mailboxIds.length === 1 && mailboxIds[0] === folderId
}
