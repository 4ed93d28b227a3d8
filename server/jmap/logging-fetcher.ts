import { isObject } from '../../shared/lib/json.ts'
import { Failure } from '../lib/failure.ts'
import { logOncePerMinute } from '../lib/log.ts'
import { describeConnectionError } from './connection-errors.ts'
import { BLOCKED_CODE, CLOSED_CODES, discardBody, errorCode, type Fetcher, REQUEST_TIMEOUT_MS } from './protocol.ts'

/**
 * Idle connections may be closed at any time, and requests are aborted on purpose when the page no longer waits for
 * them.
 */
const HARMLESS_CODES = [...CLOSED_CODES, 'AbortError']

/** Mail servers explain in JSON what is too large. By default, nginx accepts only 1 MB. */
const PROXY_LIMIT =
  'is behind a reverse proxy that rejects large attachments: raise its limit, such as client_max_body_size in nginx'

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
      if (response.status === 403 && (await isBlocked(fetcher, url))) {
        discardBody(response)
        throw new TypeError('The server rejects all requests.', { cause: { code: BLOCKED_CODE } })
      }
      if (response.status >= 500) log(`responds with status ${response.status}`)
      if (response.status === 413 && !response.headers.get('content-type')?.includes('json')) log(PROXY_LIMIT)
      return response
    } catch (error) {
      // The body of the request could not be read, which isn't the server's fault.
      if (error instanceof Error && error.cause instanceof Failure) throw error.cause
      const code = errorCode(error)
      if (!HARMLESS_CODES.includes(code) || isNewConnection(error)) log(describeConnectionError(code))
      throw error
    }
  }
}

/**
 * Whether a server that has rejected a request also rejects it without credentials. Stalwart does that to an IP address
 * that it has blocked. Otherwise, all users would be signed out, and told that their passwords are wrong.
 */
async function isBlocked(fetcher: Fetcher, url: string): Promise<boolean> {
  try {
    const response = await fetcher(url, { redirect: 'manual', signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS) })
    discardBody(response)
    return response.status === 403
  } catch {
    return false
  }
}

/** Whether a connection was closed before a request was sent. Node.js only reports the port in that case. */
function isNewConnection(error: unknown): boolean {
  return error instanceof Error && isObject(error.cause) && error.cause.port !== undefined
}
