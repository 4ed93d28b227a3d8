import {
  type FolderPlan,
  type FolderPlanEntry,
  folderOf,
  MOST_FOLDER_ENTRIES,
} from '../../../shared/files/folder-uploads.ts'
import { isWholeNumber } from '../../../shared/lib/json.ts'
import { hasControlCharacters } from '../../../shared/lib/plain-text.ts'
import { isString, listOf, nullable, record, variants } from '../../../shared/lib/record.ts'
import { isId } from '../../jmap/ids.ts'
import { Failure } from '../../lib/failure.ts'
import { isUploadId } from '../upload-name.ts'

const DEEPEST = 32
const LONGEST_NAME = 255

const place = { id: isUploadId, path: isPath }
const isPlan = record<FolderPlan>({
  parentId: nullable(isId),
  entries: listOf(
    variants<FolderPlanEntry>({
      folder: place,
      file: { ...place, size: isWholeNumber, mediaType: isString, lastModified: isWholeNumber },
    }),
    MOST_FOLDER_ENTRIES,
  ),
})

/** A plan in the one form in which it is stored and compared, when it is a tree with its root first. */
export function folderPlan(given: unknown): FolderPlan {
  if (!isPlan(given)) throw invalidPlan()
  const plan = { parentId: given.parentId, entries: given.entries.map(normalised) }
  const folders = new Set<string>()
  const paths = new Set<string>()
  for (const { kind, path } of plan.entries) {
    const isRoot = paths.size === 0 && kind === 'folder' && folderOf(path) === ''
    if (paths.has(path) || !(isRoot || folders.has(folderOf(path)))) throw invalidPlan()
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

/** Mac computers send accents apart from their letters. */
function normalised(entry: FolderPlanEntry): FolderPlanEntry {
  const { id, kind } = entry
  const path = entry.path.normalize()
  if (kind === 'folder') return { id, path, kind }
  const { size, mediaType, lastModified } = entry
  return { id, path, kind, size, mediaType, lastModified }
}

function isPath(value: unknown): value is string {
  if (typeof value !== 'string' || !value.isWellFormed() || hasControlCharacters(value) || value.includes('\\')) return false
  const names = value.normalize().split('/')
  return names.length <= DEEPEST && names.every(isName)
}

/** Whether a device can have it. Mail servers allow less, which the entry's own turn shows. */
function isName(name: string): boolean {
  return name.trim() !== '' && name !== '.' && name !== '..' && name.length <= LONGEST_NAME
}
