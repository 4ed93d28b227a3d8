import { once } from 'node:events'
import type { ServerResponse } from 'node:http'

const IDLE = 60_000
const HEARTBEAT = 15_000

/** A reply that goes on telling the page of events, until `stop` fires. It fires itself when the page is gone or does not keep up. */
export class EventStream {
  readonly #response: ServerResponse
  readonly #stop: AbortController
  #heartbeat?: NodeJS.Timeout

  constructor(response: ServerResponse, stop: AbortController) {
    this.#response = response
    this.#stop = stop
    response.setTimeout(IDLE)
    response.once('close', () => stop.abort())
  }

  async begin(): Promise<void> {
    if (this.#stop.signal.aborted) return
    this.#response.writeHead(200, {
      'content-type': 'text/event-stream; charset=utf-8',
      'cache-control': 'no-store',
      'x-accel-buffering': 'no',
    })
    this.#heartbeat = setInterval(() => {
      if (!this.#response.write(': heartbeat\n\n')) this.#stop.abort()
    }, HEARTBEAT)
    await this.send('ready', {})
  }

  /** Waits while the page has not taken what was sent before. */
  async send(event: string, data: object): Promise<void> {
    const { signal } = this.#stop
    if (signal.aborted) return
    const isTaken = this.#response.write(`event: ${event}\ndata: ${JSON.stringify(data)}\n\n`)
    if (!isTaken) await once(this.#response, 'drain', { signal })
  }

  end(): void {
    this.#stop.abort()
    clearInterval(this.#heartbeat)
    if (this.#response.headersSent && !this.#response.destroyed) this.#response.end()
  }
}
