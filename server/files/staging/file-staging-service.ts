import { Readable } from 'node:stream'
import {
  FILE_CHUNK_SIZE,
  type Refusal,
  type StagedFile,
  type StageEvidence,
  type UploadStage,
} from '../../../shared/files/file-uploads.ts'
import type { FileActionResult } from '../../../shared/files/files.ts'
import { isWholeNumber } from '../../../shared/lib/json.ts'
import { exactRecord, isAnything, nullable, optional, record } from '../../../shared/lib/record.ts'
import { isId } from '../../jmap/ids.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision, revisionOf } from '../../lib/revision.ts'
import type { Scope } from '../../vault/scope-files.ts'
import type { FileChange, PreparedFileWrite, UploadedFile } from '../file-change.ts'
import type { FileNode } from '../file-node.ts'
import type { FilesJmap } from '../files-jmap.ts'
import { FileWriter } from '../writing/file-writer.ts'
import { checkedName, checkPlace } from '../writing/places.ts'
import { checkUpload, uploadFile } from '../writing/uploads.ts'
import { chunkSize, type FileStaging, receivedBytes, type StagedUpload } from './file-staging.ts'

/** What lies in no folder is kept by mail servers for an hour. */
const SENT_LIFETIME = 30 * 60_000
/** Chunks may follow one another faster than a mail server likes to be asked. */
const CHECK_LIFETIME = 15_000
/** What mail servers may say where they no longer have the bytes that were sent. */
const UNKNOWN_BYTES = ['INVALID_FILE_ACTION', 'FILE_REJECTED', 'FILE_PERMISSION']

const isStagedFile = exactRecord<{ [Field in keyof StagedFile]: unknown }>({
  name: isAnything,
  mediaType: isAnything,
  size: isWholeNumber,
  parentId: nullable(isId),
  lastModified: isWholeNumber,
  replacement: optional(record<NonNullable<StagedFile['replacement']>>({ id: isId, revision: isRevision })),
})

const checkedOf = perSignIn(() => new ExpiringCache<true>({ lifetimeMs: CHECK_LIFETIME }))

export interface PublishOptions {
  /** Waits for the place of a transfer; only asked when bytes have to be sent. */
  begin?: () => Promise<{ end(): void }>
  /** Called right before the file is written, each time; throws to keep it from that. */
  beforeWrite?: () => Promise<void>
  /** Gets the file as it was when its bytes were proved to be there. */
  confirmed?: (node: FileNode) => void
}

/**
 * Uploads files in chunks that outlast a lost line, a closed page and a restart, and then saves each with exactly one
 * write: `create`, `append` until all is there, `publish`. Whatever is repeated finds what was done.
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

  /** Whatever can be refused is refused here, before the first byte. */
  async create(id: unknown, given: unknown): Promise<UploadStage> {
    if (!isStagedFile(given)) throw new Failure(400, 'INVALID_FILE_STAGE', 'Choose the file and destination again.')
    const file = { ...given, name: checkedName(this.#files, given.name) } as StagedFile
    // One that is there already may have taken its own name.
    if (!this.#staging.has(this.scope, id)) await this.#check(file)
    return this.#staging.create(this.scope, id, file)
  }

  /** `receive` is asked for the bytes once it is clear how many there have to be. */
  async append(id: unknown, offset: number, receive: (size: number) => Promise<Uint8Array>): Promise<UploadStage> {
    const upload = this.#staging.find(this.scope, id)
    const { file } = upload
    if (!isWholeNumber(offset)) throw new Failure(400, 'INVALID_FILE_STAGE', 'Refresh this upload before continuing.')
    const size = chunkSize(file, offset)
    if (offset > receivedBytes(upload) || offset % FILE_CHUNK_SIZE > 0 || size <= 0)
      throw new Failure(409, 'FILE_STAGE_CHANGED', 'Refresh this upload before continuing.')
    await this.#checkNowAndThen(file)
    return this.#staging.append(this.scope, id, offset, await receive(size))
  }

  /**
   * Gives the file another name until it is being saved, since somebody may have taken its own. Where the file that it
   * was to replace is no longer the same, it is saved beside that.
   */
  async rename(id: unknown, given: unknown): Promise<UploadStage> {
    const { file } = this.#staging.find(this.scope, id)
    const name = checkedName(this.#files, given)
    await this.#check({ ...file, name, replacement: undefined })
    return this.#staging.relocate(this.scope, id, { name })
  }

  /** Saves the file. It goes on when nobody waits any more, so that a long one is done some time. */
  publish(id: unknown, options: PublishOptions = {}): Promise<FileActionResult> {
    return this.#staging.save(this.scope, id, async (upload) => {
      const { saving } = upload
      if (saving?.phase === 'saved') return { ...saving.result, unchanged: true }
      if (saving?.phase === 'rejected') {
        const { status, code, message } = saving.error
        throw new Failure(status, code, message)
      }
      const result =
        (saving && (await this.#recovered(id, saving.write, options))) ?? (await this.#save(upload, options))
      try {
        this.#note(id, { saving: { phase: 'saved', result } })
      } catch {
        throw uncertain()
      }
      return result
    })
  }

  /** Works also for somebody who may no longer write there. */
  async discard(id: unknown): Promise<{ discarded: true }> {
    await this.#staging.discard(this.scope, id)
    return { discarded: true }
  }

  async #check(file: StagedFile): Promise<void> {
    checkUpload(this.#files, file)
    await checkPlace(this.#files, file, file.replacement)
    this.#checked.set(this.#keyOf(file), true)
  }

  async #checkNowAndThen(file: StagedFile): Promise<void> {
    if (!this.#checked.get(this.#keyOf(file))) await this.#check(file)
  }

  get #checked(): ExpiringCache<true> {
    return checkedOf(this.#files.connection.session)
  }

  #keyOf(file: StagedFile): string {
    return revisionOf([this.scope, file])
  }

  #note(id: unknown, step: Pick<StagedUpload, 'sent' | 'saving' | 'refused'>): void {
    this.#staging.note(this.scope, id, step)
  }

  /** What an earlier write with a lost answer has done; nothing when it certainly did not happen. */
  async #recovered(
    id: unknown,
    write: PreparedFileWrite,
    { confirmed }: PublishOptions,
  ): Promise<FileActionResult | undefined> {
    try {
      const result = await new FileWriter(this.#files, { confirmed }).recover(write)
      if (!result) this.#note(id, { saving: undefined })
      return result
    } catch (error) {
      if (!(error instanceof Failure)) throw error
      const { status, code } = error
      if (status === 401 || status === 429) throw error
      if (code !== 'FILES_CHANGED') throw uncertain()
      // Written or not: it must not be done twice.
      this.#note(id, { saving: { phase: 'rejected', error: refusalOf(error) } })
      throw error
    }
  }

  async #save(upload: StagedUpload, { begin, beforeWrite, confirmed }: PublishOptions): Promise<FileActionResult> {
    const { id, file } = upload
    await this.#checkNowAndThen(file)
    const content = await this.#sent(upload, begin)
    const notePending = (write: PreparedFileWrite) => this.#note(id, { saving: { phase: 'pending', write } })
    const writer = new FileWriter(this.#files, {
      prepared: async (write) => {
        await beforeWrite?.()
        notePending(write)
      },
      created: notePending,
      confirmed,
    })
    try {
      return await writer.save(changeTo(file, content))
    } catch (error) {
      if (error instanceof Failure && error.status === 401) throw error
      if (error instanceof Failure && error.code === uncertain().code) throw uncertain()
      // Nothing was written, and the bytes are still there for another try; perhaps only here.
      const isForgotten = error instanceof Failure && UNKNOWN_BYTES.includes(error.code)
      const refused = error instanceof Failure && error.status !== 429 ? refusalOf(error) : undefined
      this.#note(id, { saving: undefined, refused, ...(isForgotten && { sent: undefined }) })
      throw error
    }
  }

  /** The mail server counts the bytes that it gets, so those that it still has are not sent again. */
  async #sent({ id, file, sent }: StagedUpload, begin?: PublishOptions['begin']): Promise<UploadedFile> {
    if (sent && Date.now() - sent.at < SENT_LIFETIME) return sent.content
    const transfer = await begin?.()
    const bytes = Readable.from(this.#staging.read(this.scope, id))
    try {
      const content = await uploadFile(this.#files, { ...file, content: bytes })
      this.#note(id, { sent: { content, at: Date.now() } })
      return content
    } finally {
      bytes.destroy()
      transfer?.end()
    }
  }
}

function changeTo({ name, parentId, replacement, lastModified }: StagedFile, sent: UploadedFile): FileChange {
  const isDated = lastModified > 0 && lastModified <= Date.now()
  const modified = isDated ? new Date(lastModified).toISOString().replace(/\.\d+/, '') : undefined
  const place = { name, parentId, content: { ...sent, modified } }
  return replacement ? { kind: 'replace', ...replacement, ...place } : { kind: 'upload', ...place }
}

function refusalOf({ status, code, message }: Failure): Refusal {
  return { status, code, message }
}

function uncertain(): Failure {
  return new Failure(
    409,
    'FILE_SAVE_UNCERTAIN',
    'The save could not be confirmed. Retry this upload to check its result.',
  )
}
