/** How far the system clock and the monotonic clock may differ between two requests. */
const MAX_CLOCK_DRIFT_MS = 60_000

/** The system clock, except that the first reading after it has jumped ahead doesn't count. */
export class SteadyClock {
  readonly #now: () => number
  #last: { clock: number; steady: number }
  #time: number

  constructor(now: () => number) {
    this.#now = now
    this.#time = now()
    this.#last = { clock: this.#time, steady: performance.now() }
  }

  /** The time when `update` was last called. */
  get time(): number {
    return this.#time
  }

  update(): number {
    const current = { clock: this.#now(), steady: performance.now() }
    const jump = current.clock - this.#last.clock - (current.steady - this.#last.steady)
    this.#last = current
    this.#time = jump > MAX_CLOCK_DRIFT_MS ? Math.min(this.#time, current.clock) : current.clock
    return this.#time
  }
}
