import { isNonEmptyString, isObject } from '../lib/json.ts'
import { registeredType } from '../lib/media-type.ts'
import { replaceBidiControls } from '../lib/plain-text.ts'
import type { MailFilePart, MailFileSource } from './mail.ts'

export function isPartId(value: unknown): value is string {
  return isNonEmptyString(value, 128)
}

/** Whether a part is an image, an audio file or a video. */
export function isBodyMedia(part: unknown): boolean {
  return isObject(part) && typeof part.type === 'string' && /^(?:image|audio|video)\//i.test(part.type)
}

/** Returns the name of a file. Files without a name are called after their type. */
export function fileName({ name, type }: MailFilePart): string {
  return name?.trim() ? replaceBidiControls(name) : (NAMES[registeredType(type ?? '')] ?? 'Attachment')
}
const NAMES: Record<string, string> = {
  'message/delivery-status': 'Delivery report.txt',
  'message/global-delivery-status': 'Delivery report.txt',
  'message/rfc822': 'Message.eml',
  'message/global': 'Message.eml',
  'text/rfc822-headers': 'Message headers.txt',
  'message/disposition-notification': 'Read receipt.txt',
  'application/pdf': 'Attachment.pdf',
  'text/plain': 'Attachment.txt',
  'image/jpeg': 'Image.jpg',
  'image/png': 'Image.png',
  'image/gif': 'Image.gif',
  'image/webp': 'Image.webp',
}

/** The images, audio files and videos in the body of a message. They may be missing from its attachments. */
export function bodyMediaParts(email: MailFileSource): MailFilePart[] {
  const parts = [...list(email.htmlBody), ...list(email.textBody)]
  return uniqueParts(parts.filter((part) => isBodyMedia(part) && isPartId(part.partId)))
}

/** Whether a part is another version of the text: for Gmail (AMP and reactions with an emoji), or for the Apple Watch. */
export function isAlternativeText({ type, disposition }: Pick<MailFilePart, 'type' | 'disposition'>): boolean {
  return disposition !== 'attachment' && ALTERNATIVE_TEXT.test(type ?? '')
}
const ALTERNATIVE_TEXT = /^text\/(?:x-amp-html|vnd\.google\.email-reaction\+json|watch-html)$/i

/** All files of a message: its attachments, followed by those in its body. */
export function messageFiles(email: MailFileSource): MailFilePart[] {
  const attachments = list(email.attachments).filter((part) => isObject(part) && !isAlternativeText(part))
  return uniqueParts([...attachments, ...bodyMediaParts(email)])
}

/** Returns the Content-ID by which an HTML body refers to a part. If it has none, one is made from the part id. */
export function bodyImageCid(part: MailFilePart): string {
  if (isNonEmptyString(part.cid)) return part.cid
  return isPartId(part.partId) ? `tavro-body-${encodeURIComponent(part.partId)}@message` : ''
}

/** Mail servers may return null instead of an empty list. */
function list(parts: MailFilePart[] | null | undefined): MailFilePart[] {
  return Array.isArray(parts) ? parts : []
}

/** Removes parts with the same part id as an earlier one. */
export function uniqueParts(parts: MailFilePart[]): MailFilePart[] {
  const knownIds = new Set<string>()
  return parts.filter(({ partId }) => {
    if (!isPartId(partId)) return true
    if (knownIds.has(partId)) return false
    knownIds.add(partId)
    return true
  })
}
