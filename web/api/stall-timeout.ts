/** In bytes. Smaller responses arrive in time on any connection. */
const SMALL_RESPONSE = 65_536

/** Aborts a request when no data has arrived for a while. So slow connections have enough time. */
export class StallTimeout {
  readonly #controller = new AbortController()
  readonly #milliseconds: number
  #timer?: ReturnType<typeof setTimeout>

  constructor(milliseconds: number) {
    this.#milliseconds = milliseconds
    this.#restart()
  }

  get signal(): AbortSignal {
    return this.#controller.signal
  }

  /** Returns a large response with a body that restarts the timeout whenever a part of it arrives. */
  watch(response: Response): Response {
    const length = response.headers.get('content-length')
    const isSmall = length !== null && Number(length) < SMALL_RESPONSE
    // The body of a prefetched response is already being read.
    if (isSmall || !response.body || response.bodyUsed) return response
    const watched = new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
      transform: (chunk, controller) => {
        this.#restart()
        controller.enqueue(chunk)
      },
      flush: () => clearTimeout(this.#timer),
    })
    return new Response(response.body.pipeThrough(watched), response)
  }

  #restart(): void {
    clearTimeout(this.#timer)
    const error = new DOMException('The connection timed out. Try again.', 'TimeoutError')
    this.#timer = setTimeout(() => this.#controller.abort(error), this.#milliseconds)
  }
}
