/*
 * Sends a WebDAV request through the request queue of a connection, to a path resolved against the
 * origin of the session URL. Responses are returned whatever their status, except a 400 that
 * reports the concurrency limit, which is thrown inside the queued callback.
 */
import { transferTimeout } from '../../shared/lib/transfer-time.ts'
import type { JmapConnection } from './connection.ts'
import { ConcurrencyLimitError, isConcurrencyLimit, REQUEST_TIMEOUT_MS, trustedUrl, USER_AGENT } from './protocol.ts'
import { queueDavRequest } from './request-queue.ts'

export interface DavRequest {
  headers?: Record<string, string>
  body?: string | Buffer<ArrayBuffer>
  /** In milliseconds. */
  timeout?: number
}

/** Sends a WebDAV request to the mail server, for what its JMAP can't do. */
export async function sendDavRequest(
  connection: JmapConnection,
  method: string,
  path: string,
  { headers, body, timeout }: DavRequest = {},
): Promise<Response> {
  const { server, fetcher } = connection
  const url = trustedUrl(server, path, new URL(server.sessionUrl).origin)
  return queueDavRequest(connection, async (authorization) => {
    const allHeaders = { authorization, 'user-agent': USER_AGENT, ...headers }
    // Created in the callback, so the time limit starts when the request is sent, not when it is
    // queued.
    const signal = AbortSignal.timeout(timeout ?? transferTimeout(body?.length ?? 0, REQUEST_TIMEOUT_MS))
    const response = await fetcher(url, { method, headers: allHeaders, body, redirect: 'manual', signal })
    // Checks a clone, since a body can be read only once and the caller may need it.
    if (response.status === 400 && (await isConcurrencyLimit(response.clone()))) throw new ConcurrencyLimitError()
    return response
  })
}
