import type { Readable } from 'node:stream'
import { isObject } from '../../shared/lib/json.ts'
import type { JmapConnection } from './connection.ts'
import type { ByteRange } from './download-ranges.ts'
import { isId } from './ids.ts'
import { queueRequest, queueUpload } from './request-queue.ts'
import { type BlobDownload, openFileDownload } from './stream-download.ts'
import { streamFileUpload } from './stream-upload.ts'
import { type BlobAddress, blobUrl, fillTemplate } from './url-template.ts'

export interface StoredBlob extends Omit<BlobAddress, 'type'> {
  /** In bytes, as reported by the mail server. */
  size: number
}

/** Starts the download of a file of any size, or of a range of it. Its first bytes have arrived when this returns. */
export function openBlob(
  connection: JmapConnection,
  { size, ...address }: StoredBlob,
  options: { signal?: AbortSignal; range?: ByteRange } = {},
): Promise<BlobDownload> {
  const { server, session, fetcher } = connection
  const url = blobUrl(session, { ...address, type: 'application/octet-stream' })
  return queueRequest(connection, (authorization) =>
    openFileDownload(server, url, { ...options, authorization, size }, fetcher),
  )
}

interface BlobContent {
  accountId: string
  type: string
  /** In bytes, as declared by the client. */
  size: number
  content: Readable
}

interface SendOptions {
  /** The largest file that the mail server accepts, in bytes. */
  limit: number
  signal?: AbortSignal
  /** For an upload URL with an unknown variable. */
  urlErrorMessage: string
}

/** Streams a file of any size to the mail server. Returns undefined unless the server confirms the complete file. */
export async function sendBlob(
  connection: JmapConnection,
  { accountId, type, size, content }: BlobContent,
  { urlErrorMessage, ...options }: SendOptions,
): Promise<{ blobId: string; sha256: string } | undefined> {
  const { server, session, fetcher } = connection
  const url = fillTemplate(session.uploadUrl ?? '', { accountId }, urlErrorMessage)
  const { result, hash } = await queueUpload(connection, (authorization) =>
    streamFileUpload(server, url, content, { ...options, authorization, size, mediaType: type }, fetcher),
  )
  const isComplete = isObject(result) && result.accountId === accountId && result.size === size
  return isComplete && isId(result.blobId) ? { blobId: result.blobId, sha256: hash } : undefined
}
