import { sanitizeToFragment } from './html-sanitizer.ts'
import { fragmentToText } from './html-text.ts'
import { removeHiddenElements } from './message-styles.ts'

const TEXT_TAGS =
  'p div br li ul ol dl dt dd table caption thead tbody tfoot tr td th blockquote pre code span a strong b em i u s del ins sup sub small bdi abbr address h1 h2 h3 h4 h5 h6 hr img'.split(
    ' ',
  )

export function htmlToPlainText(html: string): string {
  const fragment = sanitizeToFragment(html, TEXT_TAGS, ['href', 'style', 'class', 'start', 'type'])
  removeHiddenElements(fragment)
  return fragmentToText(fragment)
}
