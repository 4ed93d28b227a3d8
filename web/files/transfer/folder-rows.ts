import type { UploadReceipt } from '../../../shared/files/files.ts'
import type { FolderPlan, FolderPlanEntry, FolderUploadView } from '../../../shared/files/folder-uploads.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { splitFolderPath } from '../file-names.ts'
import { fileSizeText } from '../file-texts.ts'
import type { FolderTreeEntry } from '../folders/folder-tree.ts'
import { isOriginal, modifiedTime } from './resume-staged-upload.ts'
import { isSkipped, type TransferRow } from './transfer-row.ts'
import type { SaveFile } from './upload-files.ts'

/** An entry of an uploaded folder. The folder itself comes first, and each folder comes before its contents. */
export interface FolderRow extends TransferRow<SaveFile> {
  /** The path on this device, starting with the uploaded folder. */
  path: string
  /** Only for files, like the next two. */
  lastModified?: number
  mediaType?: string
  receipt?: UploadReceipt
  /** The id of the item once it is saved. */
  savedId?: string
}

/** Creates the rows for a new upload. Files that are too large are blocked. */
export function rowsOfTree(tree: FolderTreeEntry[], limit: number): FolderRow[] {
  return tree.map(({ path, file }) => {
    const row: FolderRow = { id: randomUuid(), path, name: displayPath(path), size: null, status: 'ready' }
    if (!file) return row
    const { size, type } = file
    const fileRow = {
      ...row,
      file,
      size,
      lastModified: modifiedTime(file),
      mediaType: type || 'application/octet-stream',
    }
    if (size <= limit) return fileRow
    return { ...fileRow, status: 'blocked', error: `This file exceeds the ${fileSizeText(limit)} server limit.` }
  })
}

/** Creates the rows for an interrupted upload, with the progress that the server has stored. */
export function rowsOfUpload({ plan, progress }: FolderUploadView): FolderRow[] {
  return plan.entries.map((entry) => {
    const { id, path } = entry
    const { phase, result } = progress[id] ?? {}
    const row: FolderRow = {
      ...{ id, path, name: displayPath(path), size: null, savedId: result?.id },
      status: phase === 'saved' ? 'done' : 'ready',
      selected: phase !== 'skipped',
    }
    // If the creation of a folder was interrupted, it may exist.
    if (entry.kind === 'folder') return phase === 'pending' ? { ...row, status: 'unconfirmed' } : row
    const { size, lastModified, mediaType } = entry
    return {
      ...row,
      size,
      lastModified,
      mediaType,
      isStored: phase === 'pending',
      status: phase ? row.status : 'blocked',
    }
  })
}

/** Creates the plan of an upload. `name` replaces the name of the folder itself. */
export function planOf(rows: FolderRow[], parentId: string | null, name: string): FolderPlan {
  const included = rows.filter((row) => !isTooLarge(row) && !isSkipped(row))
  const entries = included.map(({ id, path, size, lastModified = 0, mediaType = '' }): FolderPlanEntry => {
    const entryPath = { id, path: [name, ...path.split('/').slice(1)].join('/') }
    return size === null
      ? { kind: 'folder', ...entryPath }
      : { kind: 'file', ...entryPath, size, mediaType, lastModified }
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

/** Checks the name that the user has entered for the folder. */
export function folderName(input: string): string {
  const name = input.trim().normalize()
  if (splitFolderPath(name).length > 1) throw new Error('Use one folder name, without a slash.')
  return name
}

/**
 * Adds the files of a folder that the user has chosen again to the rows without one. The name of the folder may have
 * changed.
 */
export function matchResumedFiles(rows: FolderRow[], tree: FolderTreeEntry[]): FolderRow[] {
  const files = new Map(tree.map(({ path, file }) => [pathBelowRoot(path), file]))
  const matched = rows.map((row): FolderRow => {
    const { size, lastModified, path, status } = row
    const file = files.get(pathBelowRoot(path))
    const isMissing = size !== null && status !== 'done' && status !== 'unconfirmed' && !isSkipped(row)
    if (!isMissing || !file) return row
    if (isOriginal({ size, lastModified: lastModified! }, file))
      return { ...row, file, status: 'ready', error: undefined }
    return { ...row, file: undefined, error: `The selected file differs from the original: ${path}` }
  })
  if (matched.every((row, index) => row === rows[index]))
    throw new Error('This folder contains none of the missing files. Choose the original folder.')
  return matched
}

/** Returns a row, and for a folder also its contents. */
export function withContents(rows: FolderRow[], { path }: FolderRow): Set<FolderRow> {
  return new Set(rows.filter((row) => row.path === path || row.path.startsWith(`${path}/`)))
}

function pathBelowRoot(path: string): string {
  return path.slice(path.indexOf('/') + 1 || path.length)
}

/** Returns the path without the root, whose name is in the first row. */
function displayPath(path: string): string {
  return pathBelowRoot(path) || path
}
