/*
 * Opens a blob on the mail server as a Node stream whose length is known before any byte is passed
 * on. openFileDownload checks the range, has requestBlob deal with redirects and error statuses,
 * compares the headers and pulls one chunk; the consumer's reads then draw the rest. One Transfer
 * carries the abort signal and the timer through these steps, and is stopped on failure, on cancel
 * or when the stream is destroyed.
 */
import { Readable } from 'node:stream'
import { isWholeNumber } from '../../shared/lib/json.ts'
import type { ServerEntry } from '../config-types.ts'
import { Failure } from '../lib/failure.ts'
import { signInRejected, Transfer, withExactSize } from './blob-transfer.ts'
import type { ByteRange } from './download-ranges.ts'
import {
  ConcurrencyLimitError,
  type Fetcher,
  followRedirects,
  isConcurrencyLimit,
  rateLimitFailure,
  USER_AGENT,
} from './protocol.ts'

const BUFFER_SIZE = 65_536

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
  // Both ends of a range are inclusive: of 100 bytes, 0 to 99 passes and 0 to 100 fails. An empty
  // blob admits no range.
  if (
    !isWholeNumber(size) ||
    (range && !(isWholeNumber(range.start) && isWholeNumber(range.end, range.start, size - 1)))
  )
    throw changed()
  const transfer = new Transfer(options)
  try {
    const response = await requestBlob(server, url, options, fetcher, transfer)
    const isPartial = response.status === 206
    // A server may ignore the range and send everything with 200. For bytes 10 to 19 of 100, a 206
    // has to bring 10 bytes, a 200 all 100.
    const expected = isPartial && range ? range.end - range.start + 1 : size
    checkHeaders(response, expected)
    const chunks = transfer.chunks(response.body)
    const first = await chunks.next()
    // A short first chunk is fine, since more can follow. No chunk at all is right only for an
    // empty blob.
    if (first.done ? expected > 0 : first.value.length > expected) throw changed()
    // Which of the received bytes are passed on. For bytes 10 to 19 of 100, that is 0 to 9 of a
    // 206 body, but 10 to 19 of a 200 body.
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

/** Turns a file that is already in memory, or a range of it, into a download. */
export function downloadFromBuffer(bytes: Buffer, range?: ByteRange): BlobDownload {
  // The end of subarray is exclusive, hence the added 1. The part shares its memory with the
  // buffer, which must not change while it is being sent.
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

async function* prepend<T>(first: IteratorResult<T, undefined>, rest: AsyncGenerator<T>): AsyncGenerator<T> {
  if (first.done) return
  yield first.value
  yield* rest
}

function toNodeStream(parts: AsyncGenerator<Uint8Array>, transfer: Transfer): Readable {
  return new Readable({
    highWaterMark: BUFFER_SIZE,
    // Node calls this again only after a push, so two calls of next don't overlap.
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
  // A compressed body would differ in length from the blob, so it is declined here and refused in
  // checkHeaders.
  const headers = {
    authorization,
    'user-agent': USER_AGENT,
    'accept-encoding': 'identity',
    ...(range && { range: `bytes=${range.start}-${range.end}` }),
  }
  // Runs for each redirect target, so every hop gets the full time to answer.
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
  // A 206 without a requested range was refused above, so the range is set here. A missing header
  // fails as well.
  if (status === 206 && response.headers.get('content-range') !== contentRange(range!, size)) throw changed()
  return response
}

function checkHeaders({ headers, body }: Response, expected: number): void {
  const length = headers.get('content-length')
  // The header may be missing, since the bytes are counted later anyway. The pattern refuses what
  // Number alone would accept, such as "1e3" for 1000.
  if (length !== null && !(/^\d+$/.test(length) && Number(length) === expected)) throw changed()
  if ((headers.get('content-encoding') ?? 'identity') !== 'identity')
    throw new Failure(502, 'FILE_ENCODING', 'The server returned an unexpected file encoding.')
  if (!body && expected > 0) throw changed()
}

function changed(): Failure {
  return new Failure(502, 'FILE_SIZE_MISMATCH', 'The downloaded file was incomplete or changed. Try again.')
}

function interrupted(error: unknown): Failure {
  if (error instanceof Failure) return error
  return new Failure(502, 'FILE_INTERRUPTED', 'The file transfer was interrupted. Retry the download.')
}
