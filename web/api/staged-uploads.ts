/*
 * Drives uploads in stages: a stage is registered under an id that the caller chooses, filled with
 * chunks at given offsets, then published or discarded. JSON calls go through `sessionApi`, while
 * chunks go to a bound URL through `uploadWithProgress`. Stages from listing and creating pass
 * `isUploadStage` before callers see them, and chunk uploads are handed the same guard. No
 * progress is kept here, so the caller supplies each offset.
 */
import type { PublicSession } from '../../shared/accounts/session.ts'
import type { StagedFile, UploadStage } from '../../shared/files/file-uploads.ts'
import { isNonEmptyString, isWholeNumber } from '../../shared/lib/json.ts'
import { isBoolean, isString, nullable, oneOf, optional, record } from '../../shared/lib/record.ts'
import { isUuid } from '../../shared/lib/uuid.ts'
import { withParameters } from './request.ts'
import { sessionApi } from './session-api.ts'
import { uploadWithProgress } from './upload.ts'

export type StagedUploads = ReturnType<typeof stagedUploads>

const MAX_CHUNK_SIZE = 4_194_304

const isStage = record<Omit<UploadStage, 'result' | 'error'>>({
  // Only the lowercase form passes, so ids can be compared as plain strings, as `create` does.
  id: (value): value is string => isUuid(value) && value === value.toLowerCase(),
  name: isString,
  mediaType: isString,
  parentId: nullable(isString),
  replacement: optional(
    record<NonNullable<StagedFile['replacement']>>({
      id: (value): value is string => isNonEmptyString(value),
      revision: (value): value is string => isString(value) && /^[0-9a-f]{64}$/.test(value),
    }),
  ),
  size: isWholeNumber,
  received: isWholeNumber,
  lastModified: isWholeNumber,
  chunkSize: (value): value is number => isWholeNumber(value, 1, MAX_CHUNK_SIZE),
  // Unlike the whole numbers above, this may be fractional or negative, but not NaN, infinite or a
  // numeric string.
  expires: (value): value is number => Number.isFinite(value),
  complete: isBoolean,
  phase: oneOf('receiving', 'preparing', 'pending', 'saved', 'rejected'),
})

export function isUploadStage(value: unknown): value is UploadStage {
  // The counters must agree with the flag: with size 10, received 4 requires `complete` to be
  // false and received 10 requires true. An empty file has 0 of 0 bytes, so it must already be
  // complete.
  return isStage(value) && value.received <= value.size && value.complete === (value.received === value.size)
}

/** Uploads that the Tavro server stores until the mail server has the complete file. */
export function stagedUploads(session: PublicSession) {
  const { connection, get, post } = sessionApi(session)
  return {
    list: async (accountId: string, signal?: AbortSignal) => {
      const { items } = await get('file-stages', { accountId }, signal)
      // One malformed entry fails the whole list instead of being dropped. An empty list passes.
      if (items.every(isUploadStage)) return items
      throw new Error('Upload recovery could not be verified.')
    },
    create: async (accountId: string, id: string, file: StagedFile, signal?: AbortSignal) => {
      const stage = await post('file-stage-create', { accountId, id, file }, signal)
      // Throwing here doesn't undo the request: the server has already answered it, so the stage
      // may exist.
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
      // The body is the chunk itself, so the account, stage and offset travel in the query.
      const url = connection.url(withParameters('file-stage-chunk', { accountId, id, offset }))
      return uploadWithProgress(url, bytes, session.csrf, isUploadStage, signal, onProgress)
    },
    rename: (accountId: string, id: string, name: string) => post('file-stage-rename', { accountId, id, name }),
    /** Saves the file. No timeout. If called again, returns the outcome of the first call. */
    publish: (accountId: string, id: string) => post('file-stage-publish', { accountId, id }, undefined, 0),
    discard: (accountId: string, id: string) => post('file-stage-discard', { accountId, id }),
  }
}
