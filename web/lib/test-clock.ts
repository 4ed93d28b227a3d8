import type { Surroundings } from './surroundings.ts'

/** Time that passes when a test says so. */
export class TestClock {
  #now = 0
  #timers = new Set<{ at: number; run: () => void }>()
  readonly #awaiting = new Set<() => void>()

  after(milliseconds: number, run: () => void): () => void {
    const timer = { at: this.#now + milliseconds, run }
    this.#timers.add(timer)
    return () => this.#timers.delete(timer)
  }

  async pass(milliseconds: number): Promise<void> {
    const end = this.#now + milliseconds
    for (;;) {
      await settled()
      const [next] = [...this.#timers].filter(({ at }) => at <= end).sort((one, other) => one.at - other.at)
      if (!next) break
      this.#now = next.at
      this.#timers.delete(next)
      next.run()
    }
    this.#now = end
  }

  onReturn = (run: () => void): (() => void) => {
    this.#awaiting.add(run)
    return () => this.#awaiting.delete(run)
  }

  /** The user or the network comes back. */
  async comeBack(): Promise<void> {
    for (const run of [...this.#awaiting]) run()
    await settled()
  }
}

/** Lets all answers arrive. */
export function settled(): Promise<void> {
  return new Promise((resolve) => setImmediate(resolve))
}

export function testSurroundings(clock: TestClock): Surroundings {
  return { clock, visible: () => true, onReturn: clock.onReturn, holdWork: () => () => {}, narrow: () => false }
}
