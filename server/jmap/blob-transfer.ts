import { unlessAborted } from '../../shared/lib/unless-aborted.ts'
import { Failure } from '../lib/failure.ts'
import type { ByteRange } from './download-ranges.ts'

const IDLE_TIMEOUT_MS = 30_000

/** Aborts a transfer when the caller cancels it, or when the other side stops sending or receiving. */
export class Transfer {
  readonly signal: AbortSignal
  readonly #controller = new AbortController()
  readonly #idleMs: number
  #timer?: NodeJS.Timeout

  constructor({ signal, idleMs = IDLE_TIMEOUT_MS }: { signal?: AbortSignal; idleMs?: number }) {
    this.signal = AbortSignal.any([this.#controller.signal, ...(signal ? [signal] : [])])
    this.#idleMs = idleMs
  }

  restartTimer(): void {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => this.stop(), this.#idleMs).unref()
  }

  stopTimer(): void {
    clearTimeout(this.#timer)
  }

  stop(): void {
    this.stopTimer()
    this.#controller.abort()
  }

  /** The timer only runs while waiting for the mail server. The consumer may be slow. */
  async *chunks(body: ReadableStream<Uint8Array> | null): AsyncGenerator<Uint8Array, undefined> {
    const reader = body?.getReader()
    if (!reader) return
    // The consumer may have stopped reading, and not every body is canceled by the signal of its request.
    this.signal.addEventListener('abort', () => void reader.cancel().catch(() => {}), { once: true })
    while (true) {
      this.restartTimer()
      const { done, value } = await unlessAborted(this.signal, reader.read())
      this.stopTimer()
      if (done) return
      yield value
    }
  }
}

/**
 * Checks that a body has an exact size, and yields a range of it. The last chunk is held back until the size is known
 * to be right, so that nobody mistakes an incomplete transfer for a complete one.
 */
export async function* withExactSize(
  chunks: AsyncIterable<Uint8Array>,
  size: number,
  failures: { tooLong: () => Failure; tooShort: () => Failure },
  { start, end }: ByteRange = { start: 0, end: size - 1 },
): AsyncGenerator<Uint8Array> {
  let count = 0
  let last: Uint8Array | undefined
  for await (const chunk of chunks) {
    const part = chunk.subarray(Math.max(start - count, 0), Math.max(end + 1 - count, 0))
    count += chunk.length
    if (count > size) throw failures.tooLong()
    if (part.length === 0) continue
    if (last) yield last
    last = part
  }
  if (count < size) throw failures.tooShort()
  if (last) yield last
}

export function toReadableStream(chunks: AsyncGenerator<Uint8Array>): ReadableStream<Uint8Array> {
  const source = {
    async pull(controller: ReadableStreamDefaultController<Uint8Array>) {
      const { done, value } = await chunks.next()
      if (done) controller.close()
      else controller.enqueue(value)
    },
    cancel: () => void chunks.return(undefined),
  }
  return new ReadableStream(source, { highWaterMark: 0 })
}

export function signInRejected(): Failure {
  return new Failure(401, 'AUTH_REQUIRED', 'Sign-in was rejected or has expired.')
}
