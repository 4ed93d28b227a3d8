import { Failure } from '../lib/failure.ts'
import { logOncePerMinute } from '../lib/log.ts'
import { describeConnectionError } from './connection-errors.ts'
import { CLOSED_CODES, errorCode, type Fetcher } from './protocol.ts'

/**
 * Idle connections may be closed at any time, and requests are aborted on purpose when the page no longer waits for
 * them.
 */
const HARMLESS_CODES = [...CLOSED_CODES, 'AbortError']

/**
 * Logs why a server doesn't respond. Users only see that it doesn't, so the operator needs this. `nameOf` returns how
 * the operator calls the server at an origin.
 */
export function loggingFetcher(fetcher: Fetcher, nameOf: (origin: string) => string): Fetcher {
  return async (url, init) => {
    const { origin } = new URL(url)
    const log = (problem: string) =>
      logOncePerMinute(`${origin} ${problem}`, `${nameOf(origin)} at ${origin} ${problem}.`)
    try {
      const response = await fetcher(url, init)
      if (response.status >= 500) log(`responds with status ${response.status}`)
      return response
    } catch (error) {
      // The body of the request could not be read, which isn't the server's fault.
      if (error instanceof Error && error.cause instanceof Failure) throw error.cause
      const code = errorCode(error)
      if (!HARMLESS_CODES.includes(code)) log(describeConnectionError(code))
      throw error
    }
  }
}
