import { isObject, isNonEmptyString } from '../lib/json.ts'
import { replaceBidiControls } from '../lib/plain-text.ts'
import type { MailFilePart, MailFileSource } from './mail.ts'

export function isPartId(value: unknown): value is string {
  return isNonEmptyString(value, 128)
}

/** Whether a part is an image, a sound or a video. */
export function isBodyMedia(part: unknown): boolean {
  return isObject(part) && typeof part.type === 'string' && /^(?:image|audio|video)\//i.test(part.type)
}

/** What a file is called; one without a name by what it is. */
export function fileName({ name, type }: MailFilePart): string {
  return name?.trim() ? replaceBidiControls(name) : (NAMES[type?.toLowerCase() ?? ''] ?? 'Attachment')
}
const NAMES: Record<string, string> = {
  'message/delivery-status': 'Delivery report',
  'message/global-delivery-status': 'Delivery report',
  'message/rfc822': 'Message',
  'message/global': 'Message',
}

/** The media that stand in a message's body; they can be missing from its attachments. */
export function bodyMediaParts(email: MailFileSource): MailFilePart[] {
  const parts = [...list(email.htmlBody), ...list(email.textBody)]
  return eachPartOnce(parts.filter((part) => isBodyMedia(part) && isPartId(part.partId)))
}

/** Everything a message carries as a file: its attachments, then the media of its body. */
export function messageFiles(email: MailFileSource): MailFilePart[] {
  return eachPartOnce([...list(email.attachments).filter(isObject), ...bodyMediaParts(email)])
}

/** The Content-ID by which an HTML body refers to a part; parts without one get one from their part id. */
export function bodyImageCid(part: MailFilePart): string {
  if (isNonEmptyString(part.cid)) return part.cid
  return isPartId(part.partId) ? `tavro-body-${encodeURIComponent(part.partId)}@message` : ''
}

/** Mail servers answer null for a list they do not have. */
function list(parts: MailFilePart[] | null | undefined): MailFilePart[] {
  return Array.isArray(parts) ? parts : []
}

/** Keeps the first part of each part id, and every part without one. */
export function eachPartOnce(parts: MailFilePart[]): MailFilePart[] {
  const seen = new Set<string>()
  return parts.filter(({ partId }) => {
    if (!isPartId(partId)) return true
    if (seen.has(partId)) return false
    seen.add(partId)
    return true
  })
}
