/*
 * Turns the body parts of an email into plain text and, where there is more than plain text, into
 * HTML. The parts of each list first get their types and text values, then unusable parts are
 * dropped, and the rest is rendered once per format. Media become a small embedded image or a
 * placeholder. The flags report text that is truncated, has encoding problems or is absent.
 */
import { INLINE_IMAGE_LIMIT, mayBeRasterImage } from '../../shared/lib/image-bytes.ts'
import { isWholeNumber } from '../../shared/lib/json.ts'
import type { BodyValue, MailFilePart, MessageRecord } from '../../shared/mail/mail.ts'
import { bodyImageCid, isBodyMedia, uniqueParts } from '../../shared/mail/mail-body-files.ts'
import { htmlSanitizer } from '../safe-html/html-sanitizer.ts'
import { htmlToPlainText } from '../safe-html/message-text.ts'
import { parseHtml } from '../safe-html/parse-html.ts'
import { sanitizeText } from '../safe-html/sanitize-text.ts'
import { findTextLinks } from '../safe-html/text-links.ts'

interface MessageBody {
  body: string[]
  html?: string
  truncated: boolean
  encodingProblem: boolean
  incompleteBody: boolean
}

interface BodyPart {
  part: MailFilePart
  type: string
  isMedia: boolean
  text?: BodyValue
}

type BodySource = Partial<Pick<MessageRecord, 'textBody' | 'htmlBody' | 'bodyValues'>>

/** Returns the message body as plain text, and as HTML if it has more than plain text. */
export function buildMessageBody(email: BodySource): MessageBody {
  const textBody = bodyParts(email, email.textBody, 'text/plain')
  const htmlBody = bodyParts(email, email.htmlBody, 'text/html')
  // An empty list falls back to the other one. This is decided before unusable parts are removed,
  // so a list with only unusable parts stays empty.
  const textParts = (textBody.length ? textBody : htmlBody).filter(isUsable)
  const htmlParts = (htmlBody.length ? htmlBody : textBody).filter(isUsable)
  const nonMediaParts = [...textParts, ...htmlParts].filter((part) => !part.isMedia)
  return {
    body: textParts.filter(hasContent).map(plainText),
    html: richText(htmlParts),
    truncated: nonMediaParts.some(({ text }) => text?.isTruncated),
    encodingProblem: nonMediaParts.some(({ text }) => text?.isEncodingProblem),
    incompleteBody: nonMediaParts.some((part) => !hasContent(part)),
  }
}

/** Whether an image is shown inside the message. Such images are loaded as data URLs. */
export function isInlineImage(part: MailFilePart): boolean {
  return mayBeRasterImage(part) && isWholeNumber(part.size, 0, INLINE_IMAGE_LIMIT)
}

/**
 * The type is in lower case because later comparisons are exact. A part without an id, or without
 * a loaded value, has no text.
 */
function bodyParts(email: BodySource, parts: MailFilePart[] | undefined, defaultType: string): BodyPart[] {
  return uniqueParts(parts ?? []).map((part) => ({
    part,
    type: (part.type || defaultType).toLowerCase(),
    isMedia: isBodyMedia(part),
    text: part.partId ? email.bodyValues?.[part.partId] : undefined,
  }))
}

function isUsable({ type, isMedia }: BodyPart): boolean {
  return isMedia || type === 'text/plain' || type === 'text/html'
}

/**
 * An empty string counts as content, so an empty part isn't reported as incomplete.
 */
function hasContent({ isMedia, text }: BodyPart): boolean {
  return isMedia || typeof text?.value === 'string'
}

function plainText(part: BodyPart): string {
  if (part.isMedia) return placeholder(part)
  const value = part.text?.value ?? ''
  return sanitizeText(part.type === 'text/html' ? htmlToPlainText(value) : value)
}

function richText(parts: BodyPart[]): string | undefined {
  // Without media or loaded HTML there is no HTML version, and only the plain text is used.
  if (!parts.some((part) => part.isMedia || (part.type === 'text/html' && hasContent(part)))) return undefined
  const fragments = parts.filter(hasContent).map((part) => {
    // An image that is too large or of an unsuitable type is replaced by its placeholder.
    if (part.isMedia) return inlineImage(part) ?? textAsHtml(placeholder(part))
    const value = part.text?.value ?? ''
    if (part.type === 'text/plain') return textAsHtml(value)
    // Several parts are joined, so each must be well-formed: it must not open or close elements of another one.
    return parts.length > 1 ? htmlSanitizer.sanitize(parseHtml(value)) : value
  })
  return fragments.join('\n') || undefined
}

function placeholder({ part, type }: BodyPart): string {
  const kind = type.startsWith('image/') ? 'Image' : type.startsWith('audio/') ? 'Audio' : 'Video'
  return `[${kind}: ${part.name || 'Unnamed media'} (available in attachments)]`
}

function inlineImage({ part }: BodyPart): string | undefined {
  if (!isInlineImage(part)) return undefined
  const name = escapeAttribute(part.name || 'Embedded image')
  // This must be the same id that normalizeFullMessage gives to the part, or the image isn't found
  // for this reference.
  return `<p><img src="cid:${encodeURIComponent(bodyImageCid(part))}" alt="${name}"></p>`
}

/** The class preserves white space. An inline style wouldn't work, because most of them are removed later. */
function textAsHtml(text: string): string {
  // Links must come in ascending order without overlaps. For a link from 4 to 27, the text before
  // 4 is escaped, then the link itself, and the rest continues at 27.
  let html = ''
  let position = 0
  for (const { start, end, href } of findTextLinks(text)) {
    html += `${escapeHtml(text.slice(position, start))}<a href="${escapeAttribute(href)}">${escapeHtml(text.slice(start, end))}</a>`
    position = end
  }
  html += escapeHtml(text.slice(position))
  // A CRLF pair matches as a whole and gives one break, not two.
  return `<div class="tavro-text">${html.replace(/\r\n?|\n/g, '<br>')}</div>`
}

/**
 * The ampersand must come first, or the ones that the other two replacements insert would be
 * escaped again.
 */
function escapeHtml(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
}

const escapeAttribute = (text: string) => escapeHtml(text).replaceAll('"', '&quot;')
