import { setTimeout as sleep } from 'node:timers/promises'
import { type JsonObject, trueKeys } from '../../shared/lib/json.ts'
import { FILES } from '../jmap/capabilities.ts'
import { batches } from '../jmap/ids.ts'
import { maxObjectsPerCall } from '../jmap/limits.ts'
import { updateObjects, type WriteFailures } from '../jmap/object-write.ts'
import { Failure } from '../lib/failure.ts'
import { canonicalJson } from '../lib/revision.ts'
import { type AccessDiff, applyAccessDiff, onlyRemovals } from './access-diff.ts'
import { type Access, outcomeUnknown, WriteConflict } from './file-change.ts'
import { accessOf, type FileNode, fileKind } from './file-node.ts'
import type { FilesJmap } from './files-jmap.ts'
import { readAllNodes } from './read-all-nodes.ts'

const MAX_ATTEMPTS = 20
/** Uploads that have already started may still be stored with the previous access of their folder. In milliseconds. */
const PENDING_WRITES_DELAY_MS = 250
/**
 * If a folder contains two items with the same name, mail servers only show one of them, and reject all its changes
 * because of the name. With this option they rename it instead, and both are visible again.
 */
export const RENAME_DUPLICATES = { onExists: 'rename' }

/**
 * Adapts the access to the contents of folders whose own access changes. Needed for legacy servers, where sharing a
 * folder only gives access to the items directly in it, and where items that were created in a shared folder stay
 * shared when it no longer is.
 *
 * With `checkAgain`, the contents are checked a second time if somebody has lost access, since another program may just
 * have saved a file there. Adds all updates to `applied`. Returns whether there were any.
 */
export async function changeNestedAccess(
  files: FilesJmap,
  diffs: Map<string, AccessDiff>,
  { checkAgain = false, applied = [] as AccessUpdate[] } = {},
): Promise<boolean> {
  const changing = [...diffs].filter(([, diff]) => Object.keys(diff).length > 0)
  if (changing.length === 0) return false
  let mustCheckAgain = checkAgain && changing.some(([, diff]) => Object.keys(onlyRemovals(diff)).length > 0)
  let hasChanged = false
  for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt++) {
    const { state, tree } = await files.get(changing.map(([id]) => id))
    const requiredPerFolder = await Promise.all(
      changing.map(([id, diff]) => requiredUpdates(files, tree.find(id) ?? { id }, diff)),
    )
    const updates = requiredPerFolder.flat()
    applied.push(...updates)
    const results = []
    for (const batch of batches(updates, maxObjectsPerCall(files.connection)))
      results.push(await writeUpdates(files, batch, state))
    hasChanged ||= updates.length > 0
    if (!results.every(Boolean)) continue
    if (!mustCheckAgain) return hasChanged
    mustCheckAgain = false
    await sleep(PENDING_WRITES_DELAY_MS)
  }
  throw outcomeUnknown()
}

/** Undoes updates, except where the access has changed again in the meantime. */
export async function restoreAccess(files: FilesJmap, updates: AccessUpdate[]): Promise<void> {
  for (const batch of batches(updates, maxObjectsPerCall(files.connection)))
    for (let attempt = 1, isDone = false; !isDone && attempt <= MAX_ATTEMPTS; attempt++) {
      const { state, tree } = await files.get(batch.map(({ node }) => node.id))
      const updates = batch.flatMap(({ node, shareWith, folderId }) => {
        const current = tree.find(String(node.id))
        const isUnchangedSince = current && canonicalJson(accessOf(current)) === canonicalJson(shareWith)
        return isUnchangedSince ? { node: current, shareWith: accessOf(node) ?? {}, folderId } : []
      })
      isDone = updates.length === 0 || (await writeUpdates(files, updates, state))
    }
}

/**
 * Whether the user can change the access to everything in a folder. In other people's folders, this may not be the
 * case.
 */
export async function canChangeAllAccess(files: FilesJmap, folderId: string): Promise<boolean> {
  if (files.account.personal) return true
  const nodes = await readContents(files, folderId)
  return nodes.every((node) => changeableAccess(files, node))
}

/** The new access to a node, together with the node as it was before. */
export interface AccessUpdate {
  node: JsonObject
  shareWith: Access
  /** The folder whose access change requires this update. */
  folderId: string
}

async function requiredUpdates(files: FilesJmap, folder: FileNode, diff: AccessDiff): Promise<AccessUpdate[]> {
  const nodes = await readContents(files, folder.id)
  const accessById = new Map([...nodes, folder].map((node) => [node.id, accessOf(node)]))
  return nodes.flatMap((node) => {
    const access = changeableAccess(files, node)
    if (node.id === folder.id || !access) return []
    const folderAccess = fileKind(node) === 'folder' ? undefined : (accessById.get(node.parentId) ?? {})
    const shareWith = applyAccessDiff(access, diff, folderAccess)
    return canonicalJson(shareWith) === canonicalJson(access) ? [] : { node, shareWith, folderId: folder.id }
  })
}

function readContents(files: FilesJmap, folderId: string): Promise<JsonObject[]> {
  const properties = ['parentId', 'nodeType', 'shareWith', 'modified', ...(files.account.personal ? [] : ['myRights'])]
  return readAllNodes(files, { filter: { ancestorId: folderId }, properties })
}

/** On legacy servers, only people who may rename an item can share it. */
function changeableAccess({ account }: FilesJmap, node: JsonObject): Access | undefined {
  return account.personal || trueKeys(node.myRights).includes('mayRename') ? accessOf(node) : undefined
}

/**
 * Returns false if the contents have to be read again, because some items have changed meanwhile or hidden ones have
 * appeared.
 */
async function writeUpdates(files: FilesJmap, updates: AccessUpdate[], state: string): Promise<boolean> {
  const { connection, account } = files
  const target = { type: 'FileNode', using: [FILES], accountId: account.id, state, options: RENAME_DUPLICATES }
  // Without this, the server would set the date to today.
  const patches = updates.map(({ node, shareWith }) => [String(node.id), { shareWith, modified: node.modified }])
  try {
    const results = [...(await updateObjects(connection, target, Object.fromEntries(patches), failures)).values()]
    const rejection = results.find((outcome) => outcome instanceof Failure && !(outcome instanceof WriteConflict))
    if (rejection) throw rejection
    return results.every((outcome) => !(outcome instanceof Failure) && outcome.serverSet?.name === undefined)
  } catch (error) {
    if (!(error instanceof WriteConflict)) throw error
    // Somebody may be changing one of the items all the time, which must not prevent the others from being updated.
    const current = await files.get(updates.map(({ node }) => node.id))
    const remaining = updates.filter(({ node }) => isUnchanged(node, current.tree.find(String(node.id))))
    const isDone = remaining.length > 0 && (await writeUpdates(files, remaining, current.state))
    return isDone && remaining.length === updates.length
  }
}

function isUnchanged(node: JsonObject, current?: JsonObject): boolean {
  return current?.modified === node.modified && canonicalJson(current?.shareWith) === canonicalJson(node.shareWith)
}

const failures: WriteFailures = {
  changed: () => new WriteConflict(),
  noResponse: outcomeUnknown,
  // Somebody else was changing one of the items at the same time.
  methodError: (type) => (type === 'serverUnavailable' ? new WriteConflict() : undefined),
  rejected: (error) => shareLimitFailure(error) ?? (error.type === 'notFound' ? new WriteConflict() : outcomeUnknown()),
}

/** The failure if the limit of people per item was reached. Undefined for all other errors. */
export function shareLimitFailure({ type, description }: JsonObject): Failure | undefined {
  const [, max] = /number of shares\D*(\d+)/i.exec(String(description)) ?? []
  if (type !== 'invalidProperties' || !max) return undefined
  return new Failure(
    409,
    'FILE_SHARE_LIMIT',
    `The mail server allows sharing an item with up to ${max} people, and that limit is reached. Remove somebody's access first.`,
  )
}
