import { uploadLater } from '../api/draft-uploads.ts'
import { rateLimitEnd } from '../api/rate-limit.ts'
import { pause } from '../lib/clock.ts'
import { formatTime } from '../lib/local-date-time.ts'
import { uploadSequentially } from '../lib/upload-sequentially.ts'
import { hasRoom, isInlineImageFile, sniffInlineImageFile } from './attachments.ts'
import { type Composer, isLocked, type QueuedFile } from './composer.ts'
import { type ComposerAttachment, withoutDeleted } from './composer-draft.ts'
import { doFileWork, isSaveOpen, isTextChanging, setFiles, showWork } from './file-work.ts'
import { insertImage, keepAsFile } from './inline-images.ts'
import { save } from './save-draft.ts'
import type { SignatureFile } from './signatures/signature-html.ts'

/** Files chosen as attachments, images chosen for the formatted body, or files pasted into it. */
type FileKind = 'attachment' | 'image' | 'paste'

export const CANNOT_PASTE = 'Files cannot be pasted into this message right now.'

const RETRY_INTERVAL_MS = 5000

/** Whether files can be attached to the message. */
export function canAttachFiles({ state, source, options }: Composer): boolean {
  return Boolean(source?.uploadDraftFile && options?.uploadsEnabled && state.record && !isLocked(state))
}

/** Whether more files can be chosen. They join an upload that is running or waits for a save, but not a failed one. */
export function canQueueFiles(composer: Composer): boolean {
  return !isSaveOpen(composer) && !isTextChanging(composer) && !hasFailed(composer)
}

function hasFailed({ state: { files } }: Composer): boolean {
  return files.work === null && files.queue.length > 0 && files.error !== ''
}

export async function addFiles(composer: Composer, files: File[], kind: FileKind = 'attachment'): Promise<void> {
  if (!canAttachFiles(composer) || isTextChanging(composer)) return
  const error = fileError(composer, files, kind)
  setFiles(composer, { error })
  if (error) return
  const position = composer.editor?.imagePosition
  const added = files.map((file) => ({ file, inline: kind !== 'attachment' && isInlineImageFile(file), position }))
  setQueue(composer, [...composer.state.files.queue, ...added])
  composer.uploads.push(...added)
  const { progress } = composer.state.files.work ?? {}
  if (progress) showWork(composer, { progress: { ...progress, count: composer.uploads.length } })
  await uploadQueue(composer)
}

/**
 * Attaches the images of pasted text. They are uploaded when the draft is saved, so that the text can be pasted
 * immediately.
 */
export function attachPastedImages(composer: Composer, images: SignatureFile[], isFile?: true): ComposerAttachment[] {
  const files = images.map(({ file }) => file)
  const error = canAttachFiles(composer) ? limitError(composer, files) : CANNOT_PASTE
  if (error) {
    setFiles(composer, { error })
    return []
  }
  const attachments = images.map(({ file, record: { cid } }) => {
    composer.localImages.set(cid!, file)
    return { ...uploadLater(file), editorImageId: cid, ...(isFile ? { isFile } : { cid }) }
  })
  composer.edit({ attachments: [...composer.state.record!.draft.attachments, ...attachments] })
  return attachments
}

/** Uploads the queue, one file after another. After an error, the remaining files stay in the queue. */
export async function uploadQueue(composer: Composer): Promise<void> {
  await composer.waitForSave()
  // Repeat a save whose response was lost, which usually settles it.
  if (isSaveOpen(composer)) await save(composer)
  const { queue, work } = composer.state.files
  if (!canAttachFiles(composer) || work) return
  if (isSaveOpen(composer)) return setFiles(composer, { error: 'Finish saving the draft, then retry this upload.' })
  if (!queue.length) return
  composer.uploadWait?.abort()
  const statusTexts = {
    canceled: 'Upload cancelled. Retry or remove the pending files.',
    failed: 'The file could not upload. Your message is kept.',
  }
  composer.uploads = [...queue]
  await doFileWork(composer, 'Uploading…', statusTexts, (signal) =>
    uploadSequentially(
      composer.uploads,
      (queued, onProgress) => uploadOne(composer, queued, signal, onProgress),
      (progress) => showWork(composer, { status: progress.status, progress }),
    ).catch((error: unknown) => {
      throw retryAfterLimit(composer, error)
    }),
  )
}

/** If the mail server limits uploads, the queue continues when it accepts more. */
function retryAfterLimit(composer: Composer, error: unknown): unknown {
  const end = rateLimitEnd(error)
  if (end === undefined) return error
  void uploadAfter(composer, end - Date.now())
  return new Error(
    `The mail server is not accepting more files until ${formatTime(end)}. Your message is kept, and the upload will continue then.`,
  )
}

async function uploadAfter(composer: Composer, delay: number): Promise<void> {
  composer.uploadWait = new AbortController()
  const signal = AbortSignal.any([composer.uploadWait.signal, composer.signal])
  try {
    await pause(composer.clock, delay, signal)
    // By now, the user may be sending the message, or a save may have failed.
    for (await composer.waitForSave(); !canUpload(composer); await composer.waitForSave())
      await pause(composer.clock, RETRY_INTERVAL_MS, signal)
  } catch {
    return
  }
  await uploadQueue(composer)
}

function canUpload(composer: Composer): boolean {
  return canAttachFiles(composer) && !composer.state.files.work && !isSaveOpen(composer)
}

export function clearQueue(composer: Composer): void {
  setQueue(composer, [])
  setFiles(composer, { error: '' })
}

export function removeAttachment(composer: Composer, attachment: ComposerAttachment): void {
  const { record } = composer.state
  if (attachment.cid) {
    composer.editor?.removeImage(attachment.cid)
    keepAsFile(composer, attachment.cid)
  } else if (record) composer.edit({ attachments: record.draft.attachments.filter((one) => one !== attachment) })
}

async function uploadOne(
  composer: Composer,
  { file, inline, position }: QueuedFile,
  signal: AbortSignal,
  onProgress: (bytes: number) => void,
): Promise<void> {
  if (inline && !(await composer.whileOpen(sniffInlineImageFile(file))))
    throw new Error('This file is not a supported image. Remove it from pending uploads and attach it as a file.')
  const upload = await composer.whileOpen(composer.source!.uploadDraftFile!(file, signal, onProgress))
  signal.throwIfAborted()
  if (isInlineImageFile(upload)) composer.localImages.set(upload.uploadId, file)
  composer.edit({ attachments: [...composer.state.record!.draft.attachments, upload] })
  setQueue(composer, composer.state.files.queue.slice(1))
  if (inline && !(await insertImage(composer, upload, file, position)))
    setFiles(composer, {
      error: 'The image was uploaded as a file attachment. Open Formatting to place it in the message.',
    })
}

/**
 * Also keeps the names: if the draft is recovered, the files are gone, and the user must know which ones to choose
 * again.
 */
function setQueue(composer: Composer, queue: QueuedFile[]): void {
  const { record } = composer.state
  setFiles(composer, { queue })
  if (record) composer.setRecord({ ...record, pendingFileNames: queue.map(({ file }) => file.name) })
}

function limitError({ state, options }: Composer, files: File[]): string {
  const attached = withoutDeleted(state.record?.draft.attachments ?? [])
  const queued = state.files.queue.map(({ file }) => file)
  return hasRoom([...attached, ...queued], files, options?.limits)
    ? ''
    : 'These files exceed the attachment limit. Choose fewer or smaller files.'
}

function fileError(composer: Composer, files: File[], kind: FileKind): string {
  if (hasFailed(composer)) return 'Retry or remove the pending files before choosing more attachments.'
  if (kind === 'image' && !files.every(isInlineImageFile))
    return 'Inline images must be PNG, JPEG, GIF or WebP and no larger than 1 MiB. Larger images can be attached as files.'
  return limitError(composer, files)
}
