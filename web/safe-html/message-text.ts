import { sanitizeToFragment } from './html-sanitizer.ts'
import { readableText } from './html-text.ts'

const TEXT_TAGS =
  'p div br li ul ol dl dt dd table caption thead tbody tfoot tr td th blockquote pre code span a strong em h1 h2 h3 h4 h5 h6 hr'.split(
    ' ',
  )

export function htmlToPlainText(html: string): string {
  return readableText(sanitizeToFragment(html, TEXT_TAGS, ['href', 'style', 'start', 'type']))
}
