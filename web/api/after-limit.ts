import { type Clock, pause } from '../lib/clock.ts'
import { timeText } from '../lib/local-date-time.ts'
import { ApiError } from './request.ts'

/** Long work that a mail server can hold up. */
export interface Limited {
  stop: AbortSignal
  clock: Clock
  tell(status: string): void
  /** Milliseconds: what would be held up for longer fails. */
  longestPause?: number
}

/** What a mail server says that counts requests or uploads. Other refusals for a busy moment are Tavro's own. */
const LIMITS = ['RATE_LIMITED', 'FILE_UPLOAD_LIMIT']
/** In seconds, where it does not say. */
const USUAL_WAIT = 60

/** Milliseconds. */
const UNTIL_ONLINE = 2000
const isOffline = () => navigator.onLine === false

/** When a mail server that takes no more for now goes on, in milliseconds since 1970; undefined for any other failure. */
export function endOfLimit(error: unknown): number | undefined {
  const isLimit = error instanceof ApiError && LIMITS.includes(error.code)
  return isLimit ? Date.now() + (error.retryAfter ?? USUAL_WAIT) * 1000 : undefined
}

/** A mail server takes only so much in a time, and people close their laptops: it is asked again once that has passed. */
export async function afterLimit<Answer>(
  { stop, clock, tell, longestPause = Number.POSITIVE_INFINITY }: Limited,
  status: string,
  request: () => Promise<Answer>,
): Promise<Answer> {
  for (;;) {
    try {
      return await request()
    } catch (error) {
      if (isOffline() && error instanceof ApiError && error.code === 'CONNECTION_FAILED') {
        tell('This device is offline. Tavro goes on once it is back.')
        while (isOffline()) await pause(clock, UNTIL_ONLINE, stop)
        tell(status)
        continue
      }
      const end = endOfLimit(error)
      if (end === undefined || end - Date.now() > longestPause) throw error
      tell(`The mail server takes no more for now. Tavro goes on at ${timeText(end)}.`)
      await pause(clock, end - Date.now(), stop)
      tell(status)
    }
  }
}
