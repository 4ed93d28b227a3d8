import type { ErrorReply } from '../../shared/accounts/session.ts'
import type { Answers, Requests } from '../../shared/answers.ts'
import { pageRelativeUrl } from '../lib/page-url.ts'
import { notePageVersion } from '../lib/page-version.ts'
import { isForeignResponse, noteServerStart } from '../lib/server-start.ts'
import { type HealthNotice, reportConnectionHealth } from './connection-health.ts'
import { takePrefetched } from './prefetch.ts'

/** A failed call of the local API. The message is for the user. */
export class ApiError extends Error {
  readonly status: number
  readonly code: string
  /** Seconds after which the mail server will take more, when it says so. */
  retryAfter?: number

  constructor(status: number, code: string, message: string) {
    super(message)
    this.status = status
    this.code = code
  }
}

/** The sign-in behind a request has ended, or another one has taken its place. */
export function isSessionExpired(error: unknown): boolean {
  return error instanceof ApiError && (error.status === 401 || error.code === 'CONNECTION_CHANGED')
}

/** Somebody changed a list while it was read, page by page. */
export function isListChanged(error: unknown): boolean {
  return error instanceof ApiError && error.status === 409 && error.code !== 'CONNECTION_CHANGED'
}

export interface ApiRequest {
  method?: string
  headers?: Record<string, string>
  body?: BodyInit
  signal?: AbortSignal
  /** Milliseconds for the whole exchange, the body included; 0 for no limit. */
  timeoutMs?: number
}

export const REQUEST_TIMEOUT = 25_000

/** Calls the local API; the paths are relative to "api/" beside the page. Never repeats a call. */
async function apiRequest(path: string, options: ApiRequest = {}): Promise<Response> {
  const { timeoutMs = REQUEST_TIMEOUT, signal, ...request } = options
  const timeout = timeoutMs ? AbortSignal.timeout(timeoutMs) : undefined
  const signals = [signal, timeout].filter((one) => one !== undefined)
  let reply: Response
  try {
    reply = await fetch(apiUrl(path), {
      ...request,
      credentials: 'same-origin',
      cache: 'no-store',
      signal: signals.length ? AbortSignal.any(signals) : undefined,
    })
  } catch (error) {
    throw withoutAnswer(path, error, signal)
  }
  notePageVersion(reply.headers.get('x-tavro-page'), reply.headers.get('x-tavro-fitting-page'))
  const start = reply.headers.get('x-tavro-start')
  // What is in front of Tavro may say that itself fails, but not that something was done, or that a sign-in has ended.
  if (isForeignResponse(start) && !isJson(reply) && (reply.ok || reply.status === 401))
    throw withoutAnswer(path, undefined, signal)
  noteServerStart(start)
  if (!reply.ok) throw await failedReply(path, reply)
  reportConnectionHealth(path, 'ready')
  return reply
}

/** A route of the local API, with its parameters. */
export type ApiPath<Route extends string> = Route | `${Route}?${string}`

export type Parameters = Record<string, string | number | boolean | null | undefined>

/** The path with the parameters that have a value. */
export function withParameters<Route extends string>(route: Route, parameters: Parameters): ApiPath<Route> {
  const set = Object.entries(parameters).filter(([, value]) => value !== undefined && value !== null)
  return `${route}?${new URLSearchParams(set.map(([name, value]) => [name, String(value)]))}`
}

export async function apiGetJson<Route extends keyof Answers>(
  path: ApiPath<Route>,
  options?: ApiRequest,
): Promise<Answers[Route]> {
  const early = options?.method ? undefined : takePrefetched(path)
  const reply = (early && (await early)) ?? (await apiRequest(path, options))
  // The page is served alone when it gets itself back in place of an answer.
  if (!isJson(reply))
    throw new ApiError(503, 'NOT_CONFIGURED', 'Account connections are not configured on this preview.')
  try {
    return (await reply.json()) as Answers[Route]
  } catch (error) {
    // It broke off in the middle, which tells no more of a write than none at all.
    throw withoutAnswer(path, error, options?.signal)
  }
}

export function apiPostJson<Route extends keyof Requests>(
  path: ApiPath<Route>,
  body: Requests[Route],
  csrf?: string,
  signal?: AbortSignal,
  timeoutMs?: number,
): Promise<Answers[Route]> {
  const headers: Record<string, string> = { 'content-type': 'application/json' }
  if (csrf) headers['x-tavro-csrf'] = csrf
  return apiGetJson(path, { method: 'POST', headers, body: JSON.stringify(body), signal, timeoutMs })
}

/** The path with the signed-in connection that it is for. */
export function withConnection<Route extends string>(
  path: ApiPath<Route>,
  connectionId?: string,
  connectionVersion?: string,
): ApiPath<Route> {
  if (!connectionId) return path
  const mark = path.indexOf('?')
  const query = new URLSearchParams(mark < 0 ? '' : path.slice(mark + 1))
  query.set('connectionId', connectionId)
  if (connectionVersion) query.set('connectionVersion', connectionVersion)
  return `${mark < 0 ? path : path.slice(0, mark)}?${query}` as ApiPath<Route>
}

/** The request functions for one signed-in connection. */
export function connectionApi(connectionId: string, connectionVersion?: string) {
  const bound = <Route extends string>(path: ApiPath<Route>) => withConnection(path, connectionId, connectionVersion)
  return {
    api: <Route extends keyof Answers>(path: ApiPath<Route>, options?: ApiRequest) =>
      apiGetJson<Route>(bound(path), options),
    post: <Route extends keyof Requests>(
      path: ApiPath<Route>,
      body: Requests[Route],
      csrf?: string,
      signal?: AbortSignal,
      timeoutMs?: number,
    ) => apiPostJson<Route>(bound(path), body, csrf, signal, timeoutMs),
    request: (path: string, options?: ApiRequest) => apiRequest(bound(path), options),
    /** An address that the browser itself opens, or that a file is sent to. */
    url: (path: string) => apiUrl(bound(path)),
  }
}

/** Tells the page that a sign-in has ended, when that is what a refusal means. */
export function reportIfExpired(path: string, status: number, code: string): void {
  if (status !== 401 && code !== 'CONNECTION_CHANGED') return
  const { searchParams } = new URL(path, 'https://page.invalid/')
  reportExpired({
    connectionId: searchParams.get('connectionId') ?? undefined,
    connectionVersion: searchParams.get('connectionVersion') ?? undefined,
  })
}

/** Tells the page that a sign-in has ended. */
export function reportExpired(detail: Pick<HealthNotice, 'connectionId' | 'connectionVersion'>): void {
  window.dispatchEvent(new CustomEvent('tavro-session-expired', { detail }))
}

const TIMED_OUT = 'The connection timed out. Try again.'
const NO_CONNECTION = 'Tavro could not connect. Check your connection and try again.'

/** What the caller is told when there is no whole answer; who cancelled the call gets that back. */
function withoutAnswer(path: string, error: unknown, signal?: AbortSignal): unknown {
  if (signal?.aborted) return error
  reportConnectionHealth(path, 'unavailable')
  const isLate = error instanceof DOMException && error.name === 'TimeoutError'
  return new ApiError(503, 'CONNECTION_FAILED', isLate ? TIMED_OUT : NO_CONNECTION)
}

function apiUrl(path: string): string {
  return pageRelativeUrl(`api/${path}`).href
}

async function failedReply(path: string, reply: Response): Promise<ApiError> {
  const { code = 'REQUEST_FAILED', message = 'The request failed.' } = await errorBody(reply)
  if (!/^(?:login|oauth\/)/.test(path)) reportIfExpired(path, reply.status, code)
  if ([502, 503, 504].includes(reply.status)) reportConnectionHealth(path, 'unavailable')
  const failure = new ApiError(reply.status, code, message)
  failure.retryAfter = Number(reply.headers.get('retry-after')) || undefined
  return failure
}

async function errorBody(reply: Response): Promise<Partial<ErrorReply>> {
  return isJson(reply) ? ((await reply.json().catch(() => ({}))) as Partial<ErrorReply>) : {}
}

function isJson(reply: Response): boolean {
  return reply.headers.get('content-type')?.includes('application/json') ?? false
}
