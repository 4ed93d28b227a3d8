import type { FileActionResult } from '../../../shared/files/files.ts'
import { knownName, sameName } from '../../jmap/file-names.ts'
import { Failure } from '../../lib/failure.ts'
import { allNodes } from '../all-nodes.ts'
import { type FileNode, fileKind, fileRevision } from '../file-node.ts'
import type { FilesJmap } from '../files-jmap.ts'
import { contentHash } from './content-hash.ts'
import { type FileChange, type Reviewed, uncertain } from './file-change.ts'
import { noteRemade } from './remade-items.ts'

const MOST_ROUNDS = 3

/** An item that a move has made anew, and that is still at its old place, too. */
export interface Remade {
  old: Reviewed
  newId: string
  isFolder: boolean
}

/** Makes changes in the turn that the move has. */
type Save = (changes: FileChange[]) => Promise<(FileActionResult | Failure)[]>

/**
 * Ends moves whose items were made anew: what lies in a folder follows it, and then the old items go. Wherever this breaks off,
 * each file lies at one of its places at least, and the same can go on from there. Gives the ids of what had to stay, and why.
 */
export async function leaveOldPlaces(
  files: FilesJmap,
  remade: Remade[],
  save: Save,
  rounds = MOST_ROUNDS,
): Promise<Map<string, Failure>> {
  const { tree } = await files.get(remade.flatMap(({ old, newId }) => [old.id, newId]))
  const staying = await contentsFollow(files, remade, save)
  const leaving = remade.filter(({ old }) => !staying.has(old.id))
  const outcomes = await save(leaving.map(({ old }) => ({ kind: 'delete', id: old.id, revision: old.revision })))
  for (const [index, one] of leaving.entries()) {
    const outcome = outcomes[index]
    if (!(outcome instanceof Failure)) continue
    // Another program has just put something into the folder.
    if (outcome.code === 'FILE_NOT_EMPTY' && rounds > 1)
      for (const [id, why] of await leaveOldPlaces(files, [one], save, rounds - 1)) staying.set(id, why)
    else if (await hasStayed(files, one, outcome, save)) staying.set(one.old.id, outcome)
  }
  for (const { old, newId } of leaving) {
    const [before, now] = [tree.find(old.id), tree.find(newId)]
    if (before && now && !staying.has(old.id)) noteRemade(files, before, now)
  }
  return staying
}

/** Gives the folders in which something had to stay. */
async function contentsFollow(files: FilesJmap, remade: Remade[], save: Save): Promise<Map<string, Failure>> {
  const folders = new Map(remade.filter(({ isFolder }) => isFolder).map(({ old, newId }) => [old.id, newId]))
  if (folders.size === 0) return new Map()
  const [contents, there] = await Promise.all([itemsIn(files, folders.keys()), itemsIn(files, folders.values())])
  const moves: (FileChange & Reviewed)[] = []
  const done: Remade[] = []
  for (const node of contents) {
    const old = { id: node.id, revision: fileRevision(node) }
    const place = { name: knownName(node.name), parentId: folders.get(node.parentId!)! }
    const twin = there.find(({ parentId, name }) => parentId === place.parentId && sameName(name, place.name))
    // An earlier try has broken off between the two.
    if (twin && (await isCopy(files, node, twin)))
      done.push({ old, newId: twin.id, isFolder: fileKind(node) === 'folder' })
    else moves.push({ kind: 'update', ...old, ...place })
  }
  const outcomes = await save(moves)
  const staying = await leaveOldPlaces(files, done, save)
  for (const [index, { id }] of moves.entries()) {
    const outcome = outcomes[index]
    if (outcome instanceof Failure) staying.set(id, outcome)
  }
  return new Map(contents.flatMap(({ id, parentId }) => (staying.has(id) ? [[parentId!, staying.get(id)!]] : [])))
}

async function itemsIn(files: FilesJmap, folderIds: Iterable<string>): Promise<FileNode[]> {
  const conditions = Array.from(folderIds, (parentId) => ({ parentId }))
  return (await allNodes(files, { filter: { operator: 'OR', conditions } })) as FileNode[]
}

async function isCopy(files: FilesJmap, node: FileNode, twin: FileNode): Promise<boolean> {
  if (fileKind(node) !== fileKind(twin) || node.size !== twin.size) return false
  if (fileKind(node) !== 'file') return true
  const [one, other] = await Promise.all([node, twin].map((each) => contentHash(files, each)))
  return one === other
}

/** Whether an item is still at its old place. Then somebody has changed it at that moment, and its copy is outdated. */
async function hasStayed(files: FilesJmap, { old, newId }: Remade, why: Failure, save: Save): Promise<boolean> {
  if (why.code === uncertain().code) return true
  const { tree } = await files.get([old.id, newId])
  if (!tree.find(old.id)) return false
  const copy = tree.find(newId)
  if (copy) await save([{ kind: 'delete', id: newId, revision: fileRevision(copy) }])
  return true
}
