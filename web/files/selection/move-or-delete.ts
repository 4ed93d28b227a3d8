/*
 * Moves or deletes selected files in two phases. The review reads the current items and gives each
 * selected one a row that is ready or blocked with a reason. Applying sends the ready rows in
 * batches with the reviewed revisions, so items that changed in between are rejected. Whether
 * there is a destination decides between moving and deleting in both phases. Items inside a
 * selected folder aren't sent when moving, but take over the outcome of that folder's row.
 */
import type { CollectedFile, FileAction, FileActionResult, FileItem, FilePage } from '../../../shared/files/files.ts'
import type { RetryContext } from '../../api/rate-limit.ts'
import { ApiError, isSessionExpired } from '../../api/request.ts'
import { runWithConcurrency } from '../../api/run-with-concurrency.ts'
import { writeInBatches } from '../../api/write-in-batches.ts'
import { isSelected, type ReviewedRow, type RunContext } from '../../api/write-sequentially.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { displayName } from '../file-texts.ts'
import {
  checkSelection,
  type FileAccount,
  fileBatchSteps,
  type ReviewedFolder,
  readCurrentItems,
  reviewedFolder,
  withRetries,
} from './reviewed-folder.ts'

export interface MoveDeleteRow extends ReviewedRow<FileAction> {
  id: string
  /**
   * The current name if the item still exists, otherwise the one from the selection. A move sends
   * it along with the new parent.
   */
  name: string
  /** The reviewed version. Undefined if the item no longer existed. */
  node?: CollectedFile
  /** The id of the selected folder that contains it, and is moved instead. */
  coveredBy?: string
}

export interface MoveDeleteReview {
  rows: MoveDeleteRow[]
  /** Undefined if the items are deleted. */
  destination?: ReviewedFolder
}

/** Checks for each item whether it can be moved to the destination, or deleted if that is undefined. */
export async function reviewMoveOrDelete(
  baseAccount: FileAccount,
  selection: FileItem[],
  destinationId: string | null | undefined,
  context: RetryContext,
): Promise<MoveDeleteReview> {
  checkSelection(selection)
  const signal = context.stop
  const account = withRetries(baseAccount, 'Checking current items and permissions...', context)
  const { source, accountId } = account
  const ids = selection.map(({ id }) => id)
  // Null is a valid destination, the top level, so only undefined may stand for deletion.
  const isMove = destinationId !== undefined
  const [{ items, writable }, page] = await Promise.all([
    source.collection(accountId, ids, signal),
    isMove ? source.list(accountId, { parentId: destinationId ?? '' }, signal) : undefined,
  ])
  if (!writable) throw new Error('File changes are unavailable for this account.')
  if (page && !page.mayCreate) throw new Error('This destination does not allow adding items.')

  const itemsById = new Map(items.map((item) => [item.id, item]))
  // Goes through the selection instead of the items found, so that removed items keep a blocked
  // row in their place.
  const rows = selection.map(({ id, name }): MoveDeleteRow => {
    const node = itemsById.get(id)
    const error = node ? (page ? moveError(node, page) : deleteError(node)) : 'Removed or no longer accessible.'
    return { id, name: node?.name ?? name, node, status: error ? 'blocked' : 'ready', error }
  })
  // Covered rows have to be marked first, since only rows that move themselves can clash. With A,
  // A/x and C/x selected, A/x stays inside A and doesn't compete with C/x.
  if (page) return { rows: blockDuplicateNames(markCoveredRows(rows)), destination: reviewedFolder(page) }
  const errors = await findFullFolders(account, rows, signal)
  return { rows: rows.map((row) => (errors.has(row.id) ? blocked(row, errors.get(row.id)!) : row)) }
}

/** Moves or deletes the remaining items of a review. Confirmed changes are never repeated. */
export async function applyMoveOrDelete(
  account: FileAccount,
  { rows, destination }: MoveDeleteReview,
  context: RunContext<MoveDeleteRow>,
): Promise<void> {
  const createAction = ({ id, name, node }: MoveDeleteRow): FileAction => {
    // Rows without a node were blocked by the review, so a row that is sent has one. Its reviewed
    // revision lets the server notice later changes.
    const reviewed = { operationId: randomUuid(), id, revision: node!.revision }
    return destination
      ? { kind: 'update', ...reviewed, name, parentId: destination.id }
      : { kind: 'delete', ...reviewed }
  }
  const batchSteps = fileBatchSteps(account)
  const finished = await writeInBatches(
    rows,
    {
      ...batchSteps,
      // Has to come after the spread steps, because it replaces their `send` and wraps it.
      send: async (actions) => findCompleted(account, actions, await batchSteps.send(actions)),
      status: 'Applying reviewed changes...',
      fallbackError: 'The file could not be checked.',
      async prepare(due) {
        // Only the check matters here, not the returned items: it throws before anything is sent
        // if the destination was moved. For the top level it makes no request.
        if (destination) await readCurrentItems(account, destination, [destination.id])
        return due.map(createAction)
      },
      updateOthers: updateCoveredRows,
    },
    context,
  )
  context.setStatus(
    finished.some(({ status }) => status === 'unconfirmed')
      ? 'Paused at an unconfirmed result. Retry checks that same operation first.'
      : finished.some(isSelected)
        ? 'Stopped after the current item. Confirmed changes are kept.'
        : 'Finished checking this batch. Confirmed items will not run again.',
  )
}

/**
 * If a change was rejected because the item has changed, it may already have been made: by somebody else, or by an
 * earlier attempt before the user signed in again.
 */
async function findCompleted(
  { source, accountId }: FileAccount,
  actions: FileAction[],
  results: (FileActionResult | Error)[],
): Promise<(FileActionResult | Error)[]> {
  // Results are matched to actions by index, so both lists must keep the same order.
  const changed = actions.flatMap((action, index) => {
    const result = results[index]
    return 'id' in action && result instanceof ApiError && result.code === 'FILES_CHANGED' ? action.id : []
  })
  if (changed.length === 0) return results
  const { items, unavailable } = await source.collection(accountId, changed)
  // A deletion is done if the item is unavailable, and a move if the item is now in the wanted
  // folder. The name isn't compared.
  const isDone = (action: FileAction) => {
    if (action.kind === 'delete') return unavailable.includes(action.id)
    return (
      action.kind === 'update' && items.some(({ id, parentId }) => id === action.id && parentId === action.parentId)
    )
  }
  // Other errors stay as they are, because their ids weren't requested above and `isDone` finds
  // nothing for them.
  return results.map((result, index) => {
    const action = actions[index]!
    return 'id' in action && result instanceof Error && isDone(action) ? { id: action.id } : result
  })
}

const FORBIDDEN = 'Current permissions do not allow this action.'

/**
 * Returns the first reason that applies, or undefined if the item can be moved.
 */
function moveError(item: CollectedFile, { folder, breadcrumbs, items }: FilePage): string | undefined {
  if (!isManageable(item) || !item.rights.mayRename) return FORBIDDEN
  if (item.parentId === (folder?.id ?? null)) return 'Already in this destination.'
  // The breadcrumbs end with the destination itself. Moving A to A/B finds A among them, and
  // moving A into A finds it as the last one.
  if (breadcrumbs.some(({ id }) => id === item.id)) return 'A folder cannot be moved inside itself or its children.'
  if (items.some(({ name }) => name.normalize() === item.name.normalize()))
    return 'An item with this name already exists in the destination. Nothing will be overwritten.'
  return undefined
}

/**
 * Looks at the item alone. Whether a folder is empty needs another request, which
 * `findFullFolders` makes.
 */
function deleteError(item: CollectedFile): string | undefined {
  return isManageable(item) && item.rights.mayDelete ? undefined : FORBIDDEN
}

function isManageable({ role, kind, rights }: FileItem): boolean {
  return role === null && kind !== 'unknown' && rights.mayRead
}

/** Returns the errors for folders that can't be deleted, by id. Usually they aren't empty. */
async function findFullFolders(
  { source, accountId }: FileAccount,
  rows: MoveDeleteRow[],
  signal: AbortSignal,
): Promise<Map<string, string>> {
  const errorsById = new Map<string, string>()
  // Blocked rows already have an error and files have no contents, so neither needs a request.
  const folders = rows.filter(({ status, node }) => status === 'ready' && node?.kind === 'folder')
  await runWithConcurrency(folders, async ({ id }) => {
    try {
      const { items, total } = await source.list(accountId, { parentId: id }, signal)
      // A total above zero counts even if no items are listed.
      if (items.length > 0 || total)
        errorsById.set(id, 'Only empty folders can be deleted here. Contents will not be removed.')
    } catch (error) {
      // Cancelling or an expired session ends the whole review. Other errors block only this
      // folder, and the remaining ones are still checked.
      if (signal.aborted || isSessionExpired(error)) throw error
      errorsById.set(id, errorMessage(error, 'The file could not be checked.'))
    }
  })
  return errorsById
}

/** Marks items whose folder is moved as well, since they move together with it. */
function markCoveredRows(rows: MoveDeleteRow[]): MoveDeleteRow[] {
  const movedRows = new Map(rows.filter(({ status }) => status === 'ready').map((row) => [row.id, row]))
  return rows.map((row) => {
    // Ancestors are ordered from the top level down, so this finds the topmost moved folder. With
    // A, A/B and A/B/b selected, b is covered by A and not by B, which is never sent itself and so
    // would never report an outcome.
    const rootId = row.node?.ancestorIds.find((id) => movedRows.has(id))
    if (row.status !== 'ready' || !rootId) return row
    const error = `Moves with ${displayName(movedRows.get(rootId)!)}.`
    // The row stays ready but is no longer selected, which keeps it out of the batches. Here
    // `error` holds a note and not a failure.
    return { ...row, selected: false, coveredBy: rootId, error }
  })
}

function blockDuplicateNames(rows: MoveDeleteRow[]): MoveDeleteRow[] {
  const rowsByName = Map.groupBy(rows.filter(isSelected), ({ name }) => name.normalize())
  // Holds the row objects themselves, so the lookup below works only with rows from this same
  // array.
  const duplicates = new Set([...rowsByName.values()].filter(({ length }) => length > 1).flat())
  return rows.map((row) => {
    if (duplicates.has(row)) return blocked(row, 'Selected items share this name. Rename one or move them separately.')
    // If X/A, Y/A and X/A/a are selected, both folders are blocked for their shared name. The file
    // was to move with the first one, so it has to be blocked too.
    const isLeftBehind = [...duplicates].some(({ id }) => id === row.coveredBy)
    return isLeftBehind ? blocked(row, 'Its selected parent folder cannot be moved in this batch.') : row
  })
}

/**
 * Passes the outcome of a folder on to the rows it covers, which get no result of their own. While
 * the outcome is unconfirmed, they stay unchanged.
 */
function updateCoveredRows(rows: MoveDeleteRow[], { id, status, ...folder }: MoveDeleteRow): MoveDeleteRow[] {
  if (status === 'unconfirmed') return rows
  const name = displayName(folder)
  return rows.map((row) => {
    if (row.coveredBy !== id) return row
    if (status === 'done') return { ...row, status, error: `Moved with ${name}.` }
    return blocked(row, `Not moved because ${name} could not be moved.`)
  })
}

function blocked(row: MoveDeleteRow, error: string): MoveDeleteRow {
  return { ...row, status: 'blocked', error }
}
