import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { logOncePerMinute } from '../lib/log.ts'
import { decrypt, encrypt } from './encryption.ts'

/** The end of a file's name while it is being written. */
export const TEMPORARY_SUFFIX = '.tmp'

/** A file can't be decrypted: it is damaged, was renamed, or was encrypted with another key or binding. */
export class UnreadableFile extends Error {}

/**
 * An encrypted JSON file. It can only be decrypted with the same binding, which says what the file is used for. All
 * methods are synchronous, so that no other write of this process can come in between.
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

  /** Returns the content, or undefined if the file doesn't exist. */
  read(): unknown {
    const file = readIfExists(this.#path)
    if (!file) return undefined
    try {
      return JSON.parse(decrypt(this.#key, this.#binding, file).toString('utf8'))
    } catch (cause) {
      throw new UnreadableFile('This vault file cannot be decrypted', { cause })
    }
  }

  delete(): void {
    rmSync(this.#path, { force: true })
  }

  write(content: unknown): void {
    this.writeText(JSON.stringify(content))
  }

  /** Writes content that the caller has already converted to JSON. */
  writeText(text: string): void {
    replaceFile(this.#path, encrypt(this.#key, this.#binding, Buffer.from(text)))
  }
}

/**
 * Replaces a file atomically: after a crash, it has either the old or the new content. With `flush` that also applies
 * to power failures, but the whole process waits for the disk.
 */
export function replaceFile(path: string, content: Uint8Array, { flush = true } = {}): void {
  const temporaryPath = path + TEMPORARY_SUFFIX
  try {
    writeFileSync(temporaryPath, content, { mode: 0o600, flush })
    renameSync(temporaryPath, path)
  } catch (error) {
    rmSync(temporaryPath, { force: true })
    logWriteError(path, error)
    throw error
  }
}

/** Tells the operator which disk is full, for example. Users only see that something failed. */
export function logWriteError(path: string, error: unknown): void {
  const cause = `${dirname(path)}: ${(error as NodeJS.ErrnoException).code}`
  logOncePerMinute(cause, `Tavro could not store a file in ${cause}`)
}

/** Returns the content of a file, or undefined if it doesn't exist. */
export function readIfExists(path: string): Buffer | undefined {
  try {
    return readFileSync(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}
