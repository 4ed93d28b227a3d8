import type { Readable } from 'node:stream'
import { contentRevision, type FileNode } from '../../files/file-node.ts'
import type { FilesJmap } from '../../files/files-jmap.ts'
import type { FileStaging } from '../../files/staging/file-staging.ts'
import { FileStagingService } from '../../files/staging/file-staging-service.ts'
import { contentHash } from '../../files/writing/content-hash.ts'
import { Failure } from '../../jmap/failure.ts'
import type { Scope } from '../../vault/scope-files.ts'
import { checkLock, checkWritable, fileChanged, type OfficeDocuments } from '../documents.ts'
import { addressOf, type OfficeGrant } from '../office-grants.ts'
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
    const { saves } = grant
    // What certainly cannot be saved is refused before it is on its way.
    checkWritable(grant)
    if (grants.lockOf(grant)) checkLock(grants.lockOf(grant), lock, null)
    return this.#documents.receive(grant, stream, length, (body) =>
      this.#documents.withFile(token, fileId, { write: true }, (current, files) =>
        this.#save(files, current, body, { lock, isOvertaken: current.saves !== saves }),
      ),
    )
  }

  async #save(
    files: FilesJmap,
    grant: OfficeGrant,
    body: OfficeBody,
    { lock, isOvertaken, isSecond = false }: { lock?: string; isOvertaken: boolean; isSecond?: boolean },
  ): Promise<SavedDocument> {
    const { grants } = this.#documents
    const reading = this.#documents.current(files, grant, { write: true, allowChanged: true })
    const now = await reading.catch(async (error: unknown) => {
      // The editor may be closed before the mail server is back.
      const isHeld = lock !== undefined && grants.lockOf(grant)?.value === lock
      if (isHeld && !isOvertaken && isPassing(error))
        await this.#late.add(await this.#stage(files, grant, body), error as Failure)
      throw error
    })
    const check = () => checkLock(grants.lockOf(grant), lock, now.item.size)
    check()
    if (now.item.size === body.size && (await contentHash(files, now.node)) === body.hash) {
      grants.settleRevision(grant, now.revision)
      await this.#late.drop(addressOf(grant))
      return { version: now.revision, unchanged: true }
    }
    if (isOvertaken || now.revision !== grant.revision) throw fileChanged(grants.lockOf(grant))

    const late = await this.#stage(files, grant, body)
    const { stageId } = late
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
      if (isPassing(error)) await this.#late.add(late, error as Failure)
      else await stages.discard(stageId)
      const { code } = error as Failure
      // Another look tells whether this save has arrived without an answer, or an earlier one only now.
      if (!isSecond && ['FILE_SAVE_UNCERTAIN', 'FILES_CHANGED'].includes(code))
        return this.#save(files, grant, body, { lock, isOvertaken, isSecond: true })
      if (code === 'FILES_CHANGED') throw fileChanged(grants.lockOf(grant))
      // Editors take any conflict for somebody else's text.
      throw code === 'FILE_QUOTA' ? new Failure(413, code, (error as Failure).message) : error
    }
    const version = contentRevision(saved!)
    grants.commitRevision(grant, version)
    // The same contents may have waited there for another try.
    await stages.discard(stageId)
    await this.#late.drop(addressOf(grant))
    return { version }
  }

  /**
   * Stores the contents where they outlast a restart, without the mail server, which may be away. Those of earlier tries
   * are over: what became of them is known.
   */
  async #stage(files: FilesJmap, grant: OfficeGrant, body: OfficeBody): Promise<StoredSave> {
    const { session, nodeId, revision, parentId, mediaType } = grant
    const { scope } = new FileStagingService(files, this.#staging)
    const save = { session, address: addressOf(grant), scope }
    for (const { id, replacement } of this.#staging.list(scope)) {
      if (replacement?.id !== nodeId) continue
      const { item: staged, chunks } = this.#staging.evidence(scope, id)
      const isOpen = staged.complete && staged.phase !== 'saved' && staged.phase !== 'rejected'
      const isSame = isOpen && replacement.revision === revision && staged.size === body.size
      if (isSame && JSON.stringify(chunks) === JSON.stringify(body.chunks)) return { ...save, stageId: id }
      await this.#staging.discard(scope, id, [])
    }
    const stageId = crypto.randomUUID()
    // The file keeps the name that it has, which need not be one that could be given.
    const file = { name: 'Document', parentId, mediaType, size: body.size, lastModified: 0 }
    await this.#staging.create(scope, stageId, { ...file, replacement: { id: nodeId, revision } })
    await copyBody(this.#staging, scope, stageId, body)
    return { ...save, stageId }
  }
}

export async function copyBody(staging: FileStaging, scope: Scope, id: string, body: OfficeBody): Promise<void> {
  try {
    let offset = 0
    for await (const chunk of body.read()) {
      await staging.append(scope, id, offset, chunk)
      offset += chunk.length
    }
  } catch (error) {
    await staging.discard(scope, id).catch(() => {})
    throw error
  }
}
