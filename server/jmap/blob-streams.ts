import { createHash } from 'node:crypto'
import { Readable } from 'node:stream'
import { whole } from '../../shared/lib/json.ts'
import { unlessAborted } from '../../shared/lib/unless-aborted.ts'
import type { ServerEntry } from '../config-types.ts'
import { Failure } from '../lib/failure.ts'
import type { ByteRange } from './download-ranges.ts'
import {
  asksTooMuchAtOnce,
  Crowded,
  type Fetcher,
  followRedirects,
  REDIRECTS,
  tooMany,
  trustedUrl,
  USER_AGENT,
} from './protocol.ts'

const IDLE_TIMEOUT = 30_000
const BUFFER = 65_536
const LONGEST_RECEIPT = 32_768

interface DownloadOptions {
  authorization: string
  /** The size of the whole blob, as the mail server reported it. */
  size: number
  signal?: AbortSignal
  range?: ByteRange
  idleMs?: number
}

export interface BlobDownload {
  /** Carries exactly `length` bytes or ends in a failure. */
  stream: Readable
  cancel: () => void
  status: 200 | 206
  length: number
  contentRange: string | null
}

interface UploadOptions {
  authorization: string
  /** The size that the client has declared. */
  size: number
  limit: number
  mediaType: string
  signal?: AbortSignal
  idleMs?: number
}

interface BlobUpload {
  /** The mail server's receipt; the caller checks it. */
  result: unknown
  /** SHA-256 of the bytes sent, in hexadecimal. */
  hash: string
  size: number
}

/** Opens a download of any size. Its first bytes are there when this returns, so errors can still become a reply. */
export async function openFileDownload(
  server: ServerEntry,
  url: string,
  options: DownloadOptions,
  fetcher: Fetcher,
): Promise<BlobDownload> {
  const { size, range } = options
  if (!whole(size) || (range && !(whole(range.start) && whole(range.end, range.start, size - 1)))) throw changed()
  const transfer = new Transfer(options)
  try {
    const response = await requestBlob(server, url, options, fetcher, transfer)
    const partial = response.status === 206
    const expected = partial && range ? range.end - range.start + 1 : size
    checkHeaders(response, expected)
    const chunks = transfer.chunks(response.body)
    const first = await chunks.next()
    if (first.done ? expected > 0 : first.value.length > expected) throw changed()
    const window = partial || !range ? { start: 0, end: expected - 1 } : range
    const { start, end } = range ?? { start: 0, end: size - 1 }
    return {
      stream: streamOf(exactly(from(first, chunks), expected, { tooMany: changed, tooFew: changed }, window), transfer),
      cancel: () => transfer.stop(),
      status: range ? 206 : 200,
      length: end - start + 1,
      contentRange: range ? contentRange(range, size) : null,
    }
  } catch (error) {
    transfer.stop()
    throw interrupted(error)
  }
}

/** Passes a file on to the mail server while it comes in. The source is never destroyed: its connection still has to carry the reply. */
export async function streamFileUpload(
  server: ServerEntry,
  url: string,
  source: Readable,
  options: UploadOptions,
  fetcher: Fetcher,
): Promise<BlobUpload> {
  const { authorization, size, limit, mediaType } = options
  if (!whole(size)) throw new Failure(400, 'INVALID_FILE_SIZE', 'The file size is invalid. Choose the file again.')
  if (size > limit) throw tooLarge()
  const target = trustedUrl(server, url)
  const transfer = new Transfer(options)
  const outgoing = new Outgoing(source, size, transfer)
  try {
    transfer.arm()
    const response = await fetcher(target, {
      method: 'POST',
      headers: {
        authorization,
        'content-type': mediaType,
        'content-length': String(size),
        'user-agent': USER_AGENT,
      },
      body: bodyOf(outgoing.chunks()),
      duplex: 'half',
      redirect: 'manual',
      signal: transfer.signal,
    })
    if (!response.ok) throw await uploadRefusal(response)
    if (!outgoing.complete)
      throw new Failure(502, 'FILE_SIZE_MISMATCH', 'The server did not receive the complete file.')
    return { result: await receipt(transfer, response), hash: outgoing.hash.digest('hex'), size }
  } catch (error) {
    throw (
      outgoing.failure ??
      (error instanceof Failure
        ? error
        : new Failure(502, 'FILE_UPLOAD_INTERRUPTED', 'The upload was interrupted. Choose the file and try again.'))
    )
  } finally {
    transfer.stop()
    outgoing.release()
  }
}

/** Ends a transfer when its caller wants it or when the other side stops moving. */
class Transfer {
  readonly signal: AbortSignal
  readonly #controller = new AbortController()
  readonly #idleMs: number
  #timer?: NodeJS.Timeout

  constructor({ signal, idleMs = IDLE_TIMEOUT }: { signal?: AbortSignal; idleMs?: number }) {
    this.signal = AbortSignal.any([this.#controller.signal, ...(signal ? [signal] : [])])
    this.#idleMs = idleMs
  }

  /** Gives the other side its time anew. */
  arm(): void {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => this.stop(), this.#idleMs).unref()
  }

  rest(): void {
    clearTimeout(this.#timer)
  }

  stop(): void {
    this.rest()
    this.#controller.abort()
  }

  /** Only the wait for the mail server counts as idle, not the pace of whoever reads this. */
  async *chunks(body: ReadableStream<Uint8Array> | null): AsyncGenerator<Uint8Array, undefined> {
    const reader = body?.getReader()
    if (!reader) return
    // Whoever reads this may have gone without a word, and not every body ends with the signal of its request.
    this.signal.addEventListener('abort', () => void reader.cancel().catch(() => {}), { once: true })
    while (true) {
      this.arm()
      const { done, value } = await unlessAborted(this.signal, reader.read())
      this.rest()
      if (done) return
      yield value
    }
  }
}

/** What a client sends, on its way to the mail server. */
class Outgoing {
  readonly hash = createHash('sha256')
  failure?: Failure
  readonly #source: Readable
  readonly #iterator: AsyncIterator<Buffer>
  readonly #size: number
  readonly #transfer: Transfer
  #ended = false
  #sent = 0

  constructor(source: Readable, size: number, transfer: Transfer) {
    this.#source = source
    this.#iterator = source.iterator({ destroyOnReturn: false })
    this.#size = size
    this.#transfer = transfer
  }

  get complete(): boolean {
    return this.#ended && this.#sent === this.#size
  }

  async *chunks(): AsyncGenerator<Uint8Array> {
    try {
      const words = {
        tooMany: () => sizeMismatch('The upload does not match the selected file size.'),
        tooFew: () => sizeMismatch('The upload was incomplete. Choose the file again.'),
      }
      for await (const chunk of exactly(this.#read(), this.#size, words)) {
        this.hash.update(chunk)
        this.#sent += chunk.length
        yield chunk
      }
    } catch (error) {
      if (error instanceof Failure) this.failure ??= error
      throw error
    }
  }

  /** Whatever is left of the source flows on unread. */
  release(): void {
    if (this.#ended) return
    // Whether it breaks off then concerns nobody; an error that nobody listens to would end the process.
    this.#source.on('error', () => {})
    const resume = () => void this.#source.resume()
    Promise.resolve(this.#iterator.return?.()).then(resume, resume)
  }

  /** Noted at once, before the broken request can report itself. */
  #stall(): Failure {
    this.failure ??= new Failure(
      408,
      'FILE_UPLOAD_INTERRUPTED',
      'The upload stopped responding. Choose the file and try again.',
    )
    return this.failure
  }

  async *#read(): AsyncGenerator<Uint8Array> {
    while (true) {
      const { done, value } = await unlessAborted(this.#transfer.signal, this.#iterator.next(), () => this.#stall())
      this.#transfer.arm()
      this.#ended = done === true
      if (done) return
      yield value
    }
  }
}

/**
 * Passes on the window of a body that must have exactly this size.
 * The last bytes are held back until the end has proved it, so nobody takes a broken transfer for a whole one.
 */
async function* exactly(
  chunks: AsyncIterable<Uint8Array>,
  size: number,
  words: { tooMany: () => Failure; tooFew: () => Failure },
  { start, end }: ByteRange = { start: 0, end: size - 1 },
): AsyncGenerator<Uint8Array> {
  let count = 0
  let held: Uint8Array | undefined
  for await (const chunk of chunks) {
    const part = chunk.subarray(Math.max(start - count, 0), Math.max(end + 1 - count, 0))
    count += chunk.length
    if (count > size) throw words.tooMany()
    if (part.length === 0) continue
    if (held) yield held
    held = part
  }
  if (count < size) throw words.tooFew()
  if (held) yield held
}

async function* from<T>(first: IteratorResult<T, undefined>, rest: AsyncGenerator<T>): AsyncGenerator<T> {
  if (first.done) return
  yield first.value
  yield* rest
}

export function bodyOf(chunks: AsyncGenerator<Uint8Array>): ReadableStream<Uint8Array> {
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

function streamOf(parts: AsyncGenerator<Uint8Array>, transfer: Transfer): Readable {
  return new Readable({
    highWaterMark: BUFFER,
    read() {
      parts.next().then(
        ({ done, value }) => this.push(done ? null : value),
        (error: unknown) => this.destroy(interrupted(error)),
      )
    },
    destroy(error, callback) {
      transfer.stop()
      callback(error)
    },
  })
}

async function requestBlob(
  server: ServerEntry,
  url: string,
  { authorization, size, range }: DownloadOptions,
  fetcher: Fetcher,
  transfer: Transfer,
): Promise<Response> {
  const headers = {
    authorization,
    'user-agent': USER_AGENT,
    'accept-encoding': 'identity',
    ...(range && { range: `bytes=${range.start}-${range.end}` }),
  }
  const ask = async (target: string) => {
    transfer.arm()
    const response = await fetcher(target, { headers, redirect: 'manual', signal: transfer.signal })
    transfer.rest()
    return response
  }
  const response = await followRedirects(server, url, ask, { loop: 'The file server redirected too many times.' })
  const { status } = response
  if (status === 401 || status === 403) throw signInRefused()
  if (status === 429)
    throw tooMany('RATE_LIMITED', 'The file server is busy. Wait before trying again.', response.headers)
  if (status === 400 && (await asksTooMuchAtOnce(response))) throw new Crowded()
  if (status !== 200 && !(status === 206 && range)) {
    const failure = new Failure(502, 'FILE_DOWNLOAD_FAILED', 'The file server could not complete the download.')
    throw Object.assign(failure, { upstreamStatus: status })
  }
  if (status === 206 && response.headers.get('content-range') !== contentRange(range!, size)) throw changed()
  return response
}

function checkHeaders({ headers, body }: Response, expected: number): void {
  const length = headers.get('content-length')
  if (length !== null && !(/^\d+$/.test(length) && Number(length) === expected)) throw changed()
  if ((headers.get('content-encoding') ?? 'identity') !== 'identity')
    throw new Failure(502, 'FILE_ENCODING', 'The server returned an unexpected file encoding.')
  if (!body && expected > 0) throw changed()
}

async function receipt(transfer: Transfer, response: Response): Promise<unknown> {
  if (!response.body) throw new Failure(502, 'INVALID_FILE_UPLOAD', 'The server did not confirm the upload.')
  const invalid = () => new Failure(502, 'INVALID_FILE_UPLOAD', 'The server returned an invalid upload receipt.')
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of transfer.chunks(response.body)) {
    size += chunk.length
    if (size > LONGEST_RECEIPT) throw invalid()
    chunks.push(chunk)
  }
  try {
    return JSON.parse(Buffer.concat(chunks).toString('utf8'))
  } catch {
    throw invalid()
  }
}

async function uploadRefusal(response: Response): Promise<Failure> {
  const { status, headers } = response
  if (REDIRECTS.has(status))
    return new Failure(502, 'POST_REDIRECT', 'The file server redirected an upload. Check its published endpoint.')
  if (status === 401 || status === 403) return signInRefused()
  if (status === 413) return tooLarge()
  const isCrowded = status === 400 && (await asksTooMuchAtOnce(response))
  const refusal = tooMany('FILE_UPLOAD_LIMIT', 'The server is limiting uploads. Wait and try again.', headers)
  // Other programs of the user are soon done; what has left cannot be sent again from here.
  if (isCrowded) return Object.assign(refusal, { retryAfter: 1 })
  if (status === 429) return refusal
  return new Failure(502, 'FILE_UPLOAD_FAILED', 'The file server could not accept this upload.')
}

/** A file, or a range of it, whose bytes are here already. */
export function downloadOf(bytes: Buffer, range?: ByteRange): BlobDownload {
  const part = range ? bytes.subarray(range.start, range.end + 1) : bytes
  return {
    stream: Readable.from(part.length > 0 ? [part] : []),
    cancel: () => {},
    status: range ? 206 : 200,
    length: part.length,
    contentRange: range ? contentRange(range, bytes.length) : null,
  }
}

function contentRange({ start, end }: ByteRange, size: number): string {
  return `bytes ${start}-${end}/${size}`
}

function changed(): Failure {
  return new Failure(502, 'FILE_SIZE_MISMATCH', 'The downloaded file was incomplete or changed. Try again.')
}

function interrupted(error: unknown): Failure {
  if (error instanceof Failure) return error
  return new Failure(502, 'FILE_INTERRUPTED', 'The file transfer was interrupted. Retry the download.')
}

function signInRefused(): Failure {
  return new Failure(401, 'AUTH_REQUIRED', 'Sign-in was rejected or has expired.')
}

function tooLarge(): Failure {
  return new Failure(413, 'FILE_TOO_LARGE', 'This file exceeds the server upload limit.')
}

function sizeMismatch(message: string): Failure {
  return new Failure(400, 'FILE_SIZE_MISMATCH', message)
}
