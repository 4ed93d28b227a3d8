import { batches } from '../../jmap/ids.ts'
import { mostObjects } from '../../jmap/limits.ts'
import type { Failure } from '../../lib/failure.ts'
import { inSharedTurn, inTurn } from '../../lib/turns.ts'
import type { FilesJmap } from '../files-jmap.ts'
import type { FileChange } from '../writing/file-change.ts'
import { lockMismatch } from './document-locks.ts'

/** Of one person. Whoever sends more has them wait here, where they take nobody else's place in an account. */
const MOST_AT_ONCE = 8

/** Says why a change has to wait for an editor; nothing for one that need not. */
export type Refusal = (change: FileChange) => Failure | undefined

/** Runs changes while no editor saves what they are about, and nobody else gives the same names. */
export async function inFileTurn<T>(
  files: FilesJmap,
  changes: FileChange[],
  change: (refusal: Refusal) => Promise<T>,
): Promise<T> {
  const { turns, address } = files
  const work = (refusal: Refusal) => inNameTurn(files, changes, () => change(refusal))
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
  return inTurn(person, MOST_AT_ONCE, () => turns.withNodes(address, ids, () => work(refusal)))
}

/**
 * Runs a change of an account's folders, or of who may use them, after all others: a file that moves into a folder while
 * somebody loses access to that must not stay open to him. However many one person asks for at once, others wait for one.
 */
export function inFolderTurn<T>({ turns, address }: FilesJmap, work: () => Promise<T>): Promise<T> {
  const { serverUrl, accountId } = address
  return inSharedTurn(JSON.stringify(['folders', serverUrl, accountId]), 1, () =>
    turns ? turns.withTreeMutation(address, work) : work(),
  )
}

/**
 * Mail servers look whether a name is free and write a moment later: of two who give it at once both would succeed, and one
 * of their items be gone from view.
 */
function inNameTurn<T>({ address }: FilesJmap, changes: FileChange[], work: () => Promise<T>): Promise<T> {
  const names = changes.flatMap((change) =>
    'name' in change && change.kind !== 'replace'
      ? JSON.stringify([address.serverUrl, address.accountId, change.parentId, change.name.normalize()])
      : [],
  )
  // All take them in one order, so that no two wait for each other.
  const ordered = [...new Set(names)].sort()
  return ordered.reduce((next, name) => () => inTurn(name, 1, next), work)()
}

function changesFolders(change: FileChange): change is Extract<FileChange, { kind: 'update' | 'delete' }> {
  return change.kind === 'update' || change.kind === 'delete'
}

/** The documents that editors have open, and all folders above them. */
export async function editedItems(files: FilesJmap): Promise<Map<string, Failure>> {
  const locks = files.turns?.locks.of(files.address) ?? []
  const edited = new Map<string, Failure>()
  const found = await Promise.all(
    batches(locks, mostObjects(files.connection)).map(async (batch) => {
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
