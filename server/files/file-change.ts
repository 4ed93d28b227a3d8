import type { FileKind } from '../../shared/files/files.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { Failure } from '../lib/failure.ts'
import type { AccessDiff } from './access-diff.ts'

/** Contents that were sent to the mail server, and will be saved as a file. */
export interface UploadedFile {
  blobId: string
  sha256: string
  size: number
  mediaType: string
  /** When the file was last modified, if known. */
  modified?: string
}

/** The name of an item and the folder that contains it. */
export interface Place {
  name: string
  /** Null at the top level. */
  parentId: string | null
}

export interface ReviewedItem {
  id: string
  /** The revision that the user has seen. */
  revision: string
}

/** A change to one file or folder. */
export type FileChange =
  | ({ kind: 'folder' } & Place)
  | ({ kind: 'upload'; content: UploadedFile } & Place)
  | ({ kind: 'replace'; content: UploadedFile } & ReviewedItem & Place)
  /** Renames or moves an item. */
  | ({ kind: 'update' } & ReviewedItem & Place)
  | ({ kind: 'delete' } & ReviewedItem)
  | ({ kind: 'copy' } & ReviewedItem & Place)

/** The properties that show whether a change was made, except for the contents. */
export interface ComparedProperties {
  kind: FileKind
  name: string
  parentId: string | null
  size: number | null
  mediaType: string
  target: unknown
  executable: boolean
}

/** Rights by principal id, as in the `shareWith` property. */
export type Access = Record<string, JsonObject>

/**
 * A change that was checked and can be sent. It is plain JSON, so it can be stored before that, in order to find out
 * after a restart whether the change was made.
 */
export interface PreparedFileWrite {
  change: FileChange
  /** The state before anything was read that the change is based on. */
  state: string
  create?: JsonObject
  update?: JsonObject
  /** The expected properties after the change. Undefined for a deletion. */
  desired?: ComparedProperties
  /** The hash of the expected contents. */
  sha256?: string
  /** The user may add items to the folder, but not read it. */
  unseen?: true
  /** Set as soon as the mail server has returned the id of the new item. */
  createdId?: string
  /**
   * Ids of the items from which the new access was derived. If one of them changes, the change has to be prepared
   * again.
   */
  between?: string[]
  /** How the access changes because the item is moved. */
  shift?: AccessDiff
}

/** Somebody else has changed the same items first. Nothing was written, and the change can be prepared again. */
export class WriteConflict extends Failure {
  constructor() {
    super(409, 'FILES_CHANGED', CHANGED_MESSAGE)
  }
}

const CHANGED_MESSAGE = 'Files changed. Refresh and review the item before saving again.'

export function itemChanged(): Failure {
  return new Failure(409, 'FILES_CHANGED', CHANGED_MESSAGE)
}

export function outcomeUnknown(): Failure {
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
