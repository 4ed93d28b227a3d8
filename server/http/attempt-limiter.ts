import { ExpiringCache } from '../lib/expiring-cache.ts'
import { Failure } from '../lib/failure.ts'

const WINDOW_MS = 60_000

/** Limits sign-in attempts. The window of each key starts with its first attempt. */
export class AttemptLimiter {
  readonly #now: () => number
  readonly #counters = new ExpiringCache<{ count: number }>({ lifetimeMs: WINDOW_MS })

  constructor(now: () => number) {
    this.#now = now
  }

  /**
   * Counts an attempt under several keys, or throws a failure if one of their limits is reached. Call this before the
   * attempt, so that simultaneous ones count too, and the returned function afterwards if it should not count. Rejected
   * attempts aren't stored, so that an attacker can't fill the memory with names.
   */
  count(limits: Record<string, number>): () => void {
    const now = this.#now()
    for (const [key, limit] of Object.entries(limits))
      if ((this.#counters.get(key, now)?.count ?? 0) >= limit)
        throw new Failure(429, 'SIGN_IN_LIMIT', 'Too many sign-in attempts. Wait a minute before trying again.')
    const counters = Object.keys(limits).map((key) => {
      const counter = this.#counters.get(key, now) ?? { count: 0 }
      if (counter.count++ === 0) this.#counters.set(key, counter, now)
      return counter
    })
    return () => {
      for (const counter of counters) counter.count--
    }
  }
}
