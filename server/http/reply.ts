import type { ServerResponse } from 'node:http'

/** A client whose connection stands still for this long is cut off. */
export const IDLE_TIMEOUT = 30_000

export function json(response: ServerResponse, status: number, value: unknown): void {
  response.writeHead(status, { 'content-type': 'application/json; charset=utf-8' }).end(JSON.stringify(value))
}

/** Fires when the browser goes away before the reply is complete. */
export function disconnectSignal(response: ServerResponse): AbortSignal {
  const controller = new AbortController()
  response.once('close', () => {
    if (!response.writableFinished) controller.abort()
  })
  return controller.signal
}
