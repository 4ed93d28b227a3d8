import { hash, randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { othersTurn } from '../lib/others-turn.ts'
import { open, seal, sealInPieces, sealOf } from './seal.ts'
import { readExisting, replaceFile, UNFINISHED } from './vault-file.ts'

const RECORD = /^[0-9a-f]{64}\.[0-9a-f]{64}$/
const PARTS = '.parts'
const REMOVED = '.removed'
const DAMAGED = '.damaged'

/** Whose a record is, and its name among theirs. Neither can be read from the files. */
export interface RecordName {
  owner: readonly string[]
  id: string
}

interface SealedRecord<Content> {
  content: Content
  /** Another one after each write. */
  revision: string
}

interface SealedRecordRules<Content> {
  /** Names the store and the form of its records. */
  label: string
  /** False where a power cut may take what was written last. */
  flush?: boolean
  /** Most bytes of a record's JSON text. */
  largest?: number
  /** The content in its exact form; nothing for what this store has not written. */
  accept: (content: unknown) => Content | undefined
  /** Something cannot be stored, or does not open: it must never look as if it were not there. */
  failed: (cause?: unknown) => Error
}

/**
 * What a feature keeps of many things, each in an encrypted file that opens only under its own name. One process owns
 * the directory, and records are read and written without waiting: nothing comes between a read and its write. The
 * parts of a record are plain bytes that go with it; they may be many, and take their time.
 */
export class SealedRecords<Content> {
  readonly #directory: string
  readonly #key: Buffer
  readonly #rules: SealedRecordRules<Content>

  constructor(directory: string, key: Buffer, rules: SealedRecordRules<Content>) {
    this.#directory = directory
    this.#key = key
    this.#rules = rules
    mkdirSync(directory, { recursive: true, mode: 0o700 })
  }

  /** A fresh copy; nothing when there is no such record. */
  read(name: RecordName): SealedRecord<Content> | undefined {
    const file = fileName(name)
    const sealed = this.#sealed(file)
    const record = sealed && this.#opened(file, sealed)
    if (sealed && !record) throw this.#rules.failed()
    return record
  }

  /** The records of an owner, or of everybody, and how many there are that do not open. */
  list(owner?: readonly string[]): { records: SealedRecord<Content>[]; unreadable: number } {
    const all = this.#files(owner).map(({ record }) => record)
    const records = all.filter((record) => record !== undefined)
    return { records, unreadable: all.length - records.length }
  }

  /** Those of an owner that open, where they can be so large that others have to come in between. */
  async listInTurns(owner: readonly string[]): Promise<SealedRecord<Content>[]> {
    const records: SealedRecord<Content>[] = []
    for (const file of this.#namesOf(owner)) {
      await othersTurn()
      const sealed = this.#sealed(file)
      const record = sealed && this.#opened(file, sealed)
      if (record) records.push(record)
    }
    return records
  }

  /** Gives the new revision. */
  write(name: RecordName, content: Content): string {
    const file = fileName(name)
    const text = Buffer.from(JSON.stringify(content))
    if (text.length > (this.#rules.largest ?? Number.POSITIVE_INFINITY)) throw this.#rules.failed()
    const sealed = seal(this.#key, this.#binding(file), text)
    this.#tried(() => replaceFile(join(this.#directory, file), sealed, this.#rules))
    return sealOf(sealed)
  }

  delete(name: RecordName): void {
    this.#delete(fileName(name))
  }

  /** Deletes what is over. What does not open stays, as nobody can tell whether it is. */
  prune(isOver: (content: Content) => boolean): { removed: number; unreadable: number } {
    const all = this.#files()
    const over = all.filter(({ record }) => record && isOver(record.content))
    for (const { file } of over) this.#delete(file)
    this.#sweep()
    return { removed: over.length, unreadable: all.filter(({ record }) => !record).length }
  }

  /**
   * The same for a store that may hold very many. What does not open gets out of everybody's way, but stays on the disk;
   * gives the names of such files.
   */
  async tidy(isOver: (content: Content) => boolean): Promise<string[]> {
    const damaged: string[] = []
    for (const file of this.#namesOf()) {
      await othersTurn()
      const sealed = this.#sealed(file)
      if (!sealed) continue
      const record = this.#opened(file, sealed)
      if (record && isOver(record.content)) this.#delete(file)
      if (!record) damaged.push(this.#setAside(file))
    }
    this.#sweep()
    return damaged
  }

  /** The record stays, and what is left of its parts is gone. */
  deleteParts(name: RecordName): void {
    this.#deleteParts(fileName(name))
  }

  async writePart(name: RecordName, part: number, bytes: Uint8Array): Promise<void> {
    const { path, binding } = this.#part(name, part)
    const temporary = `${path}.${randomUUID()}`
    try {
      await mkdir(dirname(path), { recursive: true, mode: 0o700 })
      await writeFile(temporary, sealInPieces(this.#key, binding, bytes), { mode: 0o600, flush: true })
      await rename(temporary, path)
    } catch (error) {
      await removed(temporary)
      throw this.#rules.failed(error)
    }
  }

  async readPart(name: RecordName, part: number): Promise<Buffer> {
    const { path, binding } = this.#part(name, part)
    try {
      return open(this.#key, binding, await readFile(path))
    } catch (error) {
      throw this.#rules.failed(error)
    }
  }

  #part(name: RecordName, part: number): { path: string; binding: string } {
    const file = join(fileName(name) + PARTS, String(part))
    return { path: join(this.#directory, file), binding: this.#binding(file) }
  }

  /** A file that is moved to another name does not open there. */
  #binding(file: string): string {
    return `${this.#rules.label}:${file}`
  }

  #sealed(file: string): Buffer | undefined {
    return this.#tried(() => readExisting(join(this.#directory, file)))
  }

  #opened(file: string, sealed: Buffer): SealedRecord<Content> | undefined {
    try {
      const content = this.#rules.accept(JSON.parse(open(this.#key, this.#binding(file), sealed).toString('utf8')))
      return content === undefined ? undefined : { content, revision: sealOf(sealed) }
    } catch {
      return undefined
    }
  }

  #files(owner?: readonly string[]): { file: string; record: SealedRecord<Content> | undefined }[] {
    return this.#namesOf(owner).flatMap((file) => {
      const sealed = this.#sealed(file)
      return sealed ? [{ file, record: this.#opened(file, sealed) }] : []
    })
  }

  #namesOf(owner?: readonly string[]): string[] {
    const names = this.#names().filter((name) => RECORD.test(name))
    return owner ? names.filter((name) => name.startsWith(`${digest(owner)}.`)) : names
  }

  #names(): string[] {
    return this.#tried(() => readdirSync(this.#directory))
  }

  #setAside(file: string): string {
    const path = join(this.#directory, file)
    this.#tried(() => {
      // With its parts first: those that no record goes with are deleted.
      if (existsSync(path + PARTS)) renameSync(path + PARTS, path + DAMAGED)
      renameSync(path, `${path}.record${DAMAGED}`)
    })
    return `${path}.record${DAMAGED}`
  }

  #delete(file: string): void {
    this.#tried(() => rmSync(join(this.#directory, file), { force: true }))
    this.#deleteParts(file)
  }

  #deleteParts(file: string): void {
    const path = join(this.#directory, file)
    const parts = path + PARTS
    this.#tried(() => {
      if (!existsSync(parts)) return
      // Thousands of parts take their time, and a new record may have the name at once.
      const away = `${path}.${randomUUID()}${REMOVED}`
      renameSync(parts, away)
      void removed(away)
    })
  }

  /** Deletes what a crash has left: parts whose record is gone, and records that were being written. */
  #sweep(): void {
    for (const name of this.#names()) {
      const path = join(this.#directory, name)
      const isOrphan = name.endsWith(PARTS) && !existsSync(path.slice(0, -PARTS.length))
      if (isOrphan || name.endsWith(REMOVED) || name.endsWith(UNFINISHED)) void removed(path)
    }
  }

  #tried<Result>(work: () => Result): Result {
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

/** What cannot be deleted now is left for the next sweep. */
function removed(path: string): Promise<void> {
  return rm(path, { recursive: true, force: true }).catch(() => {})
}
