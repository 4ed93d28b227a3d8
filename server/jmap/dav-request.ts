import { transferTimeout } from '../../shared/lib/transfer-time.ts'
import type { JmapConnection } from './connection.ts'
import { asksTooMuchAtOnce, Crowded, REQUEST_TIMEOUT, trustedUrl, USER_AGENT } from './protocol.ts'
import { inServerTurn } from './server-turns.ts'

export interface DavRequest {
  headers?: Record<string, string>
  body?: string | Buffer<ArrayBuffer>
  /** In milliseconds. */
  timeout?: number
}

/** Asks the same server over WebDAV, which some of it takes that JMAP knows nothing of. */
export async function davRequest(
  connection: JmapConnection,
  method: string,
  path: string,
  { headers, body, timeout }: DavRequest = {},
): Promise<Response> {
  const { server, fetcher } = connection
  const url = trustedUrl(server, path, new URL(server.sessionUrl).origin)
  return inServerTurn(connection, async (authorization) => {
    const sent = { authorization, 'user-agent': USER_AGENT, ...headers }
    const signal = AbortSignal.timeout(timeout ?? transferTimeout(body?.length ?? 0, REQUEST_TIMEOUT))
    const response = await fetcher(url, { method, headers: sent, body, redirect: 'manual', signal })
    if (response.status === 400 && (await asksTooMuchAtOnce(response.clone()))) throw new Crowded()
    return response
  })
}
