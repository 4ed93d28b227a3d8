import { type JsonObject, trueKeys } from '../../shared/json.ts'
import { FILES } from '../jmap/capabilities.ts'
import { Failure } from '../jmap/failure.ts'
import { batches } from '../jmap/ids.ts'
import { mostObjects } from '../jmap/limits.ts'
import { updateObjects, type WriteWords } from '../jmap/object-write.ts'
import { canonicalJson } from '../jmap/revision.ts'
import { allNodes } from './all-nodes.ts'
import { accessOf, fileKind } from './file-node.ts'
import type { FilesJmap } from './files-jmap.ts'
import { type Access, Overtaken, uncertain } from './writing/file-change.ts'

const MOST_ROUNDS = 20

/** Gives the access list that a file or folder is to have, from the one that it has. */
export type AccessChange = (access: Access, isFolder: boolean) => Access

export function without(people: string[]): AccessChange {
  return (access) => Object.fromEntries(Object.entries(access).filter(([id]) => !people.includes(id)))
}

/**
 * Opens files and folders as the folder above them is. What somebody may do with one of them already stays.
 * Who may only read needs no entry on files: that on their folder is enough.
 */
export function openedFor(people: Access): AccessChange {
  return (access, isFolder) => {
    const opened = { ...access }
    for (const [id, rights] of Object.entries(people)) {
      const given = trueKeys(rights)
      if (!opened[id] && !isFolder && given.every((right) => right === 'mayRead')) continue
      opened[id] = { ...rights, ...opened[id], ...Object.fromEntries(given.map((right) => [right, true])) }
    }
    return opened
  }
}

/**
 * Changes who may use all that lies below some folders. Older servers open nothing of a shared folder but its direct items,
 * and leave everything open that was made there when the share ends. Tells whether there was anything to change.
 */
export async function changeAccessBelow(files: FilesJmap, changes: Map<string, AccessChange>): Promise<boolean> {
  let hasWritten = false
  for (let round = 0; round < MOST_ROUNDS; round++) {
    const below = await Promise.all(Array.from(changes, (folder) => patchesBelow(files, ...folder)))
    const [state, ...others] = new Set(below.map((folder) => folder.state))
    if (others.length > 0) continue
    const patches = below.flatMap((folder) => folder.patches)
    if (state === undefined || patches.length === 0) return hasWritten
    hasWritten = true
    if (await wroteAll(files, patches, state)) return true
  }
  throw uncertain()
}

async function patchesBelow(files: FilesJmap, folderId: string, change: AccessChange) {
  const { state, nodes } = await allNodes(files, {
    filter: { ancestorId: folderId },
    properties: ['nodeType', 'shareWith', 'modified'],
  })
  const patches = nodes.flatMap((node): [string, JsonObject][] => {
    const access = accessOf(node)
    if (node.id === folderId || !access) return []
    const shareWith = change(access, fileKind(node) === 'folder')
    // Without its date, the node would become one of today.
    const patch = { shareWith, modified: node.modified }
    return canonicalJson(shareWith) === canonicalJson(access) ? [] : [[String(node.id), patch]]
  })
  return { state, patches }
}

/** False when somebody else's change came in between, so that it has to be looked again. */
async function wroteAll(files: FilesJmap, patches: [string, JsonObject][], state: string): Promise<boolean> {
  const { connection, account } = files
  let current = state
  for (const batch of batches(patches, mostObjects(connection)))
    try {
      const written = { type: 'FileNode', using: [FILES], accountId: account.id, state: current }
      for (const outcome of (await updateObjects(connection, written, Object.fromEntries(batch), words)).values()) {
        if (outcome instanceof Failure) throw outcome
        current = String(outcome.state)
      }
    } catch (error) {
      if (error instanceof Overtaken) return false
      throw error
    }
  return true
}

const words: WriteWords = {
  changed: () => new Overtaken(),
  lost: uncertain,
  // Something below is gone, or is not the user's to share: only another look can tell.
  rejected: uncertain,
}
