import type { FileItem, FilePage } from '../../shared/files/files.ts'
import type { FolderUploadView } from '../../shared/files/folder-uploads.ts'
import type { FolderTreeEntry } from './folders/chosen-folder.ts'

/** What can lie over the files. A new dialog has its member here and its case in `FileDialogs.tsx`. */
export type FileDialog =
  | ItemChange
  /** Without files it asks for the new contents first. */
  | { kind: 'replace'; item: FileItem; files?: File[] }
  | { kind: 'share'; item: FileItem }
  | { kind: 'preview'; item: FileItem }
  | { kind: 'document'; item: FileItem }
  | { kind: 'selection'; items: FileItem[] }
  | { kind: 'zip'; items: FileItem[] }
  | CopyOfItems
  /** Without files it asks for them first. */
  | { kind: 'upload'; files?: File[] }
  /** Files that broke off on their way. */
  | { kind: 'uploads' }
  /** Without a folder, or an upload that was begun before, it asks for a folder first. */
  | { kind: 'folder-upload'; upload?: FolderUploadView; tree?: FolderTreeEntry[] }
  /** Folders that broke off on their way. */
  | { kind: 'folder-uploads' }

export interface CopyOfItems {
  kind: 'copy'
  items: FileItem[]
  /** The folder that is offered first; null for the top. */
  parentId: string | null
  /** Copies are wanted beside the originals. */
  duplicate: boolean
}

export type ItemChange = { kind: 'new-folder' } | { kind: 'rename' | 'move' | 'delete'; item: FileItem }

export interface FilePlace {
  accountId: string
  /** The folder as it was shown. Favorites and recent files lie in none. */
  page: FilePage
}

/** The one that is open keeps the account and the folder that it was opened in, whatever is shown behind it. */
export type OpenFileDialog = FileDialog &
  FilePlace & {
    /** Tells apart those that were opened. */
    number: number
  }
