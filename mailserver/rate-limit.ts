import type { Clock } from './store/clock.ts'

const MINUTE = 60_000

/** Limits requests or octets in each period. Periods start at the full minute or hour. */
export class RateLimit {
  readonly #clock: Clock
  readonly #limit: number
  readonly #period: number
  readonly #counts = new Map<string, number>()
  #currentPeriod = 0

  constructor(clock: Clock, limit: number, period = MINUTE) {
    this.#clock = clock
    this.#limit = limit
    this.#period = period
  }

  /** The seconds until the next period starts. */
  get secondsLeft(): number {
    return Math.ceil((this.#period - (this.#clock.now() % this.#period)) / 1000)
  }

  allows(key: string, amount = 1): boolean {
    const period = Math.floor(this.#clock.now() / this.#period)
    if (period !== this.#currentPeriod) this.#counts.clear()
    this.#currentPeriod = period
    const count = (this.#counts.get(key) ?? 0) + amount
    if (count > this.#limit) return false
    this.#counts.set(key, count)
    return true
  }
}
