import type { FileKind } from '../../shared/files/files.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { Failure } from '../lib/failure.ts'
import type { AccessShift } from './access-shift.ts'

/** Bytes that the mail server holds, for a file that is to have them. */
export interface UploadedFile {
  blobId: string
  sha256: string
  size: number
  mediaType: string
  /** When the file was changed last, where that is known. */
  modified?: string
}

export interface Place {
  name: string
  /** Null for the top. */
  parentId: string | null
}

export interface Reviewed {
  id: string
  /** As the user saw it. */
  revision: string
}

/** One change of the file storage, whoever asks for it. */
export type FileChange =
  | ({ kind: 'folder' } & Place)
  | ({ kind: 'upload'; content: UploadedFile } & Place)
  | ({ kind: 'replace'; content: UploadedFile } & Reviewed & Place)
  | ({ kind: 'update' } & Reviewed & Place)
  | ({ kind: 'delete' } & Reviewed)
  | ({ kind: 'copy' } & Reviewed & Place)

/** What a node shows of a change, but for its bytes. */
export interface Shape {
  kind: FileKind
  name: string
  parentId: string | null
  size: number | null
  mediaType: string
  target: unknown
  executable: boolean
}

/** Principal to rights. */
export type Access = Record<string, JsonObject>

/**
 * A change that was checked and is ready to be sent. It is plain JSON: who has to find its result after a restart stores
 * it before it is sent.
 */
export interface PreparedFileWrite {
  change: FileChange
  /** Before anything was read that it was decided from. */
  state: string
  create?: JsonObject
  update?: JsonObject
  /** How the node has to read afterwards; nothing after a deletion. */
  desired?: Shape
  /** Of the bytes that the file has to hold. */
  sha256?: string
  /** The user may add to the folder, and see nothing of it. */
  unseen?: true
  /** Set once the mail server has named the new item. */
  createdId?: string
  /** Where the access to the item follows from that to others: what it is decided from. */
  between?: string[]
  /** Who loses and who gains access with what moves. */
  shift?: AccessShift
}

/** Somebody else has changed the very items first: nothing was written, and the same can be prepared anew. */
export class Overtaken extends Failure {
  constructor() {
    super(409, 'FILES_CHANGED', CHANGED)
  }
}

const CHANGED = 'Files changed. Refresh and review the item before saving again.'

export function reviewOutdated(): Failure {
  return new Failure(409, 'FILES_CHANGED', CHANGED)
}

export function uncertain(): Failure {
  return new Failure(
    409,
    'FILE_SAVE_UNCERTAIN',
    'The change could not be confirmed. Retry this same action to check its result before starting another.',
  )
}

export function nameTaken(): Failure {
  return new Failure(
    409,
    'FILE_EXISTS',
    'An item with this name already exists here. Choose another name or destination.',
  )
}
