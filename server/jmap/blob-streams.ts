import { createHash } from 'node:crypto'
import { Readable } from 'node:stream'
import { isWholeNumber } from '../../shared/lib/json.ts'
import { unlessAborted } from '../../shared/lib/unless-aborted.ts'
import type { ServerEntry } from '../config-types.ts'
import { Failure, type UploadLimits } from '../lib/failure.ts'
import type { ByteRange } from './download-ranges.ts'
import {
  ConcurrencyLimitError,
  type Fetcher,
  followRedirects,
  isConcurrencyLimit,
  REDIRECT_STATUSES,
  rateLimitFailure,
  trustedUrl,
  USER_AGENT,
} from './protocol.ts'

const IDLE_TIMEOUT_MS = 30_000
const BUFFER_SIZE = 65_536
const MAX_RECEIPT_LENGTH = 32_768

interface DownloadOptions {
  authorization: string
  /** The size of the whole blob, as reported by the mail server. */
  size: number
  signal?: AbortSignal
  range?: ByteRange
  idleMs?: number
}

export interface BlobDownload {
  /** Provides exactly `length` bytes, or ends with an error. */
  stream: Readable
  cancel: () => void
  status: 200 | 206
  length: number
  contentRange: string | null
}

interface UploadOptions {
  authorization: string
  /** In bytes, as declared by the client. */
  size: number
  limit: number
  mediaType: string
  signal?: AbortSignal
  idleMs?: number
}

interface BlobUpload {
  /** The JSON of the mail server's response. The caller has to check it. */
  result: unknown
  /** SHA-256 of the bytes sent, in hexadecimal. */
  hash: string
  size: number
}

/**
 * Starts a download of any size. Its first bytes have arrived when this returns, so that errors can still be reported.
 */
export async function openFileDownload(
  server: ServerEntry,
  url: string,
  options: DownloadOptions,
  fetcher: Fetcher,
): Promise<BlobDownload> {
  const { size, range } = options
  if (
    !isWholeNumber(size) ||
    (range && !(isWholeNumber(range.start) && isWholeNumber(range.end, range.start, size - 1)))
  )
    throw changed()
  const transfer = new Transfer(options)
  try {
    const response = await requestBlob(server, url, options, fetcher, transfer)
    const isPartial = response.status === 206
    const expected = isPartial && range ? range.end - range.start + 1 : size
    checkHeaders(response, expected)
    const chunks = transfer.chunks(response.body)
    const first = await chunks.next()
    if (first.done ? expected > 0 : first.value.length > expected) throw changed()
    const window = isPartial || !range ? { start: 0, end: expected - 1 } : range
    const { start, end } = range ?? { start: 0, end: size - 1 }
    return {
      stream: toNodeStream(
        withExactSize(prepend(first, chunks), expected, { tooLong: changed, tooShort: changed }, window),
        transfer,
      ),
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

/**
 * Forwards a file to the mail server while it is being received. The source is never destroyed, since its connection is
 * needed for the response to the page.
 */
export async function streamFileUpload(
  server: ServerEntry,
  url: string,
  source: Readable,
  options: UploadOptions,
  fetcher: Fetcher,
): Promise<BlobUpload> {
  const { authorization, size, limit, mediaType } = options
  if (!isWholeNumber(size))
    throw new Failure(400, 'INVALID_FILE_SIZE', 'The file size is invalid. Choose the file again.')
  if (size > limit) throw tooLarge()
  const target = trustedUrl(server, url)
  const transfer = new Transfer(options)
  const outgoing = new OutgoingFile(source, size, transfer)
  try {
    transfer.restartTimer()
    const response = await fetcher(target, {
      method: 'POST',
      headers: {
        authorization,
        'content-type': mediaType,
        'content-length': String(size),
        'user-agent': USER_AGENT,
      },
      body: toReadableStream(outgoing.chunks()),
      duplex: 'half',
      redirect: 'manual',
      signal: transfer.signal,
    })
    if (!response.ok) throw await uploadFailure(response)
    if (!outgoing.isComplete)
      throw new Failure(502, 'FILE_SIZE_MISMATCH', 'The server did not receive the complete file.')
    return { result: await readReceipt(transfer, response), hash: outgoing.hash.digest('hex'), size }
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

/** Aborts a transfer when the caller cancels it, or when the other side stops sending or receiving. */
class Transfer {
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

/** A file that is being forwarded from the client to the mail server. */
class OutgoingFile {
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

  get isComplete(): boolean {
    return this.#ended && this.#sent === this.#size
  }

  async *chunks(): AsyncGenerator<Uint8Array> {
    try {
      const failures = {
        tooLong: () => sizeMismatch('The upload does not match the selected file size.'),
        tooShort: () => sizeMismatch('The upload was incomplete. Choose the file again.'),
      }
      for await (const chunk of withExactSize(this.#read(), this.#size, failures)) {
        this.hash.update(chunk)
        this.#sent += chunk.length
        yield chunk
      }
    } catch (error) {
      if (error instanceof Failure) this.failure ??= error
      throw error
    }
  }

  /** Lets the client finish its request. The remaining bytes are discarded. */
  release(): void {
    if (this.#ended) return
    // Errors no longer matter, but without a listener they would end the process.
    this.#source.on('error', () => {})
    const resume = () => void this.#source.resume()
    Promise.resolve(this.#iterator.return?.()).then(resume, resume)
  }

  /** Sets the failure immediately. Otherwise the error of the aborted request would come first. */
  #reportStall(): Failure {
    this.failure ??= new Failure(
      408,
      'FILE_UPLOAD_INTERRUPTED',
      'The upload stopped responding. Choose the file and try again.',
    )
    return this.failure
  }

  async *#read(): AsyncGenerator<Uint8Array> {
    while (true) {
      const { done, value } = await unlessAborted(this.#transfer.signal, this.#iterator.next(), () =>
        this.#reportStall(),
      )
      this.#transfer.restartTimer()
      this.#ended = done === true
      if (done) return
      yield value
    }
  }
}

/**
 * Checks that a body has an exact size, and yields a range of it. The last chunk is held back until the size is known
 * to be right, so that nobody mistakes an incomplete transfer for a complete one.
 */
async function* withExactSize(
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

async function* prepend<T>(first: IteratorResult<T, undefined>, rest: AsyncGenerator<T>): AsyncGenerator<T> {
  if (first.done) return
  yield first.value
  yield* rest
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

function toNodeStream(parts: AsyncGenerator<Uint8Array>, transfer: Transfer): Readable {
  return new Readable({
    highWaterMark: BUFFER_SIZE,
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
  const request = async (target: string) => {
    transfer.restartTimer()
    const response = await fetcher(target, { headers, redirect: 'manual', signal: transfer.signal })
    transfer.stopTimer()
    return response
  }
  const response = await followRedirects(server, url, request, {
    loopMessage: 'The file server redirected too many times.',
  })
  const { status } = response
  if (status === 401 || status === 403) throw signInRejected()
  if (status === 429)
    throw rateLimitFailure('RATE_LIMITED', 'The file server is busy. Wait before trying again.', response.headers)
  if (status === 400 && (await isConcurrencyLimit(response))) throw new ConcurrencyLimitError()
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

async function readReceipt(transfer: Transfer, response: Response): Promise<unknown> {
  if (!response.body) throw new Failure(502, 'INVALID_FILE_UPLOAD', 'The server did not confirm the upload.')
  const invalid = () => new Failure(502, 'INVALID_FILE_UPLOAD', 'The server returned an invalid upload receipt.')
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of transfer.chunks(response.body)) {
    size += chunk.length
    if (size > MAX_RECEIPT_LENGTH) throw invalid()
    chunks.push(chunk)
  }
  try {
    return JSON.parse(Buffer.concat(chunks).toString('utf8'))
  } catch {
    throw invalid()
  }
}

async function uploadFailure(response: Response): Promise<Failure> {
  const { status, headers } = response
  if (REDIRECT_STATUSES.has(status))
    return new Failure(502, 'POST_REDIRECT', 'The file server redirected an upload. Check its published endpoint.')
  if (status === 401 || status === 403) return signInRejected()
  if (status === 413) return tooLarge()
  const hasTooManyRequests = status === 400 && (await isConcurrencyLimit(response))
  const failure = rateLimitFailure('FILE_UPLOAD_LIMIT', 'The server is limiting uploads. Wait and try again.', headers)
  // The limit ends soon, but only the client can send the file again.
  if (hasTooManyRequests) return Object.assign(failure, { retryAfter: 1 })
  if (status === 429) return Object.assign(failure, { uploadLimits: reportedLimits(headers) })
  return new Failure(502, 'FILE_UPLOAD_FAILED', 'The file server could not accept this upload.')
}

/** Stalwart reports its limits in a `RateLimit-Policy` header (draft-ietf-httpapi-ratelimit-headers). */
function reportedLimits(headers: Headers): UploadLimits | undefined {
  const policies = headers.get('ratelimit-policy') ?? ''
  const [files, bytes] = ['files', 'bytes'].map((unit) =>
    Number(new RegExp(`"blob-upload-${unit}";q=(\\d+)`).exec(policies)?.[1]),
  ) as [number, number]
  return files > 0 && bytes > 0 ? { files, bytes } : undefined
}

/** Turns a file that is already in memory, or a range of it, into a download. */
export function downloadFromBuffer(bytes: Buffer, range?: ByteRange): BlobDownload {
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

function signInRejected(): Failure {
  return new Failure(401, 'AUTH_REQUIRED', 'Sign-in was rejected or has expired.')
}

function tooLarge(): Failure {
  return new Failure(413, 'FILE_TOO_LARGE', 'This file exceeds the server upload limit.')
}

function sizeMismatch(message: string): Failure {
  return new Failure(400, 'FILE_SIZE_MISMATCH', message)
}
