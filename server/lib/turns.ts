import { AsyncLocalStorage } from 'node:async_hooks'
import { setImmediate as nextRound } from 'node:timers/promises'

interface OfPerson {
  server: { sessionUrl: string; custom?: boolean }
  jmap: { username: string }
}

interface Line {
  running: number
  waiting: (() => void)[]
}

const lines = new Map<string, Line>()

/** Does some work when fewer than `most` of its kind are being done. */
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

/** By whose requests they are, the round of the thread that the last of them has taken. */
const rounds = new Map<string, Promise<void>>()

/**
 * Waits until the asker has a round of the thread: a hundred requests of one person in the same moment come one by one, each
 * after all that others have asked meanwhile. All whose names cost nothing count as one person.
 */
export async function ownRound(): Promise<void> {
  const whose = person.getStore()
  if (!whose) return
  const key = whose.isOutsider ? 'outsiders' : whose.key
  const before = rounds.get(key)
  const round = Promise.resolve(before).then(() => nextRound())
  rounds.set(key, round)
  void round.then(() => rounds.get(key) === round && rounds.delete(key))
  await before
}
