import DOMPurify, { type Config } from 'dompurify'
import { parseHtml } from './parse-html.ts'

/** The only HTML sanitizer of the page. Each caller lists the tags and attributes that it allows. */
export const htmlSanitizer = DOMPurify

// Office programs wrap style sheets in HTML comments, and the sanitizer would remove the entire element.
htmlSanitizer.addHook('uponSanitizeElement', (node, { tagName }) => {
  if (tagName === 'style' && node.textContent) node.textContent = node.textContent.replace(/<!--|-->/g, '')
})

/** The fragment belongs to a document without a window. Never insert it into the page: its images would load. */
export function sanitizeToFragment(html: string | HTMLElement, tags: string[], attributes: string[], options?: Config) {
  const source = typeof html === 'string' ? parseHtml(html) : html
  const config = { ALLOWED_TAGS: tags, ALLOWED_ATTR: attributes, ALLOW_DATA_ATTR: false, ALLOW_ARIA_ATTR: false }
  // This is only undefined for malformed XHTML, and the input is HTML.
  return htmlSanitizer.sanitize(source, { ...config, ...options, RETURN_DOM_FRAGMENT: true })!
}
