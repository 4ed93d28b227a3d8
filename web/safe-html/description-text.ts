import { sanitizeToFragment } from './html-sanitizer.ts'

const LINES = ['p', 'br', 'div', 'li']

/** The description of an event as plain text, whatever it was written in. */
export function descriptionAsText(description: string, contentType: string): string {
  if (contentType !== 'text/html') return description
  const fragment = sanitizeToFragment(description, LINES, [])
  for (const element of fragment.querySelectorAll('*')) element.prepend('\n')
  return (fragment.textContent ?? '').trim()
}
