import { ImportReadError } from './message-files.ts'

const CHUNK_SIZE = 1_048_576
const MAX_PREFIX_LENGTH = 512
const LINE_FEED = 10
const CARRIAGE_RETURN = 13
const QUOTE = 0x3e
const FROM = [...'From '].map((character) => character.charCodeAt(0))

/** The first bytes of blank lines, separators and quoted lines. All other lines can be skipped. */
const SIGNIFICANT_FIRST_BYTES = new Set([LINE_FEED, CARRIAGE_RETURN, QUOTE, FROM[0]!])

export interface MboxLine {
  /** `start` is the offset of its first byte, `end` the offset after its line feed. */
  start: number
  end: number
  /** The offset of its line break. */
  contentEnd: number
  /** The start of its content, up to the requested length. */
  prefix: Uint8Array
  /** The number of ">" directly before "From " at the start of the line. 0 for all other lines. */
  quotes: number
}

/** Reads a file line by line, one chunk at a time. */
export class MboxLineReader {
  readonly #file: Blob
  readonly #signal: AbortSignal
  readonly #onProgress: (bytesRead: number) => void
  #position: number
  #chunk = new Uint8Array()
  #chunkStart = 0

  constructor(file: Blob, position: number, signal: AbortSignal, onProgress: (bytesRead: number) => void) {
    this.#file = file
    this.#position = position
    this.#signal = signal
    this.#onProgress = onProgress
  }

  skipTo(position: number): void {
    this.#position = position
  }

  /**
   * Skips buffered lines that are neither blank, separators nor quoted, and returns whether there were any. Faster than
   * reading each line, of which a mailbox has millions.
   */
  skipText(limit = this.#file.size): boolean {
    const start = this.#position
    const endOffset = Math.min(this.#chunk.length, limit - this.#chunkStart)
    let offset = start - this.#chunkStart
    while (offset >= 0 && offset < endOffset && !SIGNIFICANT_FIRST_BYTES.has(this.#chunk[offset]!)) {
      const lineFeed = this.#chunk.indexOf(LINE_FEED, offset)
      if (lineFeed < 0 || lineFeed >= endOffset) break
      offset = lineFeed + 1
      this.#position = this.#chunkStart + offset
    }
    return this.#position > start
  }

  /**
   * Returns the next line if it is already in memory, as most are. Awaiting each line would take longer than reading
   * it.
   */
  nextBuffered(limit = this.#file.size): MboxLine | undefined {
    const offset = this.#position - this.#chunkStart
    if (offset < 0 || offset >= this.#chunk.length) return undefined
    const lineFeed = this.#chunk.indexOf(LINE_FEED, offset)
    const start = this.#position
    const end = this.#chunkStart + lineFeed + 1
    if (lineFeed < 0 || end > limit) return undefined
    this.#position = end
    const contentEnd = end - (lineFeed > offset && this.#chunk[lineFeed - 1] === CARRIAGE_RETURN ? 2 : 1)
    const prefix = this.#chunk.slice(offset, offset + Math.min(contentEnd - start, MAX_PREFIX_LENGTH))
    return { start, end, contentEnd, prefix, quotes: countQuotes(prefix) }
  }

  /** Reads the next line, cut off at the limit. Returns undefined at the end. */
  async next(limit = this.#file.size, maxPrefixLength = MAX_PREFIX_LENGTH): Promise<MboxLine | undefined> {
    const start = this.#position
    if (start >= limit) return undefined
    let prefix: Uint8Array | undefined
    let last = 0
    let secondToLast = 0
    while (this.#position < limit) {
      const chunk = await this.#readRemainingChunk(limit)
      const lineFeed = chunk.indexOf(LINE_FEED)
      const part = lineFeed < 0 ? chunk : chunk.subarray(0, lineFeed + 1)
      if (!prefix) prefix = part.slice(0, maxPrefixLength + 2)
      else if (prefix.length < maxPrefixLength + 2)
        prefix = concatBytes(prefix, part.subarray(0, maxPrefixLength + 2 - prefix.length))
      secondToLast = part.length > 1 ? part[part.length - 2]! : last
      last = part[part.length - 1]!
      this.#position += part.length
      if (lineFeed >= 0) break
    }
    const end = this.#position
    const breakLength = last !== LINE_FEED ? 0 : secondToLast === CARRIAGE_RETURN && end - start > 1 ? 2 : 1
    const contentEnd = end - breakLength
    const content = prefix!.subarray(0, Math.min(contentEnd - start, maxPrefixLength))
    return { start, end, contentEnd, prefix: content, quotes: countQuotes(content) }
  }

  async #readRemainingChunk(limit: number): Promise<Uint8Array> {
    let offset = this.#position - this.#chunkStart
    if (offset < 0 || offset >= this.#chunk.length) {
      await this.#readChunk()
      offset = 0
    }
    return this.#chunk.subarray(offset, limit - this.#chunkStart)
  }

  async #readChunk(): Promise<void> {
    this.#signal.throwIfAborted()
    this.#onProgress(this.#position)
    const bytes = await this.#file.slice(this.#position, this.#position + CHUNK_SIZE).arrayBuffer()
    this.#signal.throwIfAborted()
    if (bytes.byteLength === 0)
      throw new ImportReadError('The MBOX changed or ended while it was being read. Select it again.')
    this.#chunk = new Uint8Array(bytes)
    this.#chunkStart = this.#position
  }
}

/** Counts the ">" directly before "From " at the start of a line. */
export function countQuotes(bytes: Uint8Array, start = 0): number {
  if (bytes[start] !== QUOTE) return 0
  let end = start
  while (bytes[end] === QUOTE) end++
  return FROM.every((character, index) => bytes[end + index] === character) ? end - start : 0
}

function concatBytes(first: Uint8Array, second: Uint8Array): Uint8Array {
  const bytes = new Uint8Array(first.length + second.length)
  bytes.set(first)
  bytes.set(second, first.length)
  return bytes
}
