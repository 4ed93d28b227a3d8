import { Readable } from 'node:stream'
import {
  FILE_CHUNK_SIZE,
  type StagedFile,
  type StageEvidence,
  type UploadError,
  type UploadStage,
} from '../../../shared/files/file-uploads.ts'
import type { FileActionResult } from '../../../shared/files/files.ts'
import { isWholeNumber } from '../../../shared/lib/json.ts'
import { exactRecord, isAnything, nullable, optional, record } from '../../../shared/lib/record.ts'
import { isId } from '../../jmap/ids.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision, revisionOf } from '../../lib/revision.ts'
import type { Scope } from '../../vault/scope-files.ts'
import type { FileChange, PreparedFileWrite, UploadedFile } from '../file-change.ts'
import type { FileNode } from '../file-node.ts'
import type { FilesJmap } from '../files-jmap.ts'
import { checkPlace, parseAllowedName } from '../writing/destinations.ts'
import { FileWriter } from '../writing/file-writer.ts'
import { checkUpload, uploadFile } from '../writing/uploads.ts'
import { chunkSize, type FileStaging, receivedBytes, type StagedUpload } from './file-staging.ts'

/** Mail servers delete uploaded contents after an hour unless they are saved in a folder. */
const SENT_LIFETIME_MS = 30 * 60_000
/** Chunks may arrive so quickly that a check for each of them would exceed the rate limit. */
const CHECK_LIFETIME_MS = 15_000
/** The codes of failures that may mean that the mail server has deleted the uploaded contents. */
const CONTENT_LOST_CODES = ['INVALID_FILE_ACTION', 'FILE_REJECTED', 'FILE_PERMISSION']

const isStagedFile = exactRecord<{ [Field in keyof StagedFile]: unknown }>({
  name: isAnything,
  mediaType: isAnything,
  size: isWholeNumber,
  parentId: nullable(isId),
  lastModified: isWholeNumber,
  replacement: optional(record<NonNullable<StagedFile['replacement']>>({ id: isId, revision: isRevision })),
})

const recentChecks = perSignIn(() => new ExpiringCache<true>({ lifetimeMs: CHECK_LIFETIME_MS }))

export interface PublishOptions {
  /** Waits until another transfer may start. Only called if the contents have to be sent to the mail server. */
  begin?: () => Promise<{ end(): void }>
  /** Called before each attempt to write the file. Throws to prevent it. */
  beforeWrite?: () => Promise<void>
  /** Called with the saved file, once its contents were checked. */
  onConfirmed?: (node: FileNode) => void
}

/**
 * Uploads files in chunks, so that an upload can be resumed after a lost connection, a closed page or a restart:
 * `create`, `append` for each chunk, then `publish`. The file is written exactly once. Each request can be repeated,
 * and then returns the result of the first one.
 */
export class FileStagingService {
  readonly #files: FilesJmap
  readonly #staging: FileStaging
  readonly scope: Scope

  constructor(files: FilesJmap, staging: FileStaging) {
    const { server, session } = files.connection
    this.#files = files
    this.#staging = staging
    this.scope = [server.sessionUrl, session.username, files.account.id]
  }

  list(): UploadStage[] {
    return this.#staging.list(this.scope)
  }

  evidence(id: unknown): StageEvidence {
    return this.#staging.evidence(this.scope, id)
  }

  /** Checks everything that could prevent the upload before the first chunk is sent. */
  async create(id: unknown, input: unknown): Promise<UploadStage> {
    if (!isStagedFile(input)) throw new Failure(400, 'INVALID_FILE_STAGE', 'Choose the file and destination again.')
    const file = { ...input, name: parseAllowedName(this.#files, input.name) } as StagedFile
    // If the upload exists, the file may already be saved. Then its name is in use, but by the file itself.
    if (!this.#staging.has(this.scope, id)) await this.#check(file)
    return this.#staging.create(this.scope, id, file)
  }

  /** Calls `receive` with the size that the chunk must have. */
  async append(id: unknown, offset: number, receive: (size: number) => Promise<Uint8Array>): Promise<UploadStage> {
    const upload = this.#staging.find(this.scope, id)
    const { file } = upload
    if (!isWholeNumber(offset)) throw new Failure(400, 'INVALID_FILE_STAGE', 'Refresh this upload before continuing.')
    const size = chunkSize(file, offset)
    if (offset > receivedBytes(upload) || offset % FILE_CHUNK_SIZE > 0 || size <= 0)
      throw new Failure(409, 'FILE_STAGE_CHANGED', 'Refresh this upload before continuing.')
    await this.#checkRegularly(file)
    return this.#staging.append(this.scope, id, offset, await receive(size))
  }

  /**
   * Renames the file before it is saved, for example because somebody else has used the name in the meantime. If it was
   * meant to replace a file that has changed, it is saved as a new file.
   */
  async rename(id: unknown, newName: unknown): Promise<UploadStage> {
    const { file } = this.#staging.find(this.scope, id)
    const name = parseAllowedName(this.#files, newName)
    await this.#check({ ...file, name, replacement: undefined })
    return this.#staging.relocate(this.scope, id, { name })
  }

  /** Saves the file. Continues if the client disconnects. Otherwise, a large file might never be saved. */
  publish(id: unknown, options: PublishOptions = {}): Promise<FileActionResult> {
    return this.#staging.save(this.scope, id, async (upload) => {
      const { saving } = upload
      if (saving?.phase === 'saved') return { ...saving.result, unchanged: true }
      if (saving?.phase === 'rejected') {
        const { status, code, message } = saving.error
        throw new Failure(status, code, message)
      }
      const result = (saving && (await this.#recover(id, saving.write, options))) ?? (await this.#save(upload, options))
      try {
        this.#saveStep(id, { saving: { phase: 'saved', result } })
      } catch {
        throw saveUncertain()
      }
      return result
    })
  }

  /** Also allowed if the user may no longer write to the destination. */
  async discard(id: unknown): Promise<{ discarded: true }> {
    await this.#staging.discard(this.scope, id)
    return { discarded: true }
  }

  async #check(file: StagedFile): Promise<void> {
    checkUpload(this.#files, file)
    await checkPlace(this.#files, file, file.replacement)
    this.#recentChecks.set(this.#checkKey(file), true)
  }

  async #checkRegularly(file: StagedFile): Promise<void> {
    if (!this.#recentChecks.get(this.#checkKey(file))) await this.#check(file)
  }

  get #recentChecks(): ExpiringCache<true> {
    return recentChecks(this.#files.connection.session)
  }

  #checkKey(file: StagedFile): string {
    return revisionOf([this.scope, file])
  }

  #saveStep(id: unknown, step: Pick<StagedUpload, 'sent' | 'saving' | 'refused'>): void {
    this.#staging.saveStep(this.scope, id, step)
  }

  /** Returns the result of an earlier write whose response was lost, or undefined if it certainly didn't succeed. */
  async #recover(
    id: unknown,
    write: PreparedFileWrite,
    { onConfirmed }: PublishOptions,
  ): Promise<FileActionResult | undefined> {
    try {
      const result = await new FileWriter(this.#files, { onConfirmed }).recover(write)
      if (!result) this.#saveStep(id, { saving: undefined })
      return result
    } catch (error) {
      if (!(error instanceof Failure)) throw error
      const { status, code } = error
      if (status === 401 || status === 429) throw error
      if (code !== 'FILES_CHANGED') throw saveUncertain()
      // The file may have been written and then changed, so it must not be written again.
      this.#saveStep(id, { saving: { phase: 'rejected', error: toUploadError(error) } })
      throw error
    }
  }

  async #save(upload: StagedUpload, { begin, beforeWrite, onConfirmed }: PublishOptions): Promise<FileActionResult> {
    const { id, file } = upload
    await this.#checkRegularly(file)
    const content = await this.#sendContent(upload, begin)
    const savePending = (write: PreparedFileWrite) => this.#saveStep(id, { saving: { phase: 'pending', write } })
    const writer = new FileWriter(this.#files, {
      onPrepared: async (write) => {
        await beforeWrite?.()
        savePending(write)
      },
      onCreated: savePending,
      onConfirmed,
    })
    try {
      return await writer.save(toFileChange(file, content))
    } catch (error) {
      if (error instanceof Failure && error.status === 401) throw error
      if (error instanceof Failure && error.code === saveUncertain().code) throw saveUncertain()
      // Nothing was written. The contents are still stored here, but maybe no longer on the mail server.
      const isContentLost = error instanceof Failure && CONTENT_LOST_CODES.includes(error.code)
      const uploadError = error instanceof Failure && error.status !== 429 ? toUploadError(error) : undefined
      this.#saveStep(id, { saving: undefined, refused: uploadError, ...(isContentLost && { sent: undefined }) })
      throw error
    }
  }

  /**
   * Sends the contents to the mail server, unless it still has them, since it may limit how much can be uploaded per
   * hour.
   */
  async #sendContent({ id, file, sent }: StagedUpload, begin?: PublishOptions['begin']): Promise<UploadedFile> {
    if (sent && Date.now() - sent.at < SENT_LIFETIME_MS) return sent.content
    const transfer = await begin?.()
    const bytes = Readable.from(this.#staging.read(this.scope, id))
    try {
      const content = await uploadFile(this.#files, { ...file, content: bytes })
      this.#saveStep(id, { sent: { content, at: Date.now() } })
      return content
    } finally {
      bytes.destroy()
      transfer?.end()
    }
  }
}

function toFileChange({ name, parentId, replacement, lastModified }: StagedFile, sent: UploadedFile): FileChange {
  const hasValidDate = lastModified > 0 && lastModified <= Date.now()
  const modified = hasValidDate ? new Date(lastModified).toISOString().replace(/\.\d+/, '') : undefined
  const place = { name, parentId, content: { ...sent, modified } }
  return replacement ? { kind: 'replace', ...replacement, ...place } : { kind: 'upload', ...place }
}

function toUploadError({ status, code, message }: Failure): UploadError {
  return { status, code, message }
}

function saveUncertain(): Failure {
  return new Failure(
    409,
    'FILE_SAVE_UNCERTAIN',
    'The save could not be confirmed. Retry this upload to check its result.',
  )
}
