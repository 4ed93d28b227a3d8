import type { Environment } from './environment.ts'

/** Time that passes when a test says so. */
export class TestClock {
  #now = 0
  #timers = new Set<{ at: number; run: () => void }>()
  readonly #returnListeners = new Set<() => void>()

  after(milliseconds: number, run: () => void): () => void {
    const timer = { at: this.#now + milliseconds, run }
    this.#timers.add(timer)
    return () => this.#timers.delete(timer)
  }

  async advance(milliseconds: number): Promise<void> {
    const target = this.#now + milliseconds
    for (;;) {
      await flushPromises()
      const [next] = [...this.#timers].filter(({ at }) => at <= target).sort((one, other) => one.at - other.at)
      if (!next) break
      this.#now = next.at
      this.#timers.delete(next)
      next.run()
    }
    this.#now = target
  }

  onReturn = (run: () => void): (() => void) => {
    this.#returnListeners.add(run)
    return () => this.#returnListeners.delete(run)
  }

  /** The user or the network comes back. */
  async triggerReturn(): Promise<void> {
    for (const run of [...this.#returnListeners]) run()
    await flushPromises()
  }
}

/** Lets all answers arrive. */
export function flushPromises(): Promise<void> {
  return new Promise((resolve) => setImmediate(resolve))
}

export function testEnvironment(clock: TestClock): Environment {
  return {
    clock,
    isVisible: () => true,
    onReturn: clock.onReturn,
    addUnsavedWork: () => () => {},
    isNarrow: () => false,
  }
}
