import { RICH_ATTRIBUTE_NAMES, RICH_TAGS } from '../../../shared/lib/rich-text.ts'
import {
  SIGNATURE_IMAGE_COUNT,
  SIGNATURE_IMAGES_LIMIT,
  type SignatureImage,
  signatureImageData,
} from '../../../shared/mail/signature-images.ts'
import { sanitizeToFragment } from '../../safe-html/html-sanitizer.ts'
import { collapseBlankLines, linkAddress } from '../../safe-html/html-text.ts'
import { replaceRaisedDigits } from '../../safe-html/raised-digits.ts'
import { contentId } from '../attachments.ts'
import type { ComposerAttachment } from '../composer-draft.ts'
import { composerFragment, htmlOf, imageCid, sanitizeComposerHtml } from '../composer-html.ts'
import { replaceFonts } from '../replace-fonts.ts'

/** A formatted signature whose images are separate files, as in a message. The HTML refers to them by content id. */
export interface SignatureImageSet {
  html: string
  images: ComposerAttachment[]
  files: Map<string, File>
  /** The images as `data:` URLs, by content id. */
  dataUrls: Map<string, string>
}

/** Other programs use them, but messages don't support them. */
const FOREIGN_TAGS = ['font', 'sup', 'sub']
const BLOCKS = 'table, p, ul, ol, blockquote, h2, h3, pre, hr'
const LINES = 'p, br, li, h2, h3, blockquote, pre, hr, tr'
const MAX_NAME_LENGTH = 200

/** Converts a signature, which another program may have written, to the HTML of formatted messages. */
export function normalizeSignatureHtml(html?: string, images: readonly ComposerAttachment[] = []): string {
  return normalized(signatureFragment(html), images)
}

export function signatureHtmlToText(html: string): string {
  const fragment = composerFragment(normalizeSignatureHtml(html), [])
  for (const link of fragment.querySelectorAll('a[href]'))
    link.append(linkAddress(link.textContent, link.getAttribute('href')!))
  for (const cell of fragment.querySelectorAll('td, th')) cell.append('\t')
  for (const line of fragment.querySelectorAll(LINES)) line.append('\n')
  // The text before a list inside an item or cell may have no element of its own.
  for (const list of fragment.querySelectorAll(':is(li, td, th) > :is(ul, ol)'))
    if (list.previousSibling && !list.previousElementSibling?.matches(LINES)) list.before('\n')
  return collapseBlankLines(fragment.textContent)
}

export function hasSignatureImages(html: string): boolean {
  const images = sanitizeToFragment(html, ['img'], ['src']).querySelectorAll('img')
  return Array.from(images).some((image) => signatureImageData(image.getAttribute('src')))
}

/** Extracts the embedded images of a stored signature, because messages can't contain `data:` URLs. */
export function extractSignatureImages(html?: string): SignatureImageSet {
  const fragment = signatureFragment(html)
  let set: SignatureImageSet = { html: '', images: [], files: new Map(), dataUrls: new Map() }
  let bytes = 0
  for (const element of fragment.querySelectorAll('img')) {
    const image = signatureImageData(element.getAttribute('src'))
    if (!image) {
      element.remove()
      continue
    }
    bytes += image.bytes.length
    if (set.images.length === SIGNATURE_IMAGE_COUNT || bytes > SIGNATURE_IMAGES_LIMIT)
      throw new Error('Use up to four signature images, totaling no more than 256 KiB.')
    const added = signatureFile(image, element.getAttribute('alt') ?? '')
    set = withSignatureFile(set, added)
    element.setAttribute('src', `cid:${added.record.cid}`)
  }
  return { ...set, html: normalized(fragment, set.images) }
}

/** An image of a signature with its own content id. */
export interface SignatureFile {
  record: ComposerAttachment
  file: File
  dataUrl: string
}

export function signatureFile({ type, bytes, dataUrl }: SignatureImage, alt: string): SignatureFile {
  const cid = contentId()
  const name = (alt || `Signature.${type.slice('image/'.length)}`).slice(0, MAX_NAME_LENGTH)
  const record = { name, size: bytes.length, type, blobId: cid, cid, editorImageId: cid }
  return { record, file: new File([bytes], name, { type }), dataUrl }
}

export function withSignatureFile(set: SignatureImageSet, { record, file, dataUrl }: SignatureFile): SignatureImageSet {
  const cid = record.cid!
  return {
    html: set.html,
    images: [...set.images, record],
    files: new Map(set.files).set(cid, file),
    dataUrls: new Map(set.dataUrls).set(cid, dataUrl),
  }
}

/** Embeds the images in the signature again, as the mail server stores it. */
export function inlineSignatureImages(
  html: string,
  { images, dataUrls }: Pick<SignatureImageSet, 'images' | 'dataUrls'>,
) {
  const fragment = composerFragment(normalizeSignatureHtml(html, images), images)
  for (const image of fragment.querySelectorAll('img')) {
    const source = dataUrls.get(imageCid(image) ?? '')
    if (source) image.setAttribute('src', source)
    else image.remove()
  }
  return htmlOf(fragment)
}

/** Returns a stored signature as HTML that is safe to display. */
export function storedSignatureHtml(html: string): string {
  try {
    const set = extractSignatureImages(html)
    return inlineSignatureImages(set.html, set)
  } catch {
    return normalizeSignatureHtml(html)
  }
}

function signatureFragment(html = ''): DocumentFragment {
  const fragment = sanitizeToFragment(html, ['div', ...RICH_TAGS, ...FOREIGN_TAGS], [...RICH_ATTRIBUTE_NAMES, 'color'])
  replaceFonts(fragment)
  replaceRaisedDigits(fragment)
  return fragment
}

/** Removes `div` elements, which messages don't use. One that contains text becomes a paragraph. */
function normalized(fragment: DocumentFragment, images: readonly ComposerAttachment[]): string {
  for (const division of Array.from(fragment.querySelectorAll('div')).reverse()) {
    if (division.querySelector(BLOCKS)) {
      division.replaceWith(...division.childNodes)
      continue
    }
    const paragraph = fragment.ownerDocument.createElement('p')
    const style = division.getAttribute('style')
    if (style) paragraph.setAttribute('style', style)
    paragraph.append(...division.childNodes)
    division.replaceWith(paragraph)
  }
  return sanitizeComposerHtml(htmlOf(fragment), images)
}
