import { createHash, hash, randomBytes } from 'node:crypto'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { FILE_CHUNK_SIZE, type StagedChunk } from '../../../shared/files/file-uploads.ts'
import { isWholeNumber } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { decrypt, encryptToBuffers } from '../../vault/encryption.ts'
import { BODY_FOLDER } from './body-folders.ts'

const IDLE = 30_000
/** Each holds a chunk in memory. Whoever fills the own places leaves those of others. */
const MOST_OF_PERSON = 8
const MOST = 40

/** What an editor has sent, whole and measured. */
export interface OfficeBody {
  size: number
  /** SHA-256 in hexadecimal. */
  hash: string
  chunks: StagedChunk[]
  /** The bytes, chunk by chunk, each proved to be what had come. */
  read: () => AsyncGenerator<Buffer>
}

interface BodyOptions {
  /** Most bytes. */
  limit: number
  /** As the request's header has it. */
  length?: string
  /** Whose it is. */
  person: string
  /** Throws when nobody needs the body any more. */
  assertActive: () => void
  directory?: string
  idleMs?: number
}

/** Those that are on their way, by person. */
const running = new Map<string, number>()

/**
 * Takes a document of any size in and hands it on. It lies on the disk meanwhile, under a key that nobody else has and that
 * is gone with it.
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
  const leave = enter(person)
  try {
    const folder = await mkdtemp(join(directory, BODY_FOLDER))
    const spool = new Spool(folder, assertActive)
    try {
      return await consume(await spool.receive(stream, { ...options, declared }))
    } finally {
      await spool.end()
    }
  } finally {
    leave()
  }
}

class Spool {
  readonly #folder: string
  readonly #assertActive: () => void
  readonly #key = randomBytes(32)
  readonly #chunks: StagedChunk[] = []
  #isOver = false

  constructor(folder: string, assertActive: () => void) {
    this.#folder = folder
    this.#assertActive = assertActive
  }

  async receive(
    stream: Readable,
    { limit, declared, idleMs = IDLE }: { limit: number; declared?: number; idleMs?: number },
  ): Promise<OfficeBody> {
    const digest = createHash('sha256')
    const buffer = Buffer.alloc(FILE_CHUNK_SIZE)
    let [size, filled] = [0, 0]
    for await (const piece of pieces(stream, idleMs)) {
      this.#assertActive()
      size += piece.length
      if (size > limit) throw tooLarge()
      if (size > (declared ?? limit)) throw invalid()
      digest.update(piece)
      for (let taken = 0; taken < piece.length; ) {
        const copied = piece.copy(buffer, filled, taken)
        taken += copied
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

  async end(): Promise<void> {
    this.#isOver = true
    this.#key.fill(0)
    await rm(this.#folder, { recursive: true, force: true })
  }

  async #write(chunk: Buffer): Promise<void> {
    const index = this.#chunks.length
    const sealed = encryptToBuffers(this.#key, String(index), chunk)
    await writeFile(join(this.#folder, `${index}.bin`), sealed, { mode: 0o600, flag: 'wx' })
    this.#chunks.push({ offset: index * FILE_CHUNK_SIZE, size: chunk.length, hash: hash('sha256', chunk) })
  }

  async *#read(): AsyncGenerator<Buffer> {
    for (const [index, chunk] of this.#chunks.entries()) {
      this.#assertActive()
      if (this.#isOver) throw invalid()
      const bytes = decrypt(this.#key, String(index), await readFile(join(this.#folder, `${index}.bin`)))
      if (hash('sha256', bytes) !== chunk.hash) throw invalid()
      yield bytes
    }
  }
}

/** What comes in, as long as it comes. The stream stays open, so that a refusal can still be told. */
async function* pieces(stream: Readable, idleMs: number): AsyncGenerator<Buffer> {
  const iterator = stream.iterator({ destroyOnReturn: false })
  let isSilent = false
  try {
    while (true) {
      const { promise: late, reject } = Promise.withResolvers<never>()
      const timer = setTimeout(() => {
        isSilent = true
        reject(timedOut())
      }, idleMs)
      try {
        const { done, value } = await Promise.race([iterator.next(), late])
        clearTimeout(timer)
        if (done) return
        yield value
      } finally {
        clearTimeout(timer)
      }
    }
  } catch (error) {
    // A client that has gone gets no answer.
    throw error instanceof Failure ? error : invalid()
  } finally {
    // One that is silent would keep this waiting, too.
    if (!isSilent) await iterator.return?.()
  }
}

function enter(person: string): () => void {
  const own = running.get(person) ?? 0
  const all = running.values().reduce((sum, count) => sum + count, 0)
  if (own >= MOST_OF_PERSON || all >= MOST)
    throw new Failure(429, 'OFFICE_UPLOAD_BUSY', 'Too many document uploads are in progress. Try again shortly.')
  running.set(person, own + 1)
  return () => {
    const left = running.get(person)! - 1
    if (left > 0) running.set(person, left)
    else running.delete(person)
  }
}

/** The number that a header holds; refuses what is none. */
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
