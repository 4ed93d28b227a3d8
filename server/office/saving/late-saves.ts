import { Readable } from 'node:stream'
import type { StagedFile, UploadStage } from '../../../shared/files/file-uploads.ts'
import type { Place } from '../../files/file-change.ts'
import type { FilesJmap } from '../../files/files-jmap.ts'
import type { FileStaging } from '../../files/staging/file-staging.ts'
import { FileStagingService } from '../../files/staging/file-staging-service.ts'
import { type FileAddress, keyOf, OfficeConflict } from '../../files/turns/document-locks.ts'
import { FileWriter } from '../../files/writing/file-writer.ts'
import { findByName } from '../../files/writing/places.ts'
import { uploadFile } from '../../files/writing/uploads.ts'
import type { JmapDiscovery } from '../../jmap/discovery.ts'
import { Failure } from '../../lib/failure.ts'
import type { SignInSession } from '../../session-types.ts'
import type { Scope } from '../../vault/scope-files.ts'
import { type OfficeDocuments, readDocument } from '../documents.ts'
import { copyBody } from './copy-body.ts'
import { planOfficeRelative } from './relative-plan.ts'
import type { OfficeRelativeRequest } from './relative-request.ts'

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
  /** The lock under which it came, if that is still known: what is saved later under the same one has this text, too. */
  lock?: string
}

interface LateSave extends StoredSave {
  pause: number
  /** When it is tried again, in milliseconds. */
  next: number
  timer?: NodeJS.Timeout
  /** The document was not there at the last try. */
  isMissed?: boolean
}

/**
 * What editors have saved while the mail server took nothing more, as after too many uploads in an hour. It arrives later,
 * also when the document is closed by then, and after a restart as soon as its writer is back. Where somebody else has
 * changed the document since, both texts stay: this one beside it, or among the writer's own files.
 */
export class LateSaves {
  readonly #documents: OfficeDocuments
  readonly #staging: FileStaging
  readonly #now: () => number
  /** By the id of their upload. */
  readonly #waiting = new Map<string, LateSave>()
  readonly #resumed = new WeakSet<JmapDiscovery>()

  constructor(documents: OfficeDocuments, staging: FileStaging, now: () => number) {
    this.#documents = documents
    this.#staging = staging
    this.#now = now
  }

  /** Keeps a save that failed for a while only. */
  async add(save: StoredSave, { retryAfter }: Partial<Failure> = {}): Promise<void> {
    this.#forget(this.#waiting.get(save.stageId))
    await this.drop(save)
    this.#schedule({ ...save, pause: FIRST_PAUSE, next: 0 }, retryAfter)
  }

  /** Forgets what came earlier from the same editing: something newer is there. */
  async drop({ address, lock }: Pick<StoredSave, 'address' | 'lock'>): Promise<void> {
    for (const late of this.#of(address)) if (late.lock === lock) await this.#end(late)
  }

  /** Goes on with what somebody had left. */
  resume(session: SignInSession): void {
    const { server, jmap } = session
    if (this.#resumed.has(jmap)) return
    this.#resumed.add(jmap)
    for (const { id: accountId } of jmap.fileAccounts) {
      const scope = [server.sessionUrl, jmap.username, accountId] as const
      for (const { id: stageId, phase, replacement } of this.#stored(scope)) {
        const waiting = this.#waiting.get(stageId)
        // One of somebody who has signed out since would wait for yet another sign-in.
        if (phase === 'saved' || (waiting && this.#documents.grants.successor(waiting.session))) continue
        this.#forget(waiting)
        const address = { serverUrl: server.sessionUrl, accountId, nodeId: replacement?.id ?? stageId }
        this.#schedule({ session, address, scope, stageId, pause: 1000, next: 0 })
      }
    }
  }

  /** When a document gets what it still lacks, in milliseconds; nothing while an editor has it, which saves it anew. */
  expected(address: FileAddress): number | undefined {
    if (this.#documents.grants.turns.locks.find(address)) return undefined
    const times = this.#of(address).map(({ next }) => next)
    return times.length > 0 ? Math.min(...times) : undefined
  }

  /** Before somebody opens a document, it gets what it still lacks: or else two would work on different ones. */
  async deliver(files: FilesJmap, nodeId: string): Promise<void> {
    const address = { ...files.address, nodeId }
    const { turns } = this.#documents.grants
    for (const late of this.#of(address)) {
      if (turns.locks.find(address)) return
      await this.#try(late)
      if (!this.#of(address).includes(late) || !(await this.#mayStillSave(late))) continue
      try {
        await turns.withNodes(address, [nodeId], () => this.#bring(files, late))
      } catch {
        throw new OfficeConflict(
          'OFFICE_SAVE_PENDING',
          'An earlier document save needs recovery before different changes can be saved.',
        )
      }
    }
  }

  close(): void {
    for (const late of this.#waiting.values()) this.#forget(late)
  }

  #of(address: FileAddress): LateSave[] {
    return Array.from(this.#waiting.values()).filter((late) => keyOf(late.address) === keyOf(address))
  }

  #schedule(late: LateSave, retryAfter = 0): void {
    clearTimeout(late.timer)
    const wait = Math.min(Math.max(retryAfter * 1000, late.pause), DAY)
    late.next = this.#now() + wait
    late.timer = setTimeout(() => {
      late.pause = Math.min(late.pause * 2, LONGEST_PAUSE)
      this.#try(late)
    }, wait).unref()
    this.#waiting.set(late.stageId, late)
  }

  async #try(late: LateSave): Promise<void> {
    const { grants } = this.#documents
    const session = grants.successor(late.session)
    // It waits on the disk for the next sign-in.
    if (!session) return this.#forget(late)
    const { address } = late
    try {
      await grants.turns.withNodes(address, [address.nodeId], async () => {
        if (this.#waiting.get(late.stageId) !== late) return
        // Whoever has the document open saves it anew.
        if (grants.turns.locks.find(address)) this.#schedule(late)
        else await this.#save(session, late)
      })
    } catch (error) {
      const { status, code, retryAfter } = error as Partial<Failure>
      if (status === 401 || code === 'FILE_STAGE_EXPIRED') this.#forget(late)
      else if (this.#waiting.get(late.stageId) === late) this.#schedule(late, retryAfter)
    }
  }

  async #save(session: SignInSession, late: LateSave): Promise<void> {
    // What had not come whole is in nobody's turn any more, so nobody goes on with it.
    if (!this.#staging.evidence(late.scope, late.stageId).item.complete) return this.#end(late)
    try {
      await this.#publish(session, late)
    } catch (error) {
      if (!isTurnedAway(error)) throw error
      const place = await this.#placeElsewhere(session, late)
      if (place) {
        await this.#setAside(late, place)
        await this.#publish(session, late)
      } else if (!late.isMissed) {
        // Some programs delete a file right before they put another one in its place.
        late.isMissed = true
        return this.#schedule(late)
      }
    }
    await this.#end(late)
  }

  async #publish(session: SignInSession, { scope, stageId }: LateSave): Promise<void> {
    await this.#documents.askAs(session, scope[2], (files) =>
      new FileStagingService(files, this.#staging).publish(stageId),
    )
  }

  /** Where a text goes that its document no longer takes; nothing when that was deleted. */
  async #placeElsewhere(session: SignInSession, { scope, stageId }: LateSave): Promise<AccountPlace | undefined> {
    const { file } = this.#staging.find(scope, stageId)
    const [, , accountId] = scope
    try {
      const place = await this.#documents.askAs(session, accountId, (files) => placeBeside(files, file))
      return place && { ...place, accountId }
    } catch (error) {
      const own = session.jmap.fileAccounts.find(({ personal }) => personal)
      if (!isTurnedAway(error) || !own) throw error
      const wish = asSuggested(file.name)
      return this.#documents.askAs(session, own.id, async (files) => ({
        ...(await planOfficeRelative(files, null, wish)),
        accountId: own.id,
      }))
    }
  }

  /** Makes it a file of its own, which waits for no document. */
  async #setAside(late: LateSave, { accountId, name, parentId }: AccountPlace): Promise<void> {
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

  /** Asked in the writer's own name: what others bring into the document was never checked for that person. */
  async #mayStillSave({ session, address }: LateSave): Promise<boolean> {
    const now = this.#documents.grants.successor(session)
    if (!now) return false
    const { accountId, nodeId } = address
    return this.#documents
      .askAs(now, accountId, (files) => readDocument(files, nodeId))
      .then(
        ({ item }) => item.replaceable,
        () => false,
      )
  }

  /** Whoever opens the document may have uploads left where its last writer has none. */
  async #bring(files: FilesJmap, late: LateSave): Promise<void> {
    const { scope, stageId } = late
    const { file, saving } = this.#staging.find(scope, stageId)
    if (saving || !file.replacement) throw new Error('Only its writer can find out what became of this.')
    const document = await readDocument(files, file.replacement.id)
    if (document.revision !== file.replacement.revision) {
      const { name } = await planOfficeRelative(files, document.item.parentId, asSuggested(document.item.name))
      return this.#setAside(late, { accountId: files.account.id, name, parentId: document.item.parentId })
    }
    const bytes = Readable.from(this.#staging.read(scope, stageId))
    const content = await uploadFile(files, { ...file, content: bytes }).finally(() => bytes.destroy())
    const { name, parentId, replacement } = file
    await new FileWriter(files).save({ kind: 'replace', ...replacement, name, parentId, content })
    await this.#end(late)
  }

  /** A disk that fails now keeps nobody from signing in. */
  #stored(scope: Scope): UploadStage[] {
    try {
      return this.#staging.list(scope)
    } catch {
      return []
    }
  }

  async #end(late: LateSave): Promise<void> {
    this.#forget(late)
    await this.#staging.discard(late.scope, late.stageId, []).catch(() => {})
  }

  #forget(late?: LateSave): void {
    if (!late) return
    clearTimeout(late.timer)
    this.#waiting.delete(late.stageId)
  }
}

interface AccountPlace extends Place {
  accountId: string
}

/** Beside the document, or what has its name by now; nothing when it was deleted. */
async function placeBeside(files: FilesJmap, file: StagedFile): Promise<Place | undefined> {
  const { replacement } = file
  const document = replacement && (await readDocument(files, replacement.id).catch(unlessGone))
  const { name, parentId } = document?.item ?? file
  if (replacement && !document && !(await findByName(files, { name, parentId })).node) {
    if (files.account.personal) return undefined
    // What others have can also be out of sight, and nobody can tell that from deleted.
    throw new Failure(404, 'OFFICE_FILE_UNAVAILABLE', 'This document is no longer shared with you.')
  }
  return planOfficeRelative(files, parentId, asSuggested(name))
}

function asSuggested(name: string): OfficeRelativeRequest {
  return { mode: 'suggested', name, overwrite: false }
}

/** Whether a text can no longer go where it was meant to: there is another one by now, or it may not be changed. */
function isTurnedAway(error: unknown): boolean {
  if (!(error instanceof Failure)) return false
  const { status, code } = error
  return status === 403 || status === 404 || ['FILES_CHANGED', 'FILE_EXISTS'].includes(code)
}

function unlessGone(error: unknown): undefined {
  if (!(error instanceof Failure) || error.status !== 404) throw error
}

/** Whether the same can succeed later: a mail server that is busy, full or away refuses nothing for good. */
export function isPassing(error: unknown): boolean {
  if (!(error instanceof Failure)) return true
  const { status, code } = error
  return status === 401 || status === 429 || status >= 500 || ['FILE_SAVE_UNCERTAIN', 'FILE_QUOTA'].includes(code)
}
