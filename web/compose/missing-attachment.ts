import { sanitizeToFragment } from '../safe-html/html-sanitizer.ts'
import type { ComposerDraft } from './composer-draft.ts'
import { type Signatures, textLines } from './signatures/signature-block.ts'
import { signatureHtmlToText } from './signatures/signature-html.ts'
import { isSignatureImage } from './signatures/signature-uploads.ts'

const BLOCKS = ['p', 'div', 'br', 'li', 'pre', 'h2', 'h3', 'td', 'th']
const FORWARD_HEADER = /^\s*-{2,}\s*(?:forwarded|original) message\s*-{2,}\s*$/im
const ATTACHMENT = /\b(?:attached|attachments?|enclosed|enclosure)\b/i

/**
 * Whether the user's own text mentions an attachment although there is none. Signatures often have a note about them,
 * and a logo.
 */
export function mentionsMissingAttachment(draft: ComposerDraft, sender?: Signatures): boolean {
  if (draft.attachments.some((file) => !file.isDeleted && !isSignatureImage(file))) return false
  const text = draft.html === undefined ? draft.body : ownText(draft.html)
  const signature = signatureLines(sender)
  const lines = text.split(/[\n\t]/).filter((line) => !textLines(line).some((content) => signature.has(content)))
  const unsigned = lines.join('\n')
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

/** The lines of the plain and the formatted signature. Plain text also contains the addresses of links. */
function signatureLines({ textSignature, htmlSignature }: Signatures = { textSignature: '', htmlSignature: '' }) {
  return new Set([textSignature, signatureHtmlToText(htmlSignature), ownText(htmlSignature)].flatMap(textLines))
}
