import type { IncomingMessage } from 'node:http'
import { request } from 'node:https'
import { line } from '../../../shared/lib/json.ts'
import { type OutsideTransport, pinnedTo, publicAddresses } from '../../http/outside-transport.ts'
import { REDIRECTS } from '../../jmap/protocol.ts'
import { Failure } from '../../lib/failure.ts'
import { calendarFeedUrl, FEED_BYTES } from './feed-address.ts'

const DEADLINE = 15_000
const MOST_REQUESTS = 5
const LONGEST_VALIDATOR = 1024
/** They mean nothing in a calendar (RFC 5545, 3.1), and a file full of them would take long to store. */
const CONTROLS = /[^\P{Cc}\t\r\n]+/gu

/** What the host said of an earlier download, to ask whether it still holds. */
interface EarlierDownload {
  url: string
  etag: string | null
  modified: string | null
}

type FeedDownload = (EarlierDownload & { text: string }) | { url: string; notModified: true }

export interface FeedFetchOptions extends Partial<OutsideTransport> {
  previous?: EarlierDownload
}

/** Downloads a subscribed calendar. The address may lead anywhere, so only public hosts are asked, each checked anew. */
export async function fetchCalendarFeed(address: string, options: FeedFetchOptions = {}): Promise<FeedDownload> {
  const signal = AbortSignal.any([AbortSignal.timeout(DEADLINE), ...(options.signal ? [options.signal] : [])])
  try {
    let url = calendarFeedUrl(address)
    for (let requests = 1; ; requests++) {
      const validators = options.previous?.url === url ? conditions(options.previous) : {}
      const answer = await ask(new URL(url), validators, options, signal)
      if (!REDIRECTS.has(answer.statusCode ?? 0)) return await download(url, answer, Object.keys(validators).length > 0)
      answer.destroy()
      url = target(url, requests < MOST_REQUESTS ? answer.headers.location : undefined)
    }
  } catch (error) {
    if (error instanceof Failure) throw error
    throw options.signal?.aborted
      ? new Failure(503, 'FEED_CANCELLED', 'The calendar download was cancelled.')
      : new Failure(503, 'FEED_UNAVAILABLE', 'The calendar host could not be reached securely.')
  }
}

function conditions({ etag, modified }: EarlierDownload): Record<string, string> {
  return {
    ...(line(etag, LONGEST_VALIDATOR) && { 'if-none-match': etag }),
    ...(line(modified, LONGEST_VALIDATOR) && { 'if-modified-since': modified }),
  }
}

async function ask(
  url: URL,
  validators: Record<string, string>,
  { lookup, request: send = request }: FeedFetchOptions,
  signal: AbortSignal,
): Promise<IncomingMessage> {
  signal.throwIfAborted()
  const addresses = await publicAddresses(url, lookup, signal)
  if (!addresses)
    throw refused('FEED_ADDRESS_BLOCKED', 'This calendar address is blocked or resolves to a private network.')
  const headers = {
    accept: 'text/calendar, application/ics;q=0.9',
    'accept-encoding': 'identity',
    'user-agent': 'TavroCalendar/0.2',
    ...validators,
  }
  return new Promise((resolve, reject) => {
    send(url, { headers, lookup: pinnedTo(addresses), agent: false, signal }, resolve)
      .on('error', reject)
      // Without an error when the host answers with another protocol.
      .on('close', () => reject(new Error('The host gave no answer.')))
      .end()
  })
}

function target(from: string, location: string | undefined): string {
  if (!location)
    throw refused('FEED_REDIRECT', 'The calendar address redirects too many times or to an invalid address.')
  const url = URL.parse(location, from)
  if (!url) throw refused('FEED_REDIRECT', 'The calendar host returned an invalid redirect.')
  return calendarFeedUrl(url.href)
}

async function download(url: string, answer: IncomingMessage, isConditional: boolean): Promise<FeedDownload> {
  try {
    if (answer.statusCode === 304 && isConditional) return { url, notModified: true }
    checkHead(answer)
    const text = decoded(await bodyOf(answer)).replace(CONTROLS, '')
    // Some hosts write a comment behind it; what was cut off has begun something else there.
    const isWhole = text.lastIndexOf('\nEND:VCALENDAR') > text.lastIndexOf('\nBEGIN:')
    if (!/^\s*BEGIN:VCALENDAR[^\S\r\n]*\r?\n/.test(text) || !isWhole)
      throw refused('FEED_FORMAT', 'This address did not return an iCalendar file.')
    const { etag, 'last-modified': modified } = answer.headers
    const kept = (value: unknown) => (line(value, LONGEST_VALIDATOR) ? value : null)
    return { url, text, etag: kept(etag), modified: kept(modified) }
  } finally {
    answer.destroy()
  }
}

function checkHead({ statusCode, headers }: IncomingMessage): void {
  if (statusCode !== 200)
    throw refused('FEED_HTTP', 'The calendar host did not return a calendar. Check its address and access permissions.')
  const length = headers['content-length']
  if (length !== undefined && !(/^\d+$/.test(length) && Number(length) <= FEED_BYTES)) throw tooLarge()
  const encoding = headers['content-encoding']
  if (encoding && encoding.toLowerCase() !== 'identity')
    throw refused('FEED_ENCODING', 'The calendar host must support uncompressed downloads.')
  const [, charset] = /charset\s*=\s*"?([^";\s]+)/i.exec(headers['content-type'] ?? '') ?? []
  if (charset && !['utf-8', 'us-ascii'].includes(charset.toLowerCase()))
    throw refused('FEED_ENCODING', 'This calendar must use UTF-8 text.')
}

async function bodyOf(answer: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of answer as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > FEED_BYTES) throw tooLarge()
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

function decoded(bytes: Buffer): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    throw refused('FEED_ENCODING', 'The calendar contains unreadable UTF-8 text.')
  }
}

const refused = (code: string, message: string) => new Failure(422, code, message)
const tooLarge = () => refused('FEED_SIZE', 'This calendar exceeds the 4 MiB subscription limit.')
