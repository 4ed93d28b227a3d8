import { setTimeout as sleep } from 'node:timers/promises'
import type { FileActionResult } from '../../../shared/files/files.ts'
import { knownName, sameName } from '../../jmap/file-names.ts'
import { Failure } from '../../lib/failure.ts'
import { ON_ITS_WAY } from '../access-below.ts'
import { allNodes } from '../all-nodes.ts'
import { type FileNode, fileKind, fileRevision } from '../file-node.ts'
import type { FilesJmap } from '../files-jmap.ts'
import { contentHash } from './content-hash.ts'
import { type FileChange, type Place, type Reviewed, reviewOutdated, uncertain } from './file-change.ts'
import { findByName } from './places.ts'
import { noteRemade } from './remade-items.ts'

const MOST_ROUNDS = 5
/** What lies in a folder was changed or added by others just as it followed. Nobody has reviewed that, so it follows as it is now. */
const CHANGED_MEANWHILE = ['FILES_CHANGED', 'FILE_NOT_EMPTY']

/** A name that is taken, or too long with more to it. */
const UNNAMED = ['FILE_EXISTS', 'INVALID_FILE_NAME']

/** An item that a move has made anew, and that is still at its old place, too. */
export interface Remade {
  old: Reviewed
  newId: string
  isFolder: boolean
}

/** What somebody moves himself. What lies in it follows. */
export interface MovedItem extends Remade {
  name: string
  /** What the copy was made from. */
  blobId: unknown
}

/** Makes changes in the turn that the move has. */
type Save = (changes: FileChange[]) => Promise<(FileActionResult | Failure)[]>

/**
 * Ends the moves that somebody has asked for. Mail servers delete a file with what another program is just saving into it. So the
 * old items get another name first: no program finds them under that, and what was on its way to them arrives before they go.
 */
export async function endMoves(files: FilesJmap, moved: MovedItem[], save: Save): Promise<Map<string, Failure>> {
  const ids = moved.map(({ old }) => old.id)
  const before = (await files.get([...ids, ...moved.map(({ newId }) => newId)])).tree
  const renamed = moved.filter(({ old, name }) => {
    const node = before.find(old.id)
    return node && knownName(node.name) !== asideName(name)
  })
  const place = (id: string) => before.placeOf(before.find(id)!)
  const outcomes = await save(
    renamed.map(({ old, name }) => ({ kind: 'update', ...old, name: asideName(name), parentId: place(old.id) })),
  )
  const refused = new Map(renamed.map(({ old }, index) => [old.id, outcomes[index]]))
  await sleep(ON_ITS_WAY)
  const { tree } = await files.get(ids)
  const staying = new Map<string, Failure>()
  const leaving: Remade[] = []
  for (const one of moved) {
    const { id } = one.old
    const node = tree.find(id)
    const why = refused.get(id)
    const isRefused = why instanceof Failure && !UNNAMED.includes(why.code)
    if (node && (isRefused || (!one.isFolder && node.blobId !== one.blobId))) {
      const failure = isRefused ? why : reviewOutdated()
      if (!isRefused)
        await save([{ kind: 'update', id, revision: fileRevision(node), name: one.name, parentId: place(id) }])
      if (await hasStayed(files, one, before.find(one.newId), failure, save)) staying.set(id, failure)
    } else leaving.push(node ? { ...one, old: { id, revision: fileRevision(node) } } : one)
  }
  for (const [id, why] of await leaveOldPlaces(files, leaving, save)) staying.set(id, why)
  return staying
}

const ASIDE = / \(moving\)(?=(?:\.[^.]*)?$)/

function asideName(name: string): string {
  return name.replace(/(\.[^.]*)?$/, ' (moving)$1')
}

/** What an earlier move has made of an item, when that broke off with Tavro itself: then the next one goes on from there. */
export async function begunMove(files: FilesJmap, node: FileNode, { parentId }: Place): Promise<FileNode | undefined> {
  const name = knownName(node.name)
  if (!ASIDE.test(name)) return undefined
  const { node: made } = await findByName(files, { name: name.replace(ASIDE, ''), parentId })
  return made && made.created === node.created && (await isCopy(files, node, made)) ? made : undefined
}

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
  const again = new Set(remade.filter(({ old }) => CHANGED_MEANWHILE.includes(staying.get(old.id)?.code ?? '')))
  const leaving = remade.filter(({ old }) => !staying.has(old.id))
  const outcomes = await save(leaving.map(({ old }) => ({ kind: 'delete', id: old.id, revision: old.revision })))
  for (const [index, one] of leaving.entries()) {
    const outcome = outcomes[index]
    if (!(outcome instanceof Failure)) continue
    if (outcome.code === 'FILE_NOT_EMPTY') again.add(one)
    if (outcome.code === 'FILE_NOT_EMPTY' || (await hasStayed(files, one, tree.find(one.newId), outcome, save)))
      staying.set(one.old.id, outcome)
  }
  for (const [id] of await lateContentsFollow(files, leaving, staying, save)) staying.set(id, uncertain())
  if (again.size > 0) {
    for (const { old } of again) staying.delete(old.id)
    const rest = rounds > 1 ? await leaveOldPlaces(files, [...again], save, rounds - 1) : []
    // The same move can go on from there.
    if (rounds === 1) for (const { old } of again) staying.set(old.id, uncertain())
    for (const [id, why] of rest) staying.set(id, why)
  }
  for (const { old, newId } of leaving) {
    const [before, now] = [tree.find(old.id), tree.find(newId)]
    if (before && now && !staying.has(old.id)) noteRemade(files, before, now)
  }
  return staying
}

/**
 * What another program was saving into a folder as that went lies nowhere then, and nobody sees it; mail servers still find it by
 * the folder's id.
 */
async function lateContentsFollow(
  files: FilesJmap,
  leaving: Remade[],
  staying: Map<string, Failure>,
  save: Save,
): Promise<Map<string, Failure>> {
  const left = leaving.filter(({ old, isFolder }) => isFolder && !staying.has(old.id))
  if (left.length === 0) return new Map()
  await sleep(ON_ITS_WAY)
  return contentsFollow(files, left, save)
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
  const refused = moves.flatMap((move, index) => {
    const why = outcomes[index]
    return why instanceof Failure ? { ...move, why } : []
  })
  const { tree } = await files.get(refused.map(({ id }) => id))
  for (const { id, revision, why } of refused) {
    // Mail servers refuse replaced contents in words of many kinds.
    const node = tree.find(id)
    const isSame = why.code === uncertain().code || (node && fileRevision(node) === revision)
    staying.set(id, isSame ? why : reviewOutdated())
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

/**
 * Whether an item is still at its old place. Then somebody has changed it at that moment, and its copy is outdated: that goes,
 * unless it has newer contents of its own by now.
 */
async function hasStayed(
  files: FilesJmap,
  { old, newId }: Remade,
  made: FileNode | undefined,
  why: Failure,
  save: Save,
): Promise<boolean> {
  if (why.code === uncertain().code) return true
  const { tree } = await files.get([old.id])
  if (!tree.find(old.id)) return false
  if (made) await save([{ kind: 'delete', id: newId, revision: fileRevision(made) }])
  return true
}
