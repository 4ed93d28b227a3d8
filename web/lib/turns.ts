/** Lets only so many work at once. Whoever waits comes in their order, and may leave. */
export class Turns {
  #free: number
  readonly #waiting = new Set<() => void>()

  constructor(most: number) {
    this.#free = most
  }

  async take<Answer>(signal: AbortSignal, work: () => Promise<Answer>): Promise<Answer> {
    if (this.#free > 0) this.#free--
    else await this.#turn(signal)
    try {
      signal.throwIfAborted()
      return await work()
    } finally {
      // Whoever waits takes the place over.
      const [next] = this.#waiting
      if (next) next()
      else this.#free++
    }
  }

  #turn(signal: AbortSignal): Promise<void> {
    const { promise, resolve, reject } = Promise.withResolvers<void>()
    const leave = () => {
      this.#waiting.delete(start)
      reject(signal.reason)
    }
    const start = () => {
      this.#waiting.delete(start)
      signal.removeEventListener('abort', leave)
      resolve()
    }
    signal.throwIfAborted()
    this.#waiting.add(start)
    signal.addEventListener('abort', leave, { once: true })
    return promise
  }
}
