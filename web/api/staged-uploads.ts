import type { StagedFile, UploadStage } from '../../shared/file-uploads.ts'
import { text, whole } from '../../shared/json.ts'
import { isBoolean, nullable, oneOf, optional, record } from '../../shared/record.ts'
import type { PublicSession } from '../../shared/session.ts'
import { isUuid } from '../../shared/uuid.ts'
import { sha256 } from '../lib/sha256.ts'
import { withParameters } from './request.ts'
import { sessionCalls } from './session-calls.ts'
import { uploadWithProgress } from './upload.ts'

export type StagedUploads = ReturnType<typeof stagedUploads>

const LARGEST_CHUNK = 4_194_304

const isText = (value: unknown): value is string => typeof value === 'string'
const isCount = (value: unknown): value is number => whole(value)
const isStage = record<Omit<UploadStage, 'result' | 'error'>>({
  id: (value): value is string => isUuid(value) && value === value.toLowerCase(),
  name: isText,
  mediaType: isText,
  parentId: nullable(isText),
  replacement: optional(
    record<NonNullable<StagedFile['replacement']>>({
      id: (value): value is string => text(value),
      revision: (value): value is string => isText(value) && /^[0-9a-f]{64}$/.test(value),
    }),
  ),
  size: isCount,
  received: isCount,
  lastModified: isCount,
  chunkSize: (value): value is number => whole(value, 1, LARGEST_CHUNK),
  expires: (value): value is number => Number.isFinite(value),
  complete: isBoolean,
  phase: oneOf('receiving', 'preparing', 'pending', 'saved', 'rejected'),
})

export function isUploadStage(value: unknown): value is UploadStage {
  return isStage(value) && value.received <= value.size && value.complete === (value.received === value.size)
}

/** Uploads whose bytes the server keeps until the mail server has the whole file. */
export function stagedUploads(session: PublicSession) {
  const { connection, get, post } = sessionCalls(session)
  return {
    list: async (accountId: string, signal?: AbortSignal) => {
      const { items } = await get('file-stages', { accountId }, signal)
      if (items.every(isUploadStage)) return items
      throw new Error('Upload recovery could not be verified.')
    },
    create: async (accountId: string, id: string, file: StagedFile, signal?: AbortSignal) => {
      const stage = await post('file-stage-create', { accountId, id, file }, signal)
      if (isUploadStage(stage) && stage.id === id) return stage
      throw new Error('Upload registration could not be verified.')
    },
    evidence: (accountId: string, id: string, signal?: AbortSignal) =>
      get('file-stage-evidence', { accountId, id }, signal),
    append: (
      accountId: string,
      { id, offset, bytes }: { id: string; offset: number; bytes: Blob },
      signal?: AbortSignal,
      onProgress?: (bytes: number) => void,
    ) => {
      const url = connection.url(withParameters('file-stage-chunk', { accountId, id, offset }))
      return uploadWithProgress(url, bytes, session.csrf, isUploadStage, signal, onProgress)
    },
    rename: (accountId: string, id: string, name: string) => post('file-stage-rename', { accountId, id, name }),
    /** Saves the file, as long as that takes. Asked again it tells what became of the first time. */
    publish: (accountId: string, id: string) => post('file-stage-publish', { accountId, id }, undefined, 0),
    discard: (accountId: string, id: string) => post('file-stage-discard', { accountId, id }),
  }
}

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
  if (stage.complete) return stage
  if (!file) throw new Error('Choose the original file to resume this upload.')
  if (!isOriginal(stage, file)) throw new Error(DIFFERENT_FILE)
  if (stage.received > 0) await prove(stages, accountId, stage, file, signal, tell)

  let now = stage
  while (!now.complete) {
    signal.throwIfAborted()
    const offset = now.received
    const bytes = chunkAt(stage, file, offset)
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

function chunkAt({ chunkSize }: UploadStage, file: File, offset: number): Blob {
  return file.slice(offset, offset + chunkSize)
}

function intentOf({ id, size, name, parentId, replacement }: UploadStage): string {
  return JSON.stringify([id, size, name, parentId, replacement?.id, replacement?.revision])
}

function unverified(): Error {
  return new Error('Upload progress could not be verified. Reload the upload list before continuing.')
}
