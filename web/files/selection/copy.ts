import type { FileAction, FileItem } from '../../../shared/files/files.ts'
import { byteLength } from '../../../shared/lib/plain-text.ts'
import type { RetryContext } from '../../api/rate-limit.ts'
import { runWithConcurrency } from '../../api/run-with-concurrency.ts'
import { isSelected, type ReviewedRow, type RunContext } from '../../api/write-sequentially.ts'
import { writeInBatches } from '../../api/write-in-batches.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { nameKey, nextCopyName } from '../file-names.ts'
import { shownName } from '../file-texts.ts'
import { readWholeFolder } from '../folders/whole-folder.ts'
import {
  checkSelection,
  type FileAccount,
  fileSteps,
  patiently,
  placeOf,
  type ReviewedPlace,
  readPlaces,
} from './reviewed-place.ts'

/** One item to copy. A folder comes before its contents, each of which is copied by itself. */
export interface CopyRow extends ReviewedRow<FileAction> {
  node: FileItem
  /** The name that the copy gets. */
  name: string
  /** Where the copy lies below the destination, with "/" between the names. */
  path: string
  /** The folder whose copy it goes into; absent for what was selected itself. */
  parentSourceId?: string
  /** The folder that the copy goes into, once that is there; null for the top. */
  parentId?: string | null
  createdId?: string
  /** How often somebody has saved it just as it was copied. */
  overtaken?: number
}

export interface CopyReview {
  rows: CopyRow[]
  destination: ReviewedPlace
}

const MOST_ROWS = 1000
const MOST_LEVELS = 128
const MOST_NAMES = 10_000
const LONGEST_PATH = 16_384
const LARGEST_INDEX = 8_388_608
const MOST_OVERTAKEN = 5

/**
 * Lists all that would be copied, and finds free names. `duplicate` names each copy as one, also where its name is free.
 */
export async function reviewCopy(
  given: FileAccount,
  selection: FileItem[],
  destinationId: string | null,
  duplicate: boolean,
  context: RetryContext,
): Promise<CopyReview> {
  checkSelection(selection)
  const signal = context.stop
  const account = patiently(given, 'Checking folder contents, names and permissions...', context)
  const { source, accountId } = account
  const ids = selection.map(({ id }) => id)
  const { items, writable } = await source.collection(accountId, ids, signal)
  if (!writable) throw new Error('File copies are unavailable for this account.')
  if (items.length < ids.length)
    throw new Error('A selected item was removed or is no longer readable. Select the available items again.')
  const roots = items.filter(({ ancestorIds }) => !ancestorIds.some((id) => ids.includes(id)))

  const [{ page, items: present }, contents] = await Promise.all([
    readWholeFolder(source, accountId, destinationId, signal, (count) => {
      if (count > MOST_NAMES)
        throw new Error('This destination has too many items to check names. Choose a smaller folder.')
    }),
    readContents(account, roots, signal),
  ])
  if (!page.mayCreate) throw new Error('This destination does not allow adding items.')
  if (page.breadcrumbs.some(({ id }) => roots.some((root) => root.id === id)))
    throw new Error('A folder cannot be copied inside itself or its children.')
  const taken = new Set(present.map(({ name }) => nameKey(name)))
  const copies = roots.map((node) => {
    const name = nextCopyName(node.name.normalize(), taken, { force: duplicate, whole: node.kind === 'folder' })
    return { node, name, path: name, parentId: destinationId }
  })
  return { rows: listed(copies, contents), destination: placeOf(page) }
}

/** Copies what is left of a review. Confirmed copies are never made again. */
export async function applyCopy(
  account: FileAccount,
  { rows, destination }: CopyReview,
  context: RunContext<CopyRow>,
): Promise<void> {
  const after = await writeInBatches(
    rows,
    {
      ...fileSteps(account),
      status: 'Copying reviewed items...',
      fallbackError: 'This copy could not be checked.',
      isReady: ({ parentId }) => parentId !== undefined,
      async prepare(due) {
        const folders = due.map(({ parentId }) => parentId!)
        const now = await readPlaces(
          account,
          destination,
          folders,
          due.map(({ node }) => node.id),
        )
        return due.map(({ node, name, parentId }): FileAction => {
          const { id, revision } = sameItem(node, now.get(node.id))
          return { kind: 'copy', operationId: randomUuid(), id, revision, name, parentId: parentId! }
        })
      },
      applyResult: ({ id }) => ({ createdId: id }),
      retry(row, { code }) {
        const overtaken = (row.overtaken ?? 0) + 1
        const isMeant = code === 'FILES_CHANGED' && overtaken < MOST_OVERTAKEN
        return isMeant ? { ...row, status: 'ready', error: undefined, overtaken } : undefined
      },
      updateOthers: settleContents,
    },
    context,
  )
  context.setStatus(
    after.some(({ status }) => status === 'unconfirmed')
      ? 'Paused at an unconfirmed copy. Check this operation before starting another.'
      : after.some(isSelected)
        ? 'Stopped after the current item. Confirmed copies are kept.'
        : 'Finished this batch. Confirmed copies will not be repeated.',
  )
}

/** All that lies in the chosen folders, by the ids of the folders. */
async function readContents(
  { source, accountId }: FileAccount,
  roots: FileItem[],
  signal: AbortSignal,
): Promise<Map<string, FileItem[]>> {
  const contents = new Map<string, FileItem[]>()
  let count = roots.length
  let level = roots
  for (let depth = 0; level.length > 0; depth++) {
    const inside: FileItem[] = []
    const folders = level.filter(({ kind }) => kind === 'folder')
    await runWithConcurrency(folders, async ({ id }) => {
      const { items } = await readWholeFolder(source, accountId, id, signal, (read) => {
        if (count + read > MOST_ROWS || (read > 0 && depth === MOST_LEVELS)) throw tooMuch()
      })
      count += items.length
      contents.set(id, items)
      inside.push(...items)
    })
    level = inside
  }
  if (count > MOST_ROWS) throw tooMuch()
  return contents
}

type Copy = Pick<CopyRow, 'node' | 'name' | 'path' | 'parentSourceId' | 'parentId'>

/** The copies with their contents, each folder before what is in it. */
function listed(copies: Copy[], contents: Map<string, FileItem[]>): CopyRow[] {
  const rows: CopyRow[] = []
  const seen = new Set<string>()
  let index = 0
  const add = (copy: Copy) => {
    const { node, path } = copy
    if (seen.has(node.id)) throw new Error('The folder contents changed while checking. Review them again.')
    seen.add(node.id)
    if (node.role !== null || !node.rights.mayRead || node.kind === 'unknown')
      throw new Error(`${shownName(node)} cannot be copied with its current type or permissions.`)
    const length = byteLength(path)
    index += length + byteLength(JSON.stringify(node))
    if (length > LONGEST_PATH || index > LARGEST_INDEX)
      throw new Error('The folder index is too large. Copy smaller subfolders separately.')
    rows.push({ ...copy, status: 'ready' })
    for (const inner of contents.get(node.id) ?? []) {
      // Names that a Mac has written are decomposed: copies have them as mail servers know them.
      const name = inner.name.normalize()
      add({ node: inner, name, path: `${path}/${name}`, parentSourceId: node.id })
    }
  }
  for (const copy of copies) add(copy)
  return rows
}

function tooMuch(): Error {
  return new Error('Copy up to 1,000 items and 128 folder levels per review. Choose smaller folders.')
}

/** A copy gets the present contents of a file, unless that is another one by now. */
function sameItem(reviewed: FileItem, now = reviewed): FileItem {
  const isSame = (['name', 'parentId', 'kind'] as const).every((one) => reviewed[one] === now[one])
  return isSame ? now : reviewed
}

/** What lies in a folder waits for its copy, and is left out with it. */
function settleContents(rows: CopyRow[], { node, status, createdId }: CopyRow): CopyRow[] {
  if (node.kind !== 'folder') return rows
  if (status === 'done')
    return rows.map((row) => (row.parentSourceId === node.id ? { ...row, parentId: createdId } : row))
  if (status !== 'blocked') return rows
  const missing = new Set([node.id])
  return rows.map((row) => {
    if (!row.parentSourceId || !missing.has(row.parentSourceId)) return row
    missing.add(row.node.id)
    return { ...row, status, error: 'Its destination folder was not confirmed. This item was not copied.' }
  })
}
