import type { UploadStage } from '../../../shared/files/file-uploads.ts'
import { fileChangedError, readFileChunks, checkFileLength, READS_CHANGED_FILES } from '../../api/chosen-file.ts'
import type { StagedUploads } from '../../api/staged-uploads.ts'
import { sha256 } from '../../lib/sha256.ts'

/** Whether a file is the one that an upload was begun with, as far as can be told without reading it. */
export function isOriginal({ size, lastModified }: { size: number; lastModified: number }, file: File): boolean {
  return file.size === size && file.lastModified === lastModified
}

export const DIFFERENT_FILE = 'This file differs from the original. Choose the original file or start a new upload.'

/** Where in the file, and whether that is compared with what the server has or sent to it. */
type Tell = (bytes: number, phase: 'checking' | 'uploading') => void

/**
 * Brings the bytes of an upload to the server that it has not yet, once those that it has are proved to be the file's.
 * `stage` is as the server has just told it.
 */
export async function resumeStagedUpload(
  stages: StagedUploads,
  accountId: string,
  stage: UploadStage,
  file: File | undefined,
  signal: AbortSignal,
  tell: Tell,
): Promise<UploadStage> {
  if (stage.phase === 'rejected')
    throw new Error(stage.error?.message ?? 'This upload needs to be reviewed before trying again.')
  if (stage.complete) {
    // Of an empty one nothing is ever read, and somebody may have written into it by now.
    if (file && stage.size === 0) await checkFileLength(file, signal)
    return stage
  }
  if (!file) throw new Error('Choose the original file to resume this upload.')
  if (!isOriginal(stage, file)) throw new Error(DIFFERENT_FILE)
  if (stage.received > 0) await prove(stages, accountId, stage, file, signal, tell)

  let now = stage
  while (!now.complete) {
    signal.throwIfAborted()
    const offset = now.received
    const bytes = chunkAt(stage, file, offset)
    if (READS_CHANGED_FILES && offset + bytes.size === stage.size) await proveWhole(stages, accountId, now, file, signal, tell)
    const next = await stages.append(accountId, { id: stage.id, offset, bytes }, signal, (sent) =>
      tell(offset + sent, 'uploading'),
    )
    if (next.received !== offset + bytes.size || intentOf(next) !== intentOf(stage)) throw unverified()
    now = next
  }
  return now
}

async function prove(
  stages: StagedUploads,
  accountId: string,
  stage: UploadStage,
  file: File,
  signal: AbortSignal,
  tell: Tell,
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
    tell(offset, 'checking')
  }
  if (offset !== stage.received || intentOf(item) !== intentOf(stage)) throw unverified()
}

/**
 * Sees to it, before an upload gets complete, that it is of one file. When that is saved again meanwhile, the server would
 * have something old and something new, cut off where the old one ended.
 */
async function proveWhole(
  stages: StagedUploads,
  accountId: string,
  stage: UploadStage,
  file: File,
  signal: AbortSignal,
  tell: Tell,
): Promise<void> {
  const { chunks } = stage.received > 0 ? await stages.evidence(accountId, stage.id, signal) : { chunks: [] }
  let offset = 0
  for await (const bytes of readFileChunks(file, stage.chunkSize)) {
    signal.throwIfAborted()
    const sent = chunks.shift()
    if (sent && sent.hash !== (await sha256(bytes))) throw fileChangedError()
    offset += bytes.length
    if (stage.received > 0) tell(offset, 'checking')
  }
  if (offset !== stage.size) throw fileChangedError()
}

function chunkAt({ chunkSize }: UploadStage, file: File, offset: number): Blob {
  return file.slice(offset, offset + chunkSize)
}

function intentOf({ id, size, name, parentId, replacement }: UploadStage): string {
  return JSON.stringify([id, size, name, parentId, replacement?.id, replacement?.revision])
}

function unverified(): Error {
  return new Error('Upload progress could not be verified. Reload the upload list before continuing.')
}
