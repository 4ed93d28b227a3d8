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
  /** The folder that it lies in; null at the top. */
  parentId: string | null
  name: string
  kind: FileKind
  /** In bytes; null for what is no file. */
  size: number | null
  mediaType: string
  created: string
  modified: string
  /** What the mail server uses it for; such items are left as they are. */
  role: string | null
  /** What the user may do with it, from whichever folder that comes. */
  rights: Record<FileRight, boolean>
  shareable: boolean
  /** It stays open to the same people when the user moves it, since he may not change who they are. */
  keepsPeople?: true
  replaceable: boolean
  downloadable: boolean
  /** Names its content, name and place: whoever changes or downloads it quotes what was reviewed. */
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
  /** Most bytes of one upload. */
  uploadLimit: number
  items: FileItem[]
  /** The folder itself; null at the top. */
  folder: FileItem | null
  /** The user sees that the folder is there, and nothing of what lies in it. */
  isClosed?: true
  /** From the top down, with the folder itself. */
  breadcrumbs: FolderName[]
  /** Where this page ends: the next one quotes it, whatever has changed in between. */
  queryState: string
  total: number | null
  /** Where the next page begins; null on the last one. */
  nextPosition: number | null
  /** The orders that the mail server can list in. */
  sortOptions: FileSort[]
}

export interface FileListOptions {
  /** Absent or empty for the top. */
  parentId?: string
  query?: string
  sort?: FileSort
  descending?: boolean
  position?: number
  queryState?: string
}

export interface CollectedFile extends FileItem {
  /** From the top down. */
  ancestorIds: string[]
}

export interface FileCollection {
  items: CollectedFile[]
  /** Those that are gone, or no longer open to the user. */
  unavailable: string[]
  writable: boolean
  uploadLimit: number
}

interface OnItem {
  operationId: string
  id: string
  /** The item's as it was reviewed. */
  revision: string
}

interface Placed {
  name: string
  /** The folder that the item is to lie in; null for the top. */
  parentId: string | null
}

/** One change. A repeated request with the same `operationId` finds its own result and changes nothing twice. */
export type FileAction =
  | ({ kind: 'folder'; operationId: string } & Placed)
  | ({ kind: 'upload'; operationId: string; uploadId: string } & Placed)
  | ({ kind: 'replace'; uploadId: string } & OnItem & Placed)
  /** Renames and moves. */
  | ({ kind: 'update' } & OnItem & Placed)
  /** Folders only when they are empty. */
  | ({ kind: 'delete' } & OnItem)
  /** One item: what lies in a folder is copied one by one. */
  | ({ kind: 'copy' } & OnItem & Placed)

export interface FileActionResult {
  id: string
  /** It was there already: an earlier request has done it. */
  unchanged?: true
  /** What was to be deleted is gone. */
  unavailable?: true
}

/** What became of one action of several. */
export type FileActionOutcome = FileActionResult | { status: number; code: string; message: string }

/** Most actions in one request. */
export const MOST_FILE_ACTIONS = 200

/** A file that has reached the mail server, but lies in no folder until an action names its `uploadId`. */
export interface UploadReceipt {
  uploadId: string
  name: string
  mediaType: string
  size: number
}

export interface FileShareDetail extends ShareDetail {
  kind: FileKind
  /** Who is to replace contents needs the right to rename, too. */
  contentNeedsRename: boolean
  /** What the rights mean on this mail server where that surprises, or empty. */
  inheritanceNotice: string
  /** The folders above that are shared themselves, from the top down. */
  inherited: FolderName[]
}
