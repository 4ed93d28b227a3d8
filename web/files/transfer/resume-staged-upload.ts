import type { UploadStage } from '../../../shared/files/file-uploads.ts'
import { checkFileLength, fileChangedError, READS_CHANGED_FILES, readFileChunks } from '../../api/chosen-file.ts'
import type { StagedUploads } from '../../api/staged-uploads.ts'
import { sha256 } from '../../lib/sha256.ts'

/** The date of a file. Browsers return a negative number for one before 1970, which the server rejects. */
export function modifiedTime({ lastModified }: File): number {
  return Math.max(0, lastModified)
}

/** Whether an upload was started with this file, judging by its size and date. */
export function isOriginal({ size, lastModified }: { size: number; lastModified: number }, file: File): boolean {
  return file.size === size && modifiedTime(file) === lastModified
}

export const DIFFERENT_FILE = 'This file differs from the original. Choose the original file or start a new upload.'

/** Called with the position in the file. */
type OnProgress = (bytes: number, phase: 'checking' | 'uploading') => void

/**
 * Sends the chunks that the server doesn't have yet, after checking that the existing ones come from the same file.
 * `stage` must be the latest response of the server.
 */
export async function resumeStagedUpload(
  stages: StagedUploads,
  accountId: string,
  stage: UploadStage,
  file: File | undefined,
  signal: AbortSignal,
  onProgress: OnProgress,
): Promise<UploadStage> {
  if (stage.phase === 'rejected')
    throw new Error(stage.error?.message ?? 'This upload needs to be reviewed before trying again.')
  if (stage.complete) {
    // An empty file has no chunks whose check would show that somebody has written into it.
    if (file && stage.size === 0) await checkFileLength(file, signal)
    return stage
  }
  if (!file) throw new Error('Choose the original file to resume this upload.')
  if (!isOriginal(stage, file)) throw new Error(DIFFERENT_FILE)
  if (stage.received > 0) await checkUploadedChunks(stages, accountId, stage, file, signal, onProgress)

  let current = stage
  while (!current.complete) {
    signal.throwIfAborted()
    const offset = current.received
    const bytes = chunkAt(stage, file, offset)
    if (READS_CHANGED_FILES && offset + bytes.size === stage.size)
      await checkWholeFile(stages, accountId, current, file, signal, onProgress)
    const next = await stages.append(accountId, { id: stage.id, offset, bytes }, signal, (sent) =>
      onProgress(offset + sent, 'uploading'),
    )
    if (next.received !== offset + bytes.size || identify(next) !== identify(stage)) throw unverified()
    current = next
  }
  return current
}

async function checkUploadedChunks(
  stages: StagedUploads,
  accountId: string,
  stage: UploadStage,
  file: File,
  signal: AbortSignal,
  onProgress: OnProgress,
): Promise<void> {
  const { item, chunks } = await stages.evidence(accountId, stage.id, signal)
  let offset = 0
  for (const { size, hash } of chunks) {
    signal.throwIfAborted()
    const bytes = chunkAt(stage, file, offset)
    if (size !== bytes.size) throw unverified()
    if ((await sha256(bytes)) !== hash)
      throw new Error(
        'The selected file does not match the uploaded bytes. Choose the original file or start a new upload.',
      )
    offset += size
    onProgress(offset, 'checking')
  }
  if (offset !== stage.received || identify(item) !== identify(stage)) throw unverified()
}

/**
 * Checks before the last chunk that all chunks come from the same version of the file. If it was saved during the
 * upload, the server would otherwise have parts of both versions.
 */
async function checkWholeFile(
  stages: StagedUploads,
  accountId: string,
  stage: UploadStage,
  file: File,
  signal: AbortSignal,
  onProgress: OnProgress,
): Promise<void> {
  const { chunks } = stage.received > 0 ? await stages.evidence(accountId, stage.id, signal) : { chunks: [] }
  let offset = 0
  for await (const bytes of readFileChunks(file, stage.chunkSize)) {
    signal.throwIfAborted()
    const uploaded = chunks.shift()
    if (uploaded && uploaded.hash !== (await sha256(bytes))) throw fileChangedError()
    offset += bytes.length
    if (stage.received > 0) onProgress(offset, 'checking')
  }
  if (offset !== stage.size) throw fileChangedError()
}

function chunkAt({ chunkSize }: UploadStage, file: File, offset: number): Blob {
  return file.slice(offset, offset + chunkSize)
}

function identify({ id, size, name, parentId, replacement }: UploadStage): string {
  return JSON.stringify([id, size, name, parentId, replacement?.id, replacement?.revision])
}

function unverified(): Error {
  return new Error('Upload progress could not be verified. Reload the upload list before continuing.')
}
