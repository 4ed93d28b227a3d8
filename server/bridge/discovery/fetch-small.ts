/*
 * Downloads a small text over HTTPS from a host that must be public. `fetchSmall` checks the
 * address, `sendRequest` resolves the host and connects to exactly the result, and `textOf` reads
 * the body up to a limit. An error in any of these steps ends as undefined.
 */
import type { IncomingMessage } from 'node:http'
import { request } from 'node:https'
import { type InternetTransport, pinnedLookup } from '../../http/internet-transport.ts'
import { isPublicHostName } from '../providers/host-names.ts'
import { resolveGuardedHost } from '../sockets/resolve-guarded-host.ts'
import { MAX_DOCUMENT_LENGTH } from './autoconfig.ts'

const FETCH_TIMEOUT = 5000

interface SmallFetch {
  lookup?: InternetTransport['lookup']
  send?: InternetTransport['request']
  timeout?: number
  limit?: number
}

/** Downloads a short text from a host that anybody may have specified. Returns undefined if anything is wrong. */
export async function fetchSmall(address: string, options: SmallFetch = {}): Promise<string | undefined> {
  const { timeout = FETCH_TIMEOUT, limit = MAX_DOCUMENT_LENGTH } = options
  const url = URL.parse(address)
  // `url.port` is empty for the default port, so an explicit `:443` is accepted while `:8443` is
  // not.
  if (url?.protocol !== 'https:' || url.port || url.username || url.password) return undefined
  if (!isPublicHostName(url.hostname)) return undefined
  const signal = AbortSignal.timeout(timeout)
  try {
    const response = await sendRequest(url, options, signal)
    try {
      // Redirects are not followed, so a 301 ends here. A missing length counts as 0, which is why
      // `textOf` counts the bytes again.
      if (response.statusCode !== 200 || Number(response.headers['content-length'] ?? 0) > limit) return undefined
      return await textOf(response, limit)
    } finally {
      response.destroy()
    }
  } catch {
    return undefined
  }
}

async function sendRequest(
  url: URL,
  { lookup, send = request }: SmallFetch,
  signal: AbortSignal,
): Promise<IncomingMessage> {
  const address = await resolveGuardedHost(url.hostname, { allowPrivate: false }, lookup)
  const headers = { accept: 'application/xml, text/xml', 'user-agent': 'Tavro' }
  // The connection uses the address that was just checked. A second lookup could return a
  // different one.
  const lookupPinned = pinnedLookup([{ address, family: address.includes(':') ? 6 : 4 }])
  return new Promise((resolve, reject) => {
    send(
      `https://${url.hostname}${url.pathname}`,
      { headers, lookup: lookupPinned, agent: false, minVersion: 'TLSv1.2', signal },
      resolve,
    )
      .on('error', reject)
      .on('close', () => reject(new Error('The host did not respond.')))
      .end()
  })
}

async function textOf(response: IncomingMessage, limit: number): Promise<string | undefined> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of response as AsyncIterable<Buffer>) {
    size += chunk.length
    // Leaving the loop early also ends the stream, so the rest is not read.
    if (size > limit) return undefined
    chunks.push(chunk)
  }
  return Buffer.concat(chunks).toString()
}
