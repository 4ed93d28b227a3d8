import { isWholeNumber } from '../../shared/lib/json.ts'
import type { MailFilePart } from '../../shared/mail/mail.ts'
import { bodyImageCid, bodyMediaParts, fileName, isPartId, messageFiles } from '../../shared/mail/mail-body-files.ts'
import { formatKilobytes } from '../lib/format-bytes.ts'
import { sanitizeLine } from '../safe-html/sanitize-text.ts'
import { contentIdOf } from '../safe-html/content-id.ts'
import { parseHtml } from '../safe-html/parse-html.ts'
import type { ForwardAttachment, MailMessage, MessageFile } from './message.ts'
import { buildMessageBody, isInlineImage } from './message-body.ts'
import { type Email, normalizeMessage } from './normalize-message.ts'
import type { MailFolder } from './source.ts'

/** A message with its body and its files, to be read. */
export function normalizeFullMessage(email: Email, mailboxes: readonly MailFolder[]): MailMessage {
  const body = buildMessageBody(email)
  const bodyMedia = new Set(bodyMediaParts(email).map(({ partId }) => partId))
  const standsInBody = ({ partId }: MailFilePart) => bodyMedia.has(partId)
  const files = messageFiles(email).map((part) => (standsInBody(part) ? { ...part, cid: bodyImageCid(part) } : part))
  const inline = body.html === undefined ? [] : shownIn(body.html, files.filter(isInlineCandidate))
  return {
    ...normalizeMessage(email, mailboxes),
    files: files.filter((part) => standsInBody(part) || !inline.includes(part)).map(fileRecord),
    hasAttachment: email.hasAttachment === true || bodyMedia.size > 0,
    forwardAttachments: files.flatMap((part) => forwardAttachment(email.id, part)),
    inlineImages: inline.map(({ cid, partId }) => ({ cid: cid ?? '', partId: partId ?? '' })),
    ...(email.calendarParts && { calendarParts: email.calendarParts }),
    ...(email.unsubscribe && { unsubscribe: email.unsubscribe }),
    ...(email.authentication && { authentication: email.authentication }),
    ...body,
  }
}

function isInlineCandidate(part: MailFilePart): boolean {
  return Boolean(part.cid && part.partId) && isInlineImage(part)
}

/** Some mail programs give every attachment a Content-ID: only what the HTML names is seen there, and is no file. */
function shownIn(html: string, candidates: MailFilePart[]): MailFilePart[] {
  if (!candidates.length) return []
  const named = new Set<string | null | undefined>()
  for (const image of parseHtml(html).querySelectorAll('img')) named.add(contentIdOf(image.getAttribute('src') ?? ''))
  return candidates.filter(({ cid }) => named.has(cid))
}

function fileRecord(part: MailFilePart): MessageFile {
  const { size, partId, type } = part
  return {
    name: sanitizeLine(fileName(part)),
    size: formatKilobytes(size ?? 0),
    kind: 'file',
    partId: partId ?? undefined,
    mediaType: type || 'application/octet-stream',
    bytes: size,
  }
}

function forwardAttachment(sourceId: string, part: MailFilePart): ForwardAttachment[] {
  const { partId, blobId, type, size } = part
  if (!isPartId(partId) || !blobId || !isWholeNumber(size)) return []
  return [{ sourceId, partId, blobId, name: fileName(part), type: type || 'application/octet-stream', size }]
}
