import { batches } from '../../jmap/ids.ts'
import { maxObjectsPerCall } from '../../jmap/limits.ts'
import { runFairly, runLimited } from '../../lib/concurrency.ts'
import type { Failure } from '../../lib/failure.ts'
import type { FileChange } from '../file-change.ts'
import type { FilesJmap } from '../files-jmap.ts'
import { lockMismatch } from './document-locks.ts'
import { ReadWriteLocks } from './read-write-locks.ts'

/** Per user. Further changes wait here, so that they don't occupy the queues of an account. */
const MAX_CONCURRENT_CHANGES = 8

/** For single items, folders and names. */
const itemLocks = new ReadWriteLocks()

/** Returns the failure if an editor has locked the item of a change. Undefined if the change is allowed. */
export type ConflictCheck = (change: FileChange) => Failure | undefined

/**
 * Runs changes while no editor is saving the same documents, and nobody else is changing the same items or using the
 * same names.
 */
export async function runFileChanges<T>(
  files: FilesJmap,
  changes: FileChange[],
  run: (findConflict: ConflictCheck) => Promise<T>,
): Promise<T> {
  const { coordinator, address } = files
  const runWithLocks = (findConflict: ConflictCheck) => withItemLocks(files, changes, () => run(findConflict))
  const findConflict: ConflictCheck = (change) => {
    const lock = 'id' in change ? coordinator?.locks.find({ ...address, nodeId: change.id }) : undefined
    return lock && lockMismatch(lock)
  }
  if (changes.some(isTreeChange))
    return runTreeChange(files, async () => {
      const lockedItems = await readLockedItems(files)
      return runWithLocks(
        (change) => findConflict(change) ?? (isTreeChange(change) ? lockedItems.get(change.id) : undefined),
      )
    })
  if (!coordinator) return runWithLocks(findConflict)
  const ids = changes.flatMap((change) => ('id' in change ? change.id : []))
  const userKey = JSON.stringify(['file changes', address.serverUrl, files.connection.session.username])
  return runLimited(userKey, MAX_CONCURRENT_CHANGES, () =>
    coordinator.withNodes(address, ids, () => runWithLocks(findConflict)),
  )
}

/**
 * Runs a change to an account's folder tree, or to the access to it, after all others. Otherwise a file that is moved
 * into a folder could remain accessible to somebody who is just losing access to that folder. Users take turns, however
 * many changes each of them has requested.
 */
export function runTreeChange<T>({ coordinator, address }: FilesJmap, task: () => Promise<T>): Promise<T> {
  const { serverUrl, accountId } = address
  return runFairly(JSON.stringify(['folders', serverUrl, accountId]), 1, () =>
    coordinator ? coordinator.withTreeMutation(address, task) : task(),
  )
}

/**
 * Mail servers check a change a moment before they write it. So two people could use the same name at the same time,
 * and one of their items would no longer be visible. And a deletion could also delete what somebody else is just saving
 * in the same file or folder.
 */
async function withItemLocks<T>({ address }: FilesJmap, changes: FileChange[], task: () => Promise<T>): Promise<T> {
  /** Whether each lock must be exclusive. */
  const exclusiveByKey = new Map<string, boolean>()
  const addLock = (exclusive: boolean, ...path: (string | null)[]) => {
    const key = JSON.stringify([address.serverUrl, address.accountId, ...path])
    exclusiveByKey.set(key, exclusive || exclusiveByKey.get(key) === true)
  }
  for (const change of changes) {
    if (change.kind === 'replace' || change.kind === 'delete') addLock(true, change.id)
    else {
      addLock(false, change.parentId)
      addLock(true, change.parentId, change.name.normalize())
    }
  }
  const releases: (() => void)[] = []
  try {
    // Always in the same order, so that two tasks can't wait for each other.
    for (const key of [...exclusiveByKey.keys()].sort())
      releases.push(await itemLocks.acquire(key, exclusiveByKey.get(key)))
    return await task()
  } finally {
    for (const release of releases) release()
  }
}

/** Whether a change renames, moves or deletes a file or folder. */
function isTreeChange(change: FileChange): change is Extract<FileChange, { kind: 'update' | 'delete' }> {
  return change.kind === 'update' || change.kind === 'delete'
}

/** Returns the failures for documents that are open in an editor, and for all folders above them. */
export async function readLockedItems(files: FilesJmap): Promise<Map<string, Failure>> {
  const locks = files.coordinator?.locks.list(files.address) ?? []
  const lockedItems = new Map<string, Failure>()
  const documents = await Promise.all(
    batches(locks, maxObjectsPerCall(files.connection)).map(async (batch) => {
      const { tree } = await files.get(batch.map(({ nodeId }) => nodeId))
      return batch.map((lock) => ({ lock, node: tree.find(lock.nodeId), tree }))
    }),
  )
  for (const { lock, node, tree } of documents.flat()) {
    // The user who is editing the document and the one who is changing folders may each see only some of the folders
    // above it.
    const ancestorIds = node ? tree.ancestors(node).map(({ id }) => id) : []
    for (const id of [lock.nodeId, ...lock.folders, ...ancestorIds]) lockedItems.set(id, lockMismatch(lock))
  }
  return lockedItems
}
