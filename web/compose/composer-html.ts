import { validContentId } from '../../shared/lib/image-bytes.ts'
import { hasControlCharacters } from '../../shared/lib/plain-text.ts'
import { RICH_ATTRIBUTE_NAMES, RICH_TAGS, richAttributes } from '../../shared/lib/rich-text.ts'
import { sanitizeToFragment } from '../safe-html/html-sanitizer.ts'
import { textDirection } from '../safe-html/text-direction.ts'
import { composerImageKey } from './attachments.ts'
import type { ComposerAttachment } from './composer-draft.ts'

const MAX_ALT_LENGTH = 500
const MAX_IMAGE_WIDTH = 1200

/**
 * Removes everything from the HTML that a formatted message may not contain. The server accepts the result unchanged.
 * Images are kept if they belong to the given attachments.
 */
export function sanitizeComposerHtml(html: string, attachments: readonly ComposerAttachment[] = []): string {
  return html && htmlOf(composerFragment(html, attachments))
}

/** The same as a fragment, for further changes. Its document never loads images. */
export function composerFragment(html: string, attachments: readonly ComposerAttachment[]): DocumentFragment {
  const fragment = sanitizeToFragment(html, RICH_TAGS, RICH_ATTRIBUTE_NAMES)
  keepAllowed(fragment, attachments)
  return fragment
}

/** Removes the attributes, links and images that a message may not contain from sanitized elements. */
export function keepAllowed(fragment: DocumentFragment, attachments: readonly ComposerAttachment[] = []): void {
  const imageKeys = new Set(attachments.map(composerImageKey))
  for (const element of fragment.querySelectorAll('*')) {
    const attributes = Object.fromEntries(Array.from(element.attributes, ({ name, value }) => [name, value]))
    setAttributes(element, richAttributes(element.localName, attributes))
  }
  for (const link of fragment.querySelectorAll('a'))
    if (!isAllowedComposerLink(link.getAttribute('href') ?? '')) link.replaceWith(...link.childNodes)
  for (const image of fragment.querySelectorAll('img')) {
    const cid = imageCid(image)
    if (cid && imageKeys.has(cid)) setAttributes(image, imageAttributes(image, cid))
    else image.remove()
  }
}

export function htmlOf(fragment: DocumentFragment): string {
  const container = fragment.ownerDocument.createElement('div')
  container.append(fragment)
  return container.innerHTML
}

/** The content id of an image that belongs to the message. Undefined for images from anywhere else. */
export function imageCid(image: Element): string | undefined {
  const source = image.getAttribute('src') ?? ''
  const cid = source.slice('cid:'.length)
  return source.startsWith('cid:') && validContentId(cid) ? cid : undefined
}

/** The width attribute of an image, if it is a valid one. */
export function imageWidth(image: Element): number | null {
  const width = image.getAttribute('width') ?? ''
  const pixels = /^\d{1,4}$/.test(width) ? Number(width) : 0
  return pixels >= 1 && pixels <= MAX_IMAGE_WIDTH ? pixels : null
}

/**
 * The content ids of the images in a body. This runs on every keystroke, so the body isn't sanitized, only parsed in a
 * document that loads and runs nothing.
 */
function cidReferencesOf(html: string): Set<string> {
  if (!html.includes('cid:')) return new Set()
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  return new Set(Array.from(body.querySelectorAll('img'), imageCid).filter((cid) => cid !== undefined))
}

/**
 * Updates which images are in the body. Those that were deleted from it aren't sent, but if the user switches to plain
 * text, they become ordinary attachments.
 */
export function markReferencedImages(attachments: readonly ComposerAttachment[], html?: string): ComposerAttachment[] {
  const referenced = cidReferencesOf(html ?? '')
  return attachments.map((attachment) => {
    const key = composerImageKey(attachment)
    if (!key) return attachment
    const cid = referenced.has(key) ? key : undefined
    const isDeletedNow = html !== undefined && attachment.cid !== undefined && !attachment.isFile
    const isDeleted = !cid && (attachment.isDeleted || isDeletedNow) ? true : undefined
    return { ...attachment, cid, editorImageId: key, isDeleted }
  })
}

/** Whether a message may contain a link to this address. */
export function isAllowedComposerLink(address: string): boolean {
  if (!/^(https?:\/\/|mailto:)/i.test(address) || address.includes(' ') || hasControlCharacters(address)) return false
  const url = URL.parse(address)
  return !!url && !url.username && !url.password
}

/** Converts plain text to one paragraph that keeps its lines. Each has the direction of its own language. */
export function textToHtmlParagraph(text: string): string {
  const direction = textDirection(text)
  const lines = text.split(/\r?\n/).map((line) => {
    const html = line.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
    const own = textDirection(line)
    return own && own !== direction ? `<span dir="${own}">${html}</span>` : html
  })
  return `<p${direction === 'rtl' ? ' dir="rtl"' : ''}>${lines.join('<br>')}</p>`
}

/** Replaces the tabs of plain text, since HTML has none. */
export function expandTabs(text: string): string {
  return text.replaceAll('\t', '    ')
}

/**
 * Returns where a plain text continues after its beginning, which can have other spaces: an unchanged text keeps its
 * tabs, and the editor adds an empty line below a list. If the beginning ends in a link, it differs in the address.
 */
export function positionAfter(beginning: string, text: string): number {
  const words = beginning.trimEnd()
  let position = 0
  const skipSpaces = (maxCount: number) => {
    for (let rest = maxCount; rest > 0 && /\s/.test(text.charAt(position)); rest--) position++
  }
  for (const character of words.replace(/\s/g, '')) {
    skipSpaces(Infinity)
    if (!text.startsWith(character, position)) return position
    position += character.length
  }
  skipSpaces(beginning.length - words.length)
  return position
}

/** Converts plain text to HTML. Empty lines separate paragraphs, so that lists and headings can be applied to each. */
export function textToHtml(text: string): string {
  return (
    expandTabs(text)
      .replaceAll('\r\n', '\n')
      .replace(/^ | (?= )| $/gm, '\u00a0')
      .split('\n\n')
      // Browsers don't show an empty line, or a line break at the end of a paragraph, without a second break.
      .map((paragraph) => textToHtmlParagraph(paragraph.replace(/(^|\n)$/, '$1\n')))
      .join('')
  )
}

function imageAttributes(image: Element, src: string): Record<string, string> {
  const width = imageWidth(image)
  const alt = (image.getAttribute('alt') ?? '').slice(0, MAX_ALT_LENGTH).toWellFormed()
  return { src: `cid:${src}`, alt, ...(width && { width: String(width) }) }
}

function setAttributes(element: Element, attributes: Record<string, string>): void {
  for (const name of element.getAttributeNames()) element.removeAttribute(name)
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value)
}
