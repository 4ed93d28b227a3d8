/*
 * Turns a file id and the revision that the user saw into contents that can be sent. The item is
 * read again on each request, so an outdated revision fails before any blob is opened. Opening
 * relies on the lookup for every check of the id, revision and rights.
 */
import type { OpenDownload } from '../../http/send-download.ts'
import { attachmentName } from '../../jmap/attachment-name.ts'
import { openBlob, type StoredBlob } from '../../jmap/blobs.ts'
import { downloadRange, type RangeHeaders } from '../../jmap/download-ranges.ts'
import { isId } from '../../jmap/ids.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision } from '../../lib/revision.ts'
import { type FilesJmap, filesChanged } from '../files-jmap.ts'

/** Finds the contents of a file, unless it has changed since the user saw it. */
export async function downloadInfo(files: FilesJmap, id: unknown, revision: unknown): Promise<StoredBlob> {
  if (!isId(id) || !isRevision(revision))
    throw new Failure(400, 'INVALID_FILE', 'Choose a file from the current folder.')
  const { tree } = await files.get([id])
  const node = tree.find(id)
  if (!node) throw new Failure(404, 'FILE_NOT_FOUND', 'This file was removed or is no longer shared with you.')
  const item = tree.item(node)
  // This comes before the checks below, so an item that has changed is reported as changed,
  // whatever else would rule it out.
  if (item.revision !== revision) throw filesChanged()
  if (item.kind !== 'file') throw new Failure(400, 'NOT_A_FILE', 'Only regular files can be downloaded.')
  // Only a size of null is refused, so an empty file with size 0 passes.
  if (!item.downloadable || !isId(node.blobId) || item.size === null)
    throw new Failure(403, 'FILE_PERMISSION', 'This file cannot be downloaded with this connection.')
  return { accountId: files.account.id, blobId: node.blobId, name: attachmentName(item.name), size: item.size }
}

/** Opens a file, or only a range of it if the request headers ask for that. */
export async function openFile(
  files: FilesJmap,
  { id, revision }: { id: unknown; revision: unknown },
  signal?: AbortSignal,
  headers: RangeHeaders = {},
): Promise<OpenDownload & { size: number }> {
  const blob = await downloadInfo(files, id, revision)
  const range = downloadRange(headers, blob.size, String(revision))
  const download = await openBlob(files.connection, blob, { signal, range })
  // The size is that of the whole file, even if only a range was opened.
  return { ...download, name: blob.name, size: blob.size, etag: `"${revision}"` }
}
