import { INLINE_IMAGE_LIMIT } from '../../../shared/lib/image-bytes.ts'
import { type SignatureImage, signatureImageData } from '../../../shared/mail/signature-images.ts'
import { parseHtml } from '../../safe-html/parse-html.ts'
import { type SignatureFile, signatureFile } from '../signatures/signature-html.ts'
import { isCopiedHere } from './is-copied-here.ts'

const MAX_ICON_WIDTH = 32

/**
 * Extracts the images that are embedded in pasted HTML, which then refers to them by content id. `cidOf` returns the id
 * of an image that the message already contains.
 */
export function extractImages(
  html: string,
  cidOf: (dataUrl: string) => string | undefined = () => undefined,
): { html: string; images: SignatureFile[] } {
  const images: SignatureFile[] = []
  if (!html.includes('data:image/')) return { html, images }
  let text = html
  for (const image of parseHtml(html).querySelectorAll('img')) {
    const source = image.getAttribute('src') ?? ''
    const data = signatureImageData(source, INLINE_IMAGE_LIMIT)
    // Images that occur several times have been replaced with the first one.
    if (!data || !text.includes(source) || (isIcon(data) && !isCopiedHere(html))) continue
    // The description is often the name of the file. Without an extension, recipients could not open it.
    const extension = /\.\w{3,4}$/.test(image.alt) ? '' : data.type.replace('image/', '.')
    const added = signatureFile(data, `${image.alt || 'Image'}${extension}`)
    const cid = cidOf(data.dataUrl) ?? added.record.cid!
    text = text.replaceAll(source, `cid:${cid}`)
    if (cid === added.record.cid) images.push(added)
  }
  return { html: text, images }
}

/** Web pages have icons within their lines. In a message, each of them would be on a line of its own. */
function isIcon({ type, bytes }: SignatureImage): boolean {
  const header = new DataView(bytes.buffer)
  if (type === 'image/png') return bytes.length > 20 && header.getUint32(16) <= MAX_ICON_WIDTH
  return type === 'image/gif' && header.getUint16(6, true) <= MAX_ICON_WIDTH
}
