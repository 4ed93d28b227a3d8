import { randomBytes } from 'node:crypto'
import { existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { open as openFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Failure } from '../lib/failure.ts'
import { freeBytes } from '../lib/free-bytes.ts'
import { open, SEAL_LENGTH, sealInPieces } from './seal.ts'
import { reportUnstored } from './vault-file.ts'

const FOLDER = 'tavro-mail-'
const PIECE = 1_048_576
/** What it locks is of no use to anybody after this process. */
const key = randomBytes(32)
let folder: string | undefined
/** Whoever has named the own mail server can be as many people as they like: this much lies here for all of them. */
let ofOutsiders = 0
/** Nobody has to clear up: the file goes some time after the last one who could read it. */
const files = new FinalizationRegistry<{ path: string; size: number; isOutsider: boolean }>((file) => {
  if (file.isOutsider) ofOutsiders -= file.size
  void rm(file.path, { force: true }).catch(() => {})
})

type Content = Iterable<Uint8Array> | AsyncIterable<Uint8Array>

interface SetAsideOptions {
  /** For somebody who has named the own mail server. */
  isOutsider?: boolean
  /** Bytes that are free on the disk. */
  free?: (directory: string) => number
}

/** Large bytes that wait for somebody. They lie on the disk, where only this process can read them. */
export class SetAside {
  readonly size: number
  readonly #path: string

  private constructor(size: number, path: string) {
    this.size = size
    this.#path = path
  }

  static async put(
    content: Content,
    { isOutsider = false, free = freeBytes }: SetAsideOptions = {},
  ): Promise<SetAside> {
    // The system may clear away what nobody has used for days.
    if (!folder || !existsSync(folder)) folder = makeFolder()
    // Half of the room is left to the others.
    if (isOutsider && ofOutsiders >= free(folder)) throw noRoom()
    const path = join(folder, randomBytes(16).toString('hex'))
    const file = await openFile(path, 'wx', 0o600)
    let size = 0
    try {
      for await (const piece of inPieces(content)) {
        await file.writev(sealInPieces(key, `${path} ${size}`, piece))
        size += piece.length
      }
    } catch (error) {
      await rm(path, { force: true })
      // What was to lie here may also break off on its way.
      if ((error as NodeJS.ErrnoException).code === 'ENOSPC') reportUnstored(path, error)
      throw error
    } finally {
      await file.close()
    }
    const kept = new SetAside(size, path)
    files.register(kept, { path, size, isOutsider })
    if (isOutsider) ofOutsiders += size
    return kept
  }

  /** False once the system, or whoever runs it, has cleared it away. */
  get isThere(): boolean {
    return existsSync(this.#path)
  }

  async *read(): AsyncGenerator<Buffer> {
    const file = await openFile(this.#path)
    try {
      for (let start = 0; start < this.size; start += PIECE) {
        const sealed = Buffer.alloc(Math.min(PIECE, this.size - start) + SEAL_LENGTH)
        await file.read(sealed, 0, sealed.length, (start / PIECE) * (PIECE + SEAL_LENGTH))
        yield open(key, `${this.#path} ${start}`, sealed)
      }
    } finally {
      await file.close()
    }
  }

  async whole(): Promise<Buffer<ArrayBuffer>> {
    const bytes = Buffer.alloc(this.size)
    let filled = 0
    for await (const piece of this.read()) filled += piece.copy(bytes, filled)
    return bytes
  }
}

/** Gives the same bytes in pieces of one size. Each is there until the next one is asked for. */
async function* inPieces(content: Content): AsyncGenerator<Buffer> {
  const piece = Buffer.alloc(PIECE)
  let filled = 0
  for await (const chunk of content) {
    for (let at = 0; at < chunk.length; ) {
      const part = chunk.subarray(at, at + PIECE - filled)
      piece.set(part, filled)
      at += part.length
      filled += part.length
      if (filled < PIECE) continue
      yield piece
      filled = 0
    }
  }
  if (filled > 0) yield piece.subarray(0, filled)
}

function noRoom(): Failure {
  return new Failure(503, 'NO_ROOM', 'This Tavro server has no room for this file now. Try again later.')
}

function makeFolder(): string {
  for (const name of readdirSync(tmpdir())) {
    const [, owner] = /^tavro-mail-(\d+)-\w{6}$/.exec(name) ?? []
    // Somebody else of this computer may have left it, who alone can delete it.
    if (owner && !isInUse(Number(owner)))
      void rm(join(tmpdir(), name), { recursive: true, force: true }).catch(() => {})
  }
  const made = mkdtempSync(join(tmpdir(), `${FOLDER}${process.pid}-`))
  process.once('exit', () => rmSync(made, { recursive: true, force: true }))
  return made
}

/** In a container each start has the same number: this process has no other folder yet. */
function isInUse(processId: number): boolean {
  try {
    return processId !== process.pid && process.kill(processId, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}
