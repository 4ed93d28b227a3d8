import { sanitizeToFragment } from './html-sanitizer.ts'
import { htmlText, withoutGaps } from './html-text.ts'
import { webAddress } from './web-address.ts'

const TEXT_TAGS =
  'p div br li ul ol dl dt dd table caption thead tbody tfoot tr td th blockquote pre code span a strong em h1 h2 h3 h4 h5 h6 hr'.split(
    ' ',
  )
const LINE_ENDS = 'p, div, br, li, ul, ol, dl, dt, dd, caption, tr, blockquote, pre, h1, h2, h3, h4, h5, h6, hr'
const DOCUMENT_START = /^<(?:!doctype|html|head|body|meta|style|title|link)\b/i

/** The text of an HTML body, with a line end after each block and the address after each link. */
export function htmlToPlainText(html: string): string {
  const text = htmlText(sanitizeToFragment(html, TEXT_TAGS, ['href']), {
    address: (href, shown) => webAddress(href) && href !== shown && href,
    ends: { 'td, th': '\t', [LINE_ENDS]: '\n' },
  })
  return withoutGaps(text)
}

/** Some servers cut the preview out of the HTML source. */
export function previewTextOf(text: string): string {
  const preview = text.trim()
  if (!DOCUMENT_START.test(preview)) return preview
  const plain = htmlToPlainText(preview).replace(/\s+/g, ' ').trim()
  return plain && !DOCUMENT_START.test(plain) ? plain : 'Open message to read'
}
