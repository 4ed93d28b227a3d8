/** Limits how many tasks run at the same time. The others wait in order, and can be aborted while they wait. */
export class Semaphore {
  #freeSlots: number
  readonly #queue = new Set<() => void>()

  constructor(maxConcurrent: number) {
    this.#freeSlots = maxConcurrent
  }

  async run<Result>(signal: AbortSignal, work: () => Promise<Result>): Promise<Result> {
    if (this.#freeSlots > 0) this.#freeSlots--
    else await this.#waitForSlot(signal)
    try {
      signal.throwIfAborted()
      return await work()
    } finally {
      // Pass the slot on to the next in the queue.
      const [next] = this.#queue
      if (next) next()
      else this.#freeSlots++
    }
  }

  #waitForSlot(signal: AbortSignal): Promise<void> {
    const { promise, resolve, reject } = Promise.withResolvers<void>()
    const abort = () => {
      this.#queue.delete(start)
      reject(signal.reason)
    }
    const start = () => {
      this.#queue.delete(start)
      signal.removeEventListener('abort', abort)
      resolve()
    }
    signal.throwIfAborted()
    this.#queue.add(start)
    signal.addEventListener('abort', abort, { once: true })
    return promise
  }
}
