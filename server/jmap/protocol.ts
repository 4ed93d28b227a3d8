import { isObject, isWholeNumber } from '../../shared/lib/json.ts'
import type { ServerEntry } from '../config-types.ts'
import { waitForUserTurn } from '../lib/concurrency.ts'
import { Failure } from '../lib/failure.ts'

/** How many messages are read for the conversations on one page of a folder. */
export const THREAD_MEMBER_LIMIT = 500
export const REQUEST_TIMEOUT_MS = 15_000
export const USER_AGENT = 'TavroMail/0.2'

const MAX_RESPONSE_LENGTH = 10_485_760
/** Larger ones keep the processor busy for a while. */
const LARGE_RESPONSE = 262_144
export const REDIRECT_STATUSES = new Set([301, 302, 303, 307, 308])
const MAX_REDIRECTS = 4
const MAX_PROBLEM_LENGTH = 32_768
const BUSY = 'The mail server is busy. Wait before trying again.'
/** Errors that occur when an idle connection is used again just after the server has closed it. */
export const CLOSED_CODES = ['UND_ERR_SOCKET', 'ECONNRESET', 'EPIPE']
/** The server rejects all requests from this computer, whatever they contain. */
export const BLOCKED_CODE = 'ADDRESS_BLOCKED'
/** Errors after which a request has certainly not been processed. */
const UNREACHABLE_CODES = ['ECONNREFUSED', 'ENOTFOUND', 'EAI_AGAIN', 'UND_ERR_CONNECT_TIMEOUT', BLOCKED_CODE]
const LOOPBACK_HOSTS = new Set(['localhost', '127.0.0.1', '[::1]'])

/**
 * The mail server has rejected a request because too many others of the same user are running, possibly from other
 * programs. It has not processed the request (RFC 8620, section 3.6.1).
 */
export class ConcurrencyLimitError extends Failure {
  constructor() {
    super(429, 'RATE_LIMITED', BUSY)
  }
}

/** Sends all requests to mail servers: `fetch`, or the bridge for IMAP providers. */
export type Fetcher = (url: string, init: RequestInit & { duplex?: 'half' }) => Promise<Response>

interface RequestOptions {
  method?: 'GET' | 'POST' | 'PUT' | 'DELETE'
  headers?: Record<string, string>
  body?: string | Uint8Array<ArrayBuffer>
}

export interface RequestLimits {
  /** The largest response that is accepted, in bytes. */
  limit?: number
  /** Milliseconds until the last byte of the response must have arrived. */
  timeout?: number
}

/** The Authorization value for a user name and password. */
export function basicAuthorization(name: string, password: string): string {
  return `Basic ${Buffer.from(`${name}:${password}`).toString('base64')}`
}

export function isLoopbackHost(hostname: string): boolean {
  return LOOPBACK_HOSTS.has(hostname)
}

/** Returns the normalized URL. Throws a failure unless it belongs to one of the server's allowed origins. */
export function trustedUrl(
  server: Pick<ServerEntry, 'allowedOrigins' | 'allowLoopbackHttp'>,
  value: string,
  base?: string,
): string {
  const url = URL.parse(value, base)
  if (!url) throw new Failure(502, 'INVALID_ENDPOINT', 'The server returned an invalid endpoint.')
  const secure = url.protocol === 'https:'
  const loopback = server.allowLoopbackHttp && url.protocol === 'http:' && isLoopbackHost(url.hostname)
  if (
    url.username ||
    url.password ||
    url.hash ||
    !server.allowedOrigins.includes(url.origin) ||
    !(secure || loopback)
  ) {
    const failure = new Failure(
      502,
      'UNTRUSTED_ENDPOINT',
      'The server returned an endpoint outside its configured trusted origins.',
    )
    const advice =
      secure || loopback
        ? 'If that is right, add it to allowedOrigins.'
        : 'Tavro needs https://: correct its public address.'
    failure.logMessage = `The mail server at ${server.allowedOrigins[0]} refers to ${url.origin}. ${advice}`
    throw failure
  }
  return url.href
}

/**
 * Sends a request and returns the body of the response. Only GET requests are redirected, and only to allowed origins.
 */
export async function fetchBytes(
  server: ServerEntry,
  url: string,
  options: RequestOptions = {},
  fetcher: Fetcher = fetch,
  { limit = MAX_RESPONSE_LENGTH, timeout = REQUEST_TIMEOUT_MS }: RequestLimits = {},
): Promise<Buffer> {
  const response = await followRedirects(server, url, (target) => send(target, options, fetcher, timeout), {
    method: options.method,
    loopMessage: 'The server discovery redirected too many times.',
  })
  return readResponse(response, limit)
}

/** Sends a request, and repeats it for each redirect, at most four times and only to allowed origins. */
export async function followRedirects(
  server: ServerEntry,
  url: string,
  request: (target: string) => Promise<Response>,
  { method = 'GET', loopMessage }: { method?: string; loopMessage: string },
): Promise<Response> {
  let target = trustedUrl(server, url)
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const response = await request(target)
    if (!REDIRECT_STATUSES.has(response.status)) return response
    discardBody(response)
    target = redirectTarget(server, response, target, method)
  }
  throw new Failure(502, 'REDIRECT_LOOP', loopMessage)
}

export async function fetchJson(
  server: ServerEntry,
  url: string,
  options: RequestOptions = {},
  fetcher: Fetcher = fetch,
  limits: RequestLimits = {},
): Promise<unknown> {
  const bytes = await fetchBytes(server, url, options, fetcher, limits)
  // Parsing and processing it take a while, so others come first.
  if (bytes.length > LARGE_RESPONSE) await waitForUserTurn()
  try {
    return JSON.parse(bytes.toString('utf8'))
  } catch {
    throw invalidResponse()
  }
}

async function send(url: string, options: RequestOptions, fetcher: Fetcher, timeout: number): Promise<Response> {
  try {
    return await fetcher(url, {
      ...options,
      headers: { 'user-agent': USER_AGENT, ...options.headers },
      redirect: 'manual',
      signal: AbortSignal.timeout(timeout),
    })
  } catch (error) {
    const failure = new Failure(
      502,
      'CONNECTION_FAILED',
      'The mail server could not be reached. Check its address and TLS configuration.',
    )
    if (CLOSED_CODES.includes(errorCode(error))) failure.isConnectionClosed = true
    if (UNREACHABLE_CODES.includes(errorCode(error))) failure.isUnreachable = true
    throw failure
  }
}

/** The system's code for a failed request, for example "ECONNREFUSED", otherwise the name of the error. */
export function errorCode(error: unknown): string {
  if (!(error instanceof Error)) return ''
  return isObject(error.cause) && typeof error.cause.code === 'string' ? error.cause.code : error.name
}

function redirectTarget(server: ServerEntry, response: Response, from: string, method: string): string {
  if (method !== 'GET') {
    const failure = new Failure(
      502,
      'POST_REDIRECT',
      'The server redirected an authenticated API request. Check its published endpoint.',
    )
    failure.logMessage = `The mail server refers to ${new URL(from).origin}, which redirects to another address. Correct its public address.`
    throw failure
  }
  const location = response.headers.get('location')
  if (!location) throw new Failure(502, 'INVALID_REDIRECT', 'The server returned an invalid redirect.')
  return trustedUrl(server, location, from)
}

async function readResponse(response: Response, limit: number): Promise<Buffer> {
  if (response.ok) return readBody(response, limit)
  if (response.status === 400 && (await isConcurrencyLimit(response))) throw new ConcurrencyLimitError()
  discardBody(response)
  throw failureOf(response)
}

export async function isConcurrencyLimit(response: Response): Promise<boolean> {
  try {
    const problem: unknown = JSON.parse(String(await readBody(response, MAX_PROBLEM_LENGTH)))
    return isObject(problem) && problem.limit === 'maxConcurrentRequests'
  } catch {
    return false
  }
}

export async function readBody(response: Response, limit: number): Promise<Buffer> {
  if (!response.body) throw new Failure(502, 'EMPTY_RESPONSE', 'The server returned no data.')
  const chunks: Uint8Array[] = []
  let size = 0
  try {
    // Leaving the loop cancels the rest of the response.
    for await (const chunk of response.body) {
      size += chunk.byteLength
      if (size > limit) throw new Failure(502, 'RESPONSE_TOO_LARGE', 'The server response exceeded the client limit.')
      chunks.push(chunk)
    }
  } catch (error) {
    throw error instanceof Failure ? error : invalidResponse()
  }
  return Buffer.concat(chunks)
}

function failureOf({ status, headers }: Response): Failure {
  if (status === 429) return rateLimitFailure('RATE_LIMITED', BUSY, headers)
  // Stalwart responds with 402 if it needs a second factor, which app passwords don't.
  const failure = [401, 402, 403].includes(status)
    ? new Failure(401, 'AUTH_REQUIRED', 'Sign-in was rejected or has expired.')
    : new Failure(502, 'UPSTREAM_ERROR', 'The mail server could not complete the request.')
  failure.upstreamStatus = status
  return failure
}

/** The failure for status 429, with the waiting time from the `Retry-After` header. */
export function rateLimitFailure(code: string, message: string, headers: Headers): Failure {
  const failure = new Failure(429, code, message)
  const seconds = Number(headers.get('retry-after') ?? Number.NaN)
  if (isWholeNumber(seconds)) failure.retryAfter = seconds
  return failure
}

function invalidResponse(): Failure {
  return new Failure(502, 'INVALID_RESPONSE', 'The server returned an invalid response.')
}

export function discardBody(response: Response): void {
  response.body?.cancel().catch(() => {})
}
