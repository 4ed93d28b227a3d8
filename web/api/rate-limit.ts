import { type Clock, pause } from '../lib/clock.ts'
import { formatTime } from '../lib/local-date-time.ts'
import { ApiError } from './request.ts'

/** What long work needs to wait for a mail server that accepts no more requests for now. */
export interface RetryContext {
  stop: AbortSignal
  clock: Clock
  setStatus(status: string): void
  /** In milliseconds. When the server asks for more, the request fails. */
  maxPauseMs?: number
}

/** What a mail server says that counts requests or uploads. Other refusals for a busy moment are Tavro's own. */
const LIMITS = ['RATE_LIMITED', 'FILE_UPLOAD_LIMIT']
/** In seconds, where it does not say. */
const USUAL_WAIT = 60

/** Milliseconds. */
const UNTIL_ONLINE = 2000
const isOffline = () => navigator.onLine === false

/** When a mail server that takes no more for now goes on, in milliseconds since 1970; undefined for any other failure. */
export function rateLimitEnd(error: unknown): number | undefined {
  const isLimit = error instanceof ApiError && LIMITS.includes(error.code)
  return isLimit ? Date.now() + (error.retryAfter ?? USUAL_WAIT) * 1000 : undefined
}

/** A mail server takes only so much in a time, and people close their laptops: it is asked again once that has passed. */
export async function retryAfterRateLimit<Answer>(
  { stop, clock, setStatus, maxPauseMs = Number.POSITIVE_INFINITY }: RetryContext,
  status: string,
  request: () => Promise<Answer>,
): Promise<Answer> {
  for (;;) {
    try {
      return await request()
    } catch (error) {
      if (isOffline() && error instanceof ApiError && error.code === 'CONNECTION_FAILED') {
        setStatus('This device is offline. Tavro goes on once it is back.')
        while (isOffline()) await pause(clock, UNTIL_ONLINE, stop)
        setStatus(status)
        continue
      }
      const end = rateLimitEnd(error)
      if (end === undefined || end - Date.now() > maxPauseMs) throw error
      setStatus(`The mail server takes no more for now. Tavro goes on at ${formatTime(end)}.`)
      await pause(clock, end - Date.now(), stop)
      setStatus(status)
    }
  }
}
