import type { ErrorReply } from '../../shared/accounts/session.ts'
import type { ApiRequests, ApiResponses } from '../../shared/api.ts'
import { pageRelativeUrl } from '../lib/page-url.ts'
import { notePageVersion } from '../lib/page-version.ts'
import { isForeignResponse, noteServerStart } from '../lib/server-start.ts'
import { type HealthNotice, reportConnectionHealth } from './connection-health.ts'
import { takePrefetched } from './prefetch.ts'
import { StallTimeout } from './stall-timeout.ts'

/** An error response of the local API. The message can be shown to the user. */
export class ApiError extends Error {
  readonly status: number
  readonly code: string
  /** In seconds, if the mail server says when it will accept requests again. */
  retryAfter?: number

  constructor(status: number, code: string, message: string) {
    super(message)
    this.status = status
    this.code = code
  }
}

/** Whether the sign-in has ended or was replaced by another one. */
export function isSessionExpired(error: unknown): boolean {
  return error instanceof ApiError && (error.status === 401 || error.code === 'CONNECTION_CHANGED')
}

/** Whether a list has changed while its pages were loaded. */
export function isListChanged(error: unknown): boolean {
  return error instanceof ApiError && error.status === 409 && error.code !== 'CONNECTION_CHANGED'
}

export interface ApiRequest {
  method?: string
  headers?: Record<string, string>
  body?: BodyInit
  signal?: AbortSignal
  /** In milliseconds, until the response begins and between its parts. 0 for no limit. */
  timeoutMs?: number
}

export const REQUEST_TIMEOUT_MS = 25_000

/**
 * Sends a request to the local API, unless the page has already sent it. Paths are relative to "api/" next to the page.
 * Never retries.
 */
async function apiRequest(path: string, options: ApiRequest = {}): Promise<Response> {
  const { timeoutMs = REQUEST_TIMEOUT_MS, signal, ...request } = options
  const timeout = timeoutMs ? new StallTimeout(timeoutMs) : undefined
  const signals = [signal, timeout?.signal].filter((one) => one !== undefined)
  const prefetched = options.method ? undefined : takePrefetched(path)
  let response: Response
  try {
    response =
      (prefetched && (await prefetched)) ??
      (await fetch(apiUrl(path), {
        ...request,
        credentials: 'same-origin',
        cache: 'no-store',
        signal: signals.length ? AbortSignal.any(signals) : undefined,
      }))
  } catch (error) {
    throw connectionError(path, error, signal)
  }
  notePageVersion(response.headers.get('x-tavro-page'), response.headers.get('x-tavro-fitting-page'))
  const start = response.headers.get('x-tavro-start')
  // A proxy or a network's sign-in page can report its own errors. But only Tavro can report a success or an expired
  // session.
  const isForeign = isForeignResponse(start) && (response.ok || response.status === 401)
  // While Tavro restarts, its reverse proxy responds with status 502.
  const isUnreachable = response.status >= 502
  if (!isJson(response) && (isForeign || isUnreachable)) throw connectionError(path, undefined, signal)
  noteServerStart(start)
  if (!response.ok) throw await responseError(path, response, options.method !== undefined)
  const watched = timeout?.watch(response) ?? response
  if (!isJson(response)) return withConnectionErrors(path, watched, signal)
  reportConnectionHealth(path, 'ready')
  return watched
}

/** Returns a file with a body that reports an interruption in the same way as a missing response. */
function withConnectionErrors(path: string, response: Response, signal?: AbortSignal): Response {
  // The body of a prefetched response is already being read.
  if (!response.body || response.bodyUsed) return response
  const reader = response.body.getReader()
  const body = new ReadableStream<Uint8Array<ArrayBuffer>>({
    async pull(controller) {
      const { value } = await reader.read().catch((error: unknown) => {
        throw connectionError(path, error, signal)
      })
      if (value) return controller.enqueue(value)
      // Only now, so that a file that never arrives completely isn't requested again and again.
      reportConnectionHealth(path, 'ready')
      controller.close()
    },
    cancel: (reason) => reader.cancel(reason),
  })
  return new Response(body, response)
}

/** A route of the local API, optionally with parameters. */
export type ApiPath<Route extends string> = Route | `${Route}?${string}`

export type Parameters = Record<string, string | number | boolean | null | undefined>

/** Adds all parameters that are neither undefined nor null. */
export function withParameters<Route extends string>(route: Route, parameters: Parameters): ApiPath<Route> {
  const set = Object.entries(parameters).filter(([, value]) => value !== undefined && value !== null)
  return `${route}?${new URLSearchParams(set.map(([name, value]) => [name, String(value)]))}`
}

export async function apiGetJson<Route extends keyof ApiResponses>(
  path: ApiPath<Route>,
  options?: ApiRequest,
): Promise<ApiResponses[Route]> {
  const response = await apiRequest(path, options)
  // Servers that only serve the page return its HTML instead of a JSON response.
  if (!isJson(response))
    throw new ApiError(503, 'NOT_CONFIGURED', 'Account connections are not configured on this preview.')
  try {
    return (await response.json()) as ApiResponses[Route]
  } catch (error) {
    // The response was interrupted. For a write this means the same as no response: it may have succeeded.
    throw connectionError(path, error, options?.signal)
  }
}

export function apiPostJson<Route extends keyof ApiRequests>(
  path: ApiPath<Route>,
  body: ApiRequests[Route],
  csrf?: string,
  signal?: AbortSignal,
  timeoutMs?: number,
): Promise<ApiResponses[Route]> {
  const headers: Record<string, string> = { 'content-type': 'application/json' }
  if (csrf) headers['x-tavro-csrf'] = csrf
  return apiGetJson(path, { method: 'POST', headers, body: JSON.stringify(body), signal, timeoutMs })
}

/** Adds the signed-in connection that the request is for. */
export function withConnection<Route extends string>(
  path: ApiPath<Route>,
  connectionId?: string,
  connectionVersion?: string,
): ApiPath<Route> {
  if (!connectionId) return path
  const queryStart = path.indexOf('?')
  const query = new URLSearchParams(queryStart < 0 ? '' : path.slice(queryStart + 1))
  query.set('connectionId', connectionId)
  if (connectionVersion) query.set('connectionVersion', connectionVersion)
  return `${queryStart < 0 ? path : path.slice(0, queryStart)}?${query}` as ApiPath<Route>
}

/** Returns request functions for one signed-in connection. */
export function connectionApi(connectionId: string, connectionVersion?: string) {
  const bound = <Route extends string>(path: ApiPath<Route>) => withConnection(path, connectionId, connectionVersion)
  return {
    api: <Route extends keyof ApiResponses>(path: ApiPath<Route>, options?: ApiRequest) =>
      apiGetJson<Route>(bound(path), options),
    post: <Route extends keyof ApiRequests>(
      path: ApiPath<Route>,
      body: ApiRequests[Route],
      csrf?: string,
      signal?: AbortSignal,
      timeoutMs?: number,
    ) => apiPostJson<Route>(bound(path), body, csrf, signal, timeoutMs),
    request: (path: string, options?: ApiRequest) => apiRequest(bound(path), options),
    /** Returns a URL that the browser opens itself, or that a file is uploaded to. */
    url: (path: string) => apiUrl(bound(path)),
  }
}

/** Reports to the page that the sign-in has ended, if the error says so. */
export function reportIfExpired(path: string, status: number, code: string, isWrite = true): void {
  if (status !== 401 && code !== 'CONNECTION_CHANGED') return
  const { searchParams } = new URL(path, 'https://page.invalid/')
  reportExpired({
    connectionId: searchParams.get('connectionId') ?? undefined,
    connectionVersion: searchParams.get('connectionVersion') ?? undefined,
    isWrite,
  })
}

/** Reports to the page that a sign-in has ended. */
export function reportExpired(detail: Omit<HealthNotice, 'status'>): void {
  window.dispatchEvent(new CustomEvent('tavro-session-expired', { detail }))
}

const NO_CONNECTION_MESSAGE = 'Tavro could not connect. Check your connection and try again.'

/**
 * Returns the error for a missing or incomplete response. If the caller canceled the request, this is the original
 * error.
 */
function connectionError(path: string, error: unknown, signal?: AbortSignal): unknown {
  if (signal?.aborted) return error
  reportConnectionHealth(path, 'unavailable', 'CONNECTION_FAILED')
  const isTimeout = error instanceof DOMException && error.name === 'TimeoutError'
  return new ApiError(503, 'CONNECTION_FAILED', isTimeout ? error.message : NO_CONNECTION_MESSAGE)
}

function apiUrl(path: string): string {
  return pageRelativeUrl(`api/${path}`).href
}

/** Only visible in "All inboxes", where no sign-in page opens by itself while other mailboxes can be used. */
const SIGN_IN_HINT = 'Your sign-in has ended. Sign in again in the settings, under "Account".'

async function responseError(path: string, response: Response, isWrite: boolean): Promise<ApiError> {
  const { code = 'REQUEST_FAILED', message = 'The request failed.' } = await errorBody(response)
  if (!/^(?:login|oauth\/)/.test(path)) reportIfExpired(path, response.status, code, isWrite)
  if ([502, 503, 504].includes(response.status)) reportConnectionHealth(path, 'unavailable', code)
  const error = new ApiError(response.status, code, code === 'SESSION_EXPIRED' ? SIGN_IN_HINT : message)
  error.retryAfter = Number(response.headers.get('retry-after')) || undefined
  return error
}

async function errorBody(response: Response): Promise<Partial<ErrorReply>> {
  return isJson(response) ? ((await response.json().catch(() => ({}))) as Partial<ErrorReply>) : {}
}

function isJson(response: Response): boolean {
  return response.headers.get('content-type')?.includes('application/json') ?? false
}
