import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { logCause } from '../lib/log.ts'
import { open, seal } from './seal.ts'

/** Ends the names of files that are being written. */
export const UNFINISHED = '.tmp'

/** A vault file that does not open: damaged, moved, or written under another key or binding. */
export class UnreadableFile extends Error {}

/**
 * One encrypted JSON file. Its binding says what the file is for, so that it opens nowhere else.
 * Everything is synchronous: within one process no other write can come between.
 */
export class VaultFile {
  readonly #path: string
  readonly #key: Buffer
  readonly #binding: Uint8Array

  constructor(path: string, key: Buffer, binding: Uint8Array) {
    this.#path = path
    this.#key = key
    this.#binding = binding
  }

  /** The content; nothing when there is no file. */
  read(): unknown {
    const file = readExisting(this.#path)
    if (!file) return undefined
    try {
      return JSON.parse(open(this.#key, this.#binding, file).toString('utf8'))
    } catch (cause) {
      throw new UnreadableFile('This vault file does not open', { cause })
    }
  }

  delete(): void {
    rmSync(this.#path, { force: true })
  }

  write(content: unknown): void {
    this.writeText(JSON.stringify(content))
  }

  /** For content that is JSON text by now: a large one takes long to write out. */
  writeText(text: string): void {
    replaceFile(this.#path, seal(this.#key, this.#binding, Buffer.from(text)))
  }
}

/**
 * A reader, or a restart after a crash, finds the old content or the new, never a part. After a power cut that holds only
 * for what was flushed, which everybody waits for.
 */
export function replaceFile(path: string, content: Uint8Array, { flush = true } = {}): void {
  const temporary = path + UNFINISHED
  try {
    writeFileSync(temporary, content, { mode: 0o600, flush })
    renameSync(temporary, path)
  } catch (error) {
    rmSync(temporary, { force: true })
    reportUnstored(path, error)
    throw error
  }
}

/** Users are only told that something failed: the operator has to learn which disk is full. */
export function reportUnstored(path: string, error: unknown): void {
  const cause = `${dirname(path)}: ${(error as NodeJS.ErrnoException).code}`
  logCause(cause, `Tavro could not store a file in ${cause}`)
}

/** The bytes of a file; nothing when there is none. */
export function readExisting(path: string): Buffer | undefined {
  try {
    return readFileSync(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}
