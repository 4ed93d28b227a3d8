import { endOfLimit } from '../api/after-limit.ts'
import { pause } from '../lib/clock.ts'
import { timeText } from '../lib/local-date-time.ts'
import { uploadInTurn } from '../lib/upload-in-turn.ts'
import { hasRoom, isInlineImageFile, sniffInlineImageFile } from './attachments.ts'
import { type Composer, isLocked, type QueuedFile } from './composer.ts'
import type { ComposerAttachment } from './composer-draft.ts'
import { doFileWork, isSaveOpen, setFiles, showWork } from './file-work.ts'
import { placeImage } from './inline-images.ts'
import { save } from './saving.ts'

/** Chosen as attachments, chosen for the formatted body, or pasted into it. */
type FileKind = 'ordinary' | 'image' | 'paste'

const READY_AGAIN = 5000

/** Whether the message can take files at all. */
export function takesFiles({ state, source, options }: Composer): boolean {
  return Boolean(source?.uploadDraftFile && options?.uploadsEnabled && state.record && !isLocked(state))
}

export async function addFiles(composer: Composer, chosen: File[], kind: FileKind = 'ordinary'): Promise<void> {
  if (!takesFiles(composer) || composer.state.files.work) return
  const error = refusal(composer, chosen, kind)
  if (error) return setFiles(composer, { error })
  setQueue(
    composer,
    chosen.map((file) => ({ file, place: kind !== 'ordinary' && isInlineImageFile(file) })),
  )
  await uploadQueue(composer)
}

/** Uploads what waits, one file after another. After a failure the rest waits for the user. */
export async function uploadQueue(composer: Composer): Promise<void> {
  await composer.endOfSave()
  // Its answer was lost: asked again, the server mostly knows.
  if (isSaveOpen(composer)) await save(composer)
  const { queue, work } = composer.state.files
  if (!takesFiles(composer) || work) return
  if (isSaveOpen(composer)) return setFiles(composer, { error: 'Finish saving the draft, then retry this upload.' })
  if (!queue.length) return
  composer.uploadWait?.abort()
  const words = {
    cancelled: 'Upload cancelled. Retry or remove the pending files.',
    failed: 'The file could not upload. Your message is kept.',
  }
  await doFileWork(composer, 'Uploading…', words, (signal) =>
    uploadInTurn(
      queue,
      (queued, onProgress) => uploadOne(composer, queued, signal, onProgress),
      (progress) => showWork(composer, { status: progress.status, progress }),
    ).catch((error: unknown) => {
      throw goOnLater(composer, error)
    }),
  )
}

/** A mail server that counts uploads takes more after a while: what waits then goes on by itself. */
function goOnLater(composer: Composer, error: unknown): unknown {
  const end = endOfLimit(error)
  if (end === undefined) return error
  void uploadAfter(composer, end - Date.now())
  return new Error(
    `The mail server takes no more files until ${timeText(end)}. Your message is kept, and the upload goes on then.`,
  )
}

async function uploadAfter(composer: Composer, milliseconds: number): Promise<void> {
  composer.uploadWait = new AbortController()
  const signal = AbortSignal.any([composer.uploadWait.signal, composer.opening])
  try {
    await pause(composer.clock, milliseconds, signal)
    // Just then the message may be on its way out, or a save may have failed.
    for (await composer.endOfSave(); !isReady(composer); await composer.endOfSave())
      await pause(composer.clock, READY_AGAIN, signal)
  } catch {
    return
  }
  await uploadQueue(composer)
}

function isReady(composer: Composer): boolean {
  return takesFiles(composer) && !composer.state.files.work && !isSaveOpen(composer)
}

export function dropQueue(composer: Composer): void {
  setQueue(composer, [])
  setFiles(composer, { error: '' })
}

export function removeAttachment(composer: Composer, attachment: ComposerAttachment): void {
  const { record } = composer.state
  if (attachment.cid) composer.editor?.removeImage(attachment.cid)
  else if (record) composer.edit({ attachments: record.draft.attachments.filter((one) => one !== attachment) })
}

async function uploadOne(
  composer: Composer,
  { file, place }: QueuedFile,
  signal: AbortSignal,
  show: (bytes: number) => void,
): Promise<void> {
  if (place && !(await composer.outcome(sniffInlineImageFile(file))))
    throw new Error('This file is not a supported image. Remove it from pending uploads and attach it as a file.')
  const upload = await composer.outcome(composer.source!.uploadDraftFile!(file, signal, show))
  signal.throwIfAborted()
  if (isInlineImageFile(upload)) composer.localImages.set(upload.uploadId, file)
  composer.edit({ attachments: [...composer.state.record!.draft.attachments, upload] })
  setQueue(composer, composer.state.files.queue.slice(1))
  if (place && !(await placeImage(composer, upload, file)))
    setFiles(composer, {
      error: 'The image was uploaded as a file attachment. Open Formatting to place it in the message.',
    })
}

/** The names outlive the files themselves: whoever comes back to the draft must know what to choose again. */
function setQueue(composer: Composer, queue: QueuedFile[]): void {
  const { record } = composer.state
  setFiles(composer, { queue })
  if (record) composer.keep({ ...record, pendingFileNames: queue.map(({ file }) => file.name) })
}

function refusal({ state, options }: Composer, chosen: File[], kind: FileKind): string {
  if (state.files.queue.length) return 'Retry or remove the pending files before choosing more attachments.'
  if (kind === 'image' && !chosen.every(isInlineImageFile))
    return 'Inline images must be PNG, JPEG, GIF or WebP and no larger than 1 MiB. Larger images can be attached as files.'
  const fits = hasRoom(state.record?.draft.attachments ?? [], chosen, options?.limits)
  return fits ? '' : 'These files exceed the attachment limit. Choose fewer or smaller files.'
}
