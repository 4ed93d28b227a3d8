import type { SenderIdentity } from '../../../shared/mail/mail.ts'
import type { ComposerAttachment } from '../composer-draft.ts'
import { textToHtml } from '../composer-html.ts'
import { normalizeSignatureHtml, signatureHtmlToText } from './signature-html.ts'

type Signatures = Pick<SenderIdentity, 'textSignature' | 'htmlSignature'>

export function signatureText(identity?: Signatures): string {
  if (!identity) return ''
  return identity.textSignature.trim() ? identity.textSignature : signatureHtmlToText(identity.htmlSignature)
}

/** A signature as it stands in a plain body, set off from the text around it. Without a signature it is empty. */
export function signatureBlock(text = ''): string {
  return text.trim() ? `\n\n${text.replaceAll('\r\n', '\n').trimEnd()}\n` : ''
}

/** Signs a new body. `appliedSignature` is the block to look for when the sender changes; null when there is none. */
export function applySignature(
  body: string,
  identity: Signatures | undefined,
  enabled: boolean,
  after: boolean,
  images: readonly ComposerAttachment[] = [],
): { body: string; html?: string; appliedSignature: string | null } {
  if (!enabled) return { body, appliedSignature: null }
  const signature = normalizeSignatureHtml(identity?.htmlSignature, images)
  const block = signatureBlock(signatureHtmlToText(signature) || signatureText(identity))
  const text = textToHtml(body)
  return {
    body: after ? body + block : block + body,
    ...(signature && { html: after ? text + signature : `<p></p>${signature}${text}` }),
    appliedSignature: block,
  }
}

/** Swaps the signature that the composer put into a body. What the user has changed there is left for review. */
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

/** A plain body as a formatted one, with the formatted signature in the place of the plain one. */
export function bodyHtmlWithSignature(
  body: string,
  applied: string | null,
  identity: Signatures | undefined,
  images: readonly ComposerAttachment[] = [],
): string {
  const signature = normalizeSignatureHtml(identity?.htmlSignature, images)
  const [before = '', after = '', ...more] = applied && signature ? body.split(applied) : []
  const isOnce = !!applied && body.includes(applied) && !more.length
  if (!signature || !isOnce) return textToHtml(body)
  return textToHtml(before) + signature + textToHtml(after)
}
