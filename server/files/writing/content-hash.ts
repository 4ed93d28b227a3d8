/*
 * Gets a file's hash by the cheaper route first: it asks the mail server for a digest, and streams
 * the contents through a local hash only if that gives none. Both routes end in lower-case
 * hexadecimal, so their results can be compared.
 */
import { createHash } from 'node:crypto'
import { pipeline } from 'node:stream/promises'
import { isWholeNumber } from '../../../shared/lib/json.ts'
import { openBlob } from '../../jmap/blobs.ts'
import { BLOB } from '../../jmap/capabilities.ts'
import { objectIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import type { FileNode } from '../file-node.ts'
import { type FilesJmap, invalidFiles } from '../files-jmap.ts'

/**
 * Returns the SHA-256 hash of a file's current contents, in hexadecimal. The mail server reports it for the user's own
 * files. Other files are downloaded.
 */
export async function contentHash(files: FilesJmap, { blobId, size }: FileNode, signal?: AbortSignal): Promise<string> {
  if (typeof blobId !== 'string' || !isWholeNumber(size))
    throw invalidFiles('The server returned invalid file details.')
  const reportedHash = canReportHashes(files) ? await readReportedHash(files, blobId) : undefined
  // An empty digest counts as none too, so the file is downloaded.
  if (reportedHash) return reportedHash
  const hash = createHash('sha256')
  const blob = { accountId: files.account.id, blobId, name: 'File', size }
  const { stream, cancel } = await openBlob(files.connection, blob, { signal })
  try {
    await pipeline(stream, hash)
  } finally {
    // Runs also when the download fails or is aborted.
    cancel()
  }
  return hash.digest('hex')
}

/**
 * A missing or malformed capability counts as no support, which leads to the download.
 */
function canReportHashes({ account, connection }: FilesJmap): boolean {
  const capability = connection.session.accountCapabilities[account.id]?.[BLOB] as
    | { supportedDigestAlgorithms?: unknown }
    | undefined
  const algorithms = capability?.supportedDigestAlgorithms
  return account.personal && Array.isArray(algorithms) && algorithms.includes('sha-256')
}

async function readReportedHash(files: FilesJmap, blobId: string): Promise<string | undefined> {
  try {
    const response = await files.call('Blob/get', { ids: [blobId], properties: ['digest:sha-256'] })
    const digest = objectIn(response, blobId)?.['digest:sha-256']
    // The digest arrives in base64, so it is re-encoded: `q80=` becomes `abcd`.
    return typeof digest === 'string' ? Buffer.from(digest, 'base64').toString('hex') : undefined
  } catch (error) {
    // Only a 401 is passed on. After any other failure, `contentHash` can still download the file.
    if (error instanceof Failure && error.status === 401) throw error
    return undefined
  }
}
