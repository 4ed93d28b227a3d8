import type { FileCollection, FileItem } from '../../../shared/files/files.ts'
import { listOf } from '../../../shared/lib/record.ts'
import { batches, isId } from '../../jmap/ids.ts'
import { maxObjectsPerCall } from '../../jmap/limits.ts'
import { Failure } from '../../lib/failure.ts'
import { type FilesJmap, filesChanged } from '../files-jmap.ts'

const isSelection = listOf(isId, 200)

/** One item as it is now. */
export async function inspectFile(files: FilesJmap, id: unknown): Promise<{ node: FileItem }> {
  if (!isId(id)) throw new Failure(400, 'INVALID_FILE', 'Choose a file or folder.')
  const { tree } = await files.get([id])
  const node = tree.find(id)
  if (!node) throw new Failure(404, 'FILE_NOT_FOUND', 'This item was removed or is no longer shared with you.')
  return { node: tree.item(node) }
}

/** Items that the user has chosen or kept, wherever they lie now. */
export async function chosenFiles(files: FilesJmap, ids: unknown): Promise<FileCollection> {
  if (!isSelection(ids) || new Set(ids).size < ids.length)
    throw new Failure(400, 'INVALID_FILE_SELECTION', 'Choose up to 200 different saved files.')
  const read = await Promise.all(
    batches(ids, maxObjectsPerCall(files.connection)).map(async (batch) => ({ batch, ...(await files.get(batch)) })),
  )
  const collection: FileCollection = {
    items: [],
    unavailable: [],
    writable: files.writable,
    uploadLimit: files.uploadLimit,
  }
  for (const { batch, tree, missing } of read)
    for (const id of batch) {
      const node = tree.find(id)
      // The page forgets what is gone, so an answer that leaves something out must not pass for that.
      if (!node && !missing.includes(id)) throw filesChanged()
      // It keeps no other from being shown, and as it is still there the page must not forget it.
      if (node && tree.isStranded(node)) continue
      const item = node && tree.item(node)
      if (!item?.rights.mayRead) collection.unavailable.push(id)
      else collection.items.push({ ...item, ancestorIds: tree.ancestors(node!).map((folder) => folder.id) })
    }
  return collection
}
