import { setTimeout as sleep } from 'node:timers/promises'
import { Failure } from '../jmap/failure.ts'
import { isSameUser, type OfUser } from './same-user.ts'

/** Milliseconds that a transfer waits for its place. */
const PATIENCE = 10_000
const BUSY = 'Another file is transferring. Try again shortly.'
/** Each holds a whole file in memory: this bounds what all of them take. */
const MOST = 10
/** Whoever has many sign-ins leaves places for others. */
const MOST_OF_USER = 3

/** Admits file transfers: one upload and one download of each sign-in, and only so many of a user and of all people. */
export class Transfers {
  readonly #running = { upload: new Set<OfUser>(), download: new Set<OfUser>() }
  #ended = Promise.withResolvers<void>()

  /** Counts a transfer, as soon as there is room for it. The caller runs the given function when it ends. */
  async begin(kind: 'upload' | 'download', session: OfUser, code: string, message = BUSY): Promise<() => void> {
    const running = this.#running[kind]
    const isFull = () =>
      running.has(session) ||
      running.size >= MOST ||
      Array.from(running).filter((other) => isSameUser(other, session)).length >= MOST_OF_USER
    if (isFull()) {
      const waiting = new AbortController()
      const late = sleep(PATIENCE, true, { signal: waiting.signal, ref: false }).catch(() => true)
      while (isFull()) if (await Promise.race([this.#ended.promise, late])) throw new Failure(429, code, message)
      waiting.abort()
    }
    running.add(session)
    let released = false
    return () => {
      if (released) return
      released = true
      running.delete(session)
      const ended = this.#ended
      this.#ended = Promise.withResolvers()
      ended.resolve()
    }
  }
}
