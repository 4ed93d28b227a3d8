import type { ShareDetail } from '../accounts/sharing.ts'

export const FILE_RIGHTS = [
  'mayRead',
  'mayAddChildren',
  'mayRename',
  'mayDelete',
  'mayModifyContent',
  'mayShare',
] as const
export type FileRight = (typeof FILE_RIGHTS)[number]

export type FileKind = 'folder' | 'file' | 'link' | 'unknown'

export const FILE_SORTS = ['name', 'size', 'created', 'modified'] as const
export type FileSort = (typeof FILE_SORTS)[number]

/** A file or folder as the page shows it. */
export interface FileItem {
  id: string
  /** The folder that contains it. Null at the top level. */
  parentId: string | null
  name: string
  kind: FileKind
  /** In bytes. Null unless it is a file. */
  size: number | null
  mediaType: string
  created: string
  modified: string
  /** What the mail server uses it for. Such items can't be changed. */
  role: string | null
  /** What the user may do with it, including rights that a folder above it provides. */
  rights: Record<FileRight, boolean>
  shareable: boolean
  /** If the user moves it, the same people keep their access, since the user isn't allowed to change that. */
  keepsPeople?: true
  replaceable: boolean
  downloadable: boolean
  /**
   * Identifies its content, name and folder. Requests to change or download the item contain the revision that the user
   * has seen.
   */
  revision: string
}

export interface FolderName {
  id: string
  name: string
}

export interface FilePage {
  writable: boolean
  mayCreate: boolean
  canUpload: boolean
  /** The maximum size of an upload, in bytes. */
  uploadLimit: number
  items: FileItem[]
  /** The folder itself. Null at the top level. */
  folder: FileItem | null
  /** The user can see that the folder exists, but not its contents. */
  isClosed?: true
  /** From the top level down to the folder itself. */
  breadcrumbs: FolderName[]
  /**
   * Identifies the end of this page. The request for the next one contains it, and still works if the folder has
   * changed meanwhile.
   */
  queryState: string
  total: number | null
  /** Where the next page starts. Null on the last page. */
  nextPosition: number | null
  /** The sort orders that the mail server supports. */
  sortOptions: FileSort[]
}

export interface FileListOptions {
  /** Undefined or empty for the top level. */
  parentId?: string
  query?: string
  sort?: FileSort
  descending?: boolean
  position?: number
  queryState?: string
}

export interface CollectedFile extends FileItem {
  /** The folders that contain it, starting at the top level. */
  ancestorIds: string[]
}

export interface FileCollection {
  items: CollectedFile[]
  /** The ids of items that were deleted or are no longer shared with the user. */
  unavailable: string[]
  writable: boolean
  uploadLimit: number
}

interface ReviewedItem {
  operationId: string
  id: string
  /** The revision that the user has reviewed. */
  revision: string
}

interface Destination {
  name: string
  /** The destination folder. Null for the top level. */
  parentId: string | null
}

/** A change. If the page repeats a request with the same `operationId`, the change isn't made again. */
export type FileAction =
  | ({ kind: 'folder'; operationId: string } & Destination)
  | ({ kind: 'upload'; operationId: string; uploadId: string } & Destination)
  | ({ kind: 'replace'; uploadId: string } & ReviewedItem & Destination)
  /** Renames or moves an item. */
  | ({ kind: 'update' } & ReviewedItem & Destination)
  /** Deletes a file or an empty folder. */
  | ({ kind: 'delete' } & ReviewedItem)
  /** Copies one item, without the contents of a folder. */
  | ({ kind: 'copy' } & ReviewedItem & Destination)

export interface FileActionResult {
  id: string
  /** An earlier request has already made the change. */
  unchanged?: true
  /** The item that should be deleted no longer exists. */
  unavailable?: true
}

/** The result of one of several actions. */
export type FileActionOutcome = FileActionResult | { status: number; code: string; message: string }

/** Per request. */
export const MAX_FILE_ACTIONS = 200

/** A file that was sent to the mail server, but isn't in any folder yet. An action saves it by its `uploadId`. */
export interface UploadReceipt {
  uploadId: string
  name: string
  mediaType: string
  size: number
}

export interface FileShareDetail extends ShareDetail {
  kind: FileKind
  /** Whether people who may replace contents also need the right to rename. */
  contentNeedsRename: boolean
  /** Explains rights that have surprising effects on this mail server. Otherwise empty. */
  inheritanceNotice: string
  /** The shared folders that also give access to the item, starting at the top level. */
  inherited: FolderName[]
}
