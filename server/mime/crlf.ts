import { createHash } from 'node:crypto'
import type { Readable } from 'node:stream'
import { setImmediate as yieldToEventLoop } from 'node:timers/promises'

const [LF, CR] = [0x0a, 0x0d]
/** Bytes that are converted before other requests get their turn. */
const CHUNK_SIZE = 1_048_576

/** Converts the line breaks of a message to CRLF. Many programs save messages with LF. */
export async function toCrlf(source: Buffer): Promise<Buffer> {
  const chunks: Buffer[] = []
  for (let at = 0; at < source.length; at += CHUNK_SIZE) {
    if (at > 0) await yieldToEventLoop()
    chunks.push(convertLineBreaks(source.subarray(at, at + CHUNK_SIZE), source[at - 1]))
  }
  return Buffer.concat(chunks)
}

/** Calculates the size and hash that a file will have with CRLF line breaks, while it is streamed unchanged. */
export class CrlfDigest {
  #size = 0
  readonly #hash = createHash('sha256')
  #lastByte: number | undefined

  async *observe(content: Readable): AsyncGenerator<Buffer> {
    // The request must not be destroyed if the upload fails, so that the client still gets a response.
    for await (const chunk of content.iterator({ destroyOnReturn: false })) {
      const converted = convertLineBreaks(chunk, this.#lastByte)
      this.#size += converted.length
      this.#hash.update(converted)
      this.#lastByte = chunk.at(-1) ?? this.#lastByte
      yield chunk
    }
  }

  /** Call this after the last chunk. */
  result(): { size: number; sha256: string } {
    return { size: this.#size, sha256: this.#hash.digest('hex') }
  }
}

/** `previous` is the byte before these. */
function convertLineBreaks(bytes: Buffer, previous: number | undefined): Buffer {
  const isBareLf = (at: number) => bytes[at] === LF && (at > 0 ? bytes[at - 1] : previous) !== CR
  let missingCount = 0
  for (let at = 0; at < bytes.length; at++) if (isBareLf(at)) missingCount++
  if (missingCount === 0) return bytes
  const converted = Buffer.allocUnsafe(bytes.length + missingCount)
  let length = 0
  for (let at = 0; at < bytes.length; at++) {
    if (isBareLf(at)) converted[length++] = CR
    converted[length++] = bytes[at]!
  }
  return converted
}
