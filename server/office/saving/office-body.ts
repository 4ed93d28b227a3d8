import { createHash, hash, randomBytes } from 'node:crypto'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { FILE_CHUNK_SIZE, type StagedChunk } from '../../../shared/files/file-uploads.ts'
import { isWholeNumber } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { decrypt, encryptToBuffers } from '../../vault/encryption.ts'
import { BODY_FOLDER } from './temporary-directory.ts'

const IDLE_TIMEOUT_MS = 30_000
/** Each upload has a chunk in memory. The limit per user leaves room for others. */
const MAX_PER_USER = 8
const MAX_TOTAL = 40

/** The complete contents that an editor has sent. */
export interface OfficeBody {
  size: number
  /** SHA-256 in hexadecimal. */
  hash: string
  chunks: StagedChunk[]
  /** Returns the contents chunk by chunk, after checking the hash of each. */
  read: () => AsyncGenerator<Buffer>
}

interface BodyOptions {
  /** The maximum size, in bytes. */
  limit: number
  /** The "content-length" header. */
  length?: string
  /** Identifies the user, for the limit. */
  person: string
  /** Throws if the contents are no longer needed. */
  assertActive: () => void
  directory?: string
  idleMs?: number
}

/** The number of uploads in progress, by user. */
const running = new Map<string, number>()

/**
 * Receives contents of any size, and passes them to a function. Meanwhile they are stored on the disk, encrypted with a
 * key that only exists in memory.
 */
export async function withOfficeBody<T>(
  stream: Readable,
  options: BodyOptions,
  consume: (body: OfficeBody) => Promise<T>,
): Promise<T> {
  const { limit, length, person, assertActive, directory = tmpdir() } = options
  const declared = length === undefined ? undefined : declaredLength(length)
  if (declared !== undefined && declared > limit) throw tooLarge()
  assertActive()
  const release = reserve(person)
  try {
    const folder = await mkdtemp(join(directory, BODY_FOLDER))
    const body = new TemporaryBody(folder, assertActive)
    try {
      return await consume(await body.receive(stream, { ...options, declared }))
    } finally {
      await body.remove()
    }
  } finally {
    release()
  }
}

class TemporaryBody {
  readonly #folder: string
  readonly #assertActive: () => void
  readonly #key = randomBytes(32)
  readonly #chunks: StagedChunk[] = []
  #isRemoved = false

  constructor(folder: string, assertActive: () => void) {
    this.#folder = folder
    this.#assertActive = assertActive
  }

  async receive(
    stream: Readable,
    { limit, declared, idleMs = IDLE_TIMEOUT_MS }: { limit: number; declared?: number; idleMs?: number },
  ): Promise<OfficeBody> {
    const digest = createHash('sha256')
    const buffer = Buffer.alloc(FILE_CHUNK_SIZE)
    let [size, filled] = [0, 0]
    for await (const piece of readPieces(stream, idleMs)) {
      this.#assertActive()
      size += piece.length
      if (size > limit) throw tooLarge()
      if (size > (declared ?? limit)) throw invalid()
      digest.update(piece)
      for (let offset = 0; offset < piece.length; ) {
        const copied = piece.copy(buffer, filled, offset)
        offset += copied
        filled += copied
        if (filled === buffer.length) {
          await this.#write(buffer)
          filled = 0
        }
      }
    }
    this.#assertActive()
    if (declared !== undefined && size !== declared) throw invalid()
    if (filled > 0) await this.#write(buffer.subarray(0, filled))
    return { size, hash: digest.digest('hex'), chunks: this.#chunks, read: () => this.#read() }
  }

  async remove(): Promise<void> {
    this.#isRemoved = true
    this.#key.fill(0)
    await rm(this.#folder, { recursive: true, force: true })
  }

  async #write(chunk: Buffer): Promise<void> {
    const index = this.#chunks.length
    const encrypted = encryptToBuffers(this.#key, String(index), chunk)
    await writeFile(join(this.#folder, `${index}.bin`), encrypted, { mode: 0o600, flag: 'wx' })
    this.#chunks.push({ offset: index * FILE_CHUNK_SIZE, size: chunk.length, hash: hash('sha256', chunk) })
  }

  async *#read(): AsyncGenerator<Buffer> {
    for (const [index, chunk] of this.#chunks.entries()) {
      this.#assertActive()
      if (this.#isRemoved) throw invalid()
      const bytes = decrypt(this.#key, String(index), await readFile(join(this.#folder, `${index}.bin`)))
      if (hash('sha256', bytes) !== chunk.hash) throw invalid()
      yield bytes
    }
  }
}

/** Reads a stream until it ends or stalls. Doesn't close it, so that an error response can still be sent. */
async function* readPieces(stream: Readable, idleMs: number): AsyncGenerator<Buffer> {
  const iterator = stream.iterator({ destroyOnReturn: false })
  let isStalled = false
  try {
    while (true) {
      const { promise: timeout, reject } = Promise.withResolvers<never>()
      const timer = setTimeout(() => {
        isStalled = true
        reject(timedOut())
      }, idleMs)
      try {
        const { done, value } = await Promise.race([iterator.next(), timeout])
        clearTimeout(timer)
        if (done) return
        yield value
      } finally {
        clearTimeout(timer)
      }
    }
  } catch (error) {
    // Other errors mean that the client has disconnected.
    throw error instanceof Failure ? error : invalid()
  } finally {
    // With a stalled stream, this would wait forever.
    if (!isStalled) await iterator.return?.()
  }
}

function reserve(person: string): () => void {
  const userCount = running.get(person) ?? 0
  const totalCount = running.values().reduce((sum, count) => sum + count, 0)
  if (userCount >= MAX_PER_USER || totalCount >= MAX_TOTAL)
    throw new Failure(429, 'OFFICE_UPLOAD_BUSY', 'Too many document uploads are in progress. Try again shortly.')
  running.set(person, userCount + 1)
  return () => {
    const remaining = running.get(person)! - 1
    if (remaining > 0) running.set(person, remaining)
    else running.delete(person)
  }
}

/** Parses a size from a header. Throws if it is invalid. */
export function declaredLength(value: string): number {
  const length = /^(0|[1-9]\d{0,15})$/.test(value) ? Number(value) : Number.NaN
  if (isWholeNumber(length)) return length
  throw invalid()
}

function invalid(): Failure {
  return new Failure(400, 'OFFICE_BODY_INVALID', 'The document upload is incomplete or has an invalid length.')
}

function tooLarge(): Failure {
  return new Failure(413, 'OFFICE_FILE_TOO_LARGE', 'The document exceeds this server upload limit.')
}

function timedOut(): Failure {
  return new Failure(408, 'OFFICE_UPLOAD_TIMEOUT', 'The document upload timed out. Retry the save.')
}
