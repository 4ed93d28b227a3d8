import { isIdList } from '../jmap/answers.ts'
import { Failure } from '../jmap/failure.ts'
import { mostObjects } from '../jmap/limits.ts'
import type { FileNode } from './file-node.ts'
import type { FilesJmap } from './files-jmap.ts'

/**
 * What was created in an account since a state: it tells what a write with a lost answer has done, whatever others save
 * meanwhile. Gives nothing where that is not clear.
 */
export async function createdSince(files: FilesJmap, state: string): Promise<FileNode[] | undefined> {
  const changes = await files.call('FileNode/changes', { sinceState: state }).catch((error: unknown) => {
    if (error instanceof Failure && error.code === 'FILES_FAILED') return { created: undefined }
    throw error
  })
  const { created, hasMoreChanges } = changes as { created: unknown; hasMoreChanges?: unknown }
  if (!isIdList(created) || hasMoreChanges || created.length > mostObjects(files.connection)) return undefined
  if (created.length === 0) return []
  const { tree } = await files.get(created)
  const nodes = created.map((id) => tree.find(id))
  return nodes.every((node) => node !== undefined) ? nodes : undefined
}
