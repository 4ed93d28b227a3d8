/*
 * Turns an event description into plain text: text without recognised markup is returned
 * unchanged, while HTML is sanitized into a fragment, rewritten in place and read out through
 * textContent.
 */
import { markCrossedOutText } from './crossed-out-text.ts'
import { sanitizeToFragment } from './html-sanitizer.ts'
import { replaceRaisedDigits } from './raised-digits.ts'
import { parseWebUrl } from './web-url.ts'

const LINE_TAGS = ['p', 'br', 'div', 'li']
const LIST_TAGS = ['ul', 'ol']
/** Google Calendar and others write HTML, but declare it as plain text. */
const MARKUP = /<br\s*\/?>|<\/(a|b|div|em|h\d|html-blob|i|li|p|span|strong|u)>/i

export function isFormatted(description: string, contentType: string): boolean {
  return contentType === 'text/html' || MARKUP.test(description)
}

/** Returns the description of an event as plain text, whatever its format. */
export function descriptionAsText(description: string, contentType: string): string {
  if (!isFormatted(description, contentType)) return description
  const tags = [...LINE_TAGS, ...LIST_TAGS, 'a', 'sup', 'sub', 's', 'strike', 'del']
  const fragment = sanitizeToFragment(description, tags, ['href'])
  replaceRaisedDigits(fragment)
  markCrossedOutText(fragment)
  for (const link of fragment.querySelectorAll('a')) {
    const url = parseWebUrl(link.getAttribute('href') ?? '')
    // Skips links whose text contains an address, as it would appear twice.
    if (url && !link.textContent.includes('://')) link.append(` (${url.href})`)
  }
  // A br accepts a text child in the DOM as well, so textContent picks up its line break; trim
  // later drops the one before a leading paragraph.
  for (const element of fragment.querySelectorAll(LINE_TAGS.join())) element.prepend('\n')
  for (const list of fragment.querySelectorAll(LIST_TAGS.join())) list.after('\n')
  return (fragment.textContent ?? '').trim()
}
