import { ShortMemory } from '../jmap/sign-in-memory.ts'
import { Failure } from '../lib/failure.ts'

const WINDOW = 60_000

/** Counts sign-in attempts; a window is fixed from its first attempt. */
export class Attempts {
  readonly #now: () => number
  readonly #counters = new ShortMemory<{ count: number }>({ lifetime: WINDOW })

  constructor(now: () => number) {
    this.#now = now
  }

  /**
   * Counts an attempt under each key while it runs, so that many at once are as few as one after the other; the result
   * takes it back. One that is refused leaves nothing behind, so that whoever makes up names without end fills no memory.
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
