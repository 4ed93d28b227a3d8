import type { SenderIdentity } from '../../../shared/mail/mail.ts'
import type { ComposerAttachment } from '../composer-draft.ts'
import { composerFragment, htmlOf, textToHtml } from '../composer-html.ts'
import { normalizeSignatureHtml, signatureHtmlToText } from './signature-html.ts'

export type Signatures = Pick<SenderIdentity, 'textSignature' | 'htmlSignature'>

export function signatureText(identity?: Signatures): string {
  if (!identity) return ''
  return identity.textSignature.trim() ? identity.textSignature : signatureHtmlToText(identity.htmlSignature)
}

/**
 * Returns the lines and cells of a text without spaces and empty lines. The editor and mail servers change those, so a
 * signature can only be recognized without them.
 */
export function textLines(text: string): string[] {
  return text.split(/[\n\t]/).flatMap((line) => line.replace(/\s/g, '') || [])
}

/** Whether a text contains all lines of another one, in the same order and without others in between. */
export function containsLines(text: string, lines: string): boolean {
  return `\n${textLines(text).join('\n')}\n`.includes(`\n${textLines(lines).join('\n')}\n`)
}

/** A signature as it is inserted into a plain body, separated from the text around it. Empty if there is none. */
export function signatureBlock(text = ''): string {
  return text.trim() ? `\n\n${text.replaceAll('\r\n', '\n').trimEnd()}\n` : ''
}

/** Adds the signature to a new body. `appliedSignature` is the text to replace when the sender changes, or null. */
export function applySignature(
  body: string,
  identity: Signatures | undefined,
  enabled: boolean,
  isAfterQuote: boolean,
  images: readonly ComposerAttachment[] = [],
): { body: string; html?: string; appliedSignature: string | null } {
  if (!enabled) return { body, appliedSignature: null }
  const signature = normalizeSignatureHtml(identity?.htmlSignature, images)
  const block = signatureBlock(signatureHtmlToText(signature) || signatureText(identity))
  const text = textToHtml(body)
  return {
    body: isAfterQuote ? body + block : block + body,
    ...(signature && { html: isAfterQuote ? text + signature : `<p></p>${signature}${text}` }),
    appliedSignature: block,
  }
}

/**
 * Replaces the signature that the composer has inserted. If the user has edited it, it is kept and `review` is true.
 */
export function replaceSignature(
  body: string,
  applied: string | null,
  block: string,
): { body: string; applied: string | null; review: boolean } {
  if (applied === '' && !body.trim()) return { body: block + body, applied: block, review: false }
  const parts = applied ? body.split(applied) : []
  if (parts.length !== 2) return { body, applied: null, review: true }
  return { body: parts.join(block), applied: block, review: false }
}

/**
 * Puts the plain signature back into the text of a formatted body. The editor has separated its paragraphs with empty
 * lines, and described its images. Text that it hasn't changed stays the same.
 */
export function restorePlainSignature(text: string, signature: string, images: readonly ComposerAttachment[]): string {
  if (!signature) return text
  const names = images.map(({ name }) => RegExp.escape(name)).join('|')
  const image = `\\[Image(?:: (?:${names}))?\\]`
  const words = signature.trim().split(/\s+/).map(RegExp.escape).join(`(?:\\s|${image})+`)
  const formatted = new RegExp(`(?:^|\n\n)(?:${image}\\s+)*${words}(?:\\s+${image})*(\n+|$)`)
  return text.replace(formatted, (_, { length }: string) => {
    // An empty paragraph below the signature is two line breaks, but the plain signature ends with one.
    const isAboveEmptyParagraph = length > 2 && length % 2 === 0
    return signature + '\n'.repeat(Math.max(0, length - (isAboveEmptyParagraph ? 2 : 1)))
  })
}

/** Removes a signature from a formatted body. It is recognized by its text, because the editor changes the HTML. */
export function removeSignatureHtml(html: string, signature: string): string {
  const joinedLines = (text: string) => textLines(text).join('')
  const removed = joinedLines(signature)
  const fragment = composerFragment(html, [])
  const blocks = Array.from(fragment.children)
  const texts = blocks.map((block) => joinedLines(signatureHtmlToText(block.outerHTML)))
  for (const start of blocks.keys()) {
    let text = texts[start]!
    let end = start + 1
    while (text && end < blocks.length && text !== removed && removed.startsWith(text)) text += texts[end++]
    if (!text || text !== removed) continue
    for (const block of blocks.slice(start, end)) block.remove()
    return htmlOf(fragment)
  }
  return html
}

/** Converts a plain body to HTML, and replaces its plain signature with the formatted one. */
export function bodyHtmlWithSignature(
  body: string,
  applied: string | null,
  identity: Signatures | undefined,
  images: readonly ComposerAttachment[] = [],
): string {
  const signature = normalizeSignatureHtml(identity?.htmlSignature, images)
  const [before = '', after = '', ...more] = applied && signature ? body.split(applied) : []
  const isUnique = !!applied && body.includes(applied) && !more.length
  if (!signature || !isUnique) return textToHtml(body)
  // The formatted signature is a paragraph, so a single empty line below it isn't needed.
  return textToHtml(before) + signature + textToHtml(after.replace(/^\n(?!\n)/, ''))
}
