/*
 * Sorts what is pasted into the message body: images within HTML go to attachPastedImages, files
 * to addFiles, and a refusal becomes the composer's file error.
 */
import type { Composer } from './composer.ts'
import { addFiles, attachPastedImages, CANNOT_PASTE, canAttachFiles, canQueueFiles } from './composer-files.ts'
import { extractImages } from './editor/embedded-images.ts'
import { isCopiedHere } from './editor/is-copied-here.ts'
import { pastedFiles } from './editor/pasted-files.ts'
import { setFiles } from './file-work.ts'

/**
 * Files pasted into the message are attached; text pasted along with them arrives as usual. So are the images of
 * formatted text that is pasted into plain text.
 */
export function pasteFiles(composer: Composer, event: ClipboardEvent): void {
  const files = pastedFiles(event.clipboardData)
  const inBody = event.target instanceof Element && event.target.closest('[aria-label="Message body"]')
  if (!inBody) return
  const formatted = composer.state.record?.draft.html !== undefined
  const html = event.clipboardData?.getData('text/html') ?? ''
  // Only a plain draft takes images from HTML, and only if isCopiedHere accepts it.
  const { images } = extractImages(formatted || !isCopiedHere(html) ? '' : html)
  if (images.length) attachPastedImages(composer, images, true)
  if (!files.length) return
  const blocked = !canAttachFiles(composer)
    ? CANNOT_PASTE
    : !canQueueFiles(composer) && 'Finish saving or uploading, then paste these files again.'
  // Text beside the files keeps the browser's own paste, unless the files are blocked: then
  // nothing arrives.
  const alone = !['text/plain', 'text/html'].some((type) => event.clipboardData?.types.includes(type))
  if (blocked || alone) event.preventDefault()
  if (blocked) {
    setFiles(composer, { error: blocked })
    return
  }
  // Captured before the files are added, while the caret is still where the paste happened.
  if (formatted) composer.editor?.captureImagePosition()
  addFiles(composer, files, formatted ? 'paste' : 'attachment')
}
