/*
 * Adds, inserts and removes the sender's signature, and switches a message between plain and
 * formatted text, which changes the form of its signature too. The record's `appliedSignature`
 * links these operations: it holds the exact plain block that was added, or null if that is
 * unknown. Signatures without images are applied at once. Those with images are uploaded first as
 * file work, and the result is applied only if sender, format and, where it matters, body are
 * still the same. The caret is noted beforehand and translated, because the text around it changes
 * length.
 */
import type { SenderIdentity } from '../../shared/mail/mail.ts'
import { collapseBlankLines } from '../safe-html/html-text.ts'
import { htmlToPlainText } from '../safe-html/message-text.ts'
import type { Composer } from './composer.ts'
import { type ComposerDraft, draftFingerprint } from './composer-draft.ts'
import { composerFragment, expandTabs, markReferencedImages, positionAfter, textToHtml } from './composer-html.ts'
import { senderOf } from './composer-sender.ts'
import { doFileWork, isBlocked, setFiles } from './file-work.ts'
import { type InTabDraft, isSaved } from './in-tab-drafts.ts'
import { withSignatureImages } from './inline-images.ts'
import {
  bodyHtmlWithSignature,
  containsLines,
  removeSignatureHtml,
  replaceSignature,
  restorePlainSignature,
  signatureBlock,
  signatureText,
} from './signatures/signature-block.ts'
import { hasSignatureImages, normalizeSignatureHtml, signatureHtmlToText } from './signatures/signature-html.ts'
import { isSignatureImage, uploadSignatureImages } from './signatures/signature-uploads.ts'

const ALREADY_PRESENT = 'This signature is already present in the message.'
const STATUS_TEXTS = {
  canceled: 'Signature insertion cancelled. Your message was kept.',
  failed: 'The signature could not load. Try inserting it again.',
}

/**
 * Whether the sender has a signature. Cached, because this runs on every keystroke and a signature can contain large
 * images.
 */
export function hasSignature(sender: SenderIdentity | undefined): boolean {
  if (!sender) return false
  const hasText =
    withSignature.get(sender) ?? (signatureText(sender).trim() !== '' || hasSignatureImages(sender.htmlSignature))
  // False is stored too, and `??` above accepts it, so a sender without a signature isn't examined
  // again either.
  withSignature.set(sender, hasText)
  return hasText
}
/**
 * The key is the identity object itself: a replaced identity is examined anew, while one that is
 * changed in place would keep its old answer.
 */
const withSignature = new WeakMap<SenderIdentity, boolean>()

/** Turns a plain message into a formatted one, and its signature into the sender's formatted signature. */
export async function addFormatting(composer: Composer): Promise<void> {
  // The record is read only after the wait, so that it includes what the save has changed.
  await composer.waitForSave()
  const { record } = composer.state
  const sender = senderOf(composer)
  if (!record || isBlocked(composer)) return
  const { draft, appliedSignature: applied } = record
  const { currentCaret: caret } = composer
  // The caret moves with the tabs before it, since each becomes four spaces: 5 in 'Ola\t5' becomes
  // 8. A caret of 0 or none is passed on as it is.
  composer.caret = caret && expandTabs(draft.body.slice(0, caret)).length
  // Two parts mean that the block occurs exactly once. If it is missing or repeated, it isn't
  // clear which text the signature images belong to, so none are uploaded.
  const isUnique = !!applied && draft.body.split(applied).length === 2
  if (!sender || !isUnique || !hasSignatureImages(sender.htmlSignature)) {
    showFormatted(composer, { html: bodyHtmlWithSignature(draft.body, applied, sender) })
    return
  }
  await doFileWork(composer, 'Preparing signature...', STATUS_TEXTS, async (signal) => {
    const { attachments, signature } = await attachSignature(composer, sender, signal)
    // The HTML below is built from the body as it was before the upload. Without this check,
    // anything typed in the meantime would be lost.
    checkUnchanged(composer, record, { body: true })
    const html = bodyHtmlWithSignature(draft.body, applied, signature.identity, signature.images)
    showFormatted(composer, { html, attachments })
  })
}

/** Turns a formatted message into a plain one, and its signature into the plain signature. */
export function removeFormatting(composer: Composer): void {
  const { draft, appliedSignature } = composer.state.record!
  const { attachments } = draft
  const sender = senderOf(composer)
  // A formatted signature that consists only of images has no text, so the plain signature is used
  // instead.
  const visibleText = signatureHtmlToText(sender?.htmlSignature ?? '') || signatureText(sender)
  // The composer doesn't know which signature a saved draft has.
  const signature = appliedSignature || signatureBlock(visibleText)
  const body = restorePlainSignature(draft.body, signature, attachments.filter(isSignatureImage))
  // The editor is asked before the edit below ends the formatted state. The body can have other
  // spaces than the editor's text, so the position is matched by characters rather than copied.
  composer.caret = positionAfter(composer.editor?.plainTextBeforeCaret ?? '', body)
  // Without the HTML argument, images of the body become ordinary attachments, except those that
  // were deleted earlier.
  composer.edit({ html: undefined, body, attachments: markReferencedImages(attachments) })
  // The block is recorded only if the body contains it literally, because later replacements
  // search for exactly this text. The record is read again so that the edit above isn't undone.
  if (signature && body.includes(signature))
    composer.setRecord({ ...composer.state.record!, appliedSignature: signature })
}

/** Adding formatting alone doesn't make an untouched message a draft. */
function showFormatted(composer: Composer, formatted: Pick<ComposerDraft, 'html'> & Partial<ComposerDraft>): void {
  const { record, status } = composer.state
  // This must be determined before the edit, which makes the draft differ from its saved
  // fingerprint.
  const isUntouched = record && !record.draft.id && isSaved(record)
  composer.edit(formatted)
  const formattedRecord = composer.state.record
  // The formatted draft becomes the new baseline, so it counts as unchanged until the user edits
  // something. The old status is restored as well.
  if (isUntouched && formattedRecord)
    composer.setRecord({ ...formattedRecord, saved: draftFingerprint(formattedRecord.draft) }, { status })
}

/** Inserts the sender's signature at the caret. */
export async function insertSignature(composer: Composer): Promise<void> {
  await composer.waitForSave()
  const { record } = composer.state
  const sender = senderOf(composer)
  if (!record || !sender || isBlocked(composer)) return
  const { draft } = record
  const formatted = draft.html !== undefined
  const withImages = hasSignatureImages(sender.htmlSignature)
  const html = normalizeSignatureHtml(sender.htmlSignature)
  // If the message is or becomes formatted, its plain body gets the text of the formatted
  // signature, so that both versions say the same.
  const block = signatureBlock((formatted || withImages) && html ? signatureHtmlToText(html) : signatureText(sender))
  // A signature that is just an image has no block, but must still go on to the upload.
  if (!block && !withImages) return
  if (formatted && !composer.editor?.ready) {
    composer.set({ notice: 'Wait for the message editor to finish opening, then insert again.' })
    return
  }
  const visibleText = html ? signatureHtmlToText(html) : block.trim()
  const isPresent = formatted
    ? containsLines(signatureHtmlToText(draft.html!), visibleText)
    : containsLines(draft.body, block)
  // An image-only signature passes here even if it is already in the message. That is detected
  // after the upload, by `alreadyPresent`.
  if (visibleText && isPresent) {
    composer.set({ notice: ALREADY_PRESENT })
    return
  }
  composer.editor?.captureImagePosition()
  // The caret is taken now, because the user can move on while images load. Without a body field,
  // the signature goes to the end.
  const caret = composer.fields.body?.selectionStart ?? draft.body.length
  if (!withImages) {
    if (formatted) insertIntoEditor(composer, html, block, draft.attachments)
    else insertIntoText(composer, record, caret, block)
    return
  }
  await doFileWork(composer, 'Preparing signature...', STATUS_TEXTS, async (signal) => {
    const { attachments, signature } = await attachSignature(composer, sender, signal)
    // In plain text, the saved caret only fits the old body, so the body must not have changed.
    // The editor inserts into its current content and needs no such check.
    checkUnchanged(composer, record, { body: !formatted })
    if (signature.alreadyPresent && !visibleText) composer.set({ notice: ALREADY_PRESENT })
    else if (formatted) insertIntoEditor(composer, signature.html, block, attachments)
    else insertIntoText(composer, record, caret, block, { html: signature.html, attachments })
  })
}

/** The text of the message without the signature that the composer has added. */
export function textWithoutSignature(composer: Composer): Pick<ComposerDraft, 'body' | 'html'> {
  const { draft, appliedSignature } = composer.state.record!
  const { body, html } = draft
  // It isn't known whether the text contains a signature, so nothing is cut from it.
  if (appliedSignature === null) return { body, html }
  if (html === undefined) return { body: replaceSignature(body, appliedSignature, '').body }
  // `addFormatting` replaces a plain signature with the formatted one.
  const signatures = [appliedSignature, signatureHtmlToText(senderOf(composer)?.htmlSignature ?? '')]
  const unsigned = signatures.reduce(removeSignatureHtml, html)
  // If nothing was removed, the existing body is returned rather than one derived anew from the
  // HTML.
  if (unsigned === html) return { body, html }
  // Each top-level element is converted on its own and joined with a blank line: '<p>Dear
  // all</p><p>PS</p>' becomes 'Dear all\n\nPS'.
  const blocks = Array.from(composerFragment(unsigned, []).children, ({ outerHTML }) =>
    // In received messages, a "blockquote" element without a type may only be indented text.
    htmlToPlainText(outerHTML.replace(/<blockquote\b/g, '$& type="cite"')),
  )
  return { body: collapseBlankLines(blocks.join('\n\n')), html: unsigned }
}

async function attachSignature(composer: Composer, sender: SenderIdentity, signal: AbortSignal) {
  const { source, options, state } = composer
  // Without permission to upload, the function is undefined, and `uploadSignatureImages` has to do
  // without it.
  const upload = options?.uploadsEnabled ? source?.uploadDraftFile : undefined
  const { attachments } = state.record!.draft
  const signature = await composer.whileOpen(
    uploadSignatureImages(sender, upload, signal, attachments, options?.limits),
  )
  // The attachments are read from the record again, since files may have been added or removed
  // during the upload. The list from before would drop those changes.
  return { signature, attachments: withSignatureImages(composer, composer.state.record!.draft.attachments, signature) }
}

/**
 * Throws if the message no longer fits the signature that was prepared for it. This happens inside
 * the file work and before any change to the draft, so the user's edits stay. The format counts as
 * changed when HTML has appeared or disappeared, not when its content differs.
 */
function checkUnchanged(composer: Composer, { draft }: InTabDraft, { body }: { body: boolean }): void {
  const current = composer.state.record!.draft
  if (current.identityId !== draft.identityId || (current.html === undefined) !== (draft.html === undefined))
    throw new Error(
      'The sender or message format changed. Insert the signature again when ready. Your edits were kept.',
    )
  if (body && current.body !== draft.body)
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
  // A sender with only a plain signature has no HTML, so its block is inserted as text.
  if (!html) {
    composer.editor?.insertText(block)
    return
  }
  const before = composer.state.record!.draft.attachments
  // Attach the images first: the editor removes images of unknown files.
  composer.edit({ attachments })
  if (composer.editor?.insertHtml(html, attachments, true)) return
  // If the editor didn't insert the HTML, the draft gets its previous attachments back, so no
  // signature images remain that the body doesn't show.
  composer.edit({ attachments: before })
  setFiles(composer, { error: 'The signature could not be inserted. Try again.' })
}

/** Inserts a signature into plain text. If it contains images, the message becomes a formatted one. */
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
  // The order matters: `formatted` brings the HTML of the signature alone, which the HTML of the
  // whole message then replaces. Other fields come from the current draft, so a subject typed
  // during the upload is kept.
  const draft = { ...composer.state.record!.draft, ...formatted, ...(html && { html }), body: before + block + after }
  // Formatted text has a new field. While the logo was loading, the user may have moved on to another one.
  if (formatted && composer.fields.body?.matches(':focus')) composer.caret = -after.split('\n\n').length
  // The inserted block becomes the applied signature, so that changing the sender or the format
  // can find it again.
  composer.setRecord(
    { ...composer.state.record!, draft, appliedSignature: block },
    { status: 'Unsaved changes', notice: '', prompt: null },
  )
  // Browsers move the caret to the end of the text, which may be far below.
  const caretBelow = before.length + block.length
  // Waits for the next frame, when the field can show the new text. After 'Dear all' and the block
  // '\n\nMira\nTavro\n', the caret is at 8 + 13 = 21.
  requestAnimationFrame(() => composer.fields.body?.setSelectionRange(caretBelow, caretBelow))
}
