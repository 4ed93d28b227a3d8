import { object } from '../../shared/lib/json.ts'
import { transferTimeout } from '../../shared/lib/transfer-time.ts'
import type { JmapConnection } from './connection.ts'
import { isId } from './ids.ts'
import { fetchJson, REQUEST_TIMEOUT } from './protocol.ts'
import { inServerTurn } from './server-turns.ts'

export interface Upload {
  accountId: string
  type: string
  bytes: Buffer<ArrayBuffer>
}

/** Hands a file to the mail server; gives nothing when that does not confirm all of it. */
export async function uploadBlob(
  connection: JmapConnection,
  url: string,
  { accountId, type, bytes }: Upload,
): Promise<{ blobId: string; type: unknown } | undefined> {
  const { server, fetcher } = connection
  const timeout = transferTimeout(bytes.length, REQUEST_TIMEOUT)
  const receipt = await inServerTurn(connection, (authorization) => {
    const headers = { authorization, 'content-type': type }
    return fetchJson(server, url, { method: 'POST', headers, body: bytes }, fetcher, { timeout })
  })
  const isWhole = object(receipt) && receipt.accountId === accountId && receipt.size === bytes.length
  return isWhole && isId(receipt.blobId) ? { blobId: receipt.blobId, type: receipt.type } : undefined
}
