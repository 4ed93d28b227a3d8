import { setTimeout as sleep } from 'node:timers/promises'
import { isWholeNumber } from '../../shared/lib/json.ts'
import { runLimited } from '../lib/concurrency.ts'
import { Failure } from '../lib/failure.ts'
import type { JmapConnection } from './connection.ts'
import { ConcurrencyLimitError } from './protocol.ts'
import { delayLongWork, sendCounted } from './rate-limits.ts'

/** Where the server doesn't specify `maxConcurrentRequests`. */
const DEFAULT_CONCURRENCY = 4
/**
 * Before each retry. They are short, since a program that copies many files leaves little time between its own
 * requests.
 */
const RETRY_DELAYS_MS = [20, 50, 50, 100, 100, 200, 200, 300, 300, 500, 500, 1000]
/** If the server accepts requests again this soon, every request is retried, since nobody notices the delay. */
const MAX_UNNOTICED_SECONDS = 2
/** Between retries, where the server doesn't specify how long to wait. */
const MAX_RETRY_SECONDS = 30

/**
 * Sends a request as soon as the mail server accepts another one of this user: servers limit how many may run at the
 * same time. `send` gets the current Authorization value.
 */
export function queueRequest<T>(connection: JmapConnection, send: (authorization: string) => Promise<T>): Promise<T> {
  const { authorization, retryUntil } = connection
  const { user, max } = concurrencyLimit(connection)
  const sendInTurn = async () => {
    await delayLongWork(connection)
    return runLimited(user, max, () =>
      retryBriefly(async () => {
        const value = await authorization()
        return sendCounted(connection, () => send(value))
      }),
    )
  }
  return retryUntil ? retryWhileLimited(sendInTurn, retryUntil) : sendInTurn()
}

/**
 * Like `queueRequest`, for an upload that may take hours. Uploads always leave room for one other request of the user.
 */
export function queueUpload<T>(connection: JmapConnection, send: (authorization: string) => Promise<T>): Promise<T> {
  const { user, max } = concurrencyLimit(connection)
  return runLimited(`uploads of ${user}`, Math.max(1, max - 1), () => queueRequest(connection, send))
}

/**
 * Like `queueRequest`, for WebDAV, where responses may be late or never arrive. It leaves half of the limit to JMAP.
 */
export function queueDavRequest<T>(
  connection: JmapConnection,
  send: (authorization: string) => Promise<T>,
): Promise<T> {
  const { user, max } = concurrencyLimit(connection)
  return runLimited(`WebDAV of ${user}`, Math.max(1, Math.floor(max / 2)), () => queueRequest(connection, send))
}

/** Servers count by user, who may have several connections. */
function concurrencyLimit({ server, session }: JmapConnection): { user: string; max: number } {
  const limit = session.coreLimits.maxConcurrentRequests
  return {
    user: `${server.sessionUrl}\n${session.username}`,
    max: isWholeNumber(limit, 1) ? limit : DEFAULT_CONCURRENCY,
  }
}

/** Retries for as long as the server's rate limit is exceeded (status 429). It has not processed such a request. */
async function retryWhileLimited<T>(send: () => Promise<T>, signal: AbortSignal): Promise<T> {
  for (let seconds = 5; ; seconds = Math.min(seconds * 2, MAX_RETRY_SECONDS)) {
    signal.throwIfAborted()
    try {
      return await send()
    } catch (error) {
      if (!(error instanceof Failure && error.code === 'RATE_LIMITED')) throw error
      await sleep((error.retryAfter ?? seconds) * 1000, undefined, { signal })
    }
  }
}

/** Retries while other programs of the user keep the server busy, and where its rate limit ends very soon. */
async function retryBriefly<T>(send: () => Promise<T>): Promise<T> {
  for (const delay of RETRY_DELAYS_MS) {
    try {
      return await send()
    } catch (error) {
      if (error instanceof ConcurrencyLimitError) await sleep(delay)
      else if (isLimitEndingSoon(error)) await sleep(error.retryAfter * 1000)
      else throw error
    }
  }
  return send()
}

function isLimitEndingSoon(error: unknown): error is Failure & { retryAfter: number } {
  return (
    error instanceof Failure &&
    error.code === 'RATE_LIMITED' &&
    (error.retryAfter ?? MAX_UNNOTICED_SECONDS + 1) <= MAX_UNNOTICED_SECONDS
  )
}
