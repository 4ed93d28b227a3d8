import { type Clock, pause } from '../lib/clock.ts'
import { formatTime } from '../lib/local-date-time.ts'
import { ApiError } from './request.ts'

/** What long-running work needs while it waits for a mail server that accepts no more requests for now. */
export interface RetryContext {
  stop: AbortSignal
  clock: Clock
  setStatus(status: string): void
  /** In milliseconds. If the server asks for a longer pause, the request fails. */
  maxPauseMs?: number
}

/**
 * The error codes of mail servers that limit requests or uploads. Other errors about a busy server come from Tavro
 * itself.
 */
const RATE_LIMIT_CODES = ['RATE_LIMITED', 'FILE_UPLOAD_LIMIT']
/** Used if the server doesn't say how long to wait. */
const DEFAULT_WAIT_SECONDS = 60

/** The errors that requests and uploads end with while the device is offline. Some only notice after a while. */
const OFFLINE_CODES = ['CONNECTION_FAILED', 'FILE_UPLOAD_INTERRUPTED']
const ONLINE_CHECK_INTERVAL_MS = 2000
const isOffline = () => navigator.onLine === false

/**
 * Returns when the mail server will accept requests again, in milliseconds since the epoch, or undefined for other
 * errors.
 */
export function rateLimitEnd(error: unknown): number | undefined {
  const isLimit = error instanceof ApiError && RATE_LIMIT_CODES.includes(error.code)
  return isLimit ? Date.now() + (error.retryAfter ?? DEFAULT_WAIT_SECONDS) * 1000 : undefined
}

/**
 * Sends a request, and repeats it if the mail server's rate limit was reached or the device was offline, once that is
 * over.
 */
export async function retryAfterRateLimit<Result>(
  { stop, clock, setStatus, maxPauseMs = Number.POSITIVE_INFINITY }: RetryContext,
  status: string,
  request: () => Promise<Result>,
): Promise<Result> {
  for (;;) {
    try {
      return await request()
    } catch (error) {
      if (isOffline() && error instanceof ApiError && OFFLINE_CODES.includes(error.code)) {
        setStatus('This device is offline. Tavro will continue when it is back online.')
        while (isOffline()) await pause(clock, ONLINE_CHECK_INTERVAL_MS, stop)
        setStatus(status)
        continue
      }
      const end = rateLimitEnd(error)
      if (end === undefined || end - Date.now() > maxPauseMs) throw error
      setStatus(`The mail server is limiting requests. Tavro will continue at ${formatTime(end)}.`)
      await pause(clock, end - Date.now(), stop)
      setStatus(status)
    }
  }
}
