import type { Readable } from 'node:stream'
import { contentRevision, type FileNode } from '../../files/file-node.ts'
import type { FilesJmap } from '../../files/files-jmap.ts'
import type { FileStaging } from '../../files/staging/file-staging.ts'
import { FileStagingService } from '../../files/staging/file-staging-service.ts'
import { contentHash } from '../../files/writing/content-hash.ts'
import { Failure } from '../../jmap/failure.ts'
import {
  checkLock,
  checkWritable,
  documentType,
  fileChanged,
  type OfficeDocument,
  type OfficeDocuments,
} from '../documents.ts'
import { addressOf, type OfficeGrant } from '../grants/office-grants.ts'
import { isPassing, type LateSaves } from './late-saves.ts'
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
    const now = await this.#documents.current(files, grant, { write: true, allowChanged: true })
    const check = () => checkLock(grants.lockOf(grant), lock, now.item.size)
    check()
    if (now.item.size === body.size && (await contentHash(files, now.node)) === body.hash) {
      grants.settleRevision(grant, now.revision)
      await this.#late.drop(addressOf(grant))
      return { version: now.revision, unchanged: true }
    }
    if (isOvertaken || now.revision !== grant.revision) throw fileChanged(grants.lockOf(grant))

    const stages = new FileStagingService(files, this.#staging)
    const stageId = await this.#stage(stages, now, body)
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
      const { session } = grant
      const late = { session, address: addressOf(grant), scope: stages.scope, stageId }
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

  /** Stores the contents where they outlast a restart. Those of earlier tries are over: what became of them is known. */
  async #stage(stages: FileStagingService, now: OfficeDocument, body: OfficeBody): Promise<string> {
    const { node, revision } = now
    for (const { id, replacement } of stages.list()) {
      if (replacement?.id !== node.id) continue
      const { item: staged, chunks } = stages.evidence(id)
      const isOpen = staged.complete && staged.phase !== 'saved' && staged.phase !== 'rejected'
      const isSame = isOpen && replacement.revision === revision && staged.size === body.size
      if (isSame && JSON.stringify(chunks) === JSON.stringify(body.chunks)) return id
      await this.#staging.discard(stages.scope, id, [])
    }
    const id = crypto.randomUUID()
    await stages.create(id, {
      // The file keeps the name that it has, which need not be one that could be given.
      name: 'Document',
      parentId: now.item.parentId,
      mediaType: documentType(now),
      size: body.size,
      lastModified: 0,
      replacement: { id: node.id, revision },
    })
    await copyBody(stages, id, body)
    return id
  }
}

export async function copyBody(stages: FileStagingService, id: string, body: OfficeBody): Promise<void> {
  try {
    let offset = 0
    for await (const chunk of body.read()) {
      await stages.append(id, offset, async () => chunk)
      offset += chunk.length
    }
  } catch (error) {
    await stages.discard(id).catch(() => {})
    throw error
  }
}
