import { sanitizeToFragment } from './html-sanitizer.ts'
import { parseWebUrl } from './web-url.ts'

const LINES = ['p', 'br', 'div', 'li']
/** Google Calendar and others write HTML and call it plain text. */
const MARKUP = /<br\s*\/?>|<\/(a|b|div|em|h\d|html-blob|i|li|p|span|strong|u)>/i

export function isFormatted(description: string, contentType: string): boolean {
  return contentType === 'text/html' || MARKUP.test(description)
}

/** The description of an event as plain text, whatever it was written in. */
export function descriptionAsText(description: string, contentType: string): string {
  if (!isFormatted(description, contentType)) return description
  const fragment = sanitizeToFragment(description, [...LINES, 'a'], ['href'])
  for (const link of fragment.querySelectorAll('a')) {
    const address = parseWebUrl(link.getAttribute('href') ?? '')
    if (address && !link.textContent.includes('://')) link.append(` (${address.href})`)
  }
  for (const element of fragment.querySelectorAll(LINES.join())) element.prepend('\n')
  return (fragment.textContent ?? '').trim()
}
