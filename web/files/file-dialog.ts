import type { FileItem, FilePage } from '../../shared/files/files.ts'
import type { FolderUploadView } from '../../shared/files/folder-uploads.ts'
import type { FolderTreeEntry } from './folders/folder-tree.ts'

/** The dialogs of the files section. For a new one, add a member here and a case in `FileDialogs.tsx`. */
export type FileDialog =
  | ItemChange
  /** If there are no files, the user chooses one first. */
  | { kind: 'replace'; item: FileItem; files?: File[] }
  | { kind: 'share'; item: FileItem }
  | { kind: 'preview'; item: FileItem }
  | { kind: 'document'; item: FileItem }
  | { kind: 'selection'; items: FileItem[] }
  | { kind: 'zip'; items: FileItem[] }
  | CopyDialog
  /** If there are no files, the user chooses them first. */
  | { kind: 'upload'; files?: File[] }
  /** Interrupted uploads of files. */
  | { kind: 'uploads' }
  /** If there is neither an interrupted upload nor a tree, the user chooses a folder first. */
  | { kind: 'folder-upload'; upload?: FolderUploadView; tree?: FolderTreeEntry[] }
  /** Interrupted uploads of folders. */
  | { kind: 'folder-uploads' }

export interface CopyDialog {
  kind: 'copy'
  items: FileItem[]
  /** The folder that is opened first. Null for the top level. */
  parentId: string | null
  /** Whether the copies go into the same folder as the originals. */
  duplicate: boolean
}

export type ItemChange = { kind: 'new-folder' } | { kind: 'rename' | 'move' | 'delete'; item: FileItem }

/** The account and the folder in which a dialog was opened. */
export interface DialogContext {
  accountId: string
  /** The page of the folder. For favorites and recent files, its folder is null. */
  page: FilePage
}

/** An open dialog. It keeps its account and folder, whatever is shown behind it. */
export type OpenFileDialog = FileDialog &
  DialogContext & {
    /** Identifies the dialog. */
    number: number
  }
