import { setTimeout as sleep } from 'node:timers/promises'
import { FILES } from '../../jmap/capabilities.ts'
import { decodeFileName, isSameFileName } from '../../jmap/file-names.ts'
import { updateObject } from '../../jmap/object-write.ts'
import { readNodes } from '../created-since.ts'
import { outcomeUnknown } from '../file-change.ts'
import type { FileNode } from '../file-node.ts'
import type { FilesJmap } from '../files-jmap.ts'
import { RENAME_DUPLICATES } from '../nested-access.ts'
import { nameToStore } from './destinations.ts'

/** Gives the other program time to rename its item. */
const DELAY_MS = 300

/**
 * If two programs use the same name at the same time, both succeed, and mail servers then only show one of the items.
 * This renames the written nodes if another program has just created an item with the same name.
 */
export async function renameDuplicates(
  files: FilesJmap,
  writtenNodes: FileNode[],
  createdIds: string[],
): Promise<void> {
  const ownIds = new Set(writtenNodes.map(({ id }) => id))
  const otherIds = createdIds.filter((id) => !ownIds.has(id))
  if (otherIds.length === 0) return
  const nodes = await readNodes(files, otherIds)
  for (const node of writtenNodes) {
    const duplicate = nodes.find((other) => isDuplicate(node, other))
    if (duplicate && (await shouldRename(files, node.id, duplicate.id))) await rename(files, node)
  }
}

/** If the other program is Tavro as well, only one of them should rename its item. */
async function shouldRename(files: FilesJmap, id: string, otherId: string): Promise<boolean> {
  if (id > otherId) return true
  await sleep(DELAY_MS)
  const { tree } = await files.get([id, otherId])
  return isDuplicate(tree.find(id), tree.find(otherId))
}

function isDuplicate(one?: FileNode, other?: FileNode): boolean {
  return one !== undefined && one.parentId === other?.parentId && isSameFileName(one.name, decodeFileName(other?.name))
}

async function rename(files: FilesJmap, { id, name, modified }: FileNode): Promise<void> {
  const { connection, account } = files
  const target = { type: 'FileNode', using: [FILES], accountId: account.id, options: RENAME_DUPLICATES }
  const failures = { changed: outcomeUnknown, noResponse: outcomeUnknown, rejected: outcomeUnknown }
  const { serverSet: renamed } = await updateObject(connection, target, id, { name, modified }, failures)
  if (typeof renamed?.name !== 'string') return
  // The mail server adds a number like " (2)" without encoding it, even to an encoded name.
  const numbered = await nameToStore(files, decodeFileName(renamed.name))
  if (numbered !== renamed.name) await updateObject(connection, target, id, { name: numbered, modified }, failures)
}
