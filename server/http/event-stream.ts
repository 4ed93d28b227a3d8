import { once } from 'node:events'
import type { ServerResponse } from 'node:http'

const IDLE_TIMEOUT_MS = 60_000
const HEARTBEAT_MS = 15_000

/**
 * A response with server-sent events, until `stop` is aborted. The stream itself aborts it when the page closes the
 * connection or reads too slowly.
 */
export class EventStream {
  readonly #response: ServerResponse
  readonly #stop: AbortController
  #heartbeat?: NodeJS.Timeout

  constructor(response: ServerResponse, stop: AbortController) {
    this.#response = response
    this.#stop = stop
    response.setTimeout(IDLE_TIMEOUT_MS)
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
    }, HEARTBEAT_MS)
    await this.send('ready', {})
  }

  /** Waits until the page has received most of the earlier events. */
  async send(event: string, data: object): Promise<void> {
    const { signal } = this.#stop
    if (signal.aborted) return
    const hasRoom = this.#response.write(`event: ${event}\ndata: ${JSON.stringify(data)}\n\n`)
    if (!hasRoom) await once(this.#response, 'drain', { signal })
  }

  end(): void {
    this.#stop.abort()
    clearInterval(this.#heartbeat)
    if (this.#response.headersSent && !this.#response.destroyed) this.#response.end()
  }
}
