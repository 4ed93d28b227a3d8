import type { Clock } from './store/clock.ts'

const minute = 60_000

/** Counts requests in each minute, by user or by address. */
export class RateLimit {
  readonly #clock: Clock
  readonly #most: number
  readonly #counts = new Map<string, number>()
  #minute = 0

  constructor(clock: Clock, most: number) {
    this.#clock = clock
    this.#most = most
  }

  allows(key: string): boolean {
    const now = Math.floor(this.#clock.now() / minute)
    if (now !== this.#minute) this.#counts.clear()
    this.#minute = now
    const count = (this.#counts.get(key) ?? 0) + 1
    this.#counts.set(key, count)
    return count <= this.#most
  }
}
