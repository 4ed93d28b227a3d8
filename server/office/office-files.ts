import { hash } from 'node:crypto'
import { Readable } from 'node:stream'
import type { FilesJmap } from '../files/files-jmap.ts'
import { openBlob } from '../jmap/blobs.ts'
import { isId } from '../jmap/ids.ts'
import { Failure } from '../lib/failure.ts'
import { checkWritable, type OfficeDocuments } from './documents.ts'
import { addressOf } from './office-grants.ts'
import type { LateSaves } from './saving/late-saves.ts'
import { declaredLength } from './saving/office-body.ts'

const MOST_EXPECTED = 2_147_483_647
export const LOCK_OPERATIONS = ['LOCK', 'REFRESH_LOCK', 'UNLOCK', 'GET_LOCK'] as const
export type LockOperation = (typeof LOCK_OPERATIONS)[number]

interface CheckFileInfo {
  BaseFileName: string
  Size: number
  Version: string
  OwnerId: string
  UserId: string
  UserCanWrite: boolean
  ReadOnly: boolean
  SupportsLocks: boolean
  SupportsUpdate: boolean
  UserCanNotWriteRelative: boolean
  SupportsRename: boolean
  SupportsDeleteFile: boolean
  PostMessageOrigin: string
  ClosePostMessage: boolean
  CloseUrl: string
}

interface OfficeDownload {
  size: number
  version: string
  stream: Readable
  cancel: () => void
}

/** What editors read of a document, and how they keep it for themselves. */
export class OfficeFiles {
  readonly #documents: OfficeDocuments
  readonly #late: LateSaves
  /** Where people come from, and where they go back to. */
  readonly #page: { origin: string; publicUrl: string }

  constructor(documents: OfficeDocuments, late: LateSaves, page: { origin: string; publicUrl: string }) {
    this.#documents = documents
    this.#late = late
    this.#page = page
  }

  /** Who has a document; throws for a token that was not made for it. */
  heldLock(token: string, fileId: string): string {
    const { grants } = this.#documents
    return grants.lockOf(grants.find(token, fileId))?.value ?? ''
  }

  async checkFileInfo(token: string, fileId: string): Promise<CheckFileInfo> {
    await this.#complete(token, fileId)
    return this.#documents.withFile(token, fileId, {}, async (grant, files) => {
      const { item, revision } = await this.#documents.current(files, grant)
      const { server, session } = files.connection
      const canWrite = grant.writable && item.replaceable
      return {
        BaseFileName: item.name,
        Size: item.size!,
        Version: revision,
        OwnerId: identity([server.sessionUrl, grant.accountId]),
        UserId: identity([server.sessionUrl, session.username]),
        UserCanWrite: canWrite,
        ReadOnly: !canWrite,
        SupportsLocks: true,
        SupportsUpdate: true,
        UserCanNotWriteRelative: !grant.relativeWritable,
        SupportsRename: false,
        SupportsDeleteFile: false,
        PostMessageOrigin: this.#page.origin,
        ClosePostMessage: true,
        CloseUrl: this.#page.publicUrl,
      }
    })
  }

  /** Whoever comes back to a document, and may change it, gets it with what an earlier editor could not save yet. */
  async #complete(token: string, fileId: string): Promise<void> {
    const grant = this.#documents.grants.resolve(token, fileId)
    if (grant.writable) await this.#documents.ask(grant, (files) => this.#late.deliver(files, grant.nodeId))
  }

  /** Opens a document. Its bytes come after the turn: whoever takes them slowly keeps nobody from saving. */
  async getFile(
    token: string,
    fileId: string,
    { most, signal }: { most?: string; signal: AbortSignal },
  ): Promise<OfficeDownload> {
    const limit = most === undefined ? MOST_EXPECTED : expectedSize(most)
    return this.#documents.withFile(token, fileId, {}, async (grant, files) => {
      const { node, item, revision } = await this.#documents.current(files, grant)
      const size = item.size!
      if (size > limit)
        throw new Failure(412, 'OFFICE_FILE_TOO_LARGE', 'This document exceeds the editor download limit.')
      const { stream, cancel } = await opened(files, { blobId: node.blobId, name: item.name, size }, signal)
      const { grants } = this.#documents
      const guarded = async function* () {
        for await (const chunk of stream) {
          grants.assertActive(grant)
          yield chunk
        }
      }
      return { size, version: revision, stream: Readable.from(guarded(), { objectMode: false }), cancel }
    })
  }

  async lock(
    token: string,
    fileId: string,
    operation: LockOperation,
    { value, old }: { value?: string; old?: string },
  ): Promise<{ version: string; lock?: string }> {
    if (old !== undefined && operation !== 'LOCK')
      throw new Failure(400, 'OFFICE_REQUEST_INVALID', 'The document editor sent an invalid lock operation.')
    const { grants } = this.#documents
    const { locks } = grants.turns
    // Whoever lets a document go that was once open for changes needs no sign-in for that, and no mail server.
    if (operation === 'UNLOCK') {
      const grant = grants.find(token, fileId)
      checkWritable(grant)
      const address = addressOf(grant)
      return grants.turns.withNodes(address, [address.nodeId], async () => {
        locks.unlock(address, value)
        return { version: grant.revision }
      })
    }
    const write = operation !== 'GET_LOCK'
    if (operation === 'LOCK') await this.#complete(token, fileId)
    return this.#documents.withFile(token, fileId, { write }, async (grant, files) => {
      const address = addressOf(grant)
      const { folders, revision: version } = await this.#documents.current(files, grant, { write })
      if (operation === 'GET_LOCK') return { version, lock: locks.find(address)?.value ?? '' }
      if (operation === 'REFRESH_LOCK') locks.refresh(address, value)
      else
        locks.lock(
          address,
          { folders, person: identity([address.serverUrl, files.connection.session.username]) },
          value,
          old,
        )
      return { version }
    })
  }
}

function opened(
  files: FilesJmap,
  { blobId, ...file }: { blobId: unknown; name: string; size: number },
  signal: AbortSignal,
) {
  if (!isId(blobId)) throw new Error('A document that can be downloaded has a blob.')
  return openBlob(files.connection, { accountId: files.account.id, blobId, ...file }, { signal })
}

function expectedSize(value: string): number {
  try {
    return declaredLength(value)
  } catch {
    throw new Failure(400, 'OFFICE_SIZE_INVALID', 'The document editor sent an invalid size limit.')
  }
}

/** Tells one from another, and names nobody. */
function identity(who: string[]): string {
  return hash('sha256', JSON.stringify(who), 'base64url')
}
