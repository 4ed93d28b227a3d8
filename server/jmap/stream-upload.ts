import { createHash } from 'node:crypto'
import type { Readable } from 'node:stream'
import { isWholeNumber } from '../../shared/lib/json.ts'
import { unlessAborted } from '../../shared/lib/unless-aborted.ts'
import type { ServerEntry } from '../config-types.ts'
import { Failure, type UploadLimits } from '../lib/failure.ts'
import { signInRejected, Transfer, toReadableStream, withExactSize } from './blob-transfer.ts'
import {
  type Fetcher,
  isConcurrencyLimit,
  REDIRECT_STATUSES,
  rateLimitFailure,
  trustedUrl,
  USER_AGENT,
} from './protocol.ts'

const MAX_RECEIPT_LENGTH = 32_768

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

function tooLarge(): Failure {
  return new Failure(413, 'FILE_TOO_LARGE', 'This file exceeds the server upload limit.')
}

function sizeMismatch(message: string): Failure {
  return new Failure(400, 'FILE_SIZE_MISMATCH', message)
}
