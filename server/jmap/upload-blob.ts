/*
 * Uploads bytes from memory in a single POST that waits its turn in the connection's request
 * queue, then compares the server's receipt with what was sent.
 */
import { isObject } from '../../shared/lib/json.ts'
import { transferTimeout } from '../../shared/lib/transfer-time.ts'
import type { JmapConnection } from './connection.ts'
import { isId } from './ids.ts'
import { fetchJson, REQUEST_TIMEOUT_MS } from './protocol.ts'
import { queueRequest } from './request-queue.ts'
import { fillTemplate } from './url-template.ts'

export interface Upload {
  accountId: string
  type: string
  bytes: Buffer<ArrayBuffer>
  /** For an upload URL with an unknown variable. */
  urlErrorMessage?: string
}

/**
 * Uploads a small file. For larger ones use `sendBlob`. Returns undefined unless the server confirms the complete file.
 */
export async function uploadBlob(
  connection: JmapConnection,
  { accountId, type, bytes, urlErrorMessage = 'The upload endpoint is not supported.' }: Upload,
): Promise<{ blobId: string; type: unknown } | undefined> {
  const { server, session, fetcher } = connection
  const url = fillTemplate(session.uploadUrl ?? '', { accountId }, urlErrorMessage)
  const timeout = transferTimeout(bytes.length, REQUEST_TIMEOUT_MS)
  // The authorization comes from the queue when the request is sent, so the headers can't be
  // prepared earlier.
  const receipt = await queueRequest(connection, (authorization) => {
    const headers = { authorization, 'content-type': type }
    return fetchJson(server, url, { method: 'POST', headers, body: bytes }, fetcher, { timeout })
  })
  // The receipt has to name the same account and the full size: 900 for 1000 sent bytes gives
  // undefined. Failures of the request itself are thrown, so callers have to handle both.
  const isComplete = isObject(receipt) && receipt.accountId === accountId && receipt.size === bytes.length
  return isComplete && isId(receipt.blobId) ? { blobId: receipt.blobId, type: receipt.type } : undefined
}
