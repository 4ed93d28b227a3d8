import type { JmapConnection } from './connection.ts'
import { type ByteLimits, fetchBytes } from './protocol.ts'
import { inServerTurn } from './server-turns.ts'
import { type BlobAddress, blobUrl } from './url-template.ts'

/** The bytes of a small file, read whole. */
export function downloadBlob(connection: JmapConnection, blob: BlobAddress, limits: ByteLimits): Promise<Buffer> {
  const { server, session, fetcher } = connection
  const url = blobUrl(session, blob)
  return inServerTurn(connection, (authorization) =>
    fetchBytes(server, url, { headers: { authorization } }, fetcher, limits),
  )
}
