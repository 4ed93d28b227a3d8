/*
 * Follows a calendar address over HTTPS until a response is no longer a redirect, then checks that
 * response and returns its text. Each request starts from a URL that calendarFeedUrl has accepted,
 * resolves the host and opens a connection of its own. The final response passes through header
 * checks, a size-limited read, UTF-8 decoding and a look at the iCalendar frame, in that order.
 * One abort signal spans the whole path. A refused response becomes a Failure with status 422, and
 * a failed connection one with 503.
 */
import type { IncomingMessage } from 'node:http'
import { request } from 'node:https'
import { isNonEmptyLine } from '../../../shared/lib/json.ts'
import { type InternetTransport, pinnedLookup, resolvePublicAddresses } from '../../http/internet-transport.ts'
import { REDIRECT_STATUSES } from '../../jmap/protocol.ts'
import { Failure } from '../../lib/failure.ts'
import { calendarFeedUrl, FEED_BYTES } from './feed-address.ts'

const TIMEOUT_MS = 15_000
const MAX_REQUESTS = 5
const MAX_VALIDATOR_LENGTH = 1024
/** These are not allowed in a calendar (RFC 5545, section 3.1), and a file full of them would take long to store. */
const CONTROL_CHARACTERS = /[^\P{Cc}\t\r\n]+/gu

/** The validators of an earlier download, for a conditional request. */
interface PreviousDownload {
  url: string
  etag: string | null
  modified: string | null
}

type FeedDownload = (PreviousDownload & { text: string }) | { url: string; notModified: true }

export interface FeedFetchOptions extends Partial<InternetTransport> {
  previous?: PreviousDownload
}

/**
 * Downloads a subscribed calendar. Anyone can enter any URL, so only public hosts are allowed, also after each
 * redirect.
 */
export async function fetchCalendarFeed(address: string, options: FeedFetchOptions = {}): Promise<FeedDownload> {
  // Created once, outside the loop, so the 15 seconds cover the redirects and the body together
  // and don't start again with each request.
  const signal = AbortSignal.any([AbortSignal.timeout(TIMEOUT_MS), ...(options.signal ? [options.signal] : [])])
  try {
    let url = calendarFeedUrl(address)
    for (let requests = 1; ; requests++) {
      // Validators belong to one URL. If A redirects to B and B was stored, the request to A goes
      // out without them and only the one to B carries them.
      const validators = options.previous?.url === url ? conditionalHeaders(options.previous) : {}
      const response = await sendRequest(new URL(url), validators, options, signal)
      if (!REDIRECT_STATUSES.has(response.statusCode ?? 0))
        return await download(url, response, Object.keys(validators).length > 0)
      response.destroy()
      // The fifth response may not redirect again: passing undefined makes redirectTarget throw,
      // so at most four redirects are followed.
      url = redirectTarget(url, requests < MAX_REQUESTS ? response.headers.location : undefined)
    }
  } catch (error) {
    if (error instanceof Failure) throw error
    // Looks at the caller's signal and not the combined one, so a timeout counts as an unreachable
    // host.
    throw options.signal?.aborted
      ? new Failure(503, 'FEED_CANCELLED', 'The calendar download was canceled.')
      : new Failure(503, 'FEED_UNAVAILABLE', 'The calendar host could not be reached securely.')
  }
}

function conditionalHeaders({ etag, modified }: PreviousDownload): Record<string, string> {
  return {
    ...(isNonEmptyLine(etag, MAX_VALIDATOR_LENGTH) && { 'if-none-match': etag }),
    ...(isNonEmptyLine(modified, MAX_VALIDATOR_LENGTH) && { 'if-modified-since': modified }),
  }
}

async function sendRequest(
  url: URL,
  validators: Record<string, string>,
  { lookup, request: send = request }: FeedFetchOptions,
  signal: AbortSignal,
): Promise<IncomingMessage> {
  signal.throwIfAborted()
  // The same addresses then go into the lookup of the connection, because a second DNS query could
  // give another answer than the one that was checked.
  const addresses = await resolvePublicAddresses(url, lookup, signal)
  if (!addresses)
    throw rejected('FEED_ADDRESS_BLOCKED', 'This calendar address is blocked or resolves to a private network.')
  const headers = {
    accept: 'text/calendar, application/ics;q=0.9',
    'accept-encoding': 'identity',
    'user-agent': 'TavroCalendar/0.2',
    ...validators,
  }
  return new Promise((resolve, reject) => {
    // Close also follows a normal response, but the promise is settled by then and the late reject
    // does nothing. With agent set to false, no pooled socket is reused, which would bypass the
    // lookup.
    send(url, { headers, lookup: pinnedLookup(addresses), agent: false, signal }, resolve)
      .on('error', reject)
      // There is no error event if the host switches to another protocol.
      .on('close', () => reject(new Error('The host did not respond.')))
      .end()
  })
}

function redirectTarget(from: string, location: string | undefined): string {
  if (!location)
    throw rejected('FEED_REDIRECT', 'The calendar address redirects too many times or to an invalid address.')
  const url = URL.parse(location, from)
  if (!url) throw rejected('FEED_REDIRECT', 'The calendar host returned an invalid redirect.')
  return calendarFeedUrl(url.href)
}

async function download(url: string, response: IncomingMessage, isConditional: boolean): Promise<FeedDownload> {
  try {
    // A 304 to a request without validators has no earlier copy to refer to, so it goes on to
    // checkHeaders and fails there as a status other than 200.
    if (response.statusCode === 304 && isConditional) return { url, notModified: true }
    checkHeaders(response)
    const text = decodeUtf8(await readBody(response)).replace(CONTROL_CHARACTERS, '')
    // Some hosts add a comment after the calendar. In a truncated file, a later component has started.
    const isComplete = text.lastIndexOf('\nEND:VCALENDAR') > text.lastIndexOf('\nBEGIN:')
    // If the text breaks off inside its first event, the search for the end gives -1 and the last
    // BEGIN is at, say, 500, so the file is refused.
    if (!/^\s*BEGIN:VCALENDAR[^\S\r\n]*\r?\n/.test(text) || !isComplete)
      throw rejected('FEED_FORMAT', 'This address did not return an iCalendar file.')
    const { etag, 'last-modified': modified } = response.headers
    const validValidator = (value: unknown) => (isNonEmptyLine(value, MAX_VALIDATOR_LENGTH) ? value : null)
    return { url, text, etag: validValidator(etag), modified: validValidator(modified) }
  } finally {
    response.destroy()
  }
}

function checkHeaders({ statusCode, headers }: IncomingMessage): void {
  if (statusCode !== 200)
    throw rejected(
      'FEED_HTTP',
      'The calendar host did not return a calendar. Check its address and access permissions.',
    )
  const length = headers['content-length']
  // The header may be missing, as in chunked responses, which is why readBody counts the bytes as
  // well.
  if (length !== undefined && !(/^\d+$/.test(length) && Number(length) <= FEED_BYTES)) throw tooLarge()
  const encoding = headers['content-encoding']
  if (encoding && encoding.toLowerCase() !== 'identity')
    throw rejected('FEED_ENCODING', 'The calendar host must support uncompressed downloads.')
  const [, charset] = /charset\s*=\s*"?([^";\s]+)/i.exec(headers['content-type'] ?? '') ?? []
  if (charset && !['utf-8', 'us-ascii'].includes(charset.toLowerCase()))
    throw rejected('FEED_ENCODING', 'This calendar must use UTF-8 text.')
}

async function readBody(response: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of response as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > FEED_BYTES) throw tooLarge()
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

function decodeUtf8(bytes: Buffer): string {
  try {
    // Without fatal, invalid bytes would turn into replacement characters and be returned as
    // calendar text.
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    throw rejected('FEED_ENCODING', 'The calendar contains unreadable UTF-8 text.')
  }
}

const rejected = (code: string, message: string) => new Failure(422, code, message)
const tooLarge = () => rejected('FEED_SIZE', 'This calendar exceeds the 4 MiB subscription limit.')
