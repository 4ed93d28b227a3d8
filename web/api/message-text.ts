import { htmlSanitizer } from './html-sanitizer.ts'
import { webAddress } from './web-address.ts'

const TEXT_TAGS =
  'p div br li ul ol dl dt dd table caption thead tbody tfoot tr td th blockquote pre code span a strong em h1 h2 h3 h4 h5 h6 hr'.split(
    ' ',
  )
const LINE_ENDS = 'p, div, br, li, ul, ol, dl, dt, dd, caption, tr, blockquote, pre, h1, h2, h3, h4, h5, h6, hr'
const DOCUMENT_START = /^<(?:!doctype|html|head|body|meta|style|title|link)\b/i

/** The text of an HTML body, with a line end after each block and the address after each link. */
export function htmlToPlainText(html: string): string {
  const fragment = htmlSanitizer.sanitize(html, {
    ALLOWED_TAGS: TEXT_TAGS,
    ALLOWED_ATTR: ['href'],
    RETURN_DOM_FRAGMENT: true,
  })
  if (!fragment) return ''
  for (const link of fragment.querySelectorAll('a[href]')) {
    const address = link.getAttribute('href') ?? ''
    if (webAddress(address) && address !== link.textContent) link.after(` (${address})`)
  }
  for (const cell of fragment.querySelectorAll('td, th')) cell.append('\t')
  for (const block of fragment.querySelectorAll(LINE_ENDS)) block.append('\n')
  return (fragment.textContent ?? '').replace(/\n{3,}/g, '\n\n').trim()
}

/** Some servers cut the preview out of the HTML source. */
export function previewTextOf(text: string): string {
  const preview = text.trim()
  if (!DOCUMENT_START.test(preview)) return preview
  const plain = htmlToPlainText(preview).replace(/\s+/g, ' ').trim()
  return plain && !DOCUMENT_START.test(plain) ? plain : 'Open message to read'
}
