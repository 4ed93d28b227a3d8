import type { Readable } from 'node:stream'
import type { FileItem } from '../../shared/files/files.ts'
import type { Sessions } from '../accounts/sessions.ts'
import type { AppContext } from '../app-context.ts'
import { contentRevision, type FileNode } from '../files/file-node.ts'
import { FilesJmap } from '../files/files-jmap.ts'
import { lockMismatch, OfficeConflict, type OfficeLock } from '../files/turns/document-locks.ts'
import { contentHash } from '../files/writing/content-hash.ts'
import { isMediaType } from '../files/writing/uploads.ts'
import { JmapConnection } from '../jmap/connection.ts'
import type { Fetcher } from '../jmap/protocol.ts'
import { Failure } from '../lib/failure.ts'
import type { SignInSession } from '../session-types.ts'
import { addressOf, type OfficeGrant, type OfficeGrants } from './office-grants.ts'
import { type OfficeBody, withOfficeBody } from './saving/office-body.ts'

/** A document as it is now. */
export interface OfficeDocument {
  node: FileNode
  item: FileItem
  /** Names its contents. */
  revision: string
  /** Those above it that this person may see. */
  folders: string[]
}

interface Demands {
  write?: boolean
  /** Whether its contents may be others than the editor knows. */
  allowChanged?: boolean
}

/** The way from an editor's token to a document at the mail server, always in the name of whoever has opened it. */
export class OfficeDocuments {
  readonly grants: OfficeGrants
  readonly #sessions: Sessions
  readonly #fetcher: Fetcher
  readonly #directory: string

  /** Documents on their way lie in the directory. */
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

  /** Works on a document while no other request for it does. The work waits for no client. */
  async withFile<T>(
    token: string,
    fileId: string,
    { write = false, targets = [] }: { write?: boolean; targets?: string[] },
    work: (grant: OfficeGrant, files: FilesJmap) => Promise<T>,
  ): Promise<T> {
    const { grants } = this
    const address = addressOf(grants.resolve(token, fileId))
    return grants.turns.withNodes(address, [address.nodeId, ...targets], () => {
      // It may have ended while this waited.
      const grant = grants.resolve(token, fileId)
      if (write) checkWritable(grant)
      return this.ask(grant, (files) => work(grant, files))
    })
  }

  /** Takes in what an editor sends of a document. Nobody waits for it in a turn. */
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

  ask<T>(grant: OfficeGrant, work: (files: FilesJmap) => Promise<T>): Promise<T> {
    return this.askAs(grant.session, grant.accountId, work, () => this.grants.assertActive(grant))
  }

  /** A mail server that no longer accepts the sign-in ends it here, too. */
  async askAs<T>(
    session: SignInSession,
    accountId: string,
    work: (files: FilesJmap) => Promise<T>,
    assertActive?: () => void,
  ): Promise<T> {
    try {
      return await work(this.client(session, accountId, assertActive))
    } catch (error) {
      const isRefused = error instanceof Failure && error.status === 401 && error.code !== 'OFFICE_SESSION_EXPIRED'
      if (isRefused) this.#sessions.endRejected(session)
      throw error
    }
  }

  async current(files: FilesJmap, grant: OfficeGrant, demands: Demands = {}): Promise<OfficeDocument> {
    const document = await readDocument(files, grant.nodeId)
    const { node, item, revision } = document
    if (revision !== grant.revision && (await wasSent(files, node, grant))) this.grants.settleRevision(grant, revision)
    if (!demands.allowChanged && revision !== grant.revision) throw fileChanged(this.grants.lockOf(grant))
    if (demands.write && !item.replaceable)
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

/** Whether the contents are those of an own save that had no answer. */
async function wasSent(files: FilesJmap, node: FileNode, { sent }: OfficeGrant): Promise<boolean> {
  const alike = sent.filter(({ size }) => size === node.size)
  if (alike.length === 0) return false
  const sha256 = await contentHash(files, node)
  return alike.some((content) => content.sha256 === sha256)
}

export function checkWritable({ writable }: OfficeGrant): void {
  if (!writable) throw new Failure(403, 'OFFICE_READ_ONLY', 'This document session is read-only.')
}

/** Only who has the document may save it; an empty one that nobody has takes its first contents from anybody. */
export function checkLock(held: OfficeLock | undefined, lock: string | undefined, size: number | null): void {
  const isNew = !held && lock === undefined && size === 0
  if (!isNew && (!held || held.value !== lock)) throw lockMismatch(held)
}

export function fileChanged(lock?: OfficeLock): OfficeConflict {
  return new OfficeConflict(
    'OFFICE_FILE_CHANGED',
    'This document changed outside the editor. Reopen it before continuing.',
    lock?.value,
  )
}

/** What a person may not see, or has lost, reads like what is not there; any other failure stays as it is. */
function unavailable(error?: unknown): unknown {
  if (error && !(error instanceof Failure && [403, 404].includes(error.status))) return error
  return new Failure(404, 'OFFICE_FILE_UNAVAILABLE', 'This document is unavailable or no longer shared with you.')
}
