import type { Readable } from 'node:stream'
import { contentRevision, type FileNode } from '../../files/file-node.ts'
import type { FilesJmap } from '../../files/files-jmap.ts'
import type { FileStaging } from '../../files/staging/file-staging.ts'
import { FileStagingService } from '../../files/staging/file-staging-service.ts'
import { contentHash } from '../../files/writing/content-hash.ts'
import type { Failure } from '../../lib/failure.ts'
import { checkLock, checkWritable, fileChanged, type OfficeDocuments } from '../documents.ts'
import { addressOf, type OfficeGrant } from '../office-grants.ts'
import { copyBody } from './copy-body.ts'
import { isPassing, type LateSaves, type StoredSave } from './late-saves.ts'
import type { OfficeBody } from './office-body.ts'

interface SavedDocument {
  version: string
  /** It was there already. */
  unchanged?: true
}

interface Sent {
  /** The "content-length" header. */
  length?: string
  lock?: string
}

interface Save {
  body: OfficeBody
  lock?: string
  /** The contents from which this text was made. */
  base: string
  /** Somebody else's text was saved while this one was on its way. */
  isOvertaken: boolean
  /** Where it lies until it is in the file. */
  stored?: StoredSave
  /** It lay there before, since the mail server had refused the same text for a while. */
  isKept?: boolean
}

/** Takes what editors save and puts it into the file. What the mail server refuses for now stays here until it is taken. */
export class DocumentSaves {
  readonly #documents: OfficeDocuments
  readonly #staging: FileStaging
  readonly #late: LateSaves

  constructor(documents: OfficeDocuments, staging: FileStaging, late: LateSaves) {
    this.#documents = documents
    this.#staging = staging
    this.#late = late
  }

  async putFile(token: string, fileId: string, stream: Readable, { length, lock }: Sent): Promise<SavedDocument> {
    const { grants } = this.#documents
    const grant = grants.resolve(token, fileId)
    const { saves, revision } = grant
    // What certainly cannot be saved is refused before it is on its way.
    checkWritable(grant)
    if (grants.lockOf(grant)) checkLock(grants.lockOf(grant), lock, null)
    return this.#documents.receive(grant, stream, length, (body) =>
      this.#documents.withFile(token, fileId, { write: true }, async (current, files) => {
        const isOvertaken = current.saves !== saves
        const save: Save = { body, lock, isOvertaken, base: isOvertaken ? revision : current.revision }
        try {
          return await this.#save(files, current, save)
        } catch (error) {
          await this.#keep(files, current, save, error)
          throw error
        }
      }),
    )
  }

  async #save(files: FilesJmap, grant: OfficeGrant, save: Save, isSecond = false): Promise<SavedDocument> {
    const { grants } = this.#documents
    const { body, lock, isOvertaken } = save
    const now = await this.#documents.current(files, grant, { write: true, allowChanged: true })
    const check = () => checkLock(grants.lockOf(grant), lock, now.item.size)
    check()
    if (now.item.size === body.size && (await contentHash(files, now.node)) === body.hash) {
      grants.settleRevision(grant, now.revision)
      return this.#done(grant, save, { version: now.revision, unchanged: true })
    }
    if (isOvertaken || now.revision !== grant.revision) throw fileChanged(grants.lockOf(grant))

    if (save.base !== grant.revision) {
      // An earlier text of this editor has arrived only now.
      await this.#giveUp(save)
      Object.assign(save, { base: grant.revision, stored: undefined, isKept: false })
    }
    save.stored ??= await this.#stage(files, grant, save)
    const { stageId } = save.stored
    const stages = new FileStagingService(files, this.#staging)
    grants.noteSent(grant, { size: body.size, sha256: body.hash })
    let saved: FileNode | undefined
    try {
      await stages.publish(stageId, {
        beforeWrite: async () => {
          grants.assertActive(grant)
          check()
        },
        confirmed: (node) => {
          saved = node
        },
      })
    } catch (error) {
      const { code } = error as Failure
      // Another look tells whether this save has arrived without an answer, or an earlier one only now.
      if (!isSecond && ['FILE_SAVE_UNCERTAIN', 'FILES_CHANGED'].includes(code))
        return this.#save(files, grant, save, true)
      throw code === 'FILES_CHANGED' ? fileChanged(grants.lockOf(grant)) : error
    }
    const version = contentRevision(saved!)
    grants.commitRevision(grant, version)
    return this.#done(grant, save, { version })
  }

  /** What waited for another try is part of what is saved now. */
  async #done(grant: OfficeGrant, save: Save, saved: SavedDocument): Promise<SavedDocument> {
    await this.#discard(save)
    await this.#late.drop({ address: addressOf(grant), lock: save.lock ?? '' })
    return saved
  }

  async #discard({ stored }: Save): Promise<void> {
    if (stored) await this.#staging.discard(stored.scope, stored.stageId, [])
  }

  /** Ends a try. What was kept for later before it still has to arrive. */
  async #giveUp(save: Save): Promise<void> {
    if (!save.isKept) await this.#discard(save)
  }

  /**
   * Keeps what could not be saved when its editor may let the document go: as long as the mail server is away, or once the
   * document is gone or closed to this person. Of a text by somebody else editors tell their users, who then decide.
   */
  async #keep(files: FilesJmap, grant: OfficeGrant, save: Save, error: unknown): Promise<void> {
    const { grants } = this.#documents
    const { status } = error as Partial<Failure>
    const isHeld = save.lock !== undefined && grants.lockOf(grant)?.value === save.lock
    if (!isHeld || !(isPassing(error) || status === 403 || status === 404)) return this.#giveUp(save)
    const late = save.stored ?? (await this.#stage(files, grant, save))
    const { size, hash } = save.body
    grants.noteSent(grant, { size, sha256: hash })
    await this.#late.add(late, error as Failure)
  }

  /** Stores the contents where they outlast a restart, without the mail server, which may be away. */
  async #stage(files: FilesJmap, grant: OfficeGrant, save: Save): Promise<StoredSave> {
    const { body, base, lock = '' } = save
    const { session, nodeId, name, parentId, mediaType } = grant
    const { scope } = new FileStagingService(files, this.#staging)
    const place = { session, address: addressOf(grant), scope, lock }
    const same = this.#staging.list(scope).find(({ id, replacement, complete, phase, size }) => {
      const isOpen = complete && phase !== 'saved' && phase !== 'rejected'
      const isFit = isOpen && replacement?.id === nodeId && replacement.revision === base && size === body.size
      return isFit && JSON.stringify(this.#staging.evidence(scope, id).chunks) === JSON.stringify(body.chunks)
    })
    save.isKept = same !== undefined
    if (same) return { ...place, stageId: same.id }
    const stageId = crypto.randomUUID()
    const file = { name, parentId, mediaType, size: body.size, lastModified: 0 }
    await this.#staging.create(scope, stageId, { ...file, replacement: { id: nodeId, revision: base } })
    await copyBody(this.#staging, scope, stageId, body)
    return { ...place, stageId }
  }
}
