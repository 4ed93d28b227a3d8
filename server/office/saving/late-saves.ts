import { Readable } from 'node:stream'
import type { StagedFile, UploadStage } from '../../../shared/files/file-uploads.ts'
import { type FileAddress, keyOf, OfficeConflict } from '../../files/coordination/document-locks.ts'
import type { Place } from '../../files/file-change.ts'
import type { FilesJmap } from '../../files/files-jmap.ts'
import type { FileStaging } from '../../files/staging/file-staging.ts'
import { FileStagingService } from '../../files/staging/file-staging-service.ts'
import { findByName } from '../../files/writing/destinations.ts'
import { FileWriter } from '../../files/writing/file-writer.ts'
import { uploadFile } from '../../files/writing/uploads.ts'
import type { JmapDiscovery } from '../../jmap/discovery.ts'
import { Failure } from '../../lib/failure.ts'
import type { SignInSession } from '../../session-types.ts'
import type { Scope } from '../../vault/scope-files.ts'
import { type OfficeDocuments, readDocument } from '../office-documents.ts'
import { copyBody } from './copy-body.ts'
import { planOfficeRelative } from './relative-plan.ts'
import type { OfficeRelativeRequest } from './relative-request.ts'

const FIRST_DELAY_MS = 60_000
/** Each attempt may count toward the mail server's hourly limit. */
const MAX_DELAY_MS = 2 * 60 * 60_000
/** Limits `retryAfter`, since timers with a delay of more than 24 days run immediately. */
const DAY_MS = 24 * 60 * 60_000

/** Contents that an editor has saved, and that are stored on this server. */
export interface StoredSave {
  session: SignInSession
  address: FileAddress
  scope: Scope
  stageId: string
  /** The lock that the editor had, if known. Later saves with the same lock include these contents. */
  lock?: string
}

interface LateSave extends StoredSave {
  delayMs: number
  /** In milliseconds. */
  nextAttempt: number
  timer?: NodeJS.Timeout
  /** The document didn't exist at the last attempt. */
  wasMissing?: boolean
}

/**
 * Keeps what editors have saved while the mail server was rejecting uploads, for example after too many in an hour. The
 * contents are saved later, even if the document was closed, and after a restart as soon as their user signs in again.
 * If somebody else has changed the document in the meantime, both versions are kept: this one is saved next to it, or
 * in the user's own account.
 */
export class LateSaves {
  readonly #documents: OfficeDocuments
  readonly #staging: FileStaging
  readonly #now: () => number
  /** By the id of the staged upload. */
  readonly #pending = new Map<string, LateSave>()
  readonly #resumed = new WeakSet<JmapDiscovery>()

  constructor(documents: OfficeDocuments, staging: FileStaging, now: () => number) {
    this.#documents = documents
    this.#staging = staging
    this.#now = now
  }

  /** Adds a save that has failed temporarily. */
  async add(save: StoredSave, { retryAfter }: Partial<Failure> = {}): Promise<void> {
    this.#forget(this.#pending.get(save.stageId))
    await this.discard(save)
    this.#schedule({ ...save, delayMs: FIRST_DELAY_MS, nextAttempt: 0 }, retryAfter)
  }

  /** Discards earlier saves from the same editing session, since a newer one exists. */
  async discard({ address, lock }: Pick<StoredSave, 'address' | 'lock'>): Promise<void> {
    for (const late of this.#findFor(address)) if (late.lock === lock) await this.#remove(late)
  }

  /** Continues the late saves of a user who has signed in. */
  resume(session: SignInSession): void {
    const { server, jmap } = session
    if (this.#resumed.has(jmap)) return
    this.#resumed.add(jmap)
    for (const { id: accountId } of jmap.fileAccounts) {
      const scope = [server.sessionUrl, jmap.username, accountId] as const
      for (const { id: stageId, phase, replacement } of this.#listStaged(scope)) {
        const pending = this.#pending.get(stageId)
        // If the sign-in of a pending save has ended, this one takes over.
        if (phase === 'saved' || (pending && this.#documents.grants.activeSession(pending.session))) continue
        this.#forget(pending)
        const address = { serverUrl: server.sessionUrl, accountId, nodeId: replacement?.id ?? stageId }
        this.#schedule({ session, address, scope, stageId, delayMs: 1000, nextAttempt: 0 })
      }
    }
  }

  /**
   * Returns when the next late save of a document will be attempted, in milliseconds. Undefined while an editor has the
   * document open, since that will save it again.
   */
  expectedTime(address: FileAddress): number | undefined {
    if (this.#documents.grants.coordinator.locks.find(address)) return undefined
    const times = this.#findFor(address).map(({ nextAttempt }) => nextAttempt)
    return times.length > 0 ? Math.min(...times) : undefined
  }

  /**
   * Completes the late saves of a document before somebody opens it. Otherwise, two users would edit different
   * versions.
   */
  async deliver(files: FilesJmap, nodeId: string): Promise<void> {
    const address = { ...files.address, nodeId }
    const { coordinator } = this.#documents.grants
    for (const late of this.#findFor(address)) {
      if (coordinator.locks.find(address)) return
      await this.#attempt(late)
      if (!this.#findFor(address).includes(late) || !(await this.#canWriterSave(late))) continue
      try {
        await coordinator.withNodes(address, [nodeId], () => this.#saveAsOpener(files, late))
      } catch {
        throw new OfficeConflict(
          'OFFICE_SAVE_PENDING',
          'An earlier document save needs recovery before different changes can be saved.',
        )
      }
    }
  }

  close(): void {
    for (const late of this.#pending.values()) this.#forget(late)
  }

  #findFor(address: FileAddress): LateSave[] {
    return Array.from(this.#pending.values()).filter((late) => keyOf(late.address) === keyOf(address))
  }

  #schedule(late: LateSave, retryAfter = 0): void {
    clearTimeout(late.timer)
    const delayMs = Math.min(Math.max(retryAfter * 1000, late.delayMs), DAY_MS)
    late.nextAttempt = this.#now() + delayMs
    late.timer = setTimeout(() => {
      late.delayMs = Math.min(late.delayMs * 2, MAX_DELAY_MS)
      this.#attempt(late)
    }, delayMs).unref()
    this.#pending.set(late.stageId, late)
  }

  async #attempt(late: LateSave): Promise<void> {
    const { grants } = this.#documents
    const session = grants.activeSession(late.session)
    // It stays on the disk until the user signs in again.
    if (!session) return this.#forget(late)
    const { address } = late
    try {
      await grants.coordinator.withNodes(address, [address.nodeId], async () => {
        if (this.#pending.get(late.stageId) !== late) return
        // The editor that has the document open will save it again.
        if (grants.coordinator.locks.find(address)) this.#schedule(late)
        else await this.#save(session, late)
      })
    } catch (error) {
      const { status, code, retryAfter } = error as Partial<Failure>
      if (status === 401 || code === 'FILE_STAGE_EXPIRED') this.#forget(late)
      else if (this.#pending.get(late.stageId) === late) this.#schedule(late, retryAfter)
    }
  }

  async #save(session: SignInSession, late: LateSave): Promise<void> {
    // An incomplete upload can't be continued, since it is no longer being received.
    if (!this.#staging.evidence(late.scope, late.stageId).item.complete) return this.#remove(late)
    try {
      await this.#publish(session, late)
    } catch (error) {
      if (!cannotReplace(error)) throw error
      const place = await this.#findOtherPlace(session, late)
      if (place) {
        await this.#makeSeparate(late, place)
        await this.#publish(session, late)
      } else if (!late.wasMissing) {
        // Some programs delete a file just before they replace it, so this tries once more.
        late.wasMissing = true
        return this.#schedule(late)
      }
    }
    await this.#remove(late)
  }

  async #publish(session: SignInSession, { scope, stageId }: LateSave): Promise<void> {
    await this.#documents.runWithSession(session, scope[2], (files) =>
      new FileStagingService(files, this.#staging).publish(stageId),
    )
  }

  /**
   * Returns where to save contents that can't replace those of their document. Undefined if the document was deleted.
   */
  async #findOtherPlace(session: SignInSession, { scope, stageId }: LateSave): Promise<AccountPlace | undefined> {
    const { file } = this.#staging.find(scope, stageId)
    const [, , accountId] = scope
    try {
      const place = await this.#documents.runWithSession(session, accountId, (files) => findPlaceNextTo(files, file))
      return place && { ...place, accountId }
    } catch (error) {
      const ownAccount = session.jmap.fileAccounts.find(({ personal }) => personal)
      if (!cannotReplace(error) || !ownAccount) throw error
      const request = toSuggestion(file.name)
      return this.#documents.runWithSession(session, ownAccount.id, async (files) => ({
        ...(await planOfficeRelative(files, null, request)),
        accountId: ownAccount.id,
      }))
    }
  }

  /** Turns a save into a new file that is independent of the document. */
  async #makeSeparate(late: LateSave, { accountId, name, parentId }: AccountPlace): Promise<void> {
    const { scope, stageId } = late
    const [serverUrl, username] = scope
    if (accountId === scope[2]) await this.#staging.relocate(scope, stageId, { name, parentId })
    else {
      const { file } = this.#staging.find(scope, stageId)
      late.scope = [serverUrl, username, accountId]
      await this.#staging.create(late.scope, stageId, { ...file, name, parentId, replacement: undefined })
      await copyBody(this.#staging, late.scope, stageId, { read: () => this.#staging.read(scope, stageId) })
      await this.#staging.discard(scope, stageId, [])
    }
    late.address = { serverUrl, accountId, nodeId: stageId }
  }

  /**
   * Checks the rights of the user who has saved the contents. Otherwise, somebody who opens the document could save
   * changes that its writer was no longer allowed to make.
   */
  async #canWriterSave({ session, address }: LateSave): Promise<boolean> {
    const activeSession = this.#documents.grants.activeSession(session)
    if (!activeSession) return false
    const { accountId, nodeId } = address
    return this.#documents
      .runWithSession(activeSession, accountId, (files) => readDocument(files, nodeId))
      .then(
        ({ item }) => item.replaceable,
        () => false,
      )
  }

  /**
   * Saves the contents with the sign-in of the user who is opening the document. That user may still be allowed to
   * upload when the writer has reached the limit.
   */
  async #saveAsOpener(files: FilesJmap, late: LateSave): Promise<void> {
    const { scope, stageId } = late
    const { file, saving } = this.#staging.find(scope, stageId)
    if (saving || !file.replacement) throw new Error('Only its own user can check the result of this save.')
    const document = await readDocument(files, file.replacement.id)
    if (document.revision !== file.replacement.revision) {
      const { name } = await planOfficeRelative(files, document.item.parentId, toSuggestion(document.item.name))
      return this.#makeSeparate(late, { accountId: files.account.id, name, parentId: document.item.parentId })
    }
    const bytes = Readable.from(this.#staging.read(scope, stageId))
    const content = await uploadFile(files, { ...file, content: bytes }).finally(() => bytes.destroy())
    const { name, parentId, replacement } = file
    await new FileWriter(files).save({ kind: 'replace', ...replacement, name, parentId, content })
    await this.#remove(late)
  }

  /** If the disk fails, users must still be able to sign in. */
  #listStaged(scope: Scope): UploadStage[] {
    try {
      return this.#staging.list(scope)
    } catch {
      return []
    }
  }

  async #remove(late: LateSave): Promise<void> {
    this.#forget(late)
    await this.#staging.discard(late.scope, late.stageId, []).catch(() => {})
  }

  #forget(late?: LateSave): void {
    if (!late) return
    clearTimeout(late.timer)
    this.#pending.delete(late.stageId)
  }
}

interface AccountPlace extends Place {
  accountId: string
}

/**
 * Returns a place next to the document, or next to the file that has its name now. Undefined if the document was
 * deleted.
 */
async function findPlaceNextTo(files: FilesJmap, file: StagedFile): Promise<Place | undefined> {
  const { replacement } = file
  const document = replacement && (await readDocument(files, replacement.id).catch(ignoreMissing))
  const { name, parentId } = document?.item ?? file
  if (replacement && !document && !(await findByName(files, { name, parentId })).node) {
    if (files.account.personal) return undefined
    // In other people's accounts, a missing document may just no longer be shared.
    throw new Failure(404, 'OFFICE_FILE_UNAVAILABLE', 'This document is no longer shared with you.')
  }
  return planOfficeRelative(files, parentId, toSuggestion(name))
}

function toSuggestion(name: string): OfficeRelativeRequest {
  return { mode: 'suggested', name, overwrite: false }
}

/**
 * Whether the contents can't replace those of the document, because somebody has changed it or the user isn't allowed
 * to.
 */
function cannotReplace(error: unknown): boolean {
  if (!(error instanceof Failure)) return false
  const { status, code } = error
  return status === 403 || status === 404 || ['FILES_CHANGED', 'FILE_EXISTS'].includes(code)
}

function ignoreMissing(error: unknown): undefined {
  if (!(error instanceof Failure) || error.status !== 404) throw error
}

/**
 * Whether the same request can succeed later, for example because the mail server was only busy, full or unavailable.
 */
export function isTemporary(error: unknown): boolean {
  if (!(error instanceof Failure)) return true
  const { status, code } = error
  return status === 401 || status === 429 || status >= 500 || ['FILE_SAVE_UNCERTAIN', 'FILE_QUOTA'].includes(code)
}
