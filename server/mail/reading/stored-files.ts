import { type JsonObject, isNonEmptyString } from '../../../shared/lib/json.ts'
import type { MailFilePart } from '../../../shared/mail/mail.ts'
import { fileName, messageFiles } from '../../../shared/mail/mail-body-files.ts'
import { attachmentName } from '../../jmap/attachment-name.ts'
import { calendarParts } from './calendar-parts.ts'

/** What the mail server keeps for a message or a part of it, and the name under which it is saved. */
export interface StoredFile {
  blobId: string
  /** As the mail server sent it. */
  size: unknown
  name: string
  isSizeRough: boolean
}

export const MESSAGE_FILE_PROPERTIES = ['id', 'blobId', 'size', 'subject']
export const PART_FILE_PROPERTIES = ['id', 'attachments', 'bodyStructure', 'textBody', 'htmlBody']

/** The whole message as a file. */
export function messageFile({ blobId, size, subject }: JsonObject): StoredFile | undefined {
  if (!isNonEmptyString(blobId)) return undefined
  return { blobId, size, name: `${attachmentName(filled(subject) ?? 'Message')}.eml`, isSizeRough: false }
}

/** An attachment, something shown in the body, or a calendar file from anywhere in the message. */
export function partFile(email: JsonObject, partId: string): StoredFile | undefined {
  const named = (part: MailFilePart) => part.partId === partId
  const part = messageFiles(email).find(named) ?? calendarParts(email).find(named)
  if (!part || !isNonEmptyString(part.blobId)) return undefined
  const { blobId, size, type } = part
  return { blobId, size, name: partName(part), isSizeRough: isSizeRough(type) }
}

/** Of texts and of messages some mail servers tell another size than that of the bytes that they send. */
export function isSizeRough(type: unknown): boolean {
  return /^(text\/|message\/rfc822$)/i.test(String(type))
}

function partName(part: MailFilePart): string {
  const isCalendar = calendarParts({ attachments: [part] }).length > 0
  return attachmentName(isCalendar && !filled(part.name) ? 'Invitation.ics' : fileName(part))
}

function filled(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() ? value : undefined
}
