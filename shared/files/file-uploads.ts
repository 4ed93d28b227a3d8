import type { FileActionResult } from './files.ts'

/** The size of each chunk of an upload, in bytes. Only the last one may be shorter. */
export const FILE_CHUNK_SIZE = 4_194_304

/** A file that is uploaded in chunks, and its destination. */
export interface StagedFile {
  name: string
  mediaType: string
  /** In bytes. */
  size: number
  /** Null for the top level. */
  parentId: string | null
  /**
   * In milliseconds, as the user's computer reports it. Together with the size, it identifies the file when the upload
   * is resumed.
   */
  lastModified: number
  /** The file whose contents are replaced, with the revision that the user has seen. */
  replacement?: { id: string; revision: string }
}

/**
 * "receiving" until the mail server has the whole file, "preparing" until it is being saved, "pending" until the
 * outcome is known, then "saved" or "rejected".
 */
export type StagePhase = 'receiving' | 'preparing' | 'pending' | 'saved' | 'rejected'

export interface UploadError {
  status: number
  code: string
  message: string
}

/** An upload that can be resumed. */
export interface UploadStage extends StagedFile {
  id: string
  /** The number of bytes that are stored. */
  received: number
  /** When it is deleted unless it is continued, in milliseconds. */
  expires: number
  chunkSize: number
  complete: boolean
  phase: StagePhase
  /** Set once the file is saved. */
  result?: FileActionResult
  /** Set if the upload was rejected, or if the last attempt to save it failed. */
  error?: UploadError
}

export interface StagedChunk {
  offset: number
  size: number
  /** SHA-256 in hexadecimal. */
  hash: string
}

export interface StageEvidence {
  item: UploadStage
  /** The page compares them with its file before it resumes the upload. */
  chunks: StagedChunk[]
}

export interface FileUploadResponses {
  'file-stages': { items: UploadStage[] }
  'file-stage-evidence': StageEvidence
  'file-stage-create': UploadStage
  'file-stage-chunk': UploadStage
  'file-stage-rename': UploadStage
  'file-stage-publish': FileActionResult
  'file-stage-discard': { discarded: true }
}

export interface FileUploadRequests {
  'file-stage-create': { accountId: string; id: string; file: StagedFile }
  'file-stage-rename': { accountId: string; id: string; name: string }
  'file-stage-publish': { accountId: string; id: string }
  'file-stage-discard': { accountId: string; id: string }
}
