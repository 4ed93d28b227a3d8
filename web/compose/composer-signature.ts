import type { SenderIdentity } from '../../shared/mail/mail.ts'
import type { Composer } from './composer.ts'
import { type ComposerDraft, draftFingerprint } from './composer-draft.ts'
import { textToHtml } from './composer-html.ts'
import { senderOf } from './composer-sender.ts'
import { doFileWork, isBlocked, setFiles } from './file-work.ts'
import { type InTabDraft, isSaved } from './in-tab-drafts.ts'
import { withSignatureImages } from './inline-images.ts'
import { bodyHtmlWithSignature, signatureBlock, signatureText } from './signatures/signature-block.ts'
import { hasSignatureImages, normalizeSignatureHtml, signatureHtmlToText } from './signatures/signature-html.ts'
import { uploadSignatureImages } from './signatures/signature-uploads.ts'

const PRESENT = 'This signature is already present in the message.'
const WORDS = {
  cancelled: 'Signature insertion cancelled. Your message was kept.',
  failed: 'The signature could not load. Try inserting it again.',
}

/** Asked at each key typed, while a signature can be as large as its images. */
export function hasSignature(sender: SenderIdentity | undefined): boolean {
  if (!sender) return false
  const known = signed.get(sender) ?? (signatureText(sender).trim() !== '' || hasSignatureImages(sender.htmlSignature))
  signed.set(sender, known)
  return known
}
const signed = new WeakMap<SenderIdentity, boolean>()

/** Turns a plain message into a formatted one, and the signature in it into the sender's formatted one. */
export async function addFormatting(composer: Composer): Promise<void> {
  await composer.endOfSave()
  const { record } = composer.state
  const sender = senderOf(composer)
  if (!record || isBlocked(composer)) return
  const { draft, appliedSignature: applied } = record
  composer.caret = composer.fields.body?.selectionStart ?? null
  const isOnce = !!applied && draft.body.split(applied).length === 2
  if (!sender || !isOnce || !hasSignatureImages(sender.htmlSignature)) {
    showFormatted(composer, { html: bodyHtmlWithSignature(draft.body, applied, sender) })
    return
  }
  await doFileWork(composer, 'Preparing signature...', WORDS, async (signal) => {
    const { attachments, signature } = await attachedSignature(composer, sender, signal)
    checkUnchanged(composer, record, { body: true })
    const html = bodyHtmlWithSignature(draft.body, applied, signature.identity, signature.images)
    showFormatted(composer, { html, attachments })
  })
}

/** A message in which nobody has written anything yet becomes no draft by that. */
function showFormatted(composer: Composer, formatted: Pick<ComposerDraft, 'html'> & Partial<ComposerDraft>): void {
  const { record, status } = composer.state
  const isUntouched = record && !record.draft.id && isSaved(record)
  composer.edit(formatted)
  const now = composer.state.record
  if (isUntouched && now) composer.keep({ ...now, saved: draftFingerprint(now.draft) }, { status })
}

/** Puts the sender's signature where the caret is. */
export async function insertSignature(composer: Composer): Promise<void> {
  await composer.endOfSave()
  const { record } = composer.state
  const sender = senderOf(composer)
  if (!record || !sender || isBlocked(composer)) return
  const { draft } = record
  const formatted = draft.html !== undefined
  const withImages = hasSignatureImages(sender.htmlSignature)
  const html = normalizeSignatureHtml(sender.htmlSignature)
  const block = signatureBlock((formatted || withImages) && html ? signatureHtmlToText(html) : signatureText(sender))
  if (!block && !withImages) return
  if (formatted && !composer.editor?.ready) {
    composer.set({ notice: 'Wait for the message editor to finish opening, then insert again.' })
    return
  }
  const shown = html ? signatureHtmlToText(html) : block.trim()
  const isPresent = formatted
    ? `\n${signatureHtmlToText(draft.html!)}\n`.includes(`\n${shown}\n`)
    : draft.body.includes(block)
  if (shown && isPresent) {
    composer.set({ notice: PRESENT })
    return
  }
  composer.editor?.captureImagePosition()
  const caret = composer.fields.body?.selectionStart ?? draft.body.length
  if (!withImages) {
    if (formatted) insertIntoEditor(composer, html, block, draft.attachments)
    else insertIntoText(composer, record, caret, block)
    return
  }
  await doFileWork(composer, 'Preparing signature...', WORDS, async (signal) => {
    const { attachments, signature } = await attachedSignature(composer, sender, signal)
    checkUnchanged(composer, record, { body: !formatted })
    if (signature.alreadyPresent && !shown) composer.set({ notice: PRESENT })
    else if (formatted) insertIntoEditor(composer, signature.html, block, attachments)
    else insertIntoText(composer, record, caret, block, { html: signature.html, attachments })
  })
}

async function attachedSignature(composer: Composer, sender: SenderIdentity, signal: AbortSignal) {
  const { source, options, state } = composer
  const upload = options?.uploadsEnabled ? source?.uploadDraftFile : undefined
  const { attachments } = state.record!.draft
  const signature = await composer.outcome(uploadSignatureImages(sender, upload, signal, attachments, options?.limits))
  return { signature, attachments: withSignatureImages(composer, composer.state.record!.draft.attachments, signature) }
}

function checkUnchanged(composer: Composer, { draft }: InTabDraft, { body }: { body: boolean }): void {
  const now = composer.state.record!.draft
  if (now.identityId !== draft.identityId || (now.html === undefined) !== (draft.html === undefined))
    throw new Error(
      'The sender or message format changed. Insert the signature again when ready. Your edits were kept.',
    )
  if (body && now.body !== draft.body)
    throw new Error(
      'Your message changed while the signature loaded. Insert it again when ready. Your edits were kept.',
    )
}

function insertIntoEditor(
  composer: Composer,
  html: string,
  block: string,
  attachments: ComposerDraft['attachments'],
): void {
  if (!html) {
    composer.editor?.insertText(block)
    return
  }
  const before = composer.state.record!.draft.attachments
  // The editor keeps only the images of known files.
  composer.edit({ attachments })
  if (composer.editor?.insertHtml(html, attachments, true)) return
  composer.edit({ attachments: before })
  setFiles(composer, { error: 'The signature could not be inserted. Try again.' })
}

/** A signature with images makes the whole message a formatted one. */
function insertIntoText(
  composer: Composer,
  record: InTabDraft,
  caret: number,
  block: string,
  formatted?: Pick<ComposerDraft, 'html' | 'attachments'>,
): void {
  const { body } = record.draft
  const [before, after] = [body.slice(0, caret), body.slice(caret)]
  const html = formatted && textToHtml(before) + formatted.html + textToHtml(after)
  const draft = { ...composer.state.record!.draft, ...formatted, ...(html && { html }), body: before + block + after }
  composer.keep(
    { ...composer.state.record!, draft, appliedSignature: block },
    { status: 'Unsaved changes', notice: '', prompt: null },
  )
}
