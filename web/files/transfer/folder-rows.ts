import type { UploadReceipt } from '../../../shared/files/files.ts'
import type { FolderPlan, FolderPlanEntry, FolderUploadView } from '../../../shared/files/folder-uploads.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { splitFolderPath } from '../file-names.ts'
import { fileSizeText } from '../file-texts.ts'
import type { FolderTreeEntry } from '../folders/chosen-folder.ts'
import { isOriginal } from './resume-staged-upload.ts'
import { isSkipped, type TransferRow } from './transfer-row.ts'
import type { SaveFile } from './upload-run.ts'

/** One entry of a folder that is uploaded: the folder itself first, and every folder before its contents. */
export interface FolderRow extends TransferRow<SaveFile> {
  /** From the uploaded folder down, as it was chosen. */
  path: string
  /** Of a file, and so is what follows. */
  lastModified?: number
  mediaType?: string
  receipt?: UploadReceipt
  /** Once it is there. */
  savedId?: string
}

/** The rows of a folder that was just chosen. What is too large for the mail server is never sent. */
export function rowsOfTree(tree: FolderTreeEntry[], limit: number): FolderRow[] {
  return tree.map(({ path, file }) => {
    const row: FolderRow = { id: randomUuid(), path, name: shownPath(path), size: null, status: 'ready' }
    if (!file) return row
    const { size, lastModified, type } = file
    const sent = { ...row, file, size, lastModified, mediaType: type || 'application/octet-stream' }
    if (size <= limit) return sent
    return { ...sent, status: 'blocked', error: `This file exceeds the ${fileSizeText(limit)} server limit.` }
  })
}

/** The rows of an upload that the server has kept, each as far as it has come. */
export function rowsOfUpload({ plan, progress }: FolderUploadView): FolderRow[] {
  return plan.entries.map((entry) => {
    const { id, path } = entry
    const { phase, result } = progress[id] ?? {}
    const row: FolderRow = {
      ...{ id, path, name: shownPath(path), size: null, savedId: result?.id },
      status: phase === 'saved' ? 'done' : 'ready',
      selected: phase !== 'skipped',
    }
    // Nobody knows whether a folder is there whose making was interrupted.
    if (entry.kind === 'folder') return phase === 'pending' ? { ...row, status: 'unconfirmed' } : row
    const { size, lastModified, mediaType } = entry
    return { ...row, size, lastModified, mediaType, kept: phase === 'pending', status: phase ? row.status : 'blocked' }
  })
}

/** What is to be uploaded, under the name that the folder itself is to have. */
export function planOf(rows: FolderRow[], parentId: string | null, name: string): FolderPlan {
  const wanted = rows.filter((row) => !isTooLarge(row) && !isSkipped(row))
  const entries = wanted.map(({ id, path, size, lastModified = 0, mediaType = '' }): FolderPlanEntry => {
    const place = { id, path: [name, ...path.split('/').slice(1)].join('/') }
    return size === null ? { kind: 'folder', ...place } : { kind: 'file', ...place, size, mediaType, lastModified }
  })
  return { parentId, entries }
}

/** Whether nothing is left to upload. */
export function isFinished(rows: FolderRow[]): boolean {
  return rows.every((row) => row.status === 'done' || isSkipped(row) || isTooLarge(row))
}

function isTooLarge({ status, file }: FolderRow): boolean {
  return status === 'blocked' && file !== undefined
}

/** The name for the folder itself. */
export function folderName(typed: string): string {
  const name = typed.trim().normalize()
  if (splitFolderPath(name).length > 1) throw new Error('Use one folder name, without a slash.')
  return name
}

/** Gives the files of a folder that was chosen again to the rows that miss theirs. Its own name may have changed. */
export function matchResumedFiles(rows: FolderRow[], tree: FolderTreeEntry[]): FolderRow[] {
  const files = new Map(tree.map(({ path, file }) => [belowRoot(path), file]))
  const matched = rows.map((row): FolderRow => {
    const { size, lastModified, path, status } = row
    const file = files.get(belowRoot(path))
    const isMissing = size !== null && status !== 'done' && status !== 'unconfirmed' && !isSkipped(row)
    if (!isMissing || !file) return row
    if (isOriginal({ size, lastModified: lastModified! }, file))
      return { ...row, file, status: 'ready', error: undefined }
    return { ...row, file: undefined, error: `The selected file differs from the original: ${path}` }
  })
  if (matched.every((row, index) => row === rows[index]))
    throw new Error('This folder has none of the missing files. Choose the original folder.')
  return matched
}

/** The row itself, and for a folder all that is in it. */
export function withContents(rows: FolderRow[], { path }: FolderRow): Set<FolderRow> {
  return new Set(rows.filter((row) => row.path === path || row.path.startsWith(`${path}/`)))
}

function belowRoot(path: string): string {
  return path.slice(path.indexOf('/') + 1 || path.length)
}

/** All lies in the folder that the first row names. */
function shownPath(path: string): string {
  return belowRoot(path) || path
}
