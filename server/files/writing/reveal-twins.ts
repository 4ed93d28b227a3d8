import { setTimeout as sleep } from 'node:timers/promises'
import { FILES } from '../../jmap/capabilities.ts'
import { decodeFileName, isSameFileName } from '../../jmap/file-names.ts'
import { updateObject } from '../../jmap/object-write.ts'
import { REVEALING } from '../access-below.ts'
import { nodesOf } from '../created-since.ts'
import { uncertain } from '../file-change.ts'
import type { FileNode } from '../file-node.ts'
import type { FilesJmap } from '../files-jmap.ts'
import { storedName } from './places.ts'

/** Milliseconds in which whoever has made the other item can rename that. */
const PAUSE = 300

/**
 * Two programs that give a name at one moment both succeed, and folders then show only one of their items. What was
 * written here gets a name of its own when that has happened with one of those that were created meanwhile.
 */
export async function revealTwins(files: FilesJmap, written: FileNode[], created: string[]): Promise<void> {
  const own = new Set(written.map(({ id }) => id))
  const others = created.filter((id) => !own.has(id))
  if (others.length === 0) return
  const nodes = await nodesOf(files, others)
  for (const node of written) {
    const twin = nodes.find((other) => isTwin(node, other))
    if (twin && (await isOurs(files, node.id, twin.id))) await rename(files, node)
  }
}

/** The other program may be about to do the same, and one of them is enough. */
async function isOurs(files: FilesJmap, id: string, twinId: string): Promise<boolean> {
  if (id > twinId) return true
  await sleep(PAUSE)
  const { tree } = await files.get([id, twinId])
  return isTwin(tree.find(id), tree.find(twinId))
}

function isTwin(one?: FileNode, other?: FileNode): boolean {
  return one !== undefined && one.parentId === other?.parentId && isSameFileName(one.name, decodeFileName(other?.name))
}

async function rename(files: FilesJmap, { id, name, modified }: FileNode): Promise<void> {
  const { connection, account } = files
  const written = { type: 'FileNode', using: [FILES], accountId: account.id, options: REVEALING }
  const failures = { changed: uncertain, noResponse: uncertain, rejected: uncertain }
  const { serverSet: own } = await updateObject(connection, written, id, { name, modified }, failures)
  if (typeof own?.name !== 'string') return
  // The mail server writes its number as it is, also in a name that stands as addresses have it.
  const numbered = await storedName(files, decodeFileName(own.name))
  if (numbered !== own.name) await updateObject(connection, written, id, { name: numbered, modified }, failures)
}
