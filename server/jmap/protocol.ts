import { object, whole } from '../../shared/lib/json.ts'
import type { ServerEntry } from '../config-types.ts'
import { Failure } from '../lib/failure.ts'
import { ownRound } from '../lib/turns.ts'

/** Most conversation members read for one page of a folder. */
export const THREAD_MEMBER_LIMIT = 500
export const REQUEST_TIMEOUT = 15_000
export const USER_AGENT = 'TavroMail/0.2'

const DEFAULT_LIMIT = 10_485_760
const LARGE_ANSWER = 262_144
export const REDIRECTS = new Set([301, 302, 303, 307, 308])
const MOST_REDIRECTS = 4
const LONGEST_PROBLEM = 32_768
const BUSY = 'The mail server is busy. Wait before trying again.'
/** How a kept connection ends that the other side has closed. */
export const CLOSED = ['UND_ERR_SOCKET', 'ECONNRESET', 'EPIPE']
/** How a connection fails before anything can be sent over it. */
const UNREACHED = ['ECONNREFUSED', 'ENOTFOUND', 'EAI_AGAIN', 'UND_ERR_CONNECT_TIMEOUT']
const LOOPBACK_HOSTS = new Set(['localhost', '127.0.0.1', '[::1]'])

/**
 * The mail server answers only so many requests of one user at once, and other programs ask too.
 * It has done nothing of this one (RFC 8620, section 3.6.1).
 */
export class Crowded extends Failure {
  constructor() {
    super(429, 'RATE_LIMITED', BUSY)
  }
}

/** The one way out of the server: the platform's `fetch`, or the bridge in front of it. */
export type Fetcher = (url: string, init: RequestInit & { duplex?: 'half' }) => Promise<Response>

interface RequestOptions {
  method?: 'GET' | 'POST' | 'PUT' | 'DELETE'
  headers?: Record<string, string>
  body?: string | Uint8Array<ArrayBuffer>
}

export interface ByteLimits {
  /** Most bytes accepted. */
  limit?: number
  /** Milliseconds for each request, from sending it to the last byte of its answer. */
  timeout?: number
}

/** The Authorization value of a name and its password. */
export function basicAuthorization(name: string, password: string): string {
  return `Basic ${Buffer.from(`${name}:${password}`).toString('base64')}`
}

export function isLoopbackHost(hostname: string): boolean {
  return LOOPBACK_HOSTS.has(hostname)
}

/** The normalised URL, when it lies inside the origins that this mail server is trusted with. */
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
    failure.report = `The mail server of ${server.allowedOrigins[0]} names an address at ${url.origin}. If that is right, add it to allowedOrigins.`
    throw failure
  }
  return url.href
}

/** One bounded request to a mail server; redirects are followed for GET, inside the trusted origins only. */
export async function fetchBytes(
  server: ServerEntry,
  url: string,
  options: RequestOptions = {},
  fetcher: Fetcher = fetch,
  { limit = DEFAULT_LIMIT, timeout = REQUEST_TIMEOUT }: ByteLimits = {},
): Promise<Buffer> {
  const response = await followRedirects(server, url, (target) => send(target, options, fetcher, timeout), {
    method: options.method,
    loop: 'The server discovery redirected too many times.',
  })
  return readAnswer(response, limit)
}

/** Asks again where a redirect points: four times at most, and never outside the trusted origins. */
export async function followRedirects(
  server: ServerEntry,
  url: string,
  ask: (target: string) => Promise<Response>,
  { method = 'GET', loop }: { method?: string; loop: string },
): Promise<Response> {
  let target = trustedUrl(server, url)
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
    const response = await ask(target)
    if (!REDIRECTS.has(response.status)) return response
    discard(response)
    target = redirectTarget(server, response, target, method)
  }
  throw new Failure(502, 'REDIRECT_LOOP', loop)
}

export async function fetchJson(
  server: ServerEntry,
  url: string,
  options: RequestOptions = {},
  fetcher: Fetcher = fetch,
  limits: ByteLimits = {},
): Promise<unknown> {
  const bytes = await fetchBytes(server, url, options, fetcher, limits)
  // To read it takes a while, and so does what is made of it.
  if (bytes.length > LARGE_ANSWER) await ownRound()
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
    if (CLOSED.includes(errorCode(error))) failure.closed = true
    if (UNREACHED.includes(errorCode(error))) failure.unreached = true
    throw failure
  }
}

/** What the platform calls the reason why a request got no answer. */
export function errorCode(error: unknown): string {
  if (!(error instanceof Error)) return ''
  return object(error.cause) && typeof error.cause.code === 'string' ? error.cause.code : error.name
}

function redirectTarget(server: ServerEntry, response: Response, from: string, method: string): string {
  if (method !== 'GET')
    throw new Failure(
      502,
      'POST_REDIRECT',
      'The server redirected an authenticated API request. Check its published endpoint.',
    )
  const location = response.headers.get('location')
  if (!location) throw new Failure(502, 'INVALID_REDIRECT', 'The server returned an invalid redirect.')
  return trustedUrl(server, location, from)
}

async function readAnswer(response: Response, limit: number): Promise<Buffer> {
  if (response.ok) return readBody(response, limit)
  if (response.status === 400 && (await asksTooMuchAtOnce(response))) throw new Crowded()
  discard(response)
  throw refusal(response)
}

export async function asksTooMuchAtOnce(response: Response): Promise<boolean> {
  try {
    const problem: unknown = JSON.parse(String(await readBody(response, LONGEST_PROBLEM)))
    return object(problem) && problem.limit === 'maxConcurrentRequests'
  } catch {
    return false
  }
}

export async function readBody(response: Response, limit: number): Promise<Buffer> {
  if (!response.body) throw new Failure(502, 'EMPTY_RESPONSE', 'The server returned no data.')
  const chunks: Uint8Array[] = []
  let size = 0
  try {
    // Leaving the loop cancels the rest of the answer.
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

function refusal({ status, headers }: Response): Failure {
  if (status === 429) return tooMany('RATE_LIMITED', BUSY, headers)
  // By 402, Stalwart asks for a second factor: an app password needs none.
  const failure = [401, 402, 403].includes(status)
    ? new Failure(401, 'AUTH_REQUIRED', 'Sign-in was rejected or has expired.')
    : new Failure(502, 'UPSTREAM_ERROR', 'The mail server could not complete the request.')
  failure.upstreamStatus = status
  return failure
}

/** What a server that counts answers to one request too many, with the time after which it takes more. */
export function tooMany(code: string, message: string, headers: Headers): Failure {
  const failure = new Failure(429, code, message)
  const seconds = Number(headers.get('retry-after') ?? Number.NaN)
  if (whole(seconds)) failure.retryAfter = seconds
  return failure
}

function invalidResponse(): Failure {
  return new Failure(502, 'INVALID_RESPONSE', 'The server returned an invalid response.')
}

export function discard(response: Response): void {
  response.body?.cancel().catch(() => {})
}
