import { validContentId } from '../../shared/lib/image-bytes.ts'
import { hasControls } from '../../shared/lib/plain-text.ts'
import { RICH_ATTRIBUTE_NAMES, RICH_TAGS, richAttributes } from '../../shared/lib/rich-text.ts'
import { sanitizeToFragment } from '../safe-html/html-sanitizer.ts'
import { composerImageKey } from './attachments.ts'
import type { ComposerAttachment } from './composer-draft.ts'

const LONGEST_ALT = 500
const WIDEST_IMAGE = 1200

/**
 * Leaves nothing in HTML but what a formatted message may hold; the server accepts the result as it is. Of the images,
 * those of the given attachments stay.
 */
export function sanitizeComposerHtml(html: string, attachments: readonly ComposerAttachment[] = []): string {
  return html && markupOf(composerFragment(html, attachments))
}

/** The same, for those who change it further. It belongs to a document whose images never load. */
export function composerFragment(html: string, attachments: readonly ComposerAttachment[]): DocumentFragment {
  const fragment = sanitizeToFragment(html, RICH_TAGS, RICH_ATTRIBUTE_NAMES)
  keepAllowed(fragment, attachments)
  return fragment
}

/** Takes from sanitized elements the attributes, links and images that a message may not hold. */
export function keepAllowed(fragment: DocumentFragment, attachments: readonly ComposerAttachment[] = []): void {
  const known = new Set(attachments.map(composerImageKey))
  for (const element of fragment.querySelectorAll('*')) {
    const given = Object.fromEntries(Array.from(element.attributes, ({ name, value }) => [name, value]))
    setAttributes(element, richAttributes(element.localName, given))
  }
  for (const link of fragment.querySelectorAll('a'))
    if (!isAllowedComposerLink(link.getAttribute('href') ?? '')) link.replaceWith(...link.childNodes)
  for (const image of fragment.querySelectorAll('img')) {
    const cid = imageCid(image)
    if (cid && known.has(cid)) setAttributes(image, imageAttributes(image, cid))
    else image.remove()
  }
}

export function markupOf(fragment: DocumentFragment): string {
  const holder = fragment.ownerDocument.createElement('div')
  holder.append(fragment)
  return holder.innerHTML
}

/** The content id that an image of a message names; nothing for images from anywhere else. */
export function imageCid(image: Element): string | undefined {
  const source = image.getAttribute('src') ?? ''
  const cid = source.slice('cid:'.length)
  return source.startsWith('cid:') && validContentId(cid) ? cid : undefined
}

/** The width that an image asks for, when it is one that a message may carry. */
export function imageWidth(image: Element): number | null {
  const width = image.getAttribute('width') ?? ''
  const pixels = /^\d{1,4}$/.test(width) ? Number(width) : 0
  return pixels >= 1 && pixels <= WIDEST_IMAGE ? pixels : null
}

/**
 * The content ids that the images of a body name. It runs at every keystroke, so the body is only parsed, in a document
 * where nothing loads or runs.
 */
function cidReferencesOf(html: string): Set<string> {
  if (!html.includes('cid:')) return new Set()
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  return new Set(Array.from(body.querySelectorAll('img'), imageCid).filter((cid) => cid !== undefined))
}

/** An image keeps its content id only while the body shows it; without one it is sent as an ordinary file. */
export function markReferencedImages(attachments: readonly ComposerAttachment[], html = ''): ComposerAttachment[] {
  const shown = cidReferencesOf(html)
  return attachments.map((attachment) => {
    const key = composerImageKey(attachment)
    return key ? { ...attachment, cid: shown.has(key) ? key : undefined, editorImageId: key } : attachment
  })
}

/** Whether a composed message may link there. */
export function isAllowedComposerLink(address: string): boolean {
  if (!/^(https?:\/\/|mailto:)/i.test(address) || address.includes(' ') || hasControls(address)) return false
  const url = URL.parse(address)
  return !!url && !url.username && !url.password
}

/** Plain text as a paragraph that shows it line by line. */
export function textToHtmlParagraph(text: string): string {
  const escaped = text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
  return `<p>${escaped.replace(/\r?\n/g, '<br>')}</p>`
}

/** The same for a whole text. What empty lines part becomes paragraphs, so that a list or heading takes in one of them. */
export function textToHtml(text: string): string {
  return (
    text
      .replaceAll('\r\n', '\n')
      .replaceAll('\t', '    ')
      .replace(/^ | (?= )| $/gm, '\u00a0')
      .split('\n\n')
      // HTML shows no line that is empty, nor one after a break that ends a paragraph.
      .map((paragraph) => textToHtmlParagraph(paragraph.replace(/(^|\n)$/, '$1\n')))
      .join('')
  )
}

function imageAttributes(image: Element, src: string): Record<string, string> {
  const width = imageWidth(image)
  const alt = (image.getAttribute('alt') ?? '').slice(0, LONGEST_ALT).toWellFormed()
  return { src: `cid:${src}`, alt, ...(width && { width: String(width) }) }
}

function setAttributes(element: Element, attributes: Record<string, string>): void {
  for (const name of element.getAttributeNames()) element.removeAttribute(name)
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value)
}
