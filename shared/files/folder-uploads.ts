import type { UploadStage } from './file-uploads.ts'
import type { FileActionResult } from './files.ts'

interface EntryPlace {
  /** Made by the page; also the id of the file's staged upload. */
  id: string
  /** From the uploaded folder down, with "/" between the names. */
  path: string
}

export type FolderPlanEntry =
  | ({ kind: 'folder' } & EntryPlace)
  | ({ kind: 'file'; size: number; mediaType: string; lastModified: number } & EntryPlace)

/** A folder that is uploaded with all that is in it. */
export interface FolderPlan {
  /** Where it is to lie; null for the top. */
  parentId: string | null
  /** The folder itself first, and every folder before its contents. */
  entries: FolderPlanEntry[]
}

/** Most entries of one plan. */
export const MOST_FOLDER_ENTRIES = 1000

export interface FolderEntryProgress {
  /** "pending" from the first step until it is clear that the mail server has it. */
  phase: 'pending' | 'saved' | 'skipped'
  /** Of a file: the staged upload that carries its bytes. */
  stageId?: string
  /** Once it is saved. */
  result?: FileActionResult
}

export interface FolderUploadView {
  id: string
  /** Another one after each step: who skips or discards quotes it. */
  revision: string
  /** In milliseconds. */
  created: number
  updated: number
  plan: FolderPlan
  /** By the ids of the entries; nothing for those that nobody has begun. */
  progress: Record<string, FolderEntryProgress>
}

/** What has become of one entry. */
export interface FolderStep {
  progress: FolderEntryProgress
  /** Of a file: its staged upload, which the page goes on with until all bytes are there. */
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

/** The path of the folder that an entry lies in; empty for the root. */
export function folderOf(path: string): string {
  return path.slice(0, Math.max(path.lastIndexOf('/'), 0))
}
