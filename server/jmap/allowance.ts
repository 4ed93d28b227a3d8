import { setTimeout as sleep } from 'node:timers/promises'
import { Failure } from '../lib/failure.ts'
import type { JmapConnection } from './connection.ts'
import { Crowded } from './protocol.ts'
import { ShortMemory } from './sign-in-memory.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
/**
 * Long work makes the first part of a minute's requests as fast as it can, spreads those up to the second over the minute,
 * and leaves the rest.
 */
const [AT_ONCE, MOST_OF_IT] = [0.75, 0.9]
/** A refusal before this part of the usual limit may be due to other programs of the user. */
const CERTAIN = 0.9
/**
 * Where the limit is not known, long work takes the rest in the last milliseconds of a minute, so that a server far away can
 * show, too, that it takes more. One that doesn't refuses for the shorter time.
 */
const [TRIAL, REFUSAL] = [10_000, 1500]
/** Milliseconds that a request waits for whose answer the page waits only so long. */
const LONGEST_PAUSE = 2000

/** How many requests of one user a mail server takes in a minute of the clock, as far as it has shown. */
interface Allowance {
  most: number
  /** It has refused one more, which nobody has to try again soon. */
  isKnown: boolean
}

/** That of the main mail server, unless its operator has changed it. */
const USUAL: Allowance = { most: 1000, isKnown: false }
/** Others have none before they refuse. */
const NONE: Allowance = { most: Number.POSITIVE_INFINITY, isKnown: false }
const allowances = new ShortMemory<Allowance>({ lifetime: HOUR, most: 1000 })

/** What each user has asked in this minute. */
const asked = new Map<string, number>()
let minute = 0

/**
 * Holds long work back before it takes all that the mail server does for its user in a minute: whoever reads or writes
 * beside it would be turned away for the rest of that.
 */
export async function leaveRoom(connection: JmapConnection): Promise<void> {
  const { patience } = connection
  for (let pause = pauseForOthers(connection); pause > 0; pause = pauseForOthers(connection)) {
    if (!patience) return sleep(Math.min(pause, LONGEST_PAUSE))
    await sleep(pause, undefined, { signal: patience })
  }
}

/** In milliseconds. */
export function pauseForOthers(connection: JmapConnection, now = Date.now()): number {
  const { server, isLongWork } = connection
  if (!isLongWork || server.kind === 'imap') return 0
  const { most, isKnown } = allowanceOf(connection, now)
  return Math.max(0, Math.ceil(dueAt(count(connection, now) / most, isKnown)) - (now % MINUTE))
}

/** The moment of a minute in which long work goes on, once so much of the limit is taken. */
function dueAt(share: number, isKnown: boolean): number {
  const spread = (share - AT_ONCE) / (MOST_OF_IT - AT_ONCE)
  if (isKnown) return Math.min(spread, 1) * MINUTE
  if (spread < 1) return spread * (MINUTE - TRIAL)
  const rest = Math.min((share - MOST_OF_IT) / (1 - MOST_OF_IT), 1)
  return MINUTE - TRIAL + rest * (TRIAL - REFUSAL)
}

/** Counts a request, and learns from its answer what the mail server takes. */
export async function counted<T>(connection: JmapConnection, send: () => Promise<T>, now = Date.now()): Promise<T> {
  const { sessionUrl } = connection.server
  const total = count(connection, now, 1)
  const { most } = allowanceOf(connection, now)
  try {
    const answer = await send()
    const next = total > USUAL.most ? Number.POSITIVE_INFINITY : USUAL.most
    if (total > most) allowances.set(sessionUrl, { most: next, isKnown: false }, now)
    return answer
  } catch (error) {
    const isRefused = error instanceof Failure && error.code === 'RATE_LIMITED' && !(error instanceof Crowded)
    const isKnown = total >= USUAL.most * CERTAIN
    if (isRefused && total > USUAL.most / 2) allowances.set(sessionUrl, { most: Math.min(total, most), isKnown }, now)
    throw error
  }
}

function allowanceOf({ server, session }: JmapConnection, now: number): Allowance {
  return allowances.get(server.sessionUrl, now) ?? (session.legacyCalendarAlerts ? USUAL : NONE)
}

function count({ server, session }: JmapConnection, now: number, more = 0): number {
  const current = Math.floor(now / MINUTE)
  if (current !== minute) asked.clear()
  minute = current
  const user = `${server.sessionUrl}\n${session.username}`
  const total = (asked.get(user) ?? 0) + more
  if (more) asked.set(user, total)
  return total
}
