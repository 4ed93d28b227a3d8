import type { Readable } from 'node:stream'
import type { FileItem } from '../../shared/files/files.ts'
import type { Sessions } from '../accounts/sessions.ts'
import type { AppContext } from '../app-context.ts'
import { lockMismatch, OfficeConflict, type OfficeLock } from '../files/coordination/document-locks.ts'
import { contentRevision, type FileNode } from '../files/file-node.ts'
import { FilesJmap } from '../files/files-jmap.ts'
import { contentHash } from '../files/writing/content-hash.ts'
import { isMediaType } from '../files/writing/uploads.ts'
import { JmapConnection } from '../jmap/connection.ts'
import type { Fetcher } from '../jmap/protocol.ts'
import { Failure } from '../lib/failure.ts'
import type { SignInSession } from '../session-types.ts'
import { addressOf, type OfficeGrant, type OfficeGrants } from './office-grants.ts'
import { type OfficeBody, withOfficeBody } from './saving/office-body.ts'

/** The current version of a document. */
export interface OfficeDocument {
  node: FileNode
  item: FileItem
  /** Identifies its contents. */
  revision: string
  /** The ids of the folders above it that the user can see. */
  folders: string[]
}

interface DocumentChecks {
  write?: boolean
  /** Whether the contents may differ from those that the editor has loaded. */
  allowChanged?: boolean
}

/** Gives editors access to documents on the mail server, always with the sign-in of the user who has opened them. */
export class OfficeDocuments {
  readonly grants: OfficeGrants
  readonly #sessions: Sessions
  readonly #fetcher: Fetcher
  readonly #directory: string

  /** Contents that editors send are stored in the directory for a short time. */
  constructor(
    grants: OfficeGrants,
    { sessions, fetcher }: Pick<AppContext, 'sessions' | 'fetcher'>,
    directory: string,
  ) {
    this.grants = grants
    this.#sessions = sessions
    this.#fetcher = fetcher
    this.#directory = directory
  }

  client(session: SignInSession, accountId: string, assertActive = () => {}): FilesJmap {
    const authorization = async () => {
      assertActive()
      return this.#sessions.authorization(session)
    }
    try {
      return new FilesJmap(new JmapConnection(session.server, session.jmap, authorization, this.#fetcher), accountId)
    } catch (error) {
      throw unavailable(error)
    }
  }

  /** Runs a task with a document once no other request is using it. The task must not wait for a client. */
  async withFile<T>(
    token: string,
    fileId: string,
    { write = false, targets = [] }: { write?: boolean; targets?: string[] },
    task: (grant: OfficeGrant, files: FilesJmap) => Promise<T>,
  ): Promise<T> {
    const { grants } = this
    const address = addressOf(grants.resolve(token, fileId))
    return grants.coordinator.withNodes(address, [address.nodeId, ...targets], () => {
      // The document session may have ended in the meantime.
      const grant = grants.resolve(token, fileId)
      if (write) checkWritable(grant)
      return this.runWithGrant(grant, (files) => task(grant, files))
    })
  }

  /** Receives contents from an editor. Meanwhile, other requests can use the document. */
  receive<T>(
    grant: OfficeGrant,
    stream: Readable,
    length: string | undefined,
    consume: (body: OfficeBody) => Promise<T>,
  ) {
    const { server, jmap } = grant.session
    const options = {
      length,
      limit: this.client(grant.session, grant.accountId).uploadLimit,
      person: JSON.stringify([server.id, jmap.username]),
      assertActive: () => this.grants.assertActive(grant),
      directory: this.#directory,
    }
    return withOfficeBody(stream, options, consume)
  }

  runWithGrant<T>(grant: OfficeGrant, task: (files: FilesJmap) => Promise<T>): Promise<T> {
    return this.runWithSession(grant.session, grant.accountId, task, () => this.grants.assertActive(grant))
  }

  /** If the mail server no longer accepts the sign-in, it is ended here as well. */
  async runWithSession<T>(
    session: SignInSession,
    accountId: string,
    task: (files: FilesJmap) => Promise<T>,
    assertActive?: () => void,
  ): Promise<T> {
    try {
      return await task(this.client(session, accountId, assertActive))
    } catch (error) {
      const isRejected = error instanceof Failure && error.status === 401 && error.code !== 'OFFICE_SESSION_EXPIRED'
      if (isRejected) this.#sessions.endRejected(session)
      throw error
    }
  }

  async current(files: FilesJmap, grant: OfficeGrant, checks: DocumentChecks = {}): Promise<OfficeDocument> {
    const document = await readDocument(files, grant.nodeId)
    const { node, item, revision } = document
    if (revision !== grant.revision && (await wasSentBefore(files, node, grant)))
      this.grants.settleRevision(grant, revision)
    if (!checks.allowChanged && revision !== grant.revision) throw fileChanged(this.grants.lockOf(grant))
    if (checks.write && !item.replaceable)
      throw new Failure(403, 'OFFICE_READ_ONLY', 'This file no longer permits editing.')
    return document
  }
}

export async function readDocument(files: FilesJmap, nodeId: string): Promise<OfficeDocument> {
  const { tree } = await files.get([nodeId]).catch((error: unknown) => {
    throw unavailable(error)
  })
  const node = tree.find(nodeId)
  const item = node && tree.item(node)
  if (!item?.downloadable) throw unavailable()
  return { node: node!, item, revision: contentRevision(node!), folders: tree.ancestors(node!).map(({ id }) => id) }
}

export function documentType({ item: { mediaType } }: OfficeDocument): string {
  return isMediaType(mediaType) ? mediaType : 'application/octet-stream'
}

/** Whether the contents come from an earlier save whose response was lost. */
async function wasSentBefore(files: FilesJmap, node: FileNode, { sent }: OfficeGrant): Promise<boolean> {
  const candidates = sent.filter(({ size }) => size === node.size)
  if (candidates.length === 0) return false
  const sha256 = await contentHash(files, node)
  return candidates.some((content) => content.sha256 === sha256)
}

export function checkWritable({ writable }: OfficeGrant): void {
  if (!writable) throw new Failure(403, 'OFFICE_READ_ONLY', 'This document session is read-only.')
}

/** Only the editor that has locked a document may save it. An empty document can also be saved without a lock. */
export function checkLock(current: OfficeLock | undefined, lock: string | undefined, size: number | null): void {
  const isNew = !current && lock === undefined && size === 0
  if (!isNew && (!current || current.value !== lock)) throw lockMismatch(current)
}

export function fileChanged(lock?: OfficeLock): OfficeConflict {
  return new OfficeConflict(
    'OFFICE_FILE_CHANGED',
    'This document changed outside the editor. Reopen it before continuing.',
    lock?.value,
  )
}

/** Reports documents that the user isn't allowed to see as missing. Returns other errors unchanged. */
function unavailable(error?: unknown): unknown {
  if (error && !(error instanceof Failure && [403, 404].includes(error.status))) return error
  return new Failure(404, 'OFFICE_FILE_UNAVAILABLE', 'This document is unavailable or no longer shared with you.')
}
