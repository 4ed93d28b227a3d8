/*
 * Answers an editor's requests for a document's properties, contents and lock. Each request brings
 * a token and a file id, which lead to a grant; the work then runs while the coordinator holds the
 * document, mostly through `withFile`. Requests for the properties and for a new lock first
 * deliver pending saves if the grant is writable. Locks live in the coordinator that the grants
 * share, so all users of a document see the same one.
 */
import { hash } from 'node:crypto'
import { Readable } from 'node:stream'
import type { FilesJmap } from '../files/files-jmap.ts'
import { openBlob } from '../jmap/blobs.ts'
import { isId } from '../jmap/ids.ts'
import { Failure } from '../lib/failure.ts'
import { checkWritable, type OfficeDocuments } from './office-documents.ts'
import { addressOf } from './office-grants.ts'
import type { LateSaves } from './saving/late-saves.ts'
import { declaredLength } from './saving/office-body.ts'

const DEFAULT_MAX_SIZE = 2_147_483_647
/**
 * The type below is derived from this list. In `lock`, the last branch handles whatever no earlier
 * one has caught, so a name added here would take a lock until it gets a branch of its own.
 */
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

/** Handles the requests of editors that read or lock a document. */
export class OfficeFiles {
  readonly #documents: OfficeDocuments
  readonly #lateSaves: LateSaves
  /** Tavro's page, to which the editor sends messages and to which users return. */
  readonly #page: { origin: string; publicUrl: string }

  constructor(documents: OfficeDocuments, lateSaves: LateSaves, page: { origin: string; publicUrl: string }) {
    this.#documents = documents
    this.#lateSaves = lateSaves
    this.#page = page
  }

  /**
   * Returns the value of the document's lock, or an empty string if it isn't locked. Throws if the token is for another
   * document.
   */
  lockValue(token: string, fileId: string): string {
    const { grants } = this.#documents
    // Uses `find` instead of `resolve`, so the value can still be read after the sign-in has
    // ended.
    return grants.lockOf(grants.find(token, fileId))?.value ?? ''
  }

  async checkFileInfo(token: string, fileId: string): Promise<CheckFileInfo> {
    // Comes before the document is read, so that the size and version below include what was
    // pending.
    await this.#savePending(token, fileId)
    return this.#documents.withFile(token, fileId, {}, async (grant, files) => {
      const { item, revision } = await this.#documents.current(files, grant)
      const { server, session } = files.connection
      // Both are needed: the grant tells how the document was opened, the item whether the file
      // can be replaced now. A document opened for editing becomes read-only here if the user
      // loses that right.
      const canWrite = grant.writable && item.replaceable
      return {
        BaseFileName: item.name,
        Size: item.size!,
        Version: revision,
        OwnerId: anonymousId([server.sessionUrl, grant.accountId]),
        UserId: anonymousId([server.sessionUrl, session.username]),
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

  /** Before somebody continues to edit a document, saves what earlier editors could not save yet. */
  async #savePending(token: string, fileId: string): Promise<void> {
    // Throws if the sign-in has ended, for viewers too. They only skip the delivery.
    const grant = this.#documents.grants.resolve(token, fileId)
    if (grant.writable)
      await this.#documents.runWithGrant(grant, (files) => this.#lateSaves.deliver(files, grant.nodeId))
  }

  /**
   * Opens a document. Its contents are sent after other requests may use it again, so a slow client doesn't prevent
   * anybody from saving.
   */
  async getFile(
    token: string,
    fileId: string,
    { maxSize, signal }: { maxSize?: string; signal: AbortSignal },
  ): Promise<OfficeDownload> {
    const limit = maxSize === undefined ? DEFAULT_MAX_SIZE : parseMaxSize(maxSize)
    return this.#documents.withFile(token, fileId, {}, async (grant, files) => {
      const { node, item, revision } = await this.#documents.current(files, grant)
      const size = item.size!
      // The limit itself is still allowed: with a limit of 5000, a document of 5000 bytes is sent
      // and one of 5001 fails with 412. Checked before the contents are opened, so there is no
      // stream to cancel.
      if (size > limit)
        throw new Failure(412, 'OFFICE_FILE_TOO_LARGE', 'This document exceeds the editor download limit.')
      const { stream, cancel } = await openContents(files, { blobId: node.blobId, name: item.name, size }, signal)
      const { grants } = this.#documents
      // Runs while the client reads, long after `withFile` may have returned. So the sign-in is
      // checked again for each chunk, and a download stops with an error once the user has signed
      // out.
      const checkedStream = async function* () {
        for await (const chunk of stream) {
          grants.assertActive(grant)
          yield chunk
        }
      }
      // `Readable.from` would otherwise create a stream in object mode, which counts chunks
      // instead of bytes when it buffers.
      return { size, version: revision, stream: Readable.from(checkedStream(), { objectMode: false }), cancel }
    })
  }

  async lock(
    token: string,
    fileId: string,
    operation: LockOperation,
    { value, old }: { value?: string; old?: string },
  ): Promise<{ version: string; lock?: string }> {
    // `old` names the lock that a new one replaces, so it makes sense only for LOCK.
    if (old !== undefined && operation !== 'LOCK')
      throw new Failure(400, 'OFFICE_REQUEST_INVALID', 'The document editor sent an invalid lock operation.')
    const { grants } = this.#documents
    const { locks } = grants.coordinator
    // An editor can remove its lock even if the sign-in has ended or the mail server is unavailable.
    if (operation === 'UNLOCK') {
      const grant = grants.find(token, fileId)
      checkWritable(grant)
      const address = addressOf(grant)
      return grants.coordinator.withNodes(address, [address.nodeId], async () => {
        locks.unlock(address, value)
        // Taken from the grant rather than the mail server, which this branch never asks.
        return { version: grant.revision }
      })
    }
    // Someone with a read-only grant may ask for the lock, but gets a 403 for taking or refreshing
    // one.
    const write = operation !== 'GET_LOCK'
    if (operation === 'LOCK') await this.#savePending(token, fileId)
    return this.#documents.withFile(token, fileId, { write }, async (grant, files) => {
      const address = addressOf(grant)
      // Also fails if the document has changed outside the editor, so an outdated editor can
      // neither take nor refresh a lock. UNLOCK has returned before this check.
      const { folders, revision: version } = await this.#documents.current(files, grant, { write })
      if (operation === 'GET_LOCK') return { version, lock: locks.find(address)?.value ?? '' }
      if (operation === 'REFRESH_LOCK') locks.refresh(address, value)
      else
        locks.lock(
          address,
          { folders, person: anonymousId([address.serverUrl, files.connection.session.username]) },
          value,
          old,
        )
      return { version }
    })
  }
}

function openContents(
  files: FilesJmap,
  { blobId, ...file }: { blobId: unknown; name: string; size: number },
  signal: AbortSignal,
) {
  // A plain error, not a `Failure`, since no request should be able to cause it.
  if (!isId(blobId)) throw new Error('A downloadable document must have a blob.')
  return openBlob(files.connection, { accountId: files.account.id, blobId, ...file }, { signal })
}

function parseMaxSize(value: string): number {
  try {
    return declaredLength(value)
  } catch {
    throw new Failure(400, 'OFFICE_SIZE_INVALID', 'The document editor sent an invalid size limit.')
  }
}

/** Identifies a user or an account without revealing the name. */
function anonymousId(parts: string[]): string {
  // Encoding the parts as JSON keeps their borders: ['ab', 'c'] and ['a', 'bc'] get different ids,
  // though both would join to 'abc'. The user's id and the person of a lock both use server, then
  // username; another order in one of them would make them differ.
  return hash('sha256', JSON.stringify(parts), 'base64url')
}
