import type { UploadStage } from './file-uploads.ts'
import type { FileActionResult } from './files.ts'

interface EntryPath {
  /** Created by the page. A file's staged upload has the same id. */
  id: string
  /** Starts with the name of the uploaded folder, with "/" between the names. */
  path: string
}

export type FolderPlanEntry =
  | ({ kind: 'folder' } & EntryPath)
  | ({ kind: 'file'; size: number; mediaType: string; lastModified: number } & EntryPath)

/** A folder that is uploaded with its contents. */
export interface FolderPlan {
  /** The destination folder. Null for the top level. */
  parentId: string | null
  /** Starts with the uploaded folder. Each folder comes before its contents. */
  entries: FolderPlanEntry[]
}

/** Per uploaded folder. */
export const MAX_FOLDER_ENTRIES = 1000

export interface FolderEntryProgress {
  /** "pending" from the first attempt until the mail server has confirmed it. */
  phase: 'pending' | 'saved' | 'skipped'
  /** For a file: the staged upload with its contents. */
  stageId?: string
  /** Set once it is saved. */
  result?: FileActionResult
}

export interface FolderUploadView {
  id: string
  /** Changes with each step. Requests to skip an entry or to discard the upload contain it. */
  revision: string
  /** In milliseconds. */
  created: number
  updated: number
  plan: FolderPlan
  /** By entry id. Entries that haven't been started are missing. */
  progress: Record<string, FolderEntryProgress>
}

/** The progress of an entry after one step. */
export interface FolderStep {
  progress: FolderEntryProgress
  /** For a file: its staged upload. The page sends the chunks that are still missing. */
  stage?: UploadStage
}

export interface FolderUploadResponses {
  'file-folder-plans': { items: FolderUploadView[] }
  'file-folder-plan': FolderUploadView
  'file-folder-create': FolderUploadView
  'file-folder-advance': FolderStep
  'file-folder-skip': FolderUploadView
  'file-folder-discard': { discarded: true }
}

export interface FolderUploadRequests {
  'file-folder-create': { accountId: string; id: string; plan: FolderPlan }
  'file-folder-advance': { accountId: string; id: string; entryId: string }
  'file-folder-skip': { accountId: string; id: string; entryId: string; revision: string }
  'file-folder-discard': { accountId: string; id: string; revision: string }
}

/** Returns the path of the folder that contains an entry. Empty for the uploaded folder itself. */
export function parentPath(path: string): string {
  return path.slice(0, Math.max(path.lastIndexOf('/'), 0))
}
