import { isIdList } from '../jmap/responses.ts'
import { batches } from '../jmap/ids.ts'
import { maxObjectsPerCall } from '../jmap/limits.ts'
import { Failure } from '../lib/failure.ts'
import { type FileNode, fileKind } from './file-node.ts'
import type { FilesJmap } from './files-jmap.ts'

/** So much another program may have copied into the account meanwhile. */
const MOST_CHANGES = 5000

/**
 * What was created in an account since a state: it tells what a write with a lost answer has done, whatever others save
 * meanwhile. Gives nothing where that is not clear.
 */
export async function createdSince(files: FilesJmap, state: string): Promise<FileNode[] | undefined> {
  const created = await idsCreatedSince(files, state)
  const nodes = created && (await nodesOf(files, created))
  return nodes?.length === created?.length ? nodes : undefined
}

export async function idsCreatedSince(files: FilesJmap, state: string): Promise<string[] | undefined> {
  const args = { sinceState: state, maxChanges: MOST_CHANGES }
  const changes = await files.call('FileNode/changes', args).catch((error: unknown) => {
    if (error instanceof Failure && error.code === 'FILES_FAILED') return { created: undefined }
    throw error
  })
  const { created, hasMoreChanges } = changes as { created: unknown; hasMoreChanges?: unknown }
  return isIdList(created) && !hasMoreChanges ? created : undefined
}

/** Those that are still there. */
export async function nodesOf(files: FilesJmap, ids: string[]): Promise<FileNode[]> {
  const read = await Promise.all(
    batches(ids, maxObjectsPerCall(files.connection)).map(async (batch) => {
      const { tree } = await files.get(batch)
      return batch.flatMap((id) => tree.find(id) ?? [])
    }),
  )
  return read.flat()
}

/** Whether a folder was made since a state and has nothing in it. One that was there before may be somebody else's. */
export async function isFreshFolder(files: FilesJmap, node: FileNode, state: string): Promise<boolean> {
  const [created, { ids }] = await Promise.all([
    createdSince(files, state),
    files.call('FileNode/query', { filter: { parentId: node.id }, limit: 1 }),
  ])
  const isNew = fileKind(node) === 'folder' && created?.some(({ id }) => id === node.id) === true
  return isNew && Array.isArray(ids) && ids.length === 0
}
