import type { IncomingMessage } from 'node:http'
import { request } from 'node:https'
import { type OutsideTransport, pinnedTo } from '../../http/outside-transport.ts'
import { isPublicHostName } from '../providers/host-names.ts'
import { guardedAddress } from '../sockets/host-guard.ts'
import { LONGEST_DOCUMENT } from './autoconfig.ts'

const FETCH_TIMEOUT = 5000

interface SmallFetch {
  lookup?: OutsideTransport['lookup']
  send?: OutsideTransport['request']
  timeout?: number
  limit?: number
}

/** A short text from a host that anybody may have named; nothing when there is any doubt. */
export async function fetchSmall(address: string, options: SmallFetch = {}): Promise<string | undefined> {
  const { timeout = FETCH_TIMEOUT, limit = LONGEST_DOCUMENT } = options
  const url = URL.parse(address)
  if (url?.protocol !== 'https:' || url.port || url.username || url.password) return undefined
  if (!isPublicHostName(url.hostname)) return undefined
  const signal = AbortSignal.timeout(timeout)
  try {
    const answer = await ask(url, options, signal)
    try {
      if (answer.statusCode !== 200 || Number(answer.headers['content-length'] ?? 0) > limit) return undefined
      return await textOf(answer, limit)
    } finally {
      answer.destroy()
    }
  } catch {
    return undefined
  }
}

async function ask(url: URL, { lookup, send = request }: SmallFetch, signal: AbortSignal): Promise<IncomingMessage> {
  const address = await guardedAddress(url.hostname, { allowPrivate: false }, lookup)
  const headers = { accept: 'application/xml, text/xml', 'user-agent': 'Tavro' }
  const pinned = pinnedTo([{ address, family: address.includes(':') ? 6 : 4 }])
  return new Promise((resolve, reject) => {
    send(
      `https://${url.hostname}${url.pathname}`,
      { headers, lookup: pinned, agent: false, minVersion: 'TLSv1.2', signal },
      resolve,
    )
      .on('error', reject)
      .on('close', () => reject(new Error('The host gave no answer.')))
      .end()
  })
}

async function textOf(answer: IncomingMessage, limit: number): Promise<string | undefined> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of answer as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > limit) return undefined
    chunks.push(chunk)
  }
  return Buffer.concat(chunks).toString()
}
