const SECOND = 1000

/**
 * Finds out that a server says nothing any more, however slow it was until then. It counts seconds without a word: a
 * process that was held up itself has not heard what was said meanwhile.
 */
export class Silence {
  readonly #silent = new AbortController()
  readonly #listening: NodeJS.Timeout

  /** `received` gives the bytes that have come in, or nothing while the server does not have to say anything. */
  constructor(longest: number, received: () => number | undefined) {
    let heard: number | undefined
    let seconds = 0
    this.#listening = setInterval(() => {
      const now = received()
      seconds = now === undefined || now !== heard ? 0 : seconds + 1
      heard = now
      if (seconds * SECOND >= longest) this.#silent.abort()
    }, SECOND)
  }

  get signal(): AbortSignal {
    return this.#silent.signal
  }

  end(): void {
    clearInterval(this.#listening)
  }
}
