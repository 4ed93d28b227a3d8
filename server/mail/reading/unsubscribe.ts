import { request } from 'node:https'
import { isNonEmptyString } from '../../../shared/lib/json.ts'
import { hasControlCharacters } from '../../../shared/lib/plain-text.ts'
import type { UnsubscribeOptions } from '../../../shared/mail/unsubscribe.ts'
import type { HostAddress } from '../../http/host-lookup.ts'
import { type InternetTransport, pinnedLookup, resolvePublicAddresses } from '../../http/internet-transport.ts'
import { USER_AGENT } from '../../jmap/protocol.ts'
import { Failure } from '../../lib/failure.ts'

export const UNSUBSCRIBE_HEADERS = ['header:List-Unsubscribe:asURLs', 'header:List-Unsubscribe-Post:asText'] as const

const ONE_CLICK = 'List-Unsubscribe=One-Click'
const MOST_URLS = 8
const LONGEST_URL = 4096
const DEADLINE = 15_000
const MOST_ANSWER_BYTES = 65_536

/** How a message lets its reader leave the list; the address for one click stays on the server. */
export function unsubscribeOptions(email: object): UnsubscribeOptions | undefined {
  const { web, mailto, oneClick } = methods(email)
  if (!web && !mailto) return undefined
  return {
    oneClick,
    ...(web && { host: web.hostname }),
    ...(web && !oneClick && { web: web.href }),
    ...(mailto && { mailto: mailto.href }),
  }
}

/** Sends the one request that the message offers (RFC 8058), to a public host only. */
export async function oneClickUnsubscribe(
  email: object,
  transport: Partial<InternetTransport> = {},
): Promise<{ status: 'requested'; host: string }> {
  const { web, oneClick } = methods(email)
  if (!web || !oneClick)
    throw new Failure(422, 'UNSUBSCRIBE_UNAVAILABLE', 'This message does not offer one-click unsubscribe.')
  const signal = AbortSignal.any([AbortSignal.timeout(DEADLINE), ...(transport.signal ? [transport.signal] : [])])
  try {
    const addresses = await resolvePublicAddresses(web, transport.lookup, signal)
    if (!addresses)
      throw new Failure(
        422,
        'UNSUBSCRIBE_BLOCKED',
        'The unsubscribe address is blocked or points to a private network.',
      )
    const status = await post(web, addresses, transport.request ?? request, signal)
    if (status >= 200 && status <= 299) return { status: 'requested', host: web.hostname }
  } catch (error) {
    if (error instanceof Failure) throw error
    if (signal.aborted)
      throw new Failure(503, 'UNSUBSCRIBE_TIMEOUT', 'The sender did not respond in time. Nothing else was sent.')
    throw new Failure(503, 'UNSUBSCRIBE_UNREACHABLE', 'The sender’s unsubscribe service could not be reached securely.')
  }
  throw new Failure(
    502,
    'UNSUBSCRIBE_REJECTED',
    'The sender did not accept the unsubscribe request. Try their unsubscribe page instead.',
  )
}

function methods(email: object): { web?: URL; mailto?: URL; oneClick: boolean } {
  const headers = email as Partial<Record<(typeof UNSUBSCRIBE_HEADERS)[number], unknown>>
  const listed = headers['header:List-Unsubscribe:asURLs']
  const urls: unknown[] = Array.isArray(listed) ? listed.slice(0, MOST_URLS) : []
  const web = firstOf(urls, webUrl)
  const post = headers['header:List-Unsubscribe-Post:asText']
  const asked = typeof post === 'string' && post.trim().toLowerCase() === ONE_CLICK.toLowerCase()
  return { web, mailto: firstOf(urls, mailtoUrl), oneClick: web !== undefined && asked }
}

function firstOf(urls: unknown[], accept: (url: string) => URL | undefined): URL | undefined {
  for (const url of urls) {
    const accepted = isNonEmptyString(url, LONGEST_URL) ? accept(url) : undefined
    if (accepted) return accepted
  }
  return undefined
}

function webUrl(value: string): URL | undefined {
  // A URL with a control character was made to be misread.
  const url = value.includes(' ') || hasControlCharacters(value) ? null : URL.parse(value)
  return url?.protocol === 'https:' && url.hostname && !url.username && !url.password ? url : undefined
}

function mailtoUrl(value: string): URL | undefined {
  const url = !/^mailto:/i.test(value) || hasControlCharacters(value) ? null : URL.parse(value)
  try {
    return url && /^[^@\s]+@[^@\s]+$/.test(decodeURIComponent(url.pathname)) ? url : undefined
  } catch {
    return undefined
  }
}

/** Gives the status as soon as it is there; the name is not resolved again, so the checked addresses hold. */
function post(
  url: URL,
  addresses: HostAddress[],
  send: InternetTransport['request'],
  signal: AbortSignal,
): Promise<number> {
  return new Promise((resolve, reject) => {
    const headers = {
      'content-type': 'application/x-www-form-urlencoded',
      'content-length': ONE_CLICK.length,
      'user-agent': USER_AGENT,
      'accept-encoding': 'identity',
    }
    const outgoing = send(
      url,
      { method: 'POST', headers, lookup: pinnedLookup(addresses), agent: false, signal },
      (answer) => {
        let size = 0
        answer.on('data', (chunk: Buffer) => {
          size += chunk.length
          if (size > MOST_ANSWER_BYTES) outgoing.destroy()
        })
        answer.on('error', () => {})
        resolve(answer.statusCode ?? 0)
      },
    )
    outgoing.on('error', reject)
    // Without an error when the host answers with another protocol.
    outgoing.on('close', () => reject(new Error('The host gave no answer.')))
    outgoing.end(ONE_CLICK)
  })
}
