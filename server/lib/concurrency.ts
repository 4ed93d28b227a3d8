import { AsyncLocalStorage } from 'node:async_hooks'
import { setImmediate as nextIteration } from 'node:timers/promises'
import type { ServerEntry } from '../config-types.ts'
import { isOutsider } from './outsiders.ts'

interface SignIn {
  server: Pick<ServerEntry, 'sessionUrl' | 'custom'>
  jmap: { username: string }
}

interface Queue {
  running: number
  waiting: (() => void)[]
}

const queues = new Map<string, Queue>()

/** Runs a task once fewer than `max` others with the same key are running. */
export async function runLimited<T>(key: string, max: number, task: () => Promise<T>): Promise<T> {
  const queue = queues.get(key) ?? { running: 0, waiting: [] }
  queues.set(key, queue)
  if (queue.running >= max) await new Promise<void>((resolve) => queue.waiting.push(resolve))
  else queue.running++
  try {
    return await task()
  } finally {
    const next = queue.waiting.shift()
    if (next) next()
    else if (--queue.running === 0) queues.delete(key)
  }
}

interface User {
  /** The same for all sign-ins of a user. */
  key: string
  isOutsider: boolean
}

const userStorage = new AsyncLocalStorage<User>()

/** The signed-in user whose request is being handled, if any. */
export function currentUser(): User | undefined {
  return userStorage.getStore()
}

/** Handles a request of a signed-in user, who is the `currentUser` meanwhile. */
export function runForUser<T>({ server, jmap }: SignIn, handle: () => T): T {
  const key = `${server.sessionUrl}\n${jmap.username.toLowerCase()}`
  return userStorage.run({ key, isOutsider: isOutsider({ server }) }, handle)
}

/**
 * Like `runLimited`, for work that keeps a processor busy. Each user runs one task at a time, so nobody waits for all
 * the tasks of somebody else. Outsiders always leave one place to everybody else.
 */
export function runFairly<T>(key: string, max: number, task: () => Promise<T>): Promise<T> {
  const user = userStorage.getStore()
  const run = () => runLimited(key, max, task)
  if (!user) return run()
  const runForOutsider = () => runLimited(`${key} of outsiders`, Math.max(1, max - 1), run)
  return runLimited(`${key}\n${user.key}`, 1, user.isOutsider ? runForOutsider : run)
}

/** Runs a task once fewer than `max` others of the same user are running. Outsiders also share a limit. */
export function runLimitedPerUser<T>(key: string, max: number, task: () => Promise<T>): Promise<T> {
  const user = userStorage.getStore()
  if (!user) return task()
  const runForOutsider = () => runLimited(`${key} of outsiders`, 10 * max, task)
  return runLimited(`${key}\n${user.key}`, max, user.isOutsider ? runForOutsider : task)
}

/** By user, the iteration of the event loop that was assigned last. */
const turns = new Map<string, Promise<void>>()

/**
 * Waits for the current user's next turn. Each user gets one turn in an iteration of the event loop, so a hundred
 * simultaneous requests of one user don't delay those of others. All outsiders count as one user.
 */
export async function waitForUserTurn(): Promise<void> {
  const user = userStorage.getStore()
  if (!user) return
  const key = user.isOutsider ? 'outsiders' : user.key
  const previous = turns.get(key)
  const turn = Promise.resolve(previous).then(() => nextIteration())
  turns.set(key, turn)
  void turn.then(() => turns.get(key) === turn && turns.delete(key))
  await previous
}
