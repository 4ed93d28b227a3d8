import DOMPurify, { type Config } from 'dompurify'
import { parseHtml } from './parse-html.ts'

/** The page's one HTML sanitizer. Each caller names the tags and attributes that it allows. */
export const htmlSanitizer = DOMPurify

// Office programs wrap their style sheets in comment marks, for which the sanitizer would drop the whole element.
htmlSanitizer.addHook('uponSanitizeElement', (node, { tagName }) => {
  if (tagName === 'style' && node.textContent) node.textContent = node.textContent.replace(/<!--|-->/g, '')
})

/** The fragment belongs to a document without a window. Never move it into the page: its images would load. */
export function sanitizeToFragment(html: string | HTMLElement, tags: string[], attributes: string[], options?: Config) {
  const source = typeof html === 'string' ? parseHtml(html) : html
  const config = { ALLOWED_TAGS: tags, ALLOWED_ATTR: attributes, ALLOW_DATA_ATTR: false, ALLOW_ARIA_ATTR: false }
  // Only malformed XHTML gives no fragment, and this is HTML.
  return htmlSanitizer.sanitize(source, { ...config, ...options, RETURN_DOM_FRAGMENT: true })!
}
