import { setTimeout as sleep } from 'node:timers/promises'
import { whole } from '../../shared/lib/json.ts'
import { Failure } from '../lib/failure.ts'
import { inTurn } from '../lib/turns.ts'
import { counted, leaveRoom } from './allowance.ts'
import type { JmapConnection } from './connection.ts'
import { Crowded } from './protocol.ts'

const MOST_AT_ONCE = 4
/** Milliseconds before each further try. A program that copies many files leaves little room between its own requests. */
const PAUSES = [20, 50, 50, 100, 100, 200, 200, 300, 300, 500, 500, 1000]
/** Seconds. What comes so little too early is sent again without anybody noticing. */
const SOON = 2
/** In seconds, where a server does not say when it will answer again. */
const LONGEST_PAUSE = 30

/**
 * Sends a request to a mail server when it will take one more of this user, with the authorization of that moment: such
 * servers refuse more than a few at once. Several connections can be one user there.
 */
export function inServerTurn<T>(connection: JmapConnection, send: (authorization: string) => Promise<T>): Promise<T> {
  const { authorization, patience } = connection
  const { user, most } = placesAt(connection)
  const sendInTurn = async () => {
    await leaveRoom(connection)
    return inTurn(user, most, () =>
      afterOthers(async () => {
        const value = await authorization()
        return counted(connection, () => send(value))
      }),
    )
  }
  return patience ? untilTaken(sendInTurn, patience) : sendInTurn()
}

/** The same for a file that may be on its way for hours: all such of a user leave a place to whatever else that person does. */
export function inUploadTurn<T>(connection: JmapConnection, send: (authorization: string) => Promise<T>): Promise<T> {
  const { user, most } = placesAt(connection)
  return inTurn(`uploads of ${user}`, Math.max(1, most - 1), () => inServerTurn(connection, send))
}

function placesAt({ server, session }: JmapConnection): { user: string; most: number } {
  const limit = session.coreLimits.maxConcurrentRequests
  return { user: `${server.sessionUrl}\n${session.username}`, most: whole(limit, 1) ? limit : MOST_AT_ONCE }
}

/** A server that counts requests has done nothing of one that it refuses (429): the same goes out again later. */
async function untilTaken<T>(send: () => Promise<T>, signal: AbortSignal): Promise<T> {
  for (let pause = 5; ; pause = Math.min(pause * 2, LONGEST_PAUSE)) {
    signal.throwIfAborted()
    try {
      return await send()
    } catch (error) {
      if (!(error instanceof Failure && error.code === 'RATE_LIMITED')) throw error
      await sleep((error.retryAfter ?? pause) * 1000, undefined, { signal })
    }
  }
}

/** Sends again what was refused only because other programs of the user kept the mail server busy, or a moment too early. */
async function afterOthers<T>(send: () => Promise<T>): Promise<T> {
  for (const pause of PAUSES) {
    try {
      return await send()
    } catch (error) {
      if (error instanceof Crowded) await sleep(pause)
      else if (isSoonOver(error)) await sleep(error.retryAfter * 1000)
      else throw error
    }
  }
  return send()
}

function isSoonOver(error: unknown): error is Failure & { retryAfter: number } {
  return error instanceof Failure && error.code === 'RATE_LIMITED' && (error.retryAfter ?? SOON + 1) <= SOON
}
