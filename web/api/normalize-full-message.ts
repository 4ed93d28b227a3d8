/*
 * Builds the complete message from the fields of the list row, the rendered body and the files.
 * The body comes first, because its HTML decides which images are shown in place and therefore
 * don't appear as files. Media that are body parts themselves remain listed in both cases. Shown
 * images stay available for forwarding, even if they aren't listed.
 */
import { isWholeNumber } from '../../shared/lib/json.ts'
import type { MailFilePart } from '../../shared/mail/mail.ts'
import { bodyImageCid, bodyMediaParts, fileName, isPartId, messageFiles } from '../../shared/mail/mail-body-files.ts'
import { formatKilobytes } from '../lib/format-bytes.ts'
import { contentIdOf } from '../safe-html/content-id.ts'
import { parseHtml } from '../safe-html/parse-html.ts'
import { sanitizeLine } from '../safe-html/sanitize-text.ts'
import type { ForwardAttachment, MailMessage, MessageFile } from './message.ts'
import { buildMessageBody, isInlineImage } from './message-body.ts'
import { type Email, normalizeMessage } from './normalize-message.ts'
import type { MailFolder } from './source.ts'

/** Converts a message with its body and files. */
export function normalizeFullMessage(email: Email, mailboxes: readonly MailFolder[]): MailMessage {
  const body = buildMessageBody(email)
  const bodyMedia = new Set(bodyMediaParts(email).map(({ partId }) => partId))
  const isInBody = ({ partId }: MailFilePart) => bodyMedia.has(partId)
  // Uses the id that the generated image tags contain, so that imagesIn can match them.
  const files = messageFiles(email).map((part) => (isInBody(part) ? { ...part, cid: bodyImageCid(part) } : part))
  const inline = body.html === undefined ? [] : imagesIn(body.html, files.filter(isInlineCandidate))
  // The order matters: the row has an empty body, which the fields of the rendered body replace at
  // the end.
  return {
    ...normalizeMessage(email, mailboxes),
    files: files.filter((part) => isInBody(part) || !inline.includes(part)).map(fileRecord),
    hasAttachment: email.hasAttachment === true || bodyMedia.size > 0,
    forwardAttachments: files.flatMap((part) => forwardAttachment(email.id, part)),
    inlineImages: inline.map(({ cid, partId }) => ({ cid: cid ?? '', partId: partId ?? '' })),
    ...(email.calendarParts && { calendarParts: email.calendarParts }),
    ...(email.unsubscribe && { unsubscribe: email.unsubscribe }),
    ...(email.authentication && { authentication: email.authentication }),
    ...(email.wasDelivered && { wasDelivered: true }),
    ...body,
  }
}

function isInlineCandidate(part: MailFilePart): boolean {
  // The content id finds the image in the HTML, and the part id is needed to load it.
  return Boolean(part.cid && part.partId) && isInlineImage(part)
}

/**
 * Returns the images that the HTML references. They aren't listed as files. A Content-ID alone means nothing, because
 * some mail programs add one to every attachment.
 */
function imagesIn(html: string, candidates: MailFilePart[]): MailFilePart[] {
  // Saves parsing the HTML if no image could match.
  if (!candidates.length) return []
  const contentIds = new Set<string | null | undefined>()
  for (const image of parseHtml(html).querySelectorAll('img'))
    contentIds.add(contentIdOf(image.getAttribute('src') ?? ''))
  // Sources that aren't content ids may add null or undefined, but candidates have an id, so they
  // never match those.
  return candidates.filter(({ cid }) => contentIds.has(cid))
}

/**
 * A part of unknown size is formatted as zero, but its bytes stay undefined.
 */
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
  // An empty array lets flatMap omit the part.
  if (!isPartId(partId) || !blobId || !isWholeNumber(size)) return []
  return [{ sourceId, partId, blobId, name: fileName(part), type: type || 'application/octet-stream', size }]
}
