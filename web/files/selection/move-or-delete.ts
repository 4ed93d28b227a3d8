import type { CollectedFile, FileAction, FileActionResult, FileItem, FilePage } from '../../../shared/files/files.ts'
import type { RetryContext } from '../../api/rate-limit.ts'
import { ApiError, isSessionExpired } from '../../api/request.ts'
import { runWithConcurrency } from '../../api/run-with-concurrency.ts'
import { isSelected, type ReviewedRow, type RunContext } from '../../api/write-sequentially.ts'
import { writeInBatches } from '../../api/write-in-batches.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { shownName } from '../file-texts.ts'
import {
  checkSelection,
  type FileAccount,
  fileSteps,
  patiently,
  placeOf,
  type ReviewedPlace,
  readPlaces,
} from './reviewed-place.ts'

export interface MoveDeleteRow extends ReviewedRow<FileAction> {
  id: string
  name: string
  /** As it was reviewed; absent when it was gone. */
  node?: CollectedFile
  /** The selected folder that takes it along. It is never moved by itself. */
  coveredBy?: string
}

export interface MoveDeleteReview {
  rows: MoveDeleteRow[]
  /** Absent when the items are to be deleted. */
  destination?: ReviewedPlace
}

/** Looks at each item as it is now, and says whether it can be moved there, or deleted when there is no destination. */
export async function reviewMoveOrDelete(
  given: FileAccount,
  selection: FileItem[],
  destinationId: string | null | undefined,
  context: RetryContext,
): Promise<MoveDeleteReview> {
  checkSelection(selection)
  const signal = context.stop
  const account = patiently(given, 'Checking current items and permissions...', context)
  const { source, accountId } = account
  const ids = selection.map(({ id }) => id)
  const isMove = destinationId !== undefined
  const [{ items, writable }, page] = await Promise.all([
    source.collection(accountId, ids, signal),
    isMove ? source.list(accountId, { parentId: destinationId ?? '' }, signal) : undefined,
  ])
  if (!writable) throw new Error('File changes are unavailable for this account.')
  if (page && !page.mayCreate) throw new Error('This destination does not allow adding items.')

  const found = new Map(items.map((item) => [item.id, item]))
  const rows = selection.map(({ id, name }): MoveDeleteRow => {
    const node = found.get(id)
    const error = node ? (page ? whyNotMoved(node, page) : whyNotDeleted(node)) : 'Removed or no longer accessible.'
    return { id, name: node?.name ?? name, node, status: error ? 'blocked' : 'ready', error }
  })
  if (page) return { rows: withoutTwins(coveredByFolders(rows)), destination: placeOf(page) }
  const full = await fullFolders(account, rows, signal)
  return { rows: rows.map((row) => (full.has(row.id) ? blocked(row, full.get(row.id)!) : row)) }
}

/** Moves or deletes what is left of a review. Confirmed changes are never repeated. */
export async function applyMoveOrDelete(
  account: FileAccount,
  { rows, destination }: MoveDeleteReview,
  context: RunContext<MoveDeleteRow>,
): Promise<void> {
  const actionOf = ({ id, name, node }: MoveDeleteRow): FileAction => {
    const reviewed = { operationId: randomUuid(), id, revision: node!.revision }
    return destination
      ? { kind: 'update', ...reviewed, name, parentId: destination.id }
      : { kind: 'delete', ...reviewed }
  }
  const steps = fileSteps(account)
  const after = await writeInBatches(
    rows,
    {
      ...steps,
      send: async (actions) => foundDone(account, actions, await steps.send(actions)),
      status: 'Applying reviewed changes...',
      fallbackError: 'The file could not be checked.',
      async prepare(due) {
        if (destination) await readPlaces(account, destination, [destination.id])
        return due.map(actionOf)
      },
      updateOthers: settleCovered,
    },
    context,
  )
  context.setStatus(
    after.some(({ status }) => status === 'unconfirmed')
      ? 'Paused at an unconfirmed result. Retry checks that same operation first.'
      : after.some(isSelected)
        ? 'Stopped after the current item. Confirmed changes are kept.'
        : 'Finished checking this batch. Confirmed items will not run again.',
  )
}

/**
 * What was refused because the item has changed may be done all the same: by somebody else, or by an earlier try of which
 * a new sign-in knows nothing.
 */
async function foundDone(
  { source, accountId }: FileAccount,
  actions: FileAction[],
  answers: (FileActionResult | Error)[],
): Promise<(FileActionResult | Error)[]> {
  const changed = actions.flatMap((action, index) => {
    const answer = answers[index]
    return 'id' in action && answer instanceof ApiError && answer.code === 'FILES_CHANGED' ? action.id : []
  })
  if (changed.length === 0) return answers
  const { items, unavailable } = await source.collection(accountId, changed)
  const isDone = (action: FileAction) => {
    if (action.kind === 'delete') return unavailable.includes(action.id)
    return (
      action.kind === 'update' && items.some(({ id, parentId }) => id === action.id && parentId === action.parentId)
    )
  }
  return answers.map((answer, index) => {
    const action = actions[index]!
    return 'id' in action && answer instanceof Error && isDone(action) ? { id: action.id } : answer
  })
}

const FORBIDDEN = 'Current permissions do not allow this action.'

function whyNotMoved(item: CollectedFile, { folder, breadcrumbs, items }: FilePage): string | undefined {
  if (!isManageable(item) || !item.rights.mayRename) return FORBIDDEN
  if (item.parentId === (folder?.id ?? null)) return 'Already in this destination.'
  if (breadcrumbs.some(({ id }) => id === item.id)) return 'A folder cannot be moved inside itself or its children.'
  if (items.some(({ name }) => name.normalize() === item.name.normalize()))
    return 'An item with this name already exists in the destination. Nothing will be overwritten.'
  return undefined
}

function whyNotDeleted(item: CollectedFile): string | undefined {
  return isManageable(item) && item.rights.mayDelete ? undefined : FORBIDDEN
}

function isManageable({ role, kind, rights }: FileItem): boolean {
  return role === null && kind !== 'unknown' && rights.mayRead
}

/** Why folders cannot be deleted, by their ids: most often because something is in them. */
async function fullFolders(
  { source, accountId }: FileAccount,
  rows: MoveDeleteRow[],
  signal: AbortSignal,
): Promise<Map<string, string>> {
  const reasons = new Map<string, string>()
  const folders = rows.filter(({ status, node }) => status === 'ready' && node?.kind === 'folder')
  await runWithConcurrency(folders, async ({ id }) => {
    try {
      const { items, total } = await source.list(accountId, { parentId: id }, signal)
      if (items.length > 0 || total)
        reasons.set(id, 'Only empty folders can be deleted here. Contents will not be removed.')
    } catch (error) {
      if (signal.aborted || isSessionExpired(error)) throw error
      reasons.set(id, errorMessage(error, 'The file could not be checked.'))
    }
  })
  return reasons
}

/** What lies in a folder that is moved itself goes with it. */
function coveredByFolders(rows: MoveDeleteRow[]): MoveDeleteRow[] {
  const moved = new Map(rows.filter(({ status }) => status === 'ready').map((row) => [row.id, row]))
  return rows.map((row) => {
    const highest = row.node?.ancestorIds.find((id) => moved.has(id))
    if (row.status !== 'ready' || !highest) return row
    const error = `Moves with ${shownName(moved.get(highest)!)}.`
    return { ...row, selected: false, coveredBy: highest, error }
  })
}

function withoutTwins(rows: MoveDeleteRow[]): MoveDeleteRow[] {
  const named = Map.groupBy(rows.filter(isSelected), ({ name }) => name.normalize())
  const twins = new Set([...named.values()].filter(({ length }) => length > 1).flat())
  return rows.map((row) => {
    if (twins.has(row)) return blocked(row, 'Selected items share this name. Rename one or move them separately.')
    const isLeftBehind = [...twins].some(({ id }) => id === row.coveredBy)
    return isLeftBehind ? blocked(row, 'Its selected parent folder cannot be moved in this batch.') : row
  })
}

function settleCovered(rows: MoveDeleteRow[], { id, status, ...folder }: MoveDeleteRow): MoveDeleteRow[] {
  if (status === 'unconfirmed') return rows
  const name = shownName(folder)
  return rows.map((row) => {
    if (row.coveredBy !== id) return row
    if (status === 'done') return { ...row, status, error: `Moved with ${name}.` }
    return blocked(row, `Not moved because ${name} could not be moved.`)
  })
}

function blocked(row: MoveDeleteRow, error: string): MoveDeleteRow {
  return { ...row, status: 'blocked', error }
}
