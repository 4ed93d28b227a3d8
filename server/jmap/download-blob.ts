/*
 * Loads one blob into a Buffer: the URL comes from the session, and the fetch waits in the
 * connection's queue, which supplies the authorization value when it runs the callback.
 */
import type { JmapConnection } from './connection.ts'
import { fetchBytes, type RequestLimits } from './protocol.ts'
import { queueRequest } from './request-queue.ts'
import { type BlobAddress, blobUrl } from './url-template.ts'

/** Downloads a small file into memory. For larger ones use `openBlob`. */
export function downloadBlob(connection: JmapConnection, blob: BlobAddress, limits: RequestLimits): Promise<Buffer> {
  const { server, session, fetcher } = connection
  const url = blobUrl(session, blob)
  return queueRequest(connection, (authorization) =>
    fetchBytes(server, url, { headers: { authorization } }, fetcher, limits),
  )
}
