/*
 * Maps the names of file requests to the types of their responses and bodies, and merges in the
 * maps for exports, staged uploads and folder uploads.
 */
import type { ShareAction, SharePeople, ShareResult } from '../accounts/sharing.ts'
import type { FileExportRequests, FileExportResponses } from './file-exports.ts'
import type { FileUploadRequests, FileUploadResponses } from './file-uploads.ts'
import type {
  FileAction,
  FileActionOutcome,
  FileActionResult,
  FileCollection,
  FileItem,
  FilePage,
  FileShareDetail,
  UploadReceipt,
} from './files.ts'
import type { FolderUploadRequests, FolderUploadResponses } from './folder-uploads.ts'

/**
 * Redeclaring an inherited name with an incompatible type doesn't compile.
 */
export interface FileResponses extends FileExportResponses, FileUploadResponses, FolderUploadResponses {
  files: FilePage
  'file-inspect': { node: FileItem }
  'file-collection': FileCollection
  'file-download-check': { name: string; size: number }
  'file-download': undefined
  'file-upload': UploadReceipt
  'file-action': FileActionResult
  'file-actions': { outcomes: FileActionOutcome[] }
  'file-sharing': FileShareDetail
  'file-people': SharePeople
  'file-share': ShareResult
}

/**
 * Each name here also has a response above, but not the reverse: `files` and `file-download`, for
 * example, have no entry. In `file-actions`, one `accountId` applies to all actions, while each
 * outcome is a result or an error.
 */
export interface FileRequests extends FileExportRequests, FileUploadRequests, FolderUploadRequests {
  'file-collection': { accountId: string; ids: string[] }
  'file-action': { accountId: string; action: FileAction }
  'file-actions': { accountId: string; actions: FileAction[] }
  'file-share': { accountId: string; action: ShareAction }
}
