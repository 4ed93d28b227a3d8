import type { Environment } from './environment.ts'

/** A clock that tests move forward by hand. */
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

  /** Simulates that the user returns to the page or the network is back. */
  triggerReturn = async (): Promise<void> => {
    for (const run of [...this.#returnListeners]) run()
    await flushPromises()
  }
}

/** Waits until all pending promises have been settled. */
export function flushPromises(): Promise<void> {
  return new Promise((resolve) => setImmediate(resolve))
}

export function testEnvironment(clock: TestClock): Environment {
  return {
    clock,
    isVisible: () => true,
    onReturn: clock.onReturn,
    addUnsavedWork: () => () => {},
    isSuspended: () => false,
    onSuspend: () => () => {},
    isNarrow: () => false,
    onNarrowChange: () => () => {},
  }
}
