import { ImportReadError } from './message-files.ts'

const CHUNK = 1_048_576
const PREFIX = 512
const LINE_FEED = 10
const RETURN = 13
const QUOTE = 0x3e
const FROM = [...'From '].map((letter) => letter.charCodeAt(0))

/** What blank lines, separators and protected lines begin with. */
const MATTERING = new Set([LINE_FEED, RETURN, QUOTE, FROM[0]!])

export interface MboxLine {
  /** From its first byte to after its line feed. */
  start: number
  end: number
  /** Its end without the line break. */
  contentEnd: number
  /** As much of its content as was asked for. */
  prefix: Uint8Array
  /** How many ">" stand before a "From " that follows them at once; 0 for any other line. */
  quotes: number
}

/** Reads a file line by line, in small pieces. */
export class MboxLineReader {
  readonly #file: Blob
  readonly #signal: AbortSignal
  readonly #progress: (read: number) => void
  #position: number
  #chunk = new Uint8Array()
  #chunkStart = 0

  constructor(file: Blob, position: number, signal: AbortSignal, progress: (read: number) => void) {
    this.#file = file
    this.#position = position
    this.#signal = signal
    this.#progress = progress
  }

  skipTo(position: number): void {
    this.#position = position
  }

  /** Passes by lines of text that cannot matter, and tells whether there were any: a mailbox has millions of them. */
  skipText(bound = this.#file.size): boolean {
    const start = this.#position
    const most = Math.min(this.#chunk.length, bound - this.#chunkStart)
    let offset = start - this.#chunkStart
    while (offset >= 0 && offset < most && !MATTERING.has(this.#chunk[offset]!)) {
      const feed = this.#chunk.indexOf(LINE_FEED, offset)
      if (feed < 0 || feed >= most) break
      offset = feed + 1
      this.#position = this.#chunkStart + offset
    }
    return this.#position > start
  }

  /** The next line where it is known already, as most are: to wait for each would take longer than to read them. */
  known(bound = this.#file.size): MboxLine | undefined {
    const offset = this.#position - this.#chunkStart
    if (offset < 0 || offset >= this.#chunk.length) return undefined
    const feed = this.#chunk.indexOf(LINE_FEED, offset)
    const start = this.#position
    const end = this.#chunkStart + feed + 1
    if (feed < 0 || end > bound) return undefined
    this.#position = end
    const contentEnd = end - (feed > offset && this.#chunk[feed - 1] === RETURN ? 2 : 1)
    const prefix = this.#chunk.slice(offset, offset + Math.min(contentEnd - start, PREFIX))
    return { start, end, contentEnd, prefix, quotes: quotesOf(prefix) }
  }

  /** The next line, cut at the bound; nothing after the last. */
  async next(bound = this.#file.size, longestPrefix = PREFIX): Promise<MboxLine | undefined> {
    const start = this.#position
    if (start >= bound) return undefined
    let prefix: Uint8Array | undefined
    let last = 0
    let lastButOne = 0
    while (this.#position < bound) {
      const chunk = await this.#here(bound)
      const feed = chunk.indexOf(LINE_FEED)
      const part = feed < 0 ? chunk : chunk.subarray(0, feed + 1)
      if (!prefix) prefix = part.slice(0, longestPrefix + 2)
      else if (prefix.length < longestPrefix + 2)
        prefix = joined(prefix, part.subarray(0, longestPrefix + 2 - prefix.length))
      lastButOne = part.length > 1 ? part[part.length - 2]! : last
      last = part[part.length - 1]!
      this.#position += part.length
      if (feed >= 0) break
    }
    const end = this.#position
    const breakLength = last !== LINE_FEED ? 0 : lastButOne === RETURN && end - start > 1 ? 2 : 1
    const contentEnd = end - breakLength
    const content = prefix!.subarray(0, Math.min(contentEnd - start, longestPrefix))
    return { start, end, contentEnd, prefix: content, quotes: quotesOf(content) }
  }

  async #here(bound: number): Promise<Uint8Array> {
    let offset = this.#position - this.#chunkStart
    if (offset < 0 || offset >= this.#chunk.length) {
      await this.#read()
      offset = 0
    }
    return this.#chunk.subarray(offset, bound - this.#chunkStart)
  }

  async #read(): Promise<void> {
    this.#signal.throwIfAborted()
    this.#progress(this.#position)
    const bytes = await this.#file.slice(this.#position, this.#position + CHUNK).arrayBuffer()
    this.#signal.throwIfAborted()
    if (bytes.byteLength === 0)
      throw new ImportReadError('The MBOX changed or ended while it was being read. Select it again.')
    this.#chunk = new Uint8Array(bytes)
    this.#chunkStart = this.#position
  }
}

/** The ">" before a "From " at the start of a line. */
export function quotesOf(bytes: Uint8Array, at = 0): number {
  if (bytes[at] !== QUOTE) return 0
  let end = at
  while (bytes[end] === QUOTE) end++
  return FROM.every((letter, index) => bytes[end + index] === letter) ? end - at : 0
}

function joined(one: Uint8Array, other: Uint8Array): Uint8Array {
  const both = new Uint8Array(one.length + other.length)
  both.set(one)
  both.set(other, one.length)
  return both
}
