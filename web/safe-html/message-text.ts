import { sanitizeToFragment } from './html-sanitizer.ts'
import { htmlText, withoutGaps } from './html-text.ts'
import { webAddress } from './web-address.ts'

const TEXT_TAGS =
  'p div br li ul ol dl dt dd table caption thead tbody tfoot tr td th blockquote pre code span a strong em h1 h2 h3 h4 h5 h6 hr'.split(
    ' ',
  )
const LINE_ENDS = 'p, div, br, li, ul, ol, dl, dt, dd, caption, tr, blockquote, pre, h1, h2, h3, h4, h5, h6, hr'
const DOCUMENT_START = /^<(?:!doctype|html|head|body|meta|style|title|link)\b/i

const LONGEST_LINE = 1000

/**
 * What would keep a browser busy is made harmless. A letter under thousands of accents takes minutes, and no script puts
 * more than a few on one. Where words stand without spaces, each is looked up to find the end of a line: a long row of
 * them gets invisible breaks.
 */
export function bearableText(text: string): string {
  return text
    .replace(/(\p{M}{20})\p{M}+/gu, '$1')
    .replace(/[\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}]{1000,1040}?(?!\p{M})/gu, '$&\u200b')
}

/** A name or a subject: nobody reads more of it. */
export function bearableLine(text: string): string {
  return bearableText(text.slice(0, LONGEST_LINE).toWellFormed())
}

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
