import sanitizeHtml from 'sanitize-html'
import {
  SIGNATURE_IMAGE_COUNT,
  SIGNATURE_IMAGES_LIMIT,
  signatureImageData,
} from '../../../shared/mail/signature-images.ts'
import { Failure } from '../../lib/failure.ts'
import { limitHtmlDepth } from '../drafts/limit-html-depth.ts'

/** Throws if a formatted signature contains too many, too large or invalid embedded images. */
export function validateSignatureImages(html: string): void {
  let count = 0
  let size = 0
  const check = ({ src = '' }: Record<string, string>) => {
    if (!/^\s*data:/i.test(src)) return
    const image = signatureImageData(src)
    count += 1
    size += image?.bytes.length ?? 0
    if (!image || count > SIGNATURE_IMAGE_COUNT || size > SIGNATURE_IMAGES_LIMIT)
      throw new Failure(
        400,
        'INVALID_SIGNATURE_IMAGE',
        'Use up to four PNG, JPEG, GIF or WebP signature images, up to 128 KiB each and 256 KiB combined.',
      )
  }
  // sanitize-html is only used as a parser here.
  sanitizeHtml(html, {
    allowedTags: [],
    ...limitHtmlDepth('INVALID_IDENTITY', (name, attributes) => name === 'img' && check(attributes)),
  })
}
