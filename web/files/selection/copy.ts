import type { FileAction, FileItem } from '../../../shared/files/files.ts'
import { byteLength } from '../../../shared/lib/plain-text.ts'
import type { RetryContext } from '../../api/rate-limit.ts'
import { runWithConcurrency } from '../../api/run-with-concurrency.ts'
import { writeInBatches } from '../../api/write-in-batches.ts'
import { isSelected, type ReviewedRow, type RunContext } from '../../api/write-sequentially.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { nameKey, nextCopyName } from '../file-names.ts'
import { displayName } from '../file-texts.ts'
import { readWholeFolder } from '../folders/read-whole-folder.ts'
import {
  checkSelection,
  type FileAccount,
  fileBatchSteps,
  type ReviewedFolder,
  readCurrentItems,
  reviewedFolder,
  withRetries,
} from './reviewed-folder.ts'

/** One item to copy. The contents of a folder have their own rows, which come after it. */
export interface CopyRow extends ReviewedRow<FileAction> {
  node: FileItem
  /** The name of the copy. */
  name: string
  /** The path of the copy below the destination, with "/" between the names. */
  path: string
  /** The id of the original of its parent folder. Undefined for items that the user has selected. */
  parentSourceId?: string
  /** The folder in which the copy is created, as soon as that exists. Null for the top level. */
  parentId?: string | null
  createdId?: string
  /** How often somebody has changed the original just before it was copied. */
  conflicts?: number
}

export interface CopyReview {
  rows: CopyRow[]
  destination: ReviewedFolder
}

const MAX_ROWS = 1000
const MAX_LEVELS = 128
const MAX_NAMES = 10_000
const MAX_PATH_BYTES = 16_384
const MAX_INDEX_BYTES = 8_388_608
const MAX_CONFLICTS = 5

/** Lists everything that would be copied, and finds unused names. With `duplicate`, the name always changes. */
export async function reviewCopy(
  baseAccount: FileAccount,
  selection: FileItem[],
  destinationId: string | null,
  duplicate: boolean,
  context: RetryContext,
): Promise<CopyReview> {
  checkSelection(selection)
  const signal = context.stop
  const account = withRetries(baseAccount, 'Checking folder contents, names and permissions...', context)
  const { source, accountId } = account
  const ids = selection.map(({ id }) => id)
  const { items, writable } = await source.collection(accountId, ids, signal)
  if (!writable) throw new Error('File copies are unavailable for this account.')
  if (items.length < ids.length)
    throw new Error('A selected item was removed or is no longer readable. Select the available items again.')
  const roots = items.filter(({ ancestorIds }) => !ancestorIds.some((id) => ids.includes(id)))

  const [{ page, items: existing }, contents] = await Promise.all([
    readWholeFolder(source, accountId, destinationId, signal, (count) => {
      if (count > MAX_NAMES)
        throw new Error('This destination has too many items to check names. Choose a smaller folder.')
    }),
    readContents(account, roots, signal),
  ])
  if (!page.mayCreate) throw new Error('This destination does not allow adding items.')
  if (page.breadcrumbs.some(({ id }) => roots.some((root) => root.id === id)))
    throw new Error('A folder cannot be copied inside itself or its children.')
  const usedKeys = new Set(existing.map(({ name }) => nameKey(name)))
  const copies = roots.map((node) => {
    const name = nextCopyName(node.name.normalize(), usedKeys, {
      force: duplicate,
      ignoreExtension: node.kind === 'folder',
    })
    return { node, name, path: name, parentId: destinationId }
  })
  return { rows: listRows(copies, contents), destination: reviewedFolder(page) }
}

/** Copies the remaining items of a review. Confirmed copies are never made again. */
export async function applyCopy(
  account: FileAccount,
  { rows, destination }: CopyReview,
  context: RunContext<CopyRow>,
): Promise<void> {
  const finished = await writeInBatches(
    rows,
    {
      ...fileBatchSteps(account),
      status: 'Copying reviewed items...',
      fallbackError: 'This copy could not be checked.',
      isReady: ({ parentId }) => parentId !== undefined,
      async prepare(due) {
        const folders = due.map(({ parentId }) => parentId!)
        const current = await readCurrentItems(
          account,
          destination,
          folders,
          due.map(({ node }) => node.id),
        )
        return due.map(({ node, name, parentId }): FileAction => {
          const { id, revision } = currentVersion(node, current.get(node.id))
          return { kind: 'copy', operationId: randomUuid(), id, revision, name, parentId: parentId! }
        })
      },
      applyResult: ({ id }) => ({ createdId: id }),
      retry(row, { code }) {
        const conflicts = (row.conflicts ?? 0) + 1
        const mayRetry = code === 'FILES_CHANGED' && conflicts < MAX_CONFLICTS
        return mayRetry ? { ...row, status: 'ready', error: undefined, conflicts } : undefined
      },
      updateOthers: updateContents,
    },
    context,
  )
  context.setStatus(
    finished.some(({ status }) => status === 'unconfirmed')
      ? 'Paused at an unconfirmed copy. Check this operation before starting another.'
      : finished.some(isSelected)
        ? 'Stopped after the current item. Confirmed copies are kept.'
        : 'Finished this batch. Confirmed copies will not be repeated.',
  )
}

/** Reads everything in the selected folders. Returns the contents of each folder by its id. */
async function readContents(
  { source, accountId }: FileAccount,
  roots: FileItem[],
  signal: AbortSignal,
): Promise<Map<string, FileItem[]>> {
  const contents = new Map<string, FileItem[]>()
  let count = roots.length
  let level = roots
  for (let depth = 0; level.length > 0; depth++) {
    const children: FileItem[] = []
    const folders = level.filter(({ kind }) => kind === 'folder')
    await runWithConcurrency(folders, async ({ id }) => {
      const { items } = await readWholeFolder(source, accountId, id, signal, (read) => {
        if (count + read > MAX_ROWS || (read > 0 && depth === MAX_LEVELS)) throw tooManyItems()
      })
      count += items.length
      contents.set(id, items)
      children.push(...items)
    })
    level = children
  }
  if (count > MAX_ROWS) throw tooManyItems()
  return contents
}

type Copy = Pick<CopyRow, 'node' | 'name' | 'path' | 'parentSourceId' | 'parentId'>

/** Lists the copies with their contents. Each folder comes before its contents. */
function listRows(copies: Copy[], contents: Map<string, FileItem[]>): CopyRow[] {
  const rows: CopyRow[] = []
  const seenIds = new Set<string>()
  let indexBytes = 0
  const add = (copy: Copy) => {
    const { node, path } = copy
    if (seenIds.has(node.id)) throw new Error('The folder contents changed while checking. Review them again.')
    seenIds.add(node.id)
    if (node.role !== null || !node.rights.mayRead || node.kind === 'unknown')
      throw new Error(`${displayName(node)} cannot be copied with its current type or permissions.`)
    const pathBytes = byteLength(path)
    indexBytes += pathBytes + byteLength(JSON.stringify(node))
    if (pathBytes > MAX_PATH_BYTES || indexBytes > MAX_INDEX_BYTES)
      throw new Error('The folder index is too large. Copy smaller subfolders separately.')
    rows.push({ ...copy, status: 'ready' })
    for (const child of contents.get(node.id) ?? []) {
      // Macs decompose accented characters. Copies get the form that mail servers expect.
      const name = child.name.normalize()
      add({ node: child, name, path: `${path}/${name}`, parentSourceId: node.id })
    }
  }
  for (const copy of copies) add(copy)
  return rows
}

function tooManyItems(): Error {
  return new Error('Copy up to 1,000 items and 128 folder levels per review. Choose smaller folders.')
}

/**
 * Returns the current version of an item, so that its latest contents are copied. But if it was renamed, moved or
 * replaced by another item, the user has to review it again.
 */
function currentVersion(reviewed: FileItem, current = reviewed): FileItem {
  const isSameItem = (['name', 'parentId', 'kind'] as const).every((one) => reviewed[one] === current[one])
  return isSameItem ? current : reviewed
}

/** Once a folder was copied, its contents can be copied into the new one. If it wasn't, they are skipped. */
function updateContents(rows: CopyRow[], { node, status, createdId }: CopyRow): CopyRow[] {
  if (node.kind !== 'folder') return rows
  if (status === 'done')
    return rows.map((row) => (row.parentSourceId === node.id ? { ...row, parentId: createdId } : row))
  if (status !== 'blocked') return rows
  const blockedIds = new Set([node.id])
  return rows.map((row) => {
    if (!row.parentSourceId || !blockedIds.has(row.parentSourceId)) return row
    blockedIds.add(row.node.id)
    return { ...row, status, error: 'Its destination folder was not confirmed. This item was not copied.' }
  })
}
