import type { FileCollection, FileItem } from '../../../shared/files/files.ts'
import { listOf } from '../../../shared/lib/record.ts'
import { batches, isId } from '../../jmap/ids.ts'
import { maxObjectsPerCall } from '../../jmap/limits.ts'
import { Failure } from '../../lib/failure.ts'
import { type FilesJmap, filesChanged } from '../files-jmap.ts'

const isIdSelection = listOf(isId, 200)

/** Reads the current version of an item. */
export async function inspectFile(files: FilesJmap, id: unknown): Promise<{ node: FileItem }> {
  if (!isId(id)) throw new Failure(400, 'INVALID_FILE', 'Choose a file or folder.')
  const { tree } = await files.get([id])
  const node = tree.find(id)
  if (!node) throw new Failure(404, 'FILE_NOT_FOUND', 'This item was removed or is no longer shared with you.')
  return { node: tree.item(node) }
}

/** Reads items that the user has selected or saved, with the folders that contain them. */
export async function readFileCollection(files: FilesJmap, ids: unknown): Promise<FileCollection> {
  if (!isIdSelection(ids) || new Set(ids).size < ids.length)
    throw new Failure(400, 'INVALID_FILE_SELECTION', 'Choose up to 200 different saved files.')
  const batchResults = await Promise.all(
    batches(ids, maxObjectsPerCall(files.connection)).map(async (batch) => ({ batch, ...(await files.get(batch)) })),
  )
  const collection: FileCollection = {
    items: [],
    unavailable: [],
    writable: files.writable,
    uploadLimit: files.uploadLimit,
  }
  for (const { batch, tree, missingIds } of batchResults)
    for (const id of batch) {
      const node = tree.find(id)
      // The page removes unavailable items from its list. That must not happen only because the response is incomplete.
      if (!node && !missingIds.includes(id)) throw filesChanged()
      // The item still exists, so it isn't unavailable. But it must not prevent the others from being shown.
      if (node && tree.hasMissingAncestor(node)) continue
      const item = node && tree.item(node)
      if (!item?.rights.mayRead) collection.unavailable.push(id)
      else collection.items.push({ ...item, ancestorIds: tree.ancestors(node!).map((folder) => folder.id) })
    }
  return collection
}
