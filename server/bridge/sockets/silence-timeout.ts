const SECOND_MS = 1000

/**
 * Aborts its signal when a server has sent nothing for a while, no matter how slow it was before. Only seconds in which
 * this process was running count: while it was blocked, it could not receive anything.
 */
export class SilenceTimeout {
  readonly #controller = new AbortController()
  readonly #timer: NodeJS.Timeout

  /** `received` returns the number of bytes received, or undefined while the server doesn't have to send anything. */
  constructor(limit: number, received: () => number | undefined) {
    let lastReceived: number | undefined
    let seconds = 0
    this.#timer = setInterval(() => {
      const current = received()
      seconds = current === undefined || current !== lastReceived ? 0 : seconds + 1
      lastReceived = current
      if (seconds * SECOND_MS >= limit) this.#controller.abort()
    }, SECOND_MS)
  }

  get signal(): AbortSignal {
    return this.#controller.signal
  }

  stop(): void {
    clearInterval(this.#timer)
  }
}
