import { Readable } from 'node:stream'
import type { UploadStage } from '../../../shared/file-uploads.ts'
import type { FilesJmap } from '../../files/files-jmap.ts'
import type { FileStaging } from '../../files/staging/file-staging.ts'
import { FileStagingService } from '../../files/staging/file-staging-service.ts'
import { type FileAddress, keyOf, OfficeConflict } from '../../files/turns/document-locks.ts'
import { FileWriter } from '../../files/writing/file-writer.ts'
import { uploadFile } from '../../files/writing/uploads.ts'
import type { JmapDiscovery } from '../../jmap/discovery.ts'
import { Failure } from '../../jmap/failure.ts'
import type { SignInSession } from '../../session-types.ts'
import type { Scope } from '../../vault/scope-files.ts'
import { type OfficeDocuments, readDocument } from '../documents.ts'
import { planOfficeRelative } from '../save-as/relative-plan.ts'

const FIRST_PAUSE = 60_000
/** Each try may count against what the mail server takes in an hour. */
const LONGEST_PAUSE = 2 * 60 * 60_000
/** Longer than a timer can wait is no pause. */
const DAY = 24 * 60 * 60_000

/** What an editor has saved of a document, as it lies here. */
export interface StoredSave {
  session: SignInSession
  address: FileAddress
  scope: Scope
  stageId: string
}

interface LateSave extends StoredSave {
  pause: number
  timer?: NodeJS.Timeout
}

/**
 * What editors have saved while the mail server took nothing more, as after too many uploads in an hour. It arrives later,
 * also when the document is closed by then, and after a restart as soon as its writer is back.
 */
export class LateSaves {
  readonly #documents: OfficeDocuments
  readonly #staging: FileStaging
  /** The newest of each document. */
  readonly #waiting = new Map<string, LateSave>()
  readonly #resumed = new WeakSet<JmapDiscovery>()

  constructor(documents: OfficeDocuments, staging: FileStaging) {
    this.#documents = documents
    this.#staging = staging
  }

  /** Keeps a save that failed for a while only. */
  async add(save: StoredSave, { retryAfter = 0 }: Partial<Failure> = {}): Promise<void> {
    const earlier = this.#waiting.get(keyOf(save.address))
    if (earlier?.stageId === save.stageId) this.#forget(earlier)
    else await this.drop(save.address)
    this.#schedule({ ...save, pause: FIRST_PAUSE }, retryAfter * 1000)
  }

  /** Forgets what was to be saved of a document: something newer is there. */
  async drop(address: FileAddress): Promise<void> {
    const late = this.#waiting.get(keyOf(address))
    if (!late) return
    this.#forget(late)
    await this.#staging.discard(late.scope, late.stageId, []).catch(() => {})
  }

  /** Goes on with what somebody had left. What had not come whole is given up in its turn. */
  resume(session: SignInSession): void {
    const { server, jmap } = session
    if (this.#resumed.has(jmap)) return
    this.#resumed.add(jmap)
    for (const { id: accountId } of jmap.fileAccounts) {
      const scope = [server.sessionUrl, jmap.username, accountId] as const
      for (const { id: stageId, phase, replacement } of this.#stored(scope)) {
        if (!replacement || phase === 'saved') continue
        const address = { serverUrl: server.sessionUrl, accountId, nodeId: replacement.id }
        const waiting = this.#waiting.get(keyOf(address))
        // One of somebody who has signed out since would wait for yet another sign-in.
        if (waiting && this.#documents.grants.successor(waiting.session)) continue
        if (waiting) this.#forget(waiting)
        this.#schedule({ session, address, scope, stageId, pause: 1000 })
      }
    }
  }

  /** Before somebody opens a document, it gets what it still lacks: or else two would work on different ones. */
  async deliver(files: FilesJmap, nodeId: string): Promise<void> {
    const address = { ...files.address, nodeId }
    const { turns } = this.#documents.grants
    const late = this.#waiting.get(keyOf(address))
    if (!late || turns.locks.find(address)) return
    await this.#try(late)
    if (this.#waiting.get(keyOf(address)) !== late) return
    try {
      await turns.withNodes(address, [nodeId], () => this.#bring(files, late))
    } catch {
      throw new OfficeConflict(
        'OFFICE_SAVE_PENDING',
        'An earlier document save needs recovery before different changes can be saved.',
      )
    }
  }

  close(): void {
    for (const late of this.#waiting.values()) this.#forget(late)
  }

  #schedule(late: LateSave, wait = 0): void {
    clearTimeout(late.timer)
    late.timer = setTimeout(() => this.#try(late), Math.min(Math.max(wait, late.pause), DAY)).unref()
    late.pause = Math.min(late.pause * 2, LONGEST_PAUSE)
    this.#waiting.set(keyOf(late.address), late)
  }

  async #try(late: LateSave): Promise<void> {
    const { grants } = this.#documents
    const { address } = late
    const session = grants.successor(late.session)
    // It waits on the disk for the next sign-in.
    if (!session) return this.#forget(late)
    try {
      await grants.turns.withNodes(address, [address.nodeId], async () => {
        if (this.#waiting.get(keyOf(address)) !== late) return
        // Whoever has the document open saves it anew.
        if (grants.turns.locks.find(address)) return this.#schedule(late)
        await this.#documents.askAs(session, address.accountId, (files) => this.#save(files, late))
        await this.drop(address)
      })
    } catch (error) {
      if (!isPassing(error)) return this.drop(address)
      const { status, retryAfter = 0 } = error as Failure
      if (status === 401) this.#forget(late)
      else this.#schedule(late, retryAfter * 1000)
    }
  }

  /** Where somebody else has changed the document since, both texts stay: this one beside it. */
  async #save(files: FilesJmap, { address, stageId }: LateSave): Promise<void> {
    const stages = new FileStagingService(files, this.#staging)
    try {
      await stages.publish(stageId)
    } catch (error) {
      if (!(error instanceof Failure) || error.code !== 'FILES_CHANGED') throw error
      const document = await readDocument(files, address.nodeId)
      const wish = { mode: 'suggested', name: document.item.name, overwrite: false } as const
      await stages.rename(stageId, (await planOfficeRelative(files, document, wish)).name)
      await stages.publish(stageId)
    }
  }

  /** Whoever opens the document may have uploads left where its last writer has none. */
  async #bring(files: FilesJmap, { address, scope, stageId }: LateSave): Promise<void> {
    const { file, saving } = this.#staging.find(scope, stageId)
    if (saving || !file.replacement) throw new Error('Only its writer can find out what became of this.')
    const bytes = Readable.from(this.#staging.read(scope, stageId))
    const content = await uploadFile(files, { ...file, content: bytes }).finally(() => bytes.destroy())
    const { name, parentId, replacement } = file
    await new FileWriter(files).save({ kind: 'replace', ...replacement, name, parentId, content })
    await this.drop(address)
  }

  /** A disk that fails now keeps nobody from signing in. */
  #stored(scope: Scope): UploadStage[] {
    try {
      return this.#staging.list(scope)
    } catch {
      return []
    }
  }

  #forget(late: LateSave): void {
    clearTimeout(late.timer)
    this.#waiting.delete(keyOf(late.address))
  }
}

/** Whether the same can succeed later: a mail server that is busy, full or away refuses nothing for good. */
export function isPassing(error: unknown): boolean {
  if (!(error instanceof Failure)) return false
  const { status, code } = error
  return status === 401 || status === 429 || status >= 500 || ['FILE_SAVE_UNCERTAIN', 'FILE_QUOTA'].includes(code)
}
