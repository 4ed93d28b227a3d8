import { randomBytes } from 'node:crypto'
import { existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { open, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Failure } from '../lib/failure.ts'
import { freeBytes } from '../lib/free-bytes.ts'
import { decrypt, ENCRYPTION_OVERHEAD, encryptToBuffers } from './encryption.ts'
import { logWriteError } from './vault-file.ts'

const FOLDER_PREFIX = 'tavro-mail-'
const CHUNK_SIZE = 1_048_576
/** Only exists in memory, so that nobody can read the files after this process has ended. */
const key = randomBytes(32)
let folder: string | undefined
/** The total size of all temporary files of outsiders. */
let outsiderBytes = 0
/** Deletes a file after its `TemporaryFile` object was garbage collected. */
const files = new FinalizationRegistry<{ path: string; size: number; isOutsider: boolean }>((file) => {
  if (file.isOutsider) outsiderBytes -= file.size
  void rm(file.path, { force: true }).catch(() => {})
})

type Content = Iterable<Uint8Array> | AsyncIterable<Uint8Array>

interface TemporaryFileOptions {
  isOutsider?: boolean
  /** Returns the free space of a disk. */
  free?: (directory: string) => number
}

/**
 * Keeps large content on disk instead of in memory, encrypted. The file is deleted once nothing refers to this object.
 */
export class TemporaryFile {
  readonly size: number
  readonly #path: string

  private constructor(size: number, path: string) {
    this.size = size
    this.#path = path
  }

  static async create(
    content: Content,
    { isOutsider = false, free = freeBytes }: TemporaryFileOptions = {},
  ): Promise<TemporaryFile> {
    // Operating systems delete temporary folders that were not used for some days.
    if (!folder || !existsSync(folder)) folder = createFolder()
    // Outsiders leave half of the space to everybody else.
    if (isOutsider && outsiderBytes >= free(folder)) throw diskFull()
    const path = join(folder, randomBytes(16).toString('hex'))
    const file = await open(path, 'wx', 0o600)
    let size = 0
    try {
      for await (const chunk of toChunks(content)) {
        await file.writev(encryptToBuffers(key, `${path} ${size}`, chunk))
        size += chunk.length
      }
    } catch (error) {
      await rm(path, { force: true })
      // Other errors come from the source of the content.
      if ((error as NodeJS.ErrnoException).code === 'ENOSPC') logWriteError(path, error)
      throw error
    } finally {
      await file.close()
    }
    const temporaryFile = new TemporaryFile(size, path)
    files.register(temporaryFile, { path, size, isOutsider })
    if (isOutsider) outsiderBytes += size
    return temporaryFile
  }

  /** False if the operating system or its administrator has deleted the file. */
  get exists(): boolean {
    return existsSync(this.#path)
  }

  async *read(): AsyncGenerator<Buffer> {
    const file = await open(this.#path)
    try {
      for (let start = 0; start < this.size; start += CHUNK_SIZE) {
        const encrypted = Buffer.alloc(Math.min(CHUNK_SIZE, this.size - start) + ENCRYPTION_OVERHEAD)
        await file.read(encrypted, 0, encrypted.length, (start / CHUNK_SIZE) * (CHUNK_SIZE + ENCRYPTION_OVERHEAD))
        yield decrypt(key, `${this.#path} ${start}`, encrypted)
      }
    } finally {
      await file.close()
    }
  }

  async readAll(): Promise<Buffer<ArrayBuffer>> {
    const bytes = Buffer.alloc(this.size)
    let length = 0
    for await (const chunk of this.read()) length += chunk.copy(bytes, length)
    return bytes
  }
}

/** Splits content into chunks of the same size. Each is overwritten when the next one is requested. */
async function* toChunks(content: Content): AsyncGenerator<Buffer> {
  const buffer = Buffer.alloc(CHUNK_SIZE)
  let length = 0
  for await (const chunk of content) {
    for (let start = 0; start < chunk.length; ) {
      const part = chunk.subarray(start, start + CHUNK_SIZE - length)
      buffer.set(part, length)
      start += part.length
      length += part.length
      if (length < CHUNK_SIZE) continue
      yield buffer
      length = 0
    }
  }
  if (length > 0) yield buffer.subarray(0, length)
}

function diskFull(): Failure {
  return new Failure(503, 'NO_ROOM', 'The disk of this Tavro server is full. Try again later.')
}

function createFolder(): string {
  for (const name of readdirSync(tmpdir())) {
    const [, processId] = /^tavro-mail-(\d+)-\w{6}$/.exec(name) ?? []
    // Folders of other users of this computer can't be deleted.
    if (processId && !isInUse(Number(processId)))
      void rm(join(tmpdir(), name), { recursive: true, force: true }).catch(() => {})
  }
  const path = mkdtempSync(join(tmpdir(), `${FOLDER_PREFIX}${process.pid}-`))
  process.once('exit', () => rmSync(path, { recursive: true, force: true }))
  return path
}

/**
 * Whether the process that created a folder is still running. In a container, the process id is the same after each
 * restart. So a folder with the current id is a leftover as well, since this process has none yet.
 */
function isInUse(processId: number): boolean {
  try {
    return processId !== process.pid && process.kill(processId, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}
