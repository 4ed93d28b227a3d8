import { transferTimeout } from '../../shared/lib/transfer-time.ts'
import type { JmapConnection } from './connection.ts'
import { REQUEST_TIMEOUT, trustedUrl, USER_AGENT } from './protocol.ts'

export interface DavRequest {
  headers?: Record<string, string>
  body?: string | Buffer<ArrayBuffer>
  /** In milliseconds. */
  timeout?: number
}

/** Asks the same server over WebDAV, which some of it takes that JMAP knows nothing of. */
export async function davRequest(
  { server, authorization, fetcher }: JmapConnection,
  method: string,
  path: string,
  { headers, body, timeout }: DavRequest = {},
): Promise<Response> {
  const url = trustedUrl(server, path, new URL(server.sessionUrl).origin)
  const sent = { authorization: await authorization(), 'user-agent': USER_AGENT, ...headers }
  const signal = AbortSignal.timeout(timeout ?? transferTimeout(body?.length ?? 0, REQUEST_TIMEOUT))
  return fetcher(url, { method, headers: sent, body, redirect: 'manual', signal })
}
