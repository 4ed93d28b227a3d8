import { createHash } from 'node:crypto'
import { pipeline } from 'node:stream/promises'
import { isWholeNumber } from '../../../shared/lib/json.ts'
import { objectIn } from '../../jmap/responses.ts'
import { openBlob } from '../../jmap/blobs.ts'
import { BLOB } from '../../jmap/capabilities.ts'
import { Failure } from '../../lib/failure.ts'
import type { FileNode } from '../file-node.ts'
import { type FilesJmap, invalidFiles } from '../files-jmap.ts'

/** SHA-256 of a file's present bytes, in hexadecimal. Mail servers tell it of the user's own files; others are read. */
export async function contentHash(files: FilesJmap, { blobId, size }: FileNode, signal?: AbortSignal): Promise<string> {
  if (typeof blobId !== 'string' || !isWholeNumber(size)) throw invalidFiles('The server returned invalid file details.')
  const told = tellsHashes(files) ? await toldHash(files, blobId) : undefined
  if (told) return told
  const hash = createHash('sha256')
  const blob = { accountId: files.account.id, blobId, name: 'File', size }
  const { stream, cancel } = await openBlob(files.connection, blob, { signal })
  try {
    await pipeline(stream, hash)
  } finally {
    cancel()
  }
  return hash.digest('hex')
}

function tellsHashes({ account, connection }: FilesJmap): boolean {
  const digests = connection.session.accountCapabilities[account.id]?.[BLOB] as
    | { supportedDigestAlgorithms?: unknown }
    | undefined
  const algorithms = digests?.supportedDigestAlgorithms
  return account.personal && Array.isArray(algorithms) && algorithms.includes('sha-256')
}

async function toldHash(files: FilesJmap, blobId: string): Promise<string | undefined> {
  try {
    const answer = await files.call('Blob/get', { ids: [blobId], properties: ['digest:sha-256'] })
    const digest = objectIn(answer, blobId)?.['digest:sha-256']
    return typeof digest === 'string' ? Buffer.from(digest, 'base64').toString('hex') : undefined
  } catch (error) {
    if (error instanceof Failure && error.status === 401) throw error
    return undefined
  }
}
