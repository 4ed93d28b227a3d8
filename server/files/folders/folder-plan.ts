import {
  type FolderPlan,
  type FolderPlanEntry,
  MAX_FOLDER_ENTRIES,
  parentPath,
} from '../../../shared/files/folder-uploads.ts'
import { isWholeNumber } from '../../../shared/lib/json.ts'
import { isString, listOf, nullable, record, variants } from '../../../shared/lib/record.ts'
import { isId } from '../../jmap/ids.ts'
import { Failure } from '../../lib/failure.ts'
import { isUploadId } from '../upload-record-name.ts'

const MAX_DEPTH = 32
const MAX_NAME_LENGTH = 255

const entryPath = { id: isUploadId, path: isPath }
const isPlan = record<FolderPlan>({
  parentId: nullable(isId),
  entries: listOf(
    variants<FolderPlanEntry>({
      folder: entryPath,
      file: { ...entryPath, size: isWholeNumber, mediaType: isString, lastModified: isWholeNumber },
    }),
    MAX_FOLDER_ENTRIES,
  ),
})

/**
 * Validates a plan, and brings it into the form in which it is stored and compared. It must be a tree that starts with
 * its root.
 */
export function folderPlan(input: unknown): FolderPlan {
  if (!isPlan(input)) throw invalidPlan()
  const plan = { parentId: input.parentId, entries: input.entries.map(normalize) }
  const folders = new Set<string>()
  const paths = new Set<string>()
  for (const { kind, path } of plan.entries) {
    const isRoot = paths.size === 0 && kind === 'folder' && parentPath(path) === ''
    if (paths.has(path) || !(isRoot || folders.has(parentPath(path)))) throw invalidPlan()
    paths.add(path)
    if (kind === 'folder') folders.add(path)
  }
  const bytes = plan.entries.reduce((sum, entry) => sum + (entry.kind === 'file' ? entry.size : 0), 0)
  if (plan.entries.length === 0 || !isWholeNumber(bytes) || new Set(plan.entries.map(({ id }) => id)).size < paths.size)
    throw invalidPlan()
  return plan
}

export function nameOf({ path }: { path: string }): string {
  return path.slice(path.lastIndexOf('/') + 1)
}

export function invalidPlan(): Failure {
  return new Failure(400, 'INVALID_FOLDER_PLAN', 'Review the folder tree and destination again.')
}

/** Macs send accents as separate characters. */
function normalize(entry: FolderPlanEntry): FolderPlanEntry {
  const { id, kind } = entry
  const path = entry.path.normalize()
  if (kind === 'folder') return { id, path, kind }
  const { size, mediaType, lastModified } = entry
  return { id, path, kind, size, mediaType, lastModified }
}

function isPath(value: unknown): value is string {
  if (typeof value !== 'string' || !value.isWellFormed()) return false
  const names = value.normalize().split('/')
  return names.length <= MAX_DEPTH && names.every(isName)
}

/**
 * Whether a device could have a file with this name. Mail servers may allow less, which is checked when the entry is
 * uploaded.
 */
function isName(name: string): boolean {
  return name.trim() !== '' && name !== '.' && name !== '..' && name.length <= MAX_NAME_LENGTH
}
