import { AsyncLocalStorage } from 'node:async_hooks'
import { setTimeout as sleep } from 'node:timers/promises'
import { whole } from '../../shared/lib/json.ts'
import { Failure } from '../lib/failure.ts'
import type { JmapConnection } from './connection.ts'
import { Crowded } from './protocol.ts'

const MOST_AT_ONCE = 4
/** Milliseconds before each further try. A program that copies many files leaves little room between its own requests. */
const PAUSES = [20, 50, 50, 100, 100, 200, 200, 300, 300, 500, 500, 1000]
/** In seconds, where a server does not say when it will answer again. */
const LONGEST_PAUSE = 30

interface OfPerson {
  server: { sessionUrl: string; custom?: boolean }
  jmap: { username: string }
}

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

/** Whose request is being answered. */
const person = new AsyncLocalStorage<{ key: string; isOutsider: boolean }>()

/** Who has asked for what is being done; nobody who is signed in, if nothing. */
export function asker(): { key: string; isOutsider: boolean } | undefined {
  return person.getStore()
}

/** Answers a request, and remembers whose it is. */
export function onBehalfOf<T>({ server, jmap }: OfPerson, answer: () => T): T {
  const key = `${server.sessionUrl}\n${jmap.username.toLowerCase()}`
  return person.run({ key, isOutsider: server.custom === true }, answer)
}

/**
 * Does what keeps a processor busy, which all people share. One person's work waits for itself first, so that whoever
 * has much of it keeps nobody else from theirs. Who has named the own mail server can be as many people as they like:
 * all of them leave a turn to the others.
 */
export function inSharedTurn<T>(key: string, most: number, work: () => Promise<T>): Promise<T> {
  const whose = person.getStore()
  const shared = () => inTurn(key, most, work)
  if (!whose) return shared()
  const left = () => inTurn(`${key} of outsiders`, Math.max(1, most - 1), shared)
  return inTurn(`${key}\n${whose.key}`, 1, whose.isOutsider ? left : shared)
}

/** Does what one person may have only so much of at once; all whose names cost nothing have a limit together, too. */
export function inOwnTurn<T>(key: string, most: number, work: () => Promise<T>): Promise<T> {
  const whose = person.getStore()
  if (!whose) return work()
  const together = () => inTurn(`${key} of outsiders`, 10 * most, work)
  return inTurn(`${key}\n${whose.key}`, most, whose.isOutsider ? together : work)
}

/** Sends a request to a mail server when it will take one more of this user, with the authorization of that moment. */
export function inServerTurn<T>(
  { server, session, authorization, patience }: JmapConnection,
  send: (authorization: string) => Promise<T>,
): Promise<T> {
  const limit = session.coreLimits.maxConcurrentRequests
  const sendInTurn = () =>
    inTurn(`${server.sessionUrl}\n${session.username}`, whole(limit, 1) ? limit : MOST_AT_ONCE, () =>
      afterOthers(async () => send(await authorization())),
    )
  return patience ? untilTaken(sendInTurn, patience) : sendInTurn()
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
