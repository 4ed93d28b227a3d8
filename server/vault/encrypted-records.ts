import { hash, randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { yieldToEventLoop } from '../lib/yield-to-event-loop.ts'
import { decrypt, encrypt, encryptToBuffers, nonceOf } from './encryption.ts'
import { readIfExists, replaceFile, TEMPORARY_SUFFIX } from './vault-file.ts'

const RECORD = /^[0-9a-f]{64}\.[0-9a-f]{64}$/
const PARTS_SUFFIX = '.parts'
const REMOVED_SUFFIX = '.removed'
const DAMAGED_SUFFIX = '.damaged'

/** The names of files are hashes, so nobody can read the owner or the id from them. */
export interface RecordName {
  owner: readonly string[]
  /** Unique among the records of the owner. */
  id: string
}

interface EncryptedRecord<Content> {
  content: Content
  /** Changes with each write. */
  revision: string
}

interface RecordRules<Content> {
  /** Identifies the store and the version of its format. */
  label: string
  /** False if the latest writes may be lost in a power failure. */
  flush?: boolean
  /** The largest content of a record, as JSON. */
  maxBytes?: number
  /** Returns the content of a record, or undefined if it has an unknown format. */
  parse: (content: unknown) => Content | undefined
  /** The error for a record that can't be written or decrypted. It must not look like a missing one. */
  failed: (cause?: unknown) => Error
}

/**
 * Stores many records of a feature in encrypted files. Records are read and written synchronously, so a function that
 * changes one without `await` can't conflict with others. A record may have parts: plain bytes that are deleted
 * together with it. As they may be large, they are read and written asynchronously.
 */
export class EncryptedRecords<Content> {
  readonly #directory: string
  readonly #key: Buffer
  readonly #rules: RecordRules<Content>

  constructor(directory: string, key: Buffer, rules: RecordRules<Content>) {
    this.#directory = directory
    this.#key = key
    this.#rules = rules
    mkdirSync(directory, { recursive: true, mode: 0o700 })
  }

  /** Returns a new copy of a record, or undefined if it doesn't exist. */
  read(name: RecordName): EncryptedRecord<Content> | undefined {
    const file = fileName(name)
    const encrypted = this.#readFile(file)
    const record = encrypted && this.#decrypt(file, encrypted)
    if (encrypted && !record) throw this.#rules.failed()
    return record
  }

  /** Returns the records of one owner or of all, and the number of those that can't be decrypted. */
  list(owner?: readonly string[]): { records: EncryptedRecord<Content>[]; unreadable: number } {
    const all = this.#readAll(owner).map(({ record }) => record)
    const records = all.filter((record) => record !== undefined)
    return { records, unreadable: all.length - records.length }
  }

  /** Returns the readable records of an owner. Handles other requests in between, since the records may be large. */
  async listAsync(owner: readonly string[]): Promise<EncryptedRecord<Content>[]> {
    const records: EncryptedRecord<Content>[] = []
    for (const file of this.#recordNames(owner)) {
      await yieldToEventLoop()
      const encrypted = this.#readFile(file)
      const record = encrypted && this.#decrypt(file, encrypted)
      if (record) records.push(record)
    }
    return records
  }

  /** Returns the new revision. */
  write(name: RecordName, content: Content): string {
    const file = fileName(name)
    const text = Buffer.from(JSON.stringify(content))
    if (text.length > (this.#rules.maxBytes ?? Number.POSITIVE_INFINITY)) throw this.#rules.failed()
    const encrypted = encrypt(this.#key, this.#binding(file), text)
    this.#attempt(() => replaceFile(join(this.#directory, file), encrypted, this.#rules))
    return nonceOf(encrypted)
  }

  delete(name: RecordName): void {
    this.#delete(fileName(name))
  }

  /** Deletes expired records. Unreadable ones are kept, since nobody can tell whether they have expired. */
  prune(isExpired: (content: Content) => boolean): { removed: number; unreadable: number } {
    const all = this.#readAll()
    const expired = all.filter(({ record }) => record && isExpired(record.content))
    for (const { file } of expired) this.#delete(file)
    this.#removeLeftovers()
    return { removed: expired.length, unreadable: all.filter(({ record }) => !record).length }
  }

  /**
   * Like `prune`, for a store with very many records. Unreadable ones are renamed, so that they are ignored from then
   * on. Returns their new paths.
   */
  async pruneAsync(isExpired: (content: Content) => boolean): Promise<string[]> {
    const damaged: string[] = []
    for (const file of this.#recordNames()) {
      await yieldToEventLoop()
      const encrypted = this.#readFile(file)
      if (!encrypted) continue
      const record = this.#decrypt(file, encrypted)
      if (record && isExpired(record.content)) this.#delete(file)
      if (!record) damaged.push(this.#moveDamaged(file))
    }
    this.#removeLeftovers()
    return damaged
  }

  /** Deletes the parts of a record, but not the record itself. */
  deleteParts(name: RecordName): void {
    this.#deleteParts(fileName(name))
  }

  async writePart(name: RecordName, part: number, bytes: Uint8Array): Promise<void> {
    const { path, binding } = this.#locatePart(name, part)
    const temporaryPath = `${path}.${randomUUID()}`
    try {
      await mkdir(dirname(path), { recursive: true, mode: 0o700 })
      await writeFile(temporaryPath, encryptToBuffers(this.#key, binding, bytes), { mode: 0o600, flush: true })
      await rename(temporaryPath, path)
    } catch (error) {
      await remove(temporaryPath)
      throw this.#rules.failed(error)
    }
  }

  async readPart(name: RecordName, part: number): Promise<Buffer> {
    const { path, binding } = this.#locatePart(name, part)
    try {
      return decrypt(this.#key, binding, await readFile(path))
    } catch (error) {
      throw this.#rules.failed(error)
    }
  }

  #locatePart(name: RecordName, part: number): { path: string; binding: string } {
    const file = join(fileName(name) + PARTS_SUFFIX, String(part))
    return { path: join(this.#directory, file), binding: this.#binding(file) }
  }

  /** Contains the file name, so that a file can't be decrypted after it was renamed. */
  #binding(file: string): string {
    return `${this.#rules.label}:${file}`
  }

  #readFile(file: string): Buffer | undefined {
    return this.#attempt(() => readIfExists(join(this.#directory, file)))
  }

  #decrypt(file: string, encrypted: Buffer): EncryptedRecord<Content> | undefined {
    try {
      const content = this.#rules.parse(JSON.parse(decrypt(this.#key, this.#binding(file), encrypted).toString('utf8')))
      return content === undefined ? undefined : { content, revision: nonceOf(encrypted) }
    } catch {
      return undefined
    }
  }

  #readAll(owner?: readonly string[]): { file: string; record: EncryptedRecord<Content> | undefined }[] {
    return this.#recordNames(owner).flatMap((file) => {
      const encrypted = this.#readFile(file)
      return encrypted ? [{ file, record: this.#decrypt(file, encrypted) }] : []
    })
  }

  #recordNames(owner?: readonly string[]): string[] {
    const names = this.#fileNames().filter((name) => RECORD.test(name))
    return owner ? names.filter((name) => name.startsWith(`${digest(owner)}.`)) : names
  }

  #fileNames(): string[] {
    return this.#attempt(() => readdirSync(this.#directory))
  }

  #moveDamaged(file: string): string {
    const path = join(this.#directory, file)
    this.#attempt(() => {
      // The parts come first, since those without a record are deleted.
      if (existsSync(path + PARTS_SUFFIX)) renameSync(path + PARTS_SUFFIX, path + DAMAGED_SUFFIX)
      renameSync(path, `${path}.record${DAMAGED_SUFFIX}`)
    })
    return `${path}.record${DAMAGED_SUFFIX}`
  }

  #delete(file: string): void {
    this.#attempt(() => rmSync(join(this.#directory, file), { force: true }))
    this.#deleteParts(file)
  }

  #deleteParts(file: string): void {
    const path = join(this.#directory, file)
    const parts = path + PARTS_SUFFIX
    this.#attempt(() => {
      if (!existsSync(parts)) return
      // Deleting thousands of parts takes a while, and a new record may get the same name immediately.
      const removedPath = `${path}.${randomUUID()}${REMOVED_SUFFIX}`
      renameSync(parts, removedPath)
      void remove(removedPath)
    })
  }

  /** Deletes what a crash may leave: parts without a record, and incomplete files. */
  #removeLeftovers(): void {
    for (const name of this.#fileNames()) {
      const path = join(this.#directory, name)
      const isOrphan = name.endsWith(PARTS_SUFFIX) && !existsSync(path.slice(0, -PARTS_SUFFIX.length))
      if (isOrphan || name.endsWith(REMOVED_SUFFIX) || name.endsWith(TEMPORARY_SUFFIX)) void remove(path)
    }
  }

  #attempt<Result>(work: () => Result): Result {
    try {
      return work()
    } catch (error) {
      throw this.#rules.failed(error)
    }
  }
}

function fileName({ owner, id }: RecordName): string {
  return `${digest(owner)}.${digest(id)}`
}

function digest(name: string | readonly string[]): string {
  return hash('sha256', JSON.stringify(name))
}

/** Ignores errors: what can't be deleted now is deleted by the next `prune`. */
function remove(path: string): Promise<void> {
  return rm(path, { recursive: true, force: true }).catch(() => {})
}
