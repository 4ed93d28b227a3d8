import { setTimeout as sleep } from 'node:timers/promises'
import { ExpiringCache } from '../lib/expiring-cache.ts'
import { Failure } from '../lib/failure.ts'
import type { JmapConnection } from './connection.ts'
import { ConcurrencyLimitError } from './protocol.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
/**
 * How much of the limit long work uses: the first share without delays, then up to the second, spread over the minute.
 */
const [UNDELAYED_SHARE, MAX_SHARE] = [0.75, 0.9]
/** A rejection before this share of the default limit isn't conclusive: other programs may have used up the rest. */
const CONCLUSIVE_SHARE = 0.9
/**
 * While the limit is only assumed, long work also uses the rest of it, to find out whether the server accepts more. It
 * does so in the last 10 seconds of a minute, enough for a distant server. It reaches the limit 1.5 seconds before the
 * minute ends, since the server may then reject all requests of the user until the next one.
 */
const [TEST_MS, REJECTION_MS] = [10_000, 1500]
/** The longest delay where the page waits for the response. */
const MAX_DELAY_MS = 2000

interface RateLimit {
  /** Requests per user and minute. Each minute begins at second 0. */
  max: number
  /** The server has rejected requests beyond it, so there is no need to test it again soon. */
  isConfirmed: boolean
}

/** Stalwart's default. Its operator may have changed it. */
const STALWART_LIMIT: RateLimit = { max: 1000, isConfirmed: false }
/** For other servers, until they reject a request. */
const NO_LIMIT: RateLimit = { max: Number.POSITIVE_INFINITY, isConfirmed: false }
const limits = new ExpiringCache<RateLimit>({ lifetimeMs: HOUR, maxSize: 1000 })

/** The number of requests in the current minute, by user. */
const counts = new Map<string, number>()
let countedMinute = 0

/**
 * Delays long work before it uses up the rate limit of its user. Otherwise the server would reject everything else that
 * the user does in the rest of the minute.
 */
export async function delayLongWork(connection: JmapConnection): Promise<void> {
  const { retryUntil } = connection
  for (let delay = longWorkDelay(connection); delay > 0; delay = longWorkDelay(connection)) {
    if (!retryUntil) return sleep(Math.min(delay, MAX_DELAY_MS))
    await sleep(delay, undefined, { signal: retryUntil })
  }
}

/** In milliseconds. */
export function longWorkDelay(connection: JmapConnection, now = Date.now()): number {
  const { server, isLongWork } = connection
  if (!isLongWork || server.kind === 'imap') return 0
  const { max, isConfirmed } = limitOf(connection, now)
  return Math.max(0, Math.ceil(resumptionTime(count(connection, now) / max, isConfirmed)) - (now % MINUTE))
}

/**
 * When long work may continue after it has used a share of the limit, in milliseconds since the start of the minute.
 */
function resumptionTime(share: number, isConfirmed: boolean): number {
  const spread = (share - UNDELAYED_SHARE) / (MAX_SHARE - UNDELAYED_SHARE)
  if (isConfirmed) return Math.min(spread, 1) * MINUTE
  if (spread < 1) return spread * (MINUTE - TEST_MS)
  const rest = Math.min((share - MAX_SHARE) / (1 - MAX_SHARE), 1)
  return MINUTE - TEST_MS + rest * (TEST_MS - REJECTION_MS)
}

/** Sends a request, counts it, and learns from the outcome how many the server accepts. */
export async function sendCounted<T>(connection: JmapConnection, send: () => Promise<T>, now = Date.now()): Promise<T> {
  const { sessionUrl } = connection.server
  const total = count(connection, now, 1)
  const { max } = limitOf(connection, now)
  try {
    const response = await send()
    const higher = total > STALWART_LIMIT.max ? Number.POSITIVE_INFINITY : STALWART_LIMIT.max
    if (total > max) limits.set(sessionUrl, { max: higher, isConfirmed: false }, now)
    return response
  } catch (error) {
    const isRejected =
      error instanceof Failure && error.code === 'RATE_LIMITED' && !(error instanceof ConcurrencyLimitError)
    const isConfirmed = total >= STALWART_LIMIT.max * CONCLUSIVE_SHARE
    if (isRejected && total > STALWART_LIMIT.max / 2)
      limits.set(sessionUrl, { max: Math.min(total, max), isConfirmed }, now)
    throw error
  }
}

function limitOf({ server, isStalwart }: JmapConnection, now: number): RateLimit {
  return limits.get(server.sessionUrl, now) ?? (isStalwart ? STALWART_LIMIT : NO_LIMIT)
}

/** Returns the user's requests in the current minute, after adding new ones. */
function count({ server, session }: JmapConnection, now: number, added = 0): number {
  const minute = Math.floor(now / MINUTE)
  if (minute !== countedMinute) counts.clear()
  countedMinute = minute
  const user = `${server.sessionUrl}\n${session.username}`
  const total = (counts.get(user) ?? 0) + added
  if (added) counts.set(user, total)
  return total
}
