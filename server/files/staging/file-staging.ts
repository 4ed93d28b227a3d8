import { hash } from 'node:crypto'
import {
  FILE_CHUNK_SIZE,
  type Refusal,
  type StagedChunk,
  type StagedFile,
  type StageEvidence,
  type StagePhase,
  type UploadStage,
} from '../../../shared/files/file-uploads.ts'
import type { FileActionResult } from '../../../shared/files/files.ts'
import { Failure } from '../../lib/failure.ts'
import { freeBytes } from '../../lib/free-bytes.ts'
import { logOncePerMinute } from '../../lib/log.ts'
import { canonicalJson } from '../../lib/revision.ts'
import { runLimited } from '../../lib/concurrency.ts'
import type { Scope } from '../../vault/scope-files.ts'
import { type RecordName, EncryptedRecords } from '../../vault/encrypted-records.ts'
import type { Place, PreparedFileWrite, UploadedFile } from '../file-change.ts'
import { ownerOf, uploadName } from '../upload-name.ts'

const DAY = 24 * 60 * 60_000
/** From the last try on. A write with an open outcome is kept for long: its retry must find it, not write again. */
const LIFETIMES = { open: DAY, saved: 7 * DAY, pending: 30 * DAY }
/** Of one person, in all accounts together. */
const MOST_OPEN = 100
const MOST_BYTES = 10 * 1024 ** 3
const MOST_RECEIPTS = 200
/** What must stay free on the disk, for everything else that the server stores. */
const LEAST_FREE = 256 * 1024 ** 2

/** Where the one write that gives the file its place stands. */
export type Saving =
  | { phase: 'pending'; write: PreparedFileWrite }
  | { phase: 'saved'; result: FileActionResult }
  | { phase: 'rejected'; error: Refusal }

export interface StagedUpload {
  accountId: string
  id: string
  file: StagedFile
  /** SHA-256 of each chunk that is there. */
  chunks: string[]
  expires: number
  /** The whole file, once the mail server has its bytes. */
  sent?: { content: UploadedFile; at: number }
  saving?: Saving
  /** Why the last try to save it failed: another can succeed. */
  refused?: Refusal
}

interface FileStagingOptions {
  now?: () => number
  /** Most unfinished uploads of one person. */
  most?: number
  /** Milliseconds for which one is kept that nobody goes on with. */
  openFor?: number
  /** Bytes that are free on the disk. */
  free?: () => number
}

/**
 * Keeps the bytes of uploads until the mail server has them, encrypted and in chunks of `FILE_CHUNK_SIZE`, so that one
 * can be gone on with after a break or a restart. `create` says what is coming, `append` takes the chunks in their order,
 * `read` gives them again, and `save` runs the one write for which they are there; `note` keeps what that needs to find
 * its own outcome. Once a file is saved only a small receipt stays. `FileStagingService` does all of it for one account.
 *
 * Each directory is a store of its own, with limits of its own: open another with its own key for other uploads.
 */
export class FileStaging {
  readonly #directory: string
  readonly #records: EncryptedRecords<StagedUpload>
  readonly #now: () => number
  readonly #most: number
  readonly #lifetimes: typeof LIFETIMES
  readonly #free: () => number
  readonly #saves = new Map<string, Promise<FileActionResult>>()

  constructor(directory: string, key: Buffer, options: FileStagingOptions = {}) {
    this.#directory = directory
    this.#now = options.now ?? Date.now
    this.#most = options.most ?? MOST_OPEN
    this.#lifetimes = { ...LIFETIMES, open: options.openFor ?? LIFETIMES.open }
    this.#free = options.free ?? (() => freeBytes(directory))
    this.#records = new EncryptedRecords(directory, key, {
      label: 'file-staging-1',
      parse: (content) => content as StagedUpload,
      failed: (cause) => storageFailed(directory, cause),
    })
  }

  /** Registers an upload under an id that the page makes. The same once more gives the one that is there. */
  create(scope: Scope, id: unknown, file: StagedFile): Promise<UploadStage> {
    const name = recordName(scope, id)
    return this.#alone(name, async () => {
      const known = this.#current(name)
      if (known && canonicalJson(known.file) !== canonicalJson(file)) throw changed()
      if (known) return told(known)
      this.#makeRoom(scope, file.size)
      // Chunks of one that has lapsed are not this one's.
      this.#records.delete(name)
      return told(this.#write(name, { accountId: scope[2], id: String(id), file, chunks: [], expires: 0 }))
    })
  }

  list(scope: Scope): UploadStage[] {
    return this.#uploads(ownerOf(scope))
      .filter(({ accountId }) => accountId === scope[2])
      .map(told)
  }

  has(scope: Scope, id: unknown): boolean {
    return this.#current(recordName(scope, id)) !== undefined
  }

  find(scope: Scope, id: unknown): StagedUpload {
    return this.#found(recordName(scope, id))
  }

  evidence(scope: Scope, id: unknown): StageEvidence {
    const upload = this.find(scope, id)
    return { item: told(upload), chunks: chunksOf(upload) }
  }

  /** Takes the next chunk, or one that is there already: its sender may have missed the answer. */
  append(scope: Scope, id: unknown, offset: number, bytes: Uint8Array): Promise<UploadStage> {
    const name = recordName(scope, id)
    return this.#alone(name, async () => {
      const { file, chunks, saving } = this.#found(name)
      const part = offset / FILE_CHUNK_SIZE
      const digest = hash('sha256', bytes)
      const isNext = part === chunks.length && bytes.length > 0 && bytes.length === chunkSize(file, offset)
      if (saving || !(isNext || chunks[part] === digest)) throw changed()
      this.#checkDisk()
      await this.#records.writePart(name, part, bytes)
      return told(this.#write(name, { ...this.#found(name), chunks: isNext ? [...chunks, digest] : chunks }))
    })
  }

  /** The bytes of a whole upload, chunk by chunk, each proved to be what had come. */
  async *read(scope: Scope, id: unknown): AsyncGenerator<Buffer> {
    const name = recordName(scope, id)
    for (const [part, digest] of this.#whole(name).chunks.entries()) {
      const bytes = await this.#records.readPart(name, part)
      if (hash('sha256', bytes) !== digest) throw storageFailed(this.#directory)
      yield bytes
    }
  }

  /** Makes it a file of its own, in another place. One that was refused can then be saved after all. */
  relocate(scope: Scope, id: unknown, place: Partial<Place>): Promise<UploadStage> {
    const name = recordName(scope, id)
    return this.#alone(name, async () => {
      const { saving, refused, ...upload } = this.#found(name)
      if (saving && saving.phase !== 'rejected') throw changed()
      return told(this.#write(name, { ...upload, file: { ...upload.file, ...place, replacement: undefined } }))
    })
  }

  /**
   * Runs the work that saves a whole upload. There is one at a time: whoever asks meanwhile gets its outcome, and nothing
   * else changes the upload.
   */
  async save(
    scope: Scope,
    id: unknown,
    work: (upload: StagedUpload) => Promise<FileActionResult>,
  ): Promise<FileActionResult> {
    const name = recordName(scope, id)
    const key = keyOf(name)
    // The last chunk may still be on its way to the disk.
    const { save } = await runLimited(key, 1, async () => {
      const save =
        this.#saves.get(key) ?? work(this.#write(name, this.#whole(name))).finally(() => this.#saves.delete(key))
      this.#saves.set(key, save)
      return { save }
    })
    return save
  }

  /** Stores where a save stands before it goes on. */
  note(scope: Scope, id: unknown, step: Pick<StagedUpload, 'sent' | 'saving' | 'refused'>): void {
    const name = recordName(scope, id)
    const { saving } = this.#write(name, { ...this.#found(name), ...step })
    if (saving?.phase === 'saved') this.#records.deleteParts(name)
  }

  /** Gives an upload up. What may have been saved stays until that is known, and longer where the receipt is needed. */
  discard(scope: Scope, id: unknown, kept: StagePhase[] = ['pending']): Promise<void> {
    const name = recordName(scope, id)
    return this.#alone(name, async () => {
      if (kept.includes(told(this.#found(name)).phase)) throw changed()
      this.#records.delete(name)
    })
  }

  /** Deletes what has lapsed. A damaged upload is put aside, and whoever looks after the server learns of it. */
  async prune(): Promise<void> {
    const damaged = await this.#records.pruneAsync(({ expires }) => expires <= this.#now())
    for (const file of damaged) logOncePerMinute(file, `A staged upload cannot be read and was set aside as ${file}`)
  }

  /** One change at a time, and none while the upload is being saved. */
  #alone<Result>(name: RecordName, work: () => Promise<Result>): Promise<Result> {
    const key = keyOf(name)
    return runLimited(key, 1, async () => {
      if (this.#saves.has(key))
        throw new Failure(409, 'FILE_TRANSFER_BUSY', 'This upload is being saved. Wait for its result.')
      return work()
    })
  }

  #current(name: RecordName): StagedUpload | undefined {
    const upload = this.#records.read(name)?.content
    return upload && upload.expires > this.#now() ? upload : undefined
  }

  #found(name: RecordName): StagedUpload {
    const upload = this.#current(name)
    if (upload) return upload
    throw new Failure(404, 'FILE_STAGE_EXPIRED', 'This saved upload is no longer available.')
  }

  #whole(name: RecordName): StagedUpload {
    const upload = this.#found(name)
    if (isComplete(upload)) return upload
    throw new Failure(409, 'FILE_STAGE_CHANGED', 'Finish uploading this file before saving it.')
  }

  #write(name: RecordName, upload: StagedUpload): StagedUpload {
    const { phase } = upload.saving ?? {}
    const lifetime = phase === 'saved' || phase === 'pending' ? this.#lifetimes[phase] : this.#lifetimes.open
    const written = { ...upload, expires: this.#now() + lifetime }
    this.#records.write(name, written)
    return written
  }

  #uploads(owner: readonly string[]): StagedUpload[] {
    const { records } = this.#records.list(owner)
    return records.map(({ content }) => content).filter(({ expires }) => expires > this.#now())
  }

  #checkDisk(wanted = 0): void {
    const free = this.#free()
    if (free < Math.max(LEAST_FREE, wanted)) throw noRoom(this.#directory, free)
  }

  /** Everybody has a limit of their own, and leaves at least half of the disk's free space to the others. */
  #makeRoom(scope: Scope, size: number): void {
    const [sessionUrl, username] = scope
    const uploads = this.#uploads(ownerOf(scope))
    const open = uploads.filter(({ saving }) => saving?.phase !== 'saved')
    const declared = open.reduce((sum, { file }) => sum + file.size, size)
    const received = open.reduce((sum, upload) => sum + receivedBytes(upload), 0)
    // Whoever has nothing to finish or to discard cannot help it.
    if (open.length === 0) this.#checkDisk(2 * size)
    if (open.length >= this.#most || declared > Math.min(MOST_BYTES, (this.#free() + received) / 2)) throw full()
    const receipts = uploads.filter(({ saving }) => saving?.phase === 'saved').sort((a, b) => b.expires - a.expires)
    for (const { accountId, id } of receipts.slice(MOST_RECEIPTS))
      this.#records.delete(recordName([sessionUrl, username, accountId], id))
  }
}

function told(upload: StagedUpload): UploadStage {
  const { id, file, expires, sent, saving, refused } = upload
  return {
    ...file,
    id,
    received: receivedBytes(upload),
    expires,
    chunkSize: FILE_CHUNK_SIZE,
    complete: isComplete(upload),
    phase: saving?.phase ?? (sent ? 'preparing' : 'receiving'),
    ...(saving?.phase === 'saved' && { result: saving.result }),
    ...(!saving && refused && { error: refused }),
    ...(saving?.phase === 'rejected' && { error: saving.error }),
  }
}

/** The length of the chunk that begins there. */
export function chunkSize({ size }: StagedFile, offset: number): number {
  return Math.min(FILE_CHUNK_SIZE, size - offset)
}

export function receivedBytes({ file, chunks }: StagedUpload): number {
  return Math.min(chunks.length * FILE_CHUNK_SIZE, file.size)
}

function isComplete(upload: StagedUpload): boolean {
  return receivedBytes(upload) === upload.file.size
}

function chunksOf({ file, chunks }: StagedUpload): StagedChunk[] {
  return chunks.map((hash, part) => {
    const offset = part * FILE_CHUNK_SIZE
    return { offset, size: chunkSize(file, offset), hash }
  })
}

function recordName(scope: Scope, id: unknown): RecordName {
  return uploadName(scope, id, () => new Failure(400, 'INVALID_FILE_STAGE', 'Choose the file and destination again.'))
}

function keyOf(name: RecordName): string {
  return JSON.stringify(['staged', name.owner, name.id])
}

function changed(): Failure {
  return new Failure(409, 'FILE_STAGE_CHANGED', 'This upload changed. Refresh its progress before continuing.')
}

function full(): Failure {
  return new Failure(
    429,
    'FILE_STAGE_LIMIT',
    'Upload recovery storage is full. Finish or discard pending uploads first.',
  )
}

function noRoom(directory: string, free: number): Failure {
  const words = 'This Tavro server has no room for this upload now. Try again later.'
  const failure = new Failure(503, 'FILE_STAGE_STORAGE', words)
  failure.logMessage = `An upload was refused, as only ${Math.floor(free / 1024 ** 2)} MB are free on the disk of ${directory}.`
  return failure
}

function storageFailed(directory: string, cause?: unknown): Failure {
  const words = 'Upload recovery storage is unavailable. No further bytes were confirmed.'
  const failure = new Failure(503, 'FILE_STAGE_STORAGE', words)
  const { syscall, code } = (cause ?? {}) as NodeJS.ErrnoException
  failure.logMessage = `An upload cannot be kept or read in ${directory}: ${syscall && code ? code : 'a file there is damaged'}.`
  return failure
}
