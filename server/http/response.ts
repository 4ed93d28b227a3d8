import type { ServerResponse } from 'node:http'
import { finished } from 'node:stream/promises'
import { gzip, gzipSync } from 'node:zlib'
import { currentUser } from '../lib/concurrency.ts'
import { acceptsCoding } from './compression.ts'
import { trackPendingResponse } from './pending-responses.ts'

/** Smaller responses are not compressed. */
const MIN_COMPRESSED_SIZE = 1000
/** Up to this size, starting another thread takes longer than the compression itself. */
const MAX_SYNC_SIZE = 32_768
const FAST_COMPRESSION = { level: 1 }
/** Connections that are idle for this long are closed. */
export const IDLE_TIMEOUT_MS = 30_000
/** How long the client may continue to send a request that was already rejected. */
const DRAIN_TIMEOUT_MS = 30_000

/** Responds with JSON, compressed if the client supports it. */
export function json(response: ServerResponse, status: number, value: unknown): void {
  const text = Buffer.from(JSON.stringify(value))
  const user = currentUser()
  if (user) trackPendingResponse(response, text.length, user)
  const headers = { 'content-type': 'application/json; charset=utf-8', vary: 'accept-encoding' }
  if (text.length < MIN_COMPRESSED_SIZE || !acceptsCoding(response.req, 'gzip')) {
    response.writeHead(status, { ...headers, 'content-length': text.length }).end(text)
    return
  }
  const send = (body: Buffer, encoding?: Record<string, string>) =>
    response.writeHead(status, { ...headers, ...encoding, 'content-length': body.length }).end(body)
  const compressed = { 'content-encoding': 'gzip' }
  if (text.length <= MAX_SYNC_SIZE) send(gzipSync(text, FAST_COMPRESSION), compressed)
  else gzip(text, FAST_COMPRESSION, (error, body) => (error ? send(text) : send(body, compressed)))
}

/** Returns a signal that is aborted when the browser closes the connection before the response is complete. */
export function disconnectSignal(response: ServerResponse): AbortSignal {
  const controller = new AbortController()
  const close = () => {
    if (!response.writableFinished) controller.abort()
  }
  // If the connection is already closed, there is no further "close" event.
  if (response.destroyed) close()
  else response.once('close', close)
  return controller.signal
}

/**
 * Responds with an error, possibly before the request has arrived completely. The rest of it is received and discarded
 * before the connection is closed. Otherwise the client might not get the response, especially behind a proxy.
 */
export async function sendError(response: ServerResponse, status: number, value: unknown): Promise<void> {
  const { req: request } = response
  const { complete, headers } = request
  // For a request without a body, `complete` is still false at this point.
  if (complete || !(headers['content-length'] || headers['transfer-encoding'])) return json(response, status, value)
  const text = Buffer.from(JSON.stringify(value))
  const type = 'application/json; charset=utf-8'
  response.writeHead(status, { 'content-type': type, 'content-length': text.length, connection: 'close' }).write(text)
  await finished(request.resume(), { signal: AbortSignal.timeout(DRAIN_TIMEOUT_MS) }).catch(() => {})
  response.end()
}

/** Closes the connection if the client stops reading. Pauses in what is sent to it don't matter. */
export function closeWhenStalled(response: ServerResponse): void {
  response.setTimeout(IDLE_TIMEOUT_MS, () => {
    if (response.writableNeedDrain) response.destroy()
  })
}
