import { pause } from '../lib/clock.ts'
import { attachmentKey, composerImageKey, contentId, newImageWidth, sniffInlineImageFile } from './attachments.ts'
import type { Composer } from './composer.ts'
import type { ComposerAttachment } from './composer-draft.ts'
import type { ImagePosition } from './editor/message-editor.ts'
import { doFileWork, isBlocked } from './file-work.ts'
import type { SignatureImageSet } from './signatures/signature-html.ts'

const MAX_WORD_MS = 3000
const UNREADABLE = 'This file could not be read as a supported image. Its attachment is unchanged.'

/**
 * Inserts an attached image into the formatted body. Returns false if that isn't possible. The file then stays
 * attached.
 */
export async function insertImage(
  composer: Composer,
  attachment: ComposerAttachment,
  file: File,
  position?: ImagePosition,
): Promise<boolean> {
  const width = await composer.whileOpen(newImageWidth(file))
  await wordEnd(composer)
  const { draft } = composer.state.record ?? {}
  const current = draft?.attachments.find((one) => isSameFile(one, attachment))
  if (!current || draft?.html === undefined || !composer.editor) return false
  const cid = composerImageKey(current) ?? contentId()
  const inline = { ...current, isFile: attachment.isFile, cid, editorImageId: cid }
  const key = attachmentKey(current)
  composer.localImages.set(cid, file)
  const replaceWith = (image: ComposerAttachment) => {
    const { attachments } = composer.state.record!.draft
    composer.edit({ attachments: attachments.map((one) => (attachmentKey(one) === key ? image : one)) })
  }
  replaceWith(inline)
  if (composer.editor.insertImage(inline, width, position)) return true
  replaceWith(current)
  return false
}

/** Whether an attachment is this file. If the draft was saved meanwhile, it is no longer an upload but part of the draft. */
function isSameFile(attachment: ComposerAttachment, file: ComposerAttachment): boolean {
  const isSaved = file.uploadId !== undefined && attachment.firstUploadId === file.uploadId
  return isSaved || attachmentKey(attachment) === attachmentKey(file)
}

/**
 * Waits until the word that is being typed on a phone is complete. An image that splits its line would otherwise repeat
 * it. Some keyboards go on composing while people pause, so don't wait for long.
 */
async function wordEnd(composer: Composer): Promise<void> {
  const end = Date.now() + MAX_WORD_MS
  while (composer.editor?.composing && Date.now() < end) await pause(composer.clock, 30, composer.signal)
}

/** Keeps an image attached that was removed from the text with the button for it. */
export function keepAsFile(composer: Composer, cid: string): void {
  const { attachments } = composer.state.record!.draft
  const asFile = (image: ComposerAttachment): ComposerAttachment => ({ ...image, isFile: true, isDeleted: undefined })
  composer.edit({ attachments: attachments.map((one) => (composerImageKey(one) === cid ? asFile(one) : one)) })
}

/** Adds the images of a signature to the attachments. Their files are kept for the preview. */
export function withSignatureImages(
  { localImages }: Pick<Composer, 'localImages'>,
  attachments: ComposerAttachment[],
  { images, files }: Pick<SignatureImageSet, 'images' | 'files'>,
): ComposerAttachment[] {
  for (const [cid, file] of files) localImages.set(cid, file)
  return [...attachments.filter((one) => !images.some(({ cid }) => cid === composerImageKey(one))), ...images]
}

/** Inserts an attached image file into the body. */
export async function insertAttachment(composer: Composer, attachment: ComposerAttachment): Promise<void> {
  await composer.waitForSave()
  if (!composer.state.record || isBlocked(composer)) return
  composer.editor?.captureImagePosition()
  const statusTexts = {
    canceled: 'Image insertion cancelled. Its file is still attached.',
    failed: 'The image could not be inserted.',
  }
  await doFileWork(composer, 'Preparing image preview…', statusTexts, async (signal) => {
    const bytes = await composer.whileOpen(imageBytes(composer, attachment, signal))
    const { name, type, size } = attachment
    const file = bytes && new File([bytes], name, { type })
    if (!file || file.size !== size || !(await composer.whileOpen(sniffInlineImageFile(file))))
      throw new Error(UNREADABLE)
    if (!(await insertImage(composer, { ...attachment, isFile: true }, file)))
      throw new Error('The image could not be placed. Its file is still attached.')
  })
}

async function imageBytes(
  { localImages, source }: Composer,
  attachment: ComposerAttachment,
  signal: AbortSignal,
): Promise<Blob | undefined> {
  const { uploadId = '', sourceId, partId } = attachment
  const local = localImages.get(composerImageKey(attachment) ?? '') ?? localImages.get(uploadId)
  if (local || !sourceId || !partId) return local
  return (await source?.attachment?.(sourceId, partId, signal))?.blob
}
