/*
 * Reads two headers of a message to tell how a user can leave a mailing list, and sends the
 * one-click request itself. `unsubscribeOptions` and `oneClickUnsubscribe` both go through
 * `parseHeaders`, so what is offered and what is sent rest on the same checks. For sending, the
 * host is resolved first, and the connection then uses only the addresses found. Errors on the way
 * become a `Failure` whose code tells a blocked host, a timeout, an unreachable host and a refusal
 * apart.
 */
import { request } from 'node:https'
import { isNonEmptyString } from '../../../shared/lib/json.ts'
import { hasControlCharacters } from '../../../shared/lib/plain-text.ts'
import type { UnsubscribeOptions } from '../../../shared/mail/unsubscribe.ts'
import type { HostAddress } from '../../http/host-lookup.ts'
import { type InternetTransport, pinnedLookup, resolvePublicAddresses } from '../../http/internet-transport.ts'
import { USER_AGENT } from '../../jmap/protocol.ts'
import { Failure } from '../../lib/failure.ts'

/**
 * A message has to be loaded with these JMAP properties, since `parseHeaders` looks them up by
 * exactly these names.
 */
export const UNSUBSCRIBE_HEADERS = ['header:List-Unsubscribe:asURLs', 'header:List-Unsubscribe-Post:asText'] as const

/**
 * Serves both as the value that the post header must have, apart from case and outer spaces, and
 * as the body of the request. It is ASCII, so its length is also its number of bytes.
 */
const ONE_CLICK = 'List-Unsubscribe=One-Click'
/**
 * Later entries are ignored, even if none of the first eight can be used.
 */
const MAX_URLS = 8
const MAX_URL_LENGTH = 4096
const TIMEOUT_MS = 15_000
const MAX_RESPONSE_BYTES = 65_536

/** Returns how users can unsubscribe from a mailing list. The URL for one-click requests is only used by the server. */
export function unsubscribeOptions(email: object): UnsubscribeOptions | undefined {
  const { web, mailto, oneClick } = parseHeaders(email)
  if (!web && !mailto) return undefined
  return {
    oneClick,
    ...(web && { host: web.hostname }),
    ...(web && !oneClick && { web: web.href }),
    ...(mailto && { mailto: mailto.href }),
  }
}

/** Sends the one-click request (RFC 8058), unless the host is in a private network. */
export async function oneClickUnsubscribe(
  email: object,
  transport: Partial<InternetTransport> = {},
): Promise<{ status: 'requested'; host: string }> {
  const { web, oneClick } = parseHeaders(email)
  if (!web || !oneClick)
    throw new Failure(422, 'UNSUBSCRIBE_UNAVAILABLE', 'This message does not offer one-click unsubscribe.')
  // One signal covers both the address lookup and the request, so together they get 15 seconds.
  // The signal of a caller can only shorten this.
  const signal = AbortSignal.any([AbortSignal.timeout(TIMEOUT_MS), ...(transport.signal ? [transport.signal] : [])])
  try {
    const addresses = await resolvePublicAddresses(web, transport.lookup, signal)
    if (!addresses)
      throw new Failure(
        422,
        'UNSUBSCRIBE_BLOCKED',
        'The unsubscribe address is blocked or points to a private network.',
      )
    const status = await post(web, addresses, transport.request ?? request, signal)
    // Other statuses leave the `try` block and end in the rejection below. This includes
    // redirects, which `node:https` doesn't follow.
    if (status >= 200 && status <= 299) return { status: 'requested', host: web.hostname }
  } catch (error) {
    // A blocked host is thrown inside this `try` block, and has to keep its own code.
    if (error instanceof Failure) throw error
    // An abort arrives as an ordinary error, so the signal is what tells a timeout from an
    // unreachable host.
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

function parseHeaders(email: object): { web?: URL; mailto?: URL; oneClick: boolean } {
  const headers = email as Partial<Record<(typeof UNSUBSCRIBE_HEADERS)[number], unknown>>
  const urlHeader = headers['header:List-Unsubscribe:asURLs']
  const urls: unknown[] = Array.isArray(urlHeader) ? urlHeader.slice(0, MAX_URLS) : []
  const web = firstAccepted(urls, webUrl)
  const post = headers['header:List-Unsubscribe-Post:asText']
  const allowsOneClick = typeof post === 'string' && post.trim().toLowerCase() === ONE_CLICK.toLowerCase()
  // A matching post header isn't enough: if the list only has a `mailto:` URL, `oneClick` stays
  // false.
  return { web, mailto: firstAccepted(urls, mailtoUrl), oneClick: web !== undefined && allowsOneClick }
}

/**
 * Returns the first usable URL in the order of the header. Entries that aren't suitable strings
 * are skipped like those that `accept` refuses.
 */
function firstAccepted(urls: unknown[], accept: (url: string) => URL | undefined): URL | undefined {
  for (const url of urls) {
    const accepted = isNonEmptyString(url, MAX_URL_LENGTH) ? accept(url) : undefined
    if (accepted) return accepted
  }
  return undefined
}

function webUrl(value: string): URL | undefined {
  // Control characters are only used to disguise a URL.
  const url = value.includes(' ') || hasControlCharacters(value) ? null : URL.parse(value)
  return url?.protocol === 'https:' && url.hostname && !url.username && !url.password ? url : undefined
}

function mailtoUrl(value: string): URL | undefined {
  const url = !/^mailto:/i.test(value) || hasControlCharacters(value) ? null : URL.parse(value)
  try {
    // Allows exactly one address. The path is decoded first, so `a%40b%40c` counts as `a@b@c` and
    // fails because of its second @ sign. A malformed escape such as `%zz` makes
    // `decodeURIComponent` throw, which also refuses the URL.
    return url && /^[^@\s]+@[^@\s]+$/.test(decodeURIComponent(url.pathname)) ? url : undefined
  } catch {
    return undefined
  }
}

/**
 * Resolves with the status, without waiting for the body. Connects to the given addresses without another DNS lookup,
 * which could return others.
 */
function post(
  url: URL,
  addresses: HostAddress[],
  send: InternetTransport['request'],
  signal: AbortSignal,
): Promise<number> {
  // Only the first `resolve` or `reject` counts, so the `close` event after a response has no
  // effect.
  return new Promise((resolve, reject) => {
    const headers = {
      'content-type': 'application/x-www-form-urlencoded',
      'content-length': ONE_CLICK.length,
      'user-agent': USER_AGENT,
      'accept-encoding': 'identity',
    }
    // `agent: false` gives the request a connection of its own, so that none opened earlier to
    // another address is reused.
    const clientRequest = send(
      url,
      { method: 'POST', headers, lookup: pinnedLookup(addresses), agent: false, signal },
      (response) => {
        let size = 0
        // The data has to be consumed for the response to end. By the time the limit is exceeded,
        // the status has already been delivered, so destroying the request doesn't change the
        // result.
        response.on('data', (chunk: Buffer) => {
          size += chunk.length
          if (size > MAX_RESPONSE_BYTES) clientRequest.destroy()
        })
        // Destroying or aborting the request can still make the response emit `error`, which would
        // end the process if nobody listened.
        response.on('error', () => {})
        resolve(response.statusCode ?? 0)
      },
    )
    clientRequest.on('error', reject)
    // If the host responds with another protocol, there is no `error` event.
    clientRequest.on('close', () => reject(new Error('The host did not respond.')))
    clientRequest.end(ONE_CLICK)
  })
}
