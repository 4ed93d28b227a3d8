import { setTimeout as sleep } from 'node:timers/promises'
import { whole } from '../../shared/json.ts'
import type { JmapConnection } from './connection.ts'
import { Crowded } from './protocol.ts'

const MOST_AT_ONCE = 4
/** Milliseconds before each further try. */
const PAUSES = [50, 200, 500]

interface Line {
  running: number
  waiting: (() => void)[]
}

/**
 * Mail servers answer only so many requests of one user at once and refuse the next, so ours wait in line.
 * Keyed by mail server and user name, since several connections can be one user there.
 */
const lines = new Map<string, Line>()

export async function inTurn<T>(key: string, most: number, work: () => Promise<T>): Promise<T> {
  const line = lines.get(key) ?? { running: 0, waiting: [] }
  lines.set(key, line)
  if (line.running >= most) await new Promise<void>((resolve) => line.waiting.push(resolve))
  else line.running++
  try {
    return await work()
  } finally {
    const next = line.waiting.shift()
    if (next) next()
    else if (--line.running === 0) lines.delete(key)
  }
}

/** Sends a request to a mail server when it will take one more of this user, with the authorization of that moment. */
export function inServerTurn<T>(
  { server, session, authorization }: JmapConnection,
  send: (authorization: string) => Promise<T>,
): Promise<T> {
  const limit = session.coreLimits.maxConcurrentRequests
  return inTurn(`${server.sessionUrl}\n${session.username}`, whole(limit, 1) ? limit : MOST_AT_ONCE, () =>
    afterOthers(async () => send(await authorization())),
  )
}

/** Sends again what was refused only because other programs of the user kept the mail server busy. */
async function afterOthers<T>(send: () => Promise<T>): Promise<T> {
  for (const pause of PAUSES) {
    try {
      return await send()
    } catch (error) {
      if (!(error instanceof Crowded)) throw error
      await sleep(pause)
    }
  }
  return send()
}
