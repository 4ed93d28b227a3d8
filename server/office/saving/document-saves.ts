import type { Readable } from 'node:stream'
import { contentRevision, type FileNode } from '../../files/file-node.ts'
import type { FilesJmap } from '../../files/files-jmap.ts'
import type { FileStaging } from '../../files/staging/file-staging.ts'
import { FileStagingService } from '../../files/staging/file-staging-service.ts'
import { contentHash } from '../../files/writing/content-hash.ts'
import type { Failure } from '../../lib/failure.ts'
import { checkLock, checkWritable, fileChanged, type OfficeDocuments } from '../office-documents.ts'
import { addressOf, type OfficeGrant } from '../office-grants.ts'
import { copyBody } from './copy-body.ts'
import { isTemporary, type LateSaves, type StoredSave } from './late-saves.ts'
import type { OfficeBody } from './office-body.ts'

interface SavedDocument {
  version: string
  /** The document already had these contents. */
  unchanged?: true
}

interface PutFileOptions {
  /** The "content-length" header. */
  length?: string
  lock?: string
}

interface Save {
  body: OfficeBody
  lock?: string
  /** The revision on which the contents are based. */
  base: string
  /** Somebody else has saved the document while these contents were being received. */
  hasConflict: boolean
  /** Where the contents are stored until the document has them. */
  stored?: StoredSave
  /** An earlier save has already stored the same contents, since the mail server had rejected them temporarily. */
  wasStored?: boolean
}

/** Saves what editors send. If the mail server rejects it temporarily, it is stored here and saved later. */
export class DocumentSaves {
  readonly #documents: OfficeDocuments
  readonly #staging: FileStaging
  readonly #lateSaves: LateSaves

  constructor(documents: OfficeDocuments, staging: FileStaging, lateSaves: LateSaves) {
    this.#documents = documents
    this.#staging = staging
    this.#lateSaves = lateSaves
  }

  async putFile(
    token: string,
    fileId: string,
    stream: Readable,
    { length, lock }: PutFileOptions,
  ): Promise<SavedDocument> {
    const { grants } = this.#documents
    const grant = grants.resolve(token, fileId)
    const { saves, revision } = grant
    // Reject a save that can't succeed before receiving the contents.
    checkWritable(grant)
    if (grants.lockOf(grant)) checkLock(grants.lockOf(grant), lock, null)
    return this.#documents.receive(grant, stream, length, (body) =>
      this.#documents.withFile(token, fileId, { write: true }, async (current, files) => {
        const hasConflict = current.saves !== saves
        const save: Save = { body, lock, hasConflict, base: hasConflict ? revision : current.revision }
        try {
          return await this.#save(files, current, save)
        } catch (error) {
          await this.#keep(files, current, save, error)
          throw error
        }
      }),
    )
  }

  async #save(files: FilesJmap, grant: OfficeGrant, save: Save, isRetry = false): Promise<SavedDocument> {
    const { grants } = this.#documents
    const { body, lock, hasConflict } = save
    const current = await this.#documents.current(files, grant, { write: true, allowChanged: true })
    const check = () => checkLock(grants.lockOf(grant), lock, current.item.size)
    check()
    if (current.item.size === body.size && (await contentHash(files, current.node)) === body.hash) {
      grants.settleRevision(grant, current.revision)
      return this.#finish(grant, save, { version: current.revision, unchanged: true })
    }
    if (hasConflict || current.revision !== grant.revision) throw fileChanged(grants.lockOf(grant))

    if (save.base !== grant.revision) {
      // An earlier save of this editor has only succeeded now.
      await this.#cleanUp(save)
      Object.assign(save, { base: grant.revision, stored: undefined, wasStored: false })
    }
    save.stored ??= await this.#stage(files, grant, save)
    const { stageId } = save.stored
    const stages = new FileStagingService(files, this.#staging)
    grants.addSent(grant, { size: body.size, sha256: body.hash })
    let saved: FileNode | undefined
    try {
      await stages.publish(stageId, {
        beforeWrite: async () => {
          grants.assertActive(grant)
          check()
        },
        onConfirmed: (node) => {
          saved = node
        },
      })
    } catch (error) {
      const { code } = error as Failure
      // Compare the document again. Maybe this save has succeeded although the response was lost, or an earlier one has
      // only succeeded now.
      if (!isRetry && ['FILE_SAVE_UNCERTAIN', 'FILES_CHANGED'].includes(code))
        return this.#save(files, grant, save, true)
      throw code === 'FILES_CHANGED' ? fileChanged(grants.lockOf(grant)) : error
    }
    const version = contentRevision(saved!)
    grants.commitRevision(grant, version)
    return this.#finish(grant, save, { version })
  }

  /** The saved contents include those that were waiting for another attempt. */
  async #finish(grant: OfficeGrant, save: Save, saved: SavedDocument): Promise<SavedDocument> {
    await this.#discard(save)
    await this.#lateSaves.discard({ address: addressOf(grant), lock: save.lock ?? '' })
    return saved
  }

  async #discard({ stored }: Save): Promise<void> {
    if (stored) await this.#staging.discard(stored.scope, stored.stageId, [])
  }

  /**
   * Called after a failed save. Contents that an earlier save has stored are kept, since they still have to be saved.
   */
  async #cleanUp(save: Save): Promise<void> {
    if (!save.wasStored) await this.#discard(save)
  }

  /**
   * Keeps contents that could not be saved, since the editor may already be closing the document. This applies while
   * the mail server is unavailable, and if the document was deleted or is no longer shared with the user. If somebody
   * else has changed the document, the editor lets the user decide instead.
   */
  async #keep(files: FilesJmap, grant: OfficeGrant, save: Save, error: unknown): Promise<void> {
    const { grants } = this.#documents
    const { status } = error as Partial<Failure>
    const hasLock = save.lock !== undefined && grants.lockOf(grant)?.value === save.lock
    if (!hasLock || !(isTemporary(error) || status === 403 || status === 404)) return this.#cleanUp(save)
    const stored = save.stored ?? (await this.#stage(files, grant, save))
    const { size, hash } = save.body
    grants.addSent(grant, { size, sha256: hash })
    await this.#lateSaves.add(stored, error as Failure)
  }

  /**
   * Stores the contents on the disk, so that they survive a restart. Doesn't need the mail server, which may be
   * unavailable.
   */
  async #stage(files: FilesJmap, grant: OfficeGrant, save: Save): Promise<StoredSave> {
    const { body, base, lock = '' } = save
    const { session, nodeId, name, parentId, mediaType } = grant
    const { scope } = new FileStagingService(files, this.#staging)
    const properties = { session, address: addressOf(grant), scope, lock }
    const existing = this.#staging.list(scope).find(({ id, replacement, complete, phase, size }) => {
      const isPending = complete && phase !== 'saved' && phase !== 'rejected'
      const isMatch = isPending && replacement?.id === nodeId && replacement.revision === base && size === body.size
      return isMatch && JSON.stringify(this.#staging.evidence(scope, id).chunks) === JSON.stringify(body.chunks)
    })
    save.wasStored = existing !== undefined
    if (existing) return { ...properties, stageId: existing.id }
    const stageId = crypto.randomUUID()
    const file = { name, parentId, mediaType, size: body.size, lastModified: 0 }
    await this.#staging.create(scope, stageId, { ...file, replacement: { id: nodeId, revision: base } })
    await copyBody(this.#staging, scope, stageId, body)
    return { ...properties, stageId }
  }
}
