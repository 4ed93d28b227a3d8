import type { ClipboardEvent } from 'react'
import { sanitizeToFragment } from '../safe-html/html-sanitizer.ts'
import { replaceRaisedDigits } from '../safe-html/raised-digits.ts'
import { insertText } from './insert-text.ts'
import { withoutControlCharacters } from './pasted-text.ts'

/** The number or bullet of a list item, which HTML doesn't contain. */
const MARKER = /^\s*(?:\p{N}+[.)]|\p{L}[.)]|[^\p{L}\p{N}\s])\s+/u

const MIN_UNIQUE_LENGTH = 10

/** Pastes "x²" from office programs, which write "x2" into the plain text on the clipboard. */
export function pasteRaisedDigits(event: ClipboardEvent): void {
  // Safari inserts the line breaks of other systems unchanged.
  const plain = withoutControlCharacters(event.clipboardData.getData('text/plain'))
  const text = withRaisedDigits(plain, event.clipboardData.getData('text/html'))
  if (text === plain) return
  event.preventDefault()
  insertText(text)
}

/** Raises the characters of a plain text that are raised in its HTML. */
export function withRaisedDigits(plain: string, html: string): string {
  if (!/<su[bp]\b|vertical-align/i.test(html)) return plain
  const fragment = sanitizeToFragment(html, ['sup', 'sub', 'span'], ['style'])
  const original = withoutSpaces(fragment.textContent)
  replaceRaisedDigits(fragment)
  const raised = withoutSpaces(fragment.textContent)
  if (raised === original) return plain
  let position = 0
  const lines = plain.split('\n').map((line) => {
    const marker = MARKER.exec(line)?.[0] ?? ''
    for (const start of [0, marker.length]) {
      const text = withoutSpaces(line.slice(start))
      const index = original.indexOf(text, position)
      // A short text may also occur later.
      if (index < 0 || (index > position && text.length < MIN_UNIQUE_LENGTH)) continue
      position = index
      return line.slice(0, start) + line.slice(start).replace(/\S/g, () => raised.charAt(position++))
    }
    return line
  })
  return lines.join('\n')
}

function withoutSpaces(text: string): string {
  return text.replace(/\s/g, '')
}
