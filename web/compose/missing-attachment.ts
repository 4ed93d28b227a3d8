import { sanitizeToFragment } from '../safe-html/html-sanitizer.ts'
import type { ComposerDraft } from './composer-draft.ts'

const BLOCKS = ['p', 'div', 'br', 'li', 'pre', 'h2', 'h3']
const FORWARD_HEADER = /^\s*-{2,}\s*(?:forwarded|original) message\s*-{2,}\s*$/im
const ATTACHMENT = /\b(?:attached|attachments?|enclosed|enclosure)\b/i

/** Whether the user's own text mentions an attachment although there is none. */
export function mentionsMissingAttachment(draft: ComposerDraft, textSignature = ''): boolean {
  if (draft.attachments.length) return false
  const text = (draft.html === undefined ? draft.body : ownText(draft.html)).replaceAll('\r\n', '\n')
  const unsigned = withoutSignature(text, textSignature.replaceAll('\r\n', '\n').trim())
  const written = unsigned.slice(0, FORWARD_HEADER.exec(unsigned)?.index)
  return ATTACHMENT.test(written.replace(/^\s*>.*$/gm, ''))
}

/** The text of a formatted body without quotations. */
function ownText(html: string): string {
  const fragment = sanitizeToFragment(html, [...BLOCKS, 'blockquote'], [])
  for (const quote of fragment.querySelectorAll('blockquote')) quote.remove()
  for (const block of fragment.querySelectorAll(BLOCKS.join())) block.append('\n')
  return fragment.textContent ?? ''
}

function withoutSignature(text: string, signature: string): string {
  const start = signature ? text.indexOf(signature) : -1
  if (start < 0 || text.indexOf(signature, start + 1) >= 0) return text
  return text.slice(0, start) + text.slice(start + signature.length)
}
