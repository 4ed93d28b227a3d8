import type { Readable } from 'node:stream'
import { object } from '../../shared/lib/json.ts'
import { type BlobDownload, openFileDownload, streamFileUpload } from './blob-streams.ts'
import type { JmapConnection } from './connection.ts'
import type { ByteRange } from './download-ranges.ts'
import { isId } from './ids.ts'
import { inServerTurn, inUploadTurn } from './server-turns.ts'
import { type BlobAddress, blobUrl, fillTemplate } from './url-template.ts'

export interface StoredBlob extends Omit<BlobAddress, 'type'> {
  /** In bytes, as the mail server told it. */
  size: number
}

/** Opens a file of any size, or a range of it, for reading. Its first bytes are there when this returns. */
export function openBlob(
  connection: JmapConnection,
  { size, ...address }: StoredBlob,
  options: { signal?: AbortSignal; range?: ByteRange } = {},
): Promise<BlobDownload> {
  const { server, session, fetcher } = connection
  const url = blobUrl(session, { ...address, type: 'application/octet-stream' })
  return inServerTurn(connection, (authorization) =>
    openFileDownload(server, url, { ...options, authorization, size }, fetcher),
  )
}

interface SentBlob {
  accountId: string
  type: string
  /** In bytes, as its sender has declared it. */
  size: number
  content: Readable
}

interface SendOptions {
  /** Most bytes that the mail server takes. */
  limit: number
  signal?: AbortSignal
  /** Tells that the mail server wants something unknown in its upload address. */
  complaint: string
}

/** Passes a file of any size on while it comes in; gives nothing when the mail server does not confirm all of it. */
export async function sendBlob(
  connection: JmapConnection,
  { accountId, type, size, content }: SentBlob,
  { complaint, ...options }: SendOptions,
): Promise<{ blobId: string; sha256: string } | undefined> {
  const { server, session, fetcher } = connection
  const url = fillTemplate(session.uploadUrl ?? '', { accountId }, complaint)
  const { result, hash } = await inUploadTurn(connection, (authorization) =>
    streamFileUpload(server, url, content, { ...options, authorization, size, mediaType: type }, fetcher),
  )
  const isWhole = object(result) && result.accountId === accountId && result.size === size
  return isWhole && isId(result.blobId) ? { blobId: result.blobId, sha256: hash } : undefined
}
