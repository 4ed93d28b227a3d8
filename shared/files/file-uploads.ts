import type { FileActionResult } from './files.ts'

/** What is staged goes in pieces of so many bytes; only the last may be shorter. */
export const FILE_CHUNK_SIZE = 4_194_304

/** A file that is uploaded in pieces, and where it is to go. */
export interface StagedFile {
  name: string
  mediaType: string
  /** In bytes. */
  size: number
  /** Null for the top. */
  parentId: string | null
  /** In milliseconds, as the user's computer tells it: with the size, it shows which file to go on with. */
  lastModified: number
  /** The file whose contents it is to take the place of, as the user saw it. */
  replacement?: { id: string; revision: string }
}

/**
 * "receiving" until all bytes are there, "preparing" while they go on to the mail server, "pending" while nobody knows
 * whether that has the file, "saved" or "rejected" for good.
 */
export type StagePhase = 'receiving' | 'preparing' | 'pending' | 'saved' | 'rejected'

export interface Refusal {
  status: number
  code: string
  message: string
}

/** An upload that can be gone on with after a break. */
export interface UploadStage extends StagedFile {
  id: string
  /** Bytes that are there for good. */
  received: number
  /** When it lapses if nobody goes on with it, in milliseconds. */
  expires: number
  chunkSize: number
  complete: boolean
  phase: StagePhase
  /** Once it is saved. */
  result?: FileActionResult
  /** Once it is rejected, or when the last try to save it was refused. */
  error?: Refusal
}

export interface StagedChunk {
  offset: number
  size: number
  /** SHA-256 in hexadecimal. */
  hash: string
}

export interface StageEvidence {
  item: UploadStage
  /** What the page compares its file with before it goes on. */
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
