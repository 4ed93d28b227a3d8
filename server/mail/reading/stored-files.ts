import { isNonEmptyString, type JsonObject } from '../../../shared/lib/json.ts'
import type { MailFilePart } from '../../../shared/mail/mail.ts'
import { fileName, messageFiles } from '../../../shared/mail/mail-body-files.ts'
import { attachmentName, titleToFileName } from '../../jmap/attachment-name.ts'
import { calendarParts } from './calendar-parts.ts'

/** A message or one of its parts as a file, with the name for downloads. */
export interface StoredFile {
  blobId: string
  /** As returned by the mail server, not validated. */
  size: unknown
  name: string
  isSizeApproximate: boolean
}

export const MESSAGE_FILE_PROPERTIES = ['id', 'blobId', 'size', 'subject']
export const PART_FILE_PROPERTIES = ['id', 'attachments', 'bodyStructure', 'textBody', 'htmlBody']

/** Returns the whole message as a file. */
export function messageFile({ blobId, size, subject }: JsonObject): StoredFile | undefined {
  if (!isNonEmptyString(blobId)) return undefined
  return { blobId, size, name: `${titleToFileName(nonEmptyText(subject) ?? 'Message')}.eml`, isSizeApproximate: false }
}

/** Finds a part that is an attachment, is shown in the body, or is a calendar file anywhere in the message. */
export function partFile(email: JsonObject, partId: string): StoredFile | undefined {
  const hasId = (part: MailFilePart) => part.partId === partId
  const part = messageFiles(email).find(hasId) ?? calendarParts(email).find(hasId)
  if (!part || !isNonEmptyString(part.blobId)) return undefined
  const { blobId, size, type } = part
  return { blobId, size, name: partName(part), isSizeApproximate: isSizeApproximate(type) }
}

/** For texts and attached messages, some mail servers return a size that differs from the number of bytes they send. */
export function isSizeApproximate(type: unknown): boolean {
  return /^(text\/|message\/rfc822$)/i.test(String(type))
}

function partName(part: MailFilePart): string {
  const isCalendar = calendarParts({ attachments: [part] }).length > 0
  return attachmentName(isCalendar && !nonEmptyText(part.name) ? 'Invitation.ics' : fileName(part))
}

function nonEmptyText(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() ? value : undefined
}
