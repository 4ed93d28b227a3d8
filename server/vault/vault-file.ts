import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'

const CIPHER = 'aes-256-gcm'
const NONCE = 12
const TAG = 16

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
    replaceFile(this.#path, seal(this.#key, this.#binding, Buffer.from(JSON.stringify(content))))
  }
}

function seal(key: Buffer, binding: Uint8Array, content: Uint8Array): Buffer {
  const nonce = randomBytes(NONCE)
  const cipher = createCipheriv(CIPHER, key, nonce).setAAD(binding)
  const sealed = [cipher.update(content), cipher.final()]
  return Buffer.concat([nonce, cipher.getAuthTag(), ...sealed])
}

/** Throws for anything but what `seal` made with the same key and binding. */
function open(key: Buffer, binding: Uint8Array, file: Uint8Array): Buffer {
  const decipher = createDecipheriv(CIPHER, key, file.subarray(0, NONCE), { authTagLength: TAG })
  decipher.setAAD(binding).setAuthTag(file.subarray(NONCE, NONCE + TAG))
  return Buffer.concat([decipher.update(file.subarray(NONCE + TAG)), decipher.final()])
}

/** A reader, or a restart after a crash, finds the old content or the new, never a part. */
export function replaceFile(path: string, content: Uint8Array): void {
  const temporary = `${path}.tmp`
  try {
    writeFileSync(temporary, content, { mode: 0o600, flush: true })
    renameSync(temporary, path)
  } catch (error) {
    rmSync(temporary, { force: true })
    // Users are only told that something failed: the operator has to learn that the disk is full.
    console.error(`Tavro could not store a file: ${(error as NodeJS.ErrnoException).code}`)
    throw error
  }
}

function readExisting(path: string): Buffer | undefined {
  try {
    return readFileSync(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}
