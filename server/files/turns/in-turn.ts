import { batches } from '../../jmap/ids.ts'
import { maxObjectsPerCall } from '../../jmap/limits.ts'
import type { Failure } from '../../lib/failure.ts'
import { runFairly, runLimited } from '../../lib/concurrency.ts'
import type { FileChange } from '../file-change.ts'
import type { FilesJmap } from '../files-jmap.ts'
import { lockMismatch } from './document-locks.ts'
import { OfficeGate } from './office-gate.ts'

/** Of one person. Whoever sends more has them wait here, where they take nobody else's place in an account. */
const MOST_AT_ONCE = 8

/** For single items, folders and names. */
const gate = new OfficeGate()

/** Says why a change has to wait for an editor; nothing for one that need not. */
export type Refusal = (change: FileChange) => Failure | undefined

/** Runs changes while no editor saves what they are about, and nobody else changes the same items or gives the same names. */
export async function inFileTurn<T>(
  files: FilesJmap,
  changes: FileChange[],
  change: (refusal: Refusal) => Promise<T>,
): Promise<T> {
  const { turns, address } = files
  const work = (refusal: Refusal) => inItemTurn(files, changes, () => change(refusal))
  const refusal: Refusal = (change) => {
    const lock = 'id' in change ? turns?.locks.find({ ...address, nodeId: change.id }) : undefined
    return lock && lockMismatch(lock)
  }
  if (changes.some(changesFolders))
    return inFolderTurn(files, async () => {
      const edited = await editedItems(files)
      return work((change) => refusal(change) ?? (changesFolders(change) ? edited.get(change.id) : undefined))
    })
  if (!turns) return work(refusal)
  const ids = changes.flatMap((change) => ('id' in change ? change.id : []))
  const person = JSON.stringify(['file changes', address.serverUrl, files.connection.session.username])
  return runLimited(person, MOST_AT_ONCE, () => turns.withNodes(address, ids, () => work(refusal)))
}

/**
 * Runs a change of an account's folders, or of who may use them, after all others: a file that moves into a folder while
 * somebody loses access to that must not stay open to him. However many one person asks for at once, others wait for one.
 */
export function inFolderTurn<T>({ turns, address }: FilesJmap, work: () => Promise<T>): Promise<T> {
  const { serverUrl, accountId } = address
  return runFairly(JSON.stringify(['folders', serverUrl, accountId]), 1, () =>
    turns ? turns.withTreeMutation(address, work) : work(),
  )
}

/**
 * Mail servers look first and write a moment later. Of two who give one name at once both would succeed, and one of their items
 * be gone from view; whoever deletes a file would delete what somebody else is just saving into it, and whoever deletes an empty
 * folder what comes into it.
 */
async function inItemTurn<T>({ address }: FilesJmap, changes: FileChange[], work: () => Promise<T>): Promise<T> {
  /** Whether it is needed alone. */
  const needed = new Map<string, boolean>()
  const need = (alone: boolean, ...place: (string | null)[]) => {
    const key = JSON.stringify([address.serverUrl, address.accountId, ...place])
    needed.set(key, alone || needed.get(key) === true)
  }
  for (const change of changes) {
    if (change.kind === 'replace' || change.kind === 'delete') need(true, change.id)
    else {
      need(false, change.parentId)
      need(true, change.parentId, change.name.normalize())
    }
  }
  const releases: (() => void)[] = []
  try {
    // All take them in one order, so that no two wait for each other.
    for (const key of [...needed.keys()].sort()) releases.push(await gate.acquire(key, needed.get(key)))
    return await work()
  } finally {
    for (const release of releases) release()
  }
}

function changesFolders(change: FileChange): change is Extract<FileChange, { kind: 'update' | 'delete' }> {
  return change.kind === 'update' || change.kind === 'delete'
}

/** The documents that editors have open, and all folders above them. */
export async function editedItems(files: FilesJmap): Promise<Map<string, Failure>> {
  const locks = files.turns?.locks.of(files.address) ?? []
  const edited = new Map<string, Failure>()
  const found = await Promise.all(
    batches(locks, maxObjectsPerCall(files.connection)).map(async (batch) => {
      const { tree } = await files.get(batch.map(({ nodeId }) => nodeId))
      return batch.map((lock) => ({ lock, node: tree.find(lock.nodeId), tree }))
    }),
  )
  for (const { lock, node, tree } of found.flat()) {
    // Each sees only a part of the way up: whoever works on the document, and whoever changes folders.
    const above = node ? tree.ancestors(node).map(({ id }) => id) : []
    for (const id of [lock.nodeId, ...lock.folders, ...above]) edited.set(id, lockMismatch(lock))
  }
  return edited
}
