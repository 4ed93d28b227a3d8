import { batches } from '../jmap/ids.ts'
import { maxObjectsPerCall } from '../jmap/limits.ts'
import { isIdList } from '../jmap/responses.ts'
import { Failure } from '../lib/failure.ts'
import { type FileNode, fileKind } from './file-node.ts'
import type { FilesJmap } from './files-jmap.ts'

/** Another program may copy many files into the account in the meantime. */
const MAX_CHANGES = 5000

/**
 * Returns everything that was created in an account since a state, or undefined if the server can't tell. If the
 * response to a write was lost, this shows whether it succeeded.
 */
export async function readCreatedSince(files: FilesJmap, state: string): Promise<FileNode[] | undefined> {
  const createdIds = await readIdsCreatedSince(files, state)
  const nodes = createdIds && (await readNodes(files, createdIds))
  return nodes?.length === createdIds?.length ? nodes : undefined
}

export async function readIdsCreatedSince(files: FilesJmap, state: string): Promise<string[] | undefined> {
  const args = { sinceState: state, maxChanges: MAX_CHANGES }
  const changes = await files.call('FileNode/changes', args).catch((error: unknown) => {
    if (error instanceof Failure && error.code === 'FILES_FAILED') return { created: undefined }
    throw error
  })
  const { created, hasMoreChanges } = changes as { created: unknown; hasMoreChanges?: unknown }
  return isIdList(created) && !hasMoreChanges ? created : undefined
}

/** Skips nodes that no longer exist. */
export async function readNodes(files: FilesJmap, ids: string[]): Promise<FileNode[]> {
  const nodes = await Promise.all(
    batches(ids, maxObjectsPerCall(files.connection)).map(async (batch) => {
      const { tree } = await files.get(batch)
      return batch.flatMap((id) => tree.find(id) ?? [])
    }),
  )
  return nodes.flat()
}

/** Whether a folder was created since a state and is empty. An older one may belong to somebody else. */
export async function isNewEmptyFolder(files: FilesJmap, node: FileNode, state: string): Promise<boolean> {
  const [created, { ids }] = await Promise.all([
    readCreatedSince(files, state),
    files.call('FileNode/query', { filter: { parentId: node.id }, limit: 1 }),
  ])
  const isNew = fileKind(node) === 'folder' && created?.some(({ id }) => id === node.id) === true
  return isNew && Array.isArray(ids) && ids.length === 0
}
