import { Failure } from '../jmap/failure.ts'

const WINDOW = 60_000

/** Counts sign-in attempts; a window is fixed from its first attempt. */
export class Attempts {
  readonly #now: () => number
  readonly #counters = new Map<string, { count: number; expires: number }>()

  constructor(now: () => number) {
    this.#now = now
  }

  /** Counts an attempt while it runs, so that many at once are as few as one after the other; the result takes it back. */
  count(key: string, limit: number): () => void {
    const counter = this.#counters.get(key) ?? { count: 0, expires: this.#now() + WINDOW }
    if (counter.count >= limit)
      throw new Failure(429, 'SIGN_IN_LIMIT', 'Too many sign-in attempts. Wait a minute before trying again.')
    counter.count++
    this.#counters.set(key, counter)
    return () => {
      counter.count--
    }
  }

  prune(): void {
    for (const [key, { expires }] of this.#counters) if (expires <= this.#now()) this.#counters.delete(key)
  }

  clear(): void {
    this.#counters.clear()
  }
}
