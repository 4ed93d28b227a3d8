import { createHmac, randomBytes } from 'node:crypto'
import type { Sessions } from '../accounts/sessions.ts'
import type { FileAddress, OfficeLock } from '../files/coordination/document-locks.ts'
import type { FileCoordinator } from '../files/coordination/file-coordinator.ts'
import { isSameUser } from '../http/same-user.ts'
import { Failure } from '../lib/failure.ts'
import { revisionOf } from '../lib/revision.ts'
import type { SignInSession } from '../session-types.ts'

const GRANT_TTL = 8 * 60 * 60_000
/** Editors save a document about ten seconds after the last user has closed it. */
const LAST_SAVE_MS = 60_000
/** Per user. */
const MAX_GRANTS = 1000
const MAX_SENT = 20

/** Gives an editor access to one document with the sign-in of a user. */
export interface OfficeGrant {
  /** The sign-in that is used for requests to the mail server. */
  session: SignInSession
  accountId: string
  nodeId: string
  /**
   * The name, folder and type of the document when it was opened. Needed to store a save while the mail server is
   * unavailable.
   */
  name: string
  parentId: string | null
  mediaType: string
  /**
   * The contents that the editor has loaded. Updated when an editor saves the document here, but not after other
   * changes.
   */
  revision: string
  writable: boolean
  /** Whether the editor may save copies in the same folder. */
  relativeWritable: boolean
  /** Identifies the document in requests of the editor. The same for all users who have it open. */
  fileId: string
  /** Until then, a user whose sign-in has expired can continue after signing in again. */
  ends: number
  /**
   * Contents that were sent to the mail server since the last confirmed save. If the response was lost, the document
   * may contain one of them.
   */
  sent: SentContent[]
  /** How often the document was saved since it was opened. */
  saves: number
}

interface SentContent {
  size: number
  sha256: string
}

export interface OfficeAccess {
  token: string
  fileId: string
  expires: number
}

type NewGrant = Omit<OfficeGrant, 'fileId' | 'ends' | 'sent' | 'saves'>

/**
 * The documents that are open in editors, and the users who have opened them. Only kept in memory, and without the
 * tokens themselves.
 */
export class OfficeGrants {
  readonly coordinator: FileCoordinator
  readonly #sessions: Pick<Sessions, 'values'>
  readonly #now: () => number
  /** Generated at each start, so the ids of documents differ from those before. */
  readonly #key = randomBytes(32)
  /** By the hash of their token. */
  readonly #grants = new Map<string, OfficeGrant>()
  /** For repeated requests: the token can be computed again from the nonce. */
  readonly #reusable = new Map<string, { nonce: string; hash: string }>()

  constructor(sessions: Pick<Sessions, 'values'>, coordinator: FileCoordinator, now: () => number) {
    this.#sessions = sessions
    this.coordinator = coordinator
    this.#now = now
  }

  /**
   * Opens a document for an editor. With the same `reuseKey`, returns the same token again, unless the revision has
   * changed since.
   */
  issue(newGrant: NewGrant, { ends = this.#now() + GRANT_TTL, reuseKey = '' } = {}): OfficeAccess {
    this.#prune()
    const expires = Math.min(ends, newGrant.session.expires)
    const { session, accountId, nodeId, revision } = newGrant
    const fileId = this.#digest([session.server.sessionUrl, accountId, nodeId])
    const binding = revisionOf([reuseKey, session.csrf, fileId, newGrant.writable, newGrant.relativeWritable])
    const reusable = reuseKey ? this.#reusable.get(binding) : undefined
    const existing = reusable && this.#grants.get(reusable.hash)
    if (existing?.revision === revision) return { token: this.#digest([binding, reusable!.nonce]), fileId, expires }

    if (this.#grants.values().reduce((sum, grant) => sum + Number(isSameUser(grant.session, session)), 0) >= MAX_GRANTS)
      throw new Failure(
        429,
        'OFFICE_SESSION_LIMIT',
        'Too many document sessions are open. Close a document and try again.',
      )
    const nonce = randomBytes(32).toString('base64url')
    const token = reuseKey ? this.#digest([binding, nonce]) : nonce
    this.#grants.set(revisionOf(token), { ...newGrant, fileId, ends, sent: [], saves: 0 })
    if (reuseKey) this.#reusable.set(binding, { nonce, hash: revisionOf(token) })
    return { token, fileId, expires }
  }

  /** Returns the grant for a token. Throws if the token is for another document, or if the sign-in has ended. */
  resolve(token: string, fileId: string): OfficeGrant {
    const grant = this.find(token, fileId)
    this.assertActive(grant)
    return grant
  }

  /** Like `resolve`, but accepts a sign-in that has ended. */
  find(token: string, fileId: string): OfficeGrant {
    const grant = this.#grants.get(revisionOf(token))
    if (grant?.fileId === fileId) return grant
    throw sessionEnded()
  }

  revoke(token: string): void {
    this.#grants.delete(revisionOf(token))
  }

  /** Called before each step, since the sign-in may end between two of them. */
  assertActive(grant: OfficeGrant): void {
    const session = this.#findSession(grant)
    if (!session) throw sessionEnded()
    grant.session = session
  }

  /**
   * Returns the sign-in if it is active, otherwise another one of the same user. Returns undefined if the user has
   * signed out.
   */
  activeSession(session: SignInSession): SignInSession | undefined {
    const isActive = (each: SignInSession) => !each.ended && each.expires > this.#now()
    if (isActive(session)) return session
    if (session.ended?.reason === 'signed-out') return undefined
    return Iterator.from(this.#sessions.values()).find((other) => isSameUser(other, session) && isActive(other))
  }

  lockOf(grant: OfficeGrant): OfficeLock | undefined {
    return this.coordinator.locks.find(addressOf(grant))
  }

  /** Called after a save. Updates the grants of everybody who had the previous version open. */
  commitRevision({ fileId, revision }: OfficeGrant, next: string): void {
    for (const grant of this.#findGrants(fileId, revision))
      Object.assign(grant, { revision: next, sent: [], saves: grant.saves + 1 })
  }

  /** Like `commitRevision`, for an earlier save whose response was lost. */
  settleRevision({ fileId, revision }: OfficeGrant, next: string): void {
    for (const grant of this.#findGrants(fileId, revision)) Object.assign(grant, { revision: next, sent: [] })
  }

  /** Called before contents are written, so that they can be recognized if the response is lost. */
  addSent({ fileId, revision }: OfficeGrant, content: SentContent): void {
    for (const grant of this.#findGrants(fileId, revision)) grant.sent = [content, ...grant.sent].slice(0, MAX_SENT)
  }

  #findGrants(fileId: string, revision: string): OfficeGrant[] {
    return Array.from(this.#grants.values()).filter((grant) => grant.fileId === fileId && grant.revision === revision)
  }

  /**
   * Returns an active sign-in of the user. If there is none, an editor that still has the lock can save with the old
   * one for another minute.
   */
  #findSession(grant: OfficeGrant): SignInSession | undefined {
    const { session, ends } = grant
    const activeSession = this.#now() < ends ? this.activeSession(session) : undefined
    if (activeSession) return activeSession
    return this.#canStillSave(grant) ? session : undefined
  }

  #canStillSave(grant: OfficeGrant): boolean {
    const { writable, ends, session } = grant
    const end = Math.min(ends, session.expires, session.ended?.at ?? ends)
    const isAccepted = session.ended?.reason !== 'refused'
    return writable && isAccepted && this.#now() < end + LAST_SAVE_MS && this.lockOf(grant) !== undefined
  }

  /** Grants with an expired sign-in remain, since the user may sign in again. */
  #prune(): void {
    for (const [hash, grant] of this.#grants) {
      const hasEnded = this.#now() >= grant.ends || grant.session.ended?.reason === 'signed-out'
      if (hasEnded && !this.lockOf(grant)) this.#grants.delete(hash)
    }
    for (const [binding, { hash }] of this.#reusable) if (!this.#grants.has(hash)) this.#reusable.delete(binding)
  }

  #digest(content: unknown): string {
    return createHmac('sha256', this.#key).update(JSON.stringify(content)).digest('base64url')
  }
}

export function isToken(value: unknown): value is string {
  return typeof value === 'string' && /^[\w-]{43}$/.test(value)
}

export function addressOf({ session, accountId, nodeId }: OfficeGrant): FileAddress {
  return { serverUrl: session.server.sessionUrl, accountId, nodeId }
}

function sessionEnded(): Failure {
  return new Failure(401, 'OFFICE_SESSION_EXPIRED', 'This document session has ended. Reopen the file from Tavro.')
}
