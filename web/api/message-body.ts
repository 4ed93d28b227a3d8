import { INLINE_IMAGE_LIMIT, RASTER_TYPES } from '../../shared/lib/image-bytes.ts'
import { isWholeNumber } from '../../shared/lib/json.ts'
import type { BodyValue, MailFilePart, MessageRecord } from '../../shared/mail/mail.ts'
import { bodyImageCid, eachPartOnce, isBodyMedia } from '../../shared/mail/mail-body-files.ts'
import { sanitizeText } from '../safe-html/sanitize-text.ts'
import { htmlSanitizer } from '../safe-html/html-sanitizer.ts'
import { htmlToPlainText } from '../safe-html/message-text.ts'
import { parseHtml } from '../safe-html/parse-html.ts'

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
  media: boolean
  text?: BodyValue
}

type BodySource = Partial<Pick<MessageRecord, 'textBody' | 'htmlBody' | 'bodyValues'>>

/** The body as plain text and, when there is more to show than text, as HTML. */
export function buildMessageBody(email: BodySource): MessageBody {
  const textBody = bodyParts(email, email.textBody, 'text/plain')
  const htmlBody = bodyParts(email, email.htmlBody, 'text/html')
  const texts = (textBody.length ? textBody : htmlBody).filter(isUsable)
  const rich = (htmlBody.length ? htmlBody : textBody).filter(isUsable)
  const written = [...texts, ...rich].filter((part) => !part.media)
  return {
    body: texts.filter(hasContent).map(plainText),
    html: richText(rich),
    truncated: written.some(({ text }) => text?.isTruncated),
    encodingProblem: written.some(({ text }) => text?.isEncodingProblem),
    incompleteBody: written.some((part) => !hasContent(part)),
  }
}

/** Whether the reader shows a part inside the message, fetching it as a data address. */
export function isInlineImage({ type, size }: MailFilePart): boolean {
  return RASTER_TYPES.has(type ?? '') && isWholeNumber(size, 0, INLINE_IMAGE_LIMIT)
}

function bodyParts(email: BodySource, parts: MailFilePart[] | undefined, otherwise: string): BodyPart[] {
  return eachPartOnce(parts ?? []).map((part) => ({
    part,
    type: (part.type || otherwise).toLowerCase(),
    media: isBodyMedia(part),
    text: part.partId ? email.bodyValues?.[part.partId] : undefined,
  }))
}

function isUsable({ type, media }: BodyPart): boolean {
  return media || type === 'text/plain' || type === 'text/html'
}

function hasContent({ media, text }: BodyPart): boolean {
  return media || typeof text?.value === 'string'
}

function plainText(part: BodyPart): string {
  if (part.media) return placeholder(part)
  const value = part.text?.value ?? ''
  return sanitizeText(part.type === 'text/html' ? htmlToPlainText(value) : value)
}

function richText(parts: BodyPart[]): string | undefined {
  if (!parts.some((part) => part.media || (part.type === 'text/html' && hasContent(part)))) return undefined
  const fragments = parts.filter(hasContent).map((part) => {
    if (part.media) return inlineImage(part) ?? textAsHtml(placeholder(part))
    const value = part.text?.value ?? ''
    if (part.type === 'text/plain') return textAsHtml(value)
    // Parts that are joined must not open or close each other's elements.
    return parts.length > 1 ? htmlSanitizer.sanitize(parseHtml(value)) : value
  })
  return fragments.join('\n') || undefined
}

function placeholder({ part, type }: BodyPart): string {
  const kind = type.startsWith('image/') ? 'Image' : type.startsWith('audio/') ? 'Audio' : 'Video'
  return `[${kind}: ${part.name || 'Unnamed media'} (available in attachments)]`
}

function inlineImage({ part, type }: BodyPart): string | undefined {
  if (!isInlineImage({ ...part, type })) return undefined
  const name = escapeHtml(part.name || 'Embedded image').replaceAll('"', '&quot;')
  return `<p><img src="cid:${encodeURIComponent(bodyImageCid(part))}" alt="${name}"></p>`
}

/** The class keeps the spaces: where the message is shown, only few inline styles are left. */
function textAsHtml(text: string): string {
  return `<div class="tavro-text">${escapeHtml(text).replace(/\r\n?|\n/g, '<br>')}</div>`
}

function escapeHtml(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
}
