import type { ServerResponse } from 'node:http'
import { finished } from 'node:stream/promises'
import { gzip, gzipSync } from 'node:zlib'
import { asker } from '../lib/turns.ts'
import { accepts } from './compression.ts'
import { holdAnswer } from './untaken-answers.ts'

const WORTH_PACKING = 1000
/** Up to this size it takes longer to hand the work to another thread than to do it. */
const PACKED_AT_ONCE = 32_768
const FAST = { level: 1 }
/** A client whose connection stands still for this long is cut off. */
export const IDLE_TIMEOUT = 30_000
/** Milliseconds in which a refused client may go on sending. */
const LONGEST_REST = 30_000

/** Answers with JSON, packed from the size on where that saves the way more than it costs. */
export function json(response: ServerResponse, status: number, value: unknown): void {
  const text = Buffer.from(JSON.stringify(value))
  const whose = asker()
  if (whose) holdAnswer(response, text.length, whose)
  const headers = { 'content-type': 'application/json; charset=utf-8', vary: 'accept-encoding' }
  if (text.length < WORTH_PACKING || !accepts(response.req, 'gzip')) {
    response.writeHead(status, { ...headers, 'content-length': text.length }).end(text)
    return
  }
  const send = (body: Buffer, coding?: Record<string, string>) =>
    response.writeHead(status, { ...headers, ...coding, 'content-length': body.length }).end(body)
  const packed = { 'content-encoding': 'gzip' }
  if (text.length <= PACKED_AT_ONCE) send(gzipSync(text, FAST), packed)
  else gzip(text, FAST, (error, body) => (error ? send(text) : send(body, packed)))
}

/** Fires when the browser goes away before the reply is complete. */
export function disconnectSignal(response: ServerResponse): AbortSignal {
  const controller = new AbortController()
  const close = () => {
    if (!response.writableFinished) controller.abort()
  }
  // Whoever has gone before the request had its turn does not go a second time.
  if (response.destroyed) close()
  else response.once('close', close)
  return controller.signal
}

/**
 * Refuses a request that may still be coming in. Its sender hears at once, but keeps the connection until the rest has
 * come and been thrown away: what arrives at a closed one would take the answer with it, most of all behind a proxy.
 */
export async function refusal(response: ServerResponse, status: number, value: unknown): Promise<void> {
  const { req: request } = response
  const { complete, headers } = request
  // A request that carries nothing is not complete yet while it is being handled.
  if (complete || !(headers['content-length'] || headers['transfer-encoding'])) return json(response, status, value)
  const text = Buffer.from(JSON.stringify(value))
  const type = 'application/json; charset=utf-8'
  response.writeHead(status, { 'content-type': type, 'content-length': text.length, connection: 'close' }).write(text)
  await finished(request.resume(), { signal: AbortSignal.timeout(LONGEST_REST) }).catch(() => {})
  response.end()
}

/** Whoever answers may be silent for long, but a client that takes nothing of what is there has gone. */
export function cutOffStalled(response: ServerResponse): void {
  response.setTimeout(IDLE_TIMEOUT, () => {
    if (response.writableNeedDrain) response.destroy()
  })
}
