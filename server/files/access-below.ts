import { setTimeout as sleep } from 'node:timers/promises'
import { type JsonObject, trueKeys } from '../../shared/lib/json.ts'
import { FILES } from '../jmap/capabilities.ts'
import { batches } from '../jmap/ids.ts'
import { maxObjectsPerCall } from '../jmap/limits.ts'
import { updateObjects, type WriteFailures } from '../jmap/object-write.ts'
import { Failure } from '../lib/failure.ts'
import { canonicalJson } from '../lib/revision.ts'
import { type AccessShift, accessWithin, takenBy } from './access-shift.ts'
import { allNodes } from './all-nodes.ts'
import { type Access, Overtaken, uncertain } from './file-change.ts'
import { accessOf, type FileNode, fileKind } from './file-node.ts'
import type { FilesJmap } from './files-jmap.ts'

const MOST_ROUNDS = 20
/** Milliseconds in which mail servers store what was on its way to them, with the access that its folder had before. */
const ON_ITS_WAY = 250
/**
 * Of two items of one name in one folder, mail servers show one, and refuse every change of that for the name's sake. With
 * this it gets a name of its own, and the other one is seen again.
 */
export const REVEALING = { onExists: 'rename' }

/**
 * Changes who may use all that lies below some folders whose own access changes. Older servers open nothing of a shared folder
 * but its direct items, and leave everything open that was made there when the share ends. Once the folders themselves are
 * changed (`last`), nobody keeps what another program was just saving there. Tells whether there was anything to change, and
 * notes in `changes` what that was.
 */
export async function changeAccessBelow(
  files: FilesJmap,
  shifts: Map<string, AccessShift>,
  { last = false, changes = [] as Opening[] } = {},
): Promise<boolean> {
  const changing = [...shifts].filter(([, shift]) => Object.keys(shift).length > 0)
  if (changing.length === 0) return false
  let looksAgain = last && changing.some(([, shift]) => Object.keys(takenBy(shift)).length > 0)
  let hasChanged = false
  for (let round = 1; round <= MOST_ROUNDS; round++) {
    const { state, tree } = await files.get(changing.map(([id]) => id))
    const below = await Promise.all(changing.map(([id, shift]) => openings(files, tree.find(id) ?? { id }, shift)))
    const wanted = below.flat()
    changes.push(...wanted)
    const written = []
    for (const batch of batches(wanted, maxObjectsPerCall(files.connection))) written.push(await wrote(files, batch, state))
    hasChanged ||= wanted.length > 0
    if (!written.every(Boolean)) continue
    if (!looksAgain) return hasChanged
    looksAgain = false
    await sleep(ON_ITS_WAY)
  }
  throw uncertain()
}

/** Takes changes of access back, but for what has changed again since. */
export async function giveBackAccess(files: FilesJmap, changes: Opening[]): Promise<void> {
  for (const batch of batches(changes, maxObjectsPerCall(files.connection)))
    for (let round = 1, isDone = false; !isDone && round <= MOST_ROUNDS; round++) {
      const { state, tree } = await files.get(batch.map(({ node }) => node.id))
      const wanted = batch.flatMap(({ node, shareWith, folderId }) => {
        const now = tree.find(String(node.id))
        const isOurs = now && canonicalJson(accessOf(now)) === canonicalJson(shareWith)
        return isOurs ? { node: now, shareWith: accessOf(node) ?? {}, folderId } : []
      })
      isDone = wanted.length === 0 || (await wrote(files, wanted, state))
    }
}

/** Whether the user can change who may use all that lies in a folder. Of others' files, some can be closed to him. */
export async function managesAll(files: FilesJmap, folderId: string): Promise<boolean> {
  if (files.account.personal) return true
  const nodes = await contentsOf(files, folderId)
  return nodes.every((node) => changeableAccess(files, node))
}

/** A new access list for something that was read so. */
export interface Opening {
  node: JsonObject
  shareWith: Access
  /** The folder whose own access changes. */
  folderId: string
}

async function openings(files: FilesJmap, folder: FileNode, shift: AccessShift): Promise<Opening[]> {
  const nodes = await contentsOf(files, folder.id)
  const lists = new Map([...nodes, folder].map((node) => [node.id, accessOf(node)]))
  return nodes.flatMap((node) => {
    const access = changeableAccess(files, node)
    if (node.id === folder.id || !access) return []
    const around = fileKind(node) === 'folder' ? undefined : (lists.get(node.parentId) ?? {})
    const shareWith = accessWithin(access, shift, around)
    return canonicalJson(shareWith) === canonicalJson(access) ? [] : { node, shareWith, folderId: folder.id }
  })
}

function contentsOf(files: FilesJmap, folderId: string): Promise<JsonObject[]> {
  const properties = ['parentId', 'nodeType', 'shareWith', 'modified', ...(files.account.personal ? [] : ['myRights'])]
  return allNodes(files, { filter: { ancestorId: folderId }, properties })
}

/** Older servers let nobody share what he may not rename. */
function changeableAccess({ account }: FilesJmap, node: JsonObject): Access | undefined {
  return account.personal || trueKeys(node.myRights).includes('mayRename') ? accessOf(node) : undefined
}

/** False when it has to be looked again: some of it has changed or gone meanwhile, or more has come to light. */
async function wrote(files: FilesJmap, wanted: Opening[], state: string): Promise<boolean> {
  const { connection, account } = files
  const written = { type: 'FileNode', using: [FILES], accountId: account.id, state, options: REVEALING }
  // Without its date, each would become one of today.
  const patches = wanted.map(({ node, shareWith }) => [String(node.id), { shareWith, modified: node.modified }])
  try {
    const outcomes = [...(await updateObjects(connection, written, Object.fromEntries(patches), failures)).values()]
    const refused = outcomes.find((outcome) => outcome instanceof Failure && !(outcome instanceof Overtaken))
    if (refused) throw refused
    return outcomes.every((outcome) => !(outcome instanceof Failure) && outcome.serverSet?.name === undefined)
  } catch (error) {
    if (!(error instanceof Overtaken)) throw error
    // Where others change one of many all the time, the rest must not wait for that.
    const now = await files.get(wanted.map(({ node }) => node.id))
    const rest = wanted.filter(({ node }) => isSame(node, now.tree.find(String(node.id))))
    const isDone = rest.length > 0 && (await wrote(files, rest, now.state))
    return isDone && rest.length === wanted.length
  }
}

function isSame(node: JsonObject, now?: JsonObject): boolean {
  return now?.modified === node.modified && canonicalJson(now?.shareWith) === canonicalJson(node.shareWith)
}

const failures: WriteFailures = {
  changed: () => new Overtaken(),
  noResponse: uncertain,
  // Somebody else was writing one of them at that moment.
  methodError: (type) => (type === 'serverUnavailable' ? new Overtaken() : undefined),
  rejected: (error) => sharedWithMost(error) ?? (error.type === 'notFound' ? new Overtaken() : uncertain()),
}

/** Mail servers let only so many people share an item; nothing for any other reason to refuse a change. */
export function sharedWithMost({ type, description }: JsonObject): Failure | undefined {
  const [, most] = /number of shares\D*(\d+)/i.exec(String(description)) ?? []
  if (type !== 'invalidProperties' || !most) return undefined
  return new Failure(
    409,
    'FILE_SHARE_LIMIT',
    `The mail server lets an item be shared with ${most} people at most, and one here has as many. Take somebody off first.`,
  )
}
