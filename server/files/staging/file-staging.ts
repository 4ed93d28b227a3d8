import { hash } from 'node:crypto'
import {
  FILE_CHUNK_SIZE,
  type StagedChunk,
  type StagedFile,
  type StageEvidence,
  type StagePhase,
  type UploadError,
  type UploadStage,
} from '../../../shared/files/file-uploads.ts'
import type { FileActionResult } from '../../../shared/files/files.ts'
import { runLimited } from '../../lib/concurrency.ts'
import { Failure } from '../../lib/failure.ts'
import { freeBytes } from '../../lib/free-bytes.ts'
import { logOncePerMinute } from '../../lib/log.ts'
import { canonicalJson } from '../../lib/revision.ts'
import { EncryptedRecords, type RecordName } from '../../vault/encrypted-records.ts'
import type { Scope } from '../../vault/scope-files.ts'
import type { Place, PreparedFileWrite, UploadedFile } from '../file-change.ts'
import { recordOwner, uploadRecordName } from '../upload-record-name.ts'

const DAY_MS = 24 * 60 * 60_000
/**
 * Counted from the last change to an upload. If the outcome of a save is unknown, the upload is kept for long, so that
 * a retry finds the result and doesn't save the file again.
 */
const LIFETIMES_MS = { unfinished: DAY_MS, saved: 7 * DAY_MS, pending: 30 * DAY_MS }
/** Per user, in all accounts together. */
const MAX_UNFINISHED = 100
const MAX_TOTAL_BYTES = 10 * 1024 ** 3
const MAX_RECEIPTS = 200
/** Reserved for everything else that the server stores. */
const MIN_FREE_BYTES = 256 * 1024 ** 2

/** The state of the write that saves the file in its folder. */
export type Saving =
  | { phase: 'pending'; write: PreparedFileWrite }
  | { phase: 'saved'; result: FileActionResult }
  | { phase: 'rejected'; error: UploadError }

export interface StagedUpload {
  accountId: string
  id: string
  file: StagedFile
  /** The SHA-256 hash of each stored chunk. */
  chunks: string[]
  expires: number
  /** The complete contents, once the mail server has received them. */
  sent?: { content: UploadedFile; at: number }
  saving?: Saving
  /** Why the last attempt to save the file failed. Another one may succeed. */
  refused?: UploadError
}

interface FileStagingOptions {
  now?: () => number
  /** The maximum number of unfinished uploads per user. */
  maxUnfinished?: number
  /** How long unfinished uploads are kept if nobody continues them. */
  unfinishedLifetimeMs?: number
  /** Returns the free space on the disk. */
  getFreeBytes?: () => number
}

/**
 * Stores the contents of uploads, encrypted and in chunks of `FILE_CHUNK_SIZE`, until the mail server has them. So an
 * upload can be resumed after an interruption or a restart. `create` registers an upload, `append` adds its next chunk,
 * `read` returns the contents, and `save` runs the write for which they are needed. `saveStep` stores the progress of
 * that write, so that its result can be found later. Once a file is saved, only a small receipt remains.
 * `FileStagingService` combines all this for one account.
 *
 * Each directory is a separate store with its own limits. For other kinds of uploads, open one with another key.
 */
export class FileStaging {
  readonly #directory: string
  readonly #records: EncryptedRecords<StagedUpload>
  readonly #now: () => number
  readonly #maxUnfinished: number
  readonly #lifetimesMs: typeof LIFETIMES_MS
  readonly #getFreeBytes: () => number
  readonly #saves = new Map<string, Promise<FileActionResult>>()

  constructor(directory: string, key: Buffer, options: FileStagingOptions = {}) {
    this.#directory = directory
    this.#now = options.now ?? Date.now
    this.#maxUnfinished = options.maxUnfinished ?? MAX_UNFINISHED
    this.#lifetimesMs = { ...LIFETIMES_MS, unfinished: options.unfinishedLifetimeMs ?? LIFETIMES_MS.unfinished }
    this.#getFreeBytes = options.getFreeBytes ?? (() => freeBytes(directory))
    this.#records = new EncryptedRecords(directory, key, {
      label: 'file-staging-1',
      parse: (content) => content as StagedUpload,
      failed: (cause) => storageFailed(directory, cause),
    })
  }

  /** Registers an upload with an id that the page has generated. A repeated request returns the existing upload. */
  create(scope: Scope, id: unknown, file: StagedFile): Promise<UploadStage> {
    const name = recordName(scope, id)
    return this.#runExclusively(name, async () => {
      const existing = this.#find(name)
      if (existing && canonicalJson(existing.file) !== canonicalJson(file)) throw changed()
      if (existing) return toUploadStage(existing)
      this.#checkLimits(scope, file.size)
      // There may be chunks of an expired upload with the same id.
      this.#records.delete(name)
      return toUploadStage(this.#write(name, { accountId: scope[2], id: String(id), file, chunks: [], expires: 0 }))
    })
  }

  list(scope: Scope): UploadStage[] {
    return this.#uploads(recordOwner(scope))
      .filter(({ accountId }) => accountId === scope[2])
      .map(toUploadStage)
  }

  has(scope: Scope, id: unknown): boolean {
    return this.#find(recordName(scope, id)) !== undefined
  }

  find(scope: Scope, id: unknown): StagedUpload {
    return this.#get(recordName(scope, id))
  }

  evidence(scope: Scope, id: unknown): StageEvidence {
    const upload = this.find(scope, id)
    return { item: toUploadStage(upload), chunks: chunksOf(upload) }
  }

  /** Adds the next chunk. Also accepts an existing one, since the client may not have received the response. */
  append(scope: Scope, id: unknown, offset: number, bytes: Uint8Array): Promise<UploadStage> {
    const name = recordName(scope, id)
    return this.#runExclusively(name, async () => {
      const { file, chunks, saving } = this.#get(name)
      const part = offset / FILE_CHUNK_SIZE
      const digest = hash('sha256', bytes)
      const isNext = part === chunks.length && bytes.length > 0 && bytes.length === chunkSize(file, offset)
      if (saving || !(isNext || chunks[part] === digest)) throw changed()
      this.#checkFreeSpace()
      await this.#records.writePart(name, part, bytes)
      return toUploadStage(this.#write(name, { ...this.#get(name), chunks: isNext ? [...chunks, digest] : chunks }))
    })
  }

  /** Returns the contents of a complete upload, after checking the hash of each chunk. */
  async *read(scope: Scope, id: unknown): AsyncGenerator<Buffer> {
    const name = recordName(scope, id)
    for (const [part, digest] of this.#getComplete(name).chunks.entries()) {
      const bytes = await this.#records.readPart(name, part)
      if (hash('sha256', bytes) !== digest) throw storageFailed(this.#directory)
      yield bytes
    }
  }

  /**
   * Changes the name or folder, and saves a new file instead of replacing one. A rejected upload can then be saved
   * after all.
   */
  relocate(scope: Scope, id: unknown, place: Partial<Place>): Promise<UploadStage> {
    const name = recordName(scope, id)
    return this.#runExclusively(name, async () => {
      const { saving, refused, ...upload } = this.#get(name)
      if (saving && saving.phase !== 'rejected') throw changed()
      return toUploadStage(this.#write(name, { ...upload, file: { ...upload.file, ...place, replacement: undefined } }))
    })
  }

  /**
   * Runs the write that saves a complete upload. If it is already running, its result is returned. Meanwhile, the
   * upload can't be changed.
   */
  async save(
    scope: Scope,
    id: unknown,
    write: (upload: StagedUpload) => Promise<FileActionResult>,
  ): Promise<FileActionResult> {
    const name = recordName(scope, id)
    const key = lockKey(name)
    // The last chunk may still be being written to the disk.
    const { save } = await runLimited(key, 1, async () => {
      const save =
        this.#saves.get(key) ?? write(this.#write(name, this.#getComplete(name))).finally(() => this.#saves.delete(key))
      this.#saves.set(key, save)
      return { save }
    })
    return save
  }

  /** Stores the progress of a save before its next step. */
  saveStep(scope: Scope, id: unknown, step: Pick<StagedUpload, 'sent' | 'saving' | 'refused'>): void {
    const name = recordName(scope, id)
    const { saving } = this.#write(name, { ...this.#get(name), ...step })
    if (saving?.phase === 'saved') this.#records.deleteParts(name)
  }

  /**
   * Deletes an upload. It is kept while the file may have been saved, and in other phases if the caller needs the
   * receipt.
   */
  discard(scope: Scope, id: unknown, keptPhases: StagePhase[] = ['pending']): Promise<void> {
    const name = recordName(scope, id)
    return this.#runExclusively(name, async () => {
      if (keptPhases.includes(toUploadStage(this.#get(name)).phase)) throw changed()
      this.#records.delete(name)
    })
  }

  /** Deletes expired uploads. Damaged ones are renamed and logged. */
  async prune(): Promise<void> {
    const damaged = await this.#records.pruneAsync(({ expires }) => expires <= this.#now())
    for (const file of damaged) logOncePerMinute(file, `An upload is damaged. Its file was renamed to ${file}.`)
  }

  /** Runs one change to an upload at a time, and none while it is being saved. */
  #runExclusively<Result>(name: RecordName, task: () => Promise<Result>): Promise<Result> {
    const key = lockKey(name)
    return runLimited(key, 1, async () => {
      if (this.#saves.has(key))
        throw new Failure(409, 'FILE_TRANSFER_BUSY', 'This upload is being saved. Wait for its result.')
      return task()
    })
  }

  #find(name: RecordName): StagedUpload | undefined {
    const upload = this.#records.read(name)?.content
    return upload && upload.expires > this.#now() ? upload : undefined
  }

  #get(name: RecordName): StagedUpload {
    const upload = this.#find(name)
    if (upload) return upload
    throw new Failure(404, 'FILE_STAGE_EXPIRED', 'This saved upload is no longer available.')
  }

  #getComplete(name: RecordName): StagedUpload {
    const upload = this.#get(name)
    if (isComplete(upload)) return upload
    throw new Failure(409, 'FILE_STAGE_CHANGED', 'Finish uploading this file before saving it.')
  }

  #write(name: RecordName, upload: StagedUpload): StagedUpload {
    const { phase } = upload.saving ?? {}
    const lifetime = phase === 'saved' || phase === 'pending' ? this.#lifetimesMs[phase] : this.#lifetimesMs.unfinished
    const written = { ...upload, expires: this.#now() + lifetime }
    this.#records.write(name, written)
    return written
  }

  #uploads(owner: readonly string[]): StagedUpload[] {
    const { records } = this.#records.list(owner)
    return records.map(({ content }) => content).filter(({ expires }) => expires > this.#now())
  }

  #checkFreeSpace(required = 0): void {
    const free = this.#getFreeBytes()
    if (free < Math.max(MIN_FREE_BYTES, required)) throw diskFull(this.#directory, free)
  }

  /** Each user has a limit, and leaves at least half of the free disk space to others. */
  #checkLimits(scope: Scope, size: number): void {
    const [sessionUrl, username] = scope
    const uploads = this.#uploads(recordOwner(scope))
    const unfinished = uploads.filter(({ saving }) => saving?.phase !== 'saved')
    const totalSize = unfinished.reduce((sum, { file }) => sum + file.size, size)
    const received = unfinished.reduce((sum, upload) => sum + receivedBytes(upload), 0)
    // Otherwise users without other uploads would be told to finish them.
    if (unfinished.length === 0) this.#checkFreeSpace(2 * size)
    if (
      unfinished.length >= this.#maxUnfinished ||
      totalSize > Math.min(MAX_TOTAL_BYTES, (this.#getFreeBytes() + received) / 2)
    )
      throw full()
    const receipts = uploads.filter(({ saving }) => saving?.phase === 'saved').sort((a, b) => b.expires - a.expires)
    for (const { accountId, id } of receipts.slice(MAX_RECEIPTS))
      this.#records.delete(recordName([sessionUrl, username, accountId], id))
  }
}

function toUploadStage(upload: StagedUpload): UploadStage {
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

/** The size of the chunk at an offset. */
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
  return uploadRecordName(
    scope,
    id,
    () => new Failure(400, 'INVALID_FILE_STAGE', 'Choose the file and destination again.'),
  )
}

function lockKey(name: RecordName): string {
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

function diskFull(directory: string, free: number): Failure {
  const message = 'The Tavro server does not have enough free disk space for this upload. Try again later.'
  const failure = new Failure(503, 'FILE_STAGE_STORAGE', message)
  failure.logMessage = `An upload was rejected, since the disk with ${directory} has only ${Math.floor(free / 1024 ** 2)} MB of free space.`
  return failure
}

function storageFailed(directory: string, cause?: unknown): Failure {
  const message = 'Upload recovery storage is unavailable. No further bytes were confirmed.'
  const failure = new Failure(503, 'FILE_STAGE_STORAGE', message)
  const { syscall, code } = (cause ?? {}) as NodeJS.ErrnoException
  failure.logMessage = `An upload in ${directory} could not be written or read: ${syscall && code ? code : 'a file is damaged'}.`
  return failure
}
