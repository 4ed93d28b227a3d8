import { createHmac, randomBytes } from 'node:crypto'
import type { Sessions } from '../accounts/sessions.ts'
import type { FileAddress, OfficeLock } from '../files/turns/document-locks.ts'
import type { FileTurns } from '../files/turns/file-turns.ts'
import { isSameUser } from '../http/same-user.ts'
import { Failure } from '../lib/failure.ts'
import { revisionOf } from '../lib/revision.ts'
import type { SignInSession } from '../session-types.ts'

const GRANT_TTL = 8 * 60 * 60_000
/** Editors save when the last person has closed the document, some ten seconds later. */
const LAST_SAVE = 60_000
/** Of one person. */
const MOST_GRANTS = 1000
const MOST_SENT = 20

/** What an editor may do for somebody with one document. */
export interface OfficeGrant {
  /** The sign-in in whose name it is done. */
  session: SignInSession
  accountId: string
  nodeId: string
  /** Its name, folder and type when it was opened, for what is saved while nobody can ask. */
  name: string
  parentId: string | null
  mediaType: string
  /** The contents that the editor knows. It moves on with what editors save here, and with nothing else. */
  revision: string
  writable: boolean
  /** Whether it may put further documents beside this one. */
  relativeWritable: boolean
  /** Names the document to the editor: the same for all who have it open. */
  fileId: string
  /** Whoever signs in again goes on until then. */
  ends: number
  /** Contents that were sent to the mail server since: one of them may have arrived without an answer. */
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

/** The documents that are open in editors, and who opened them. It all ends with the process; tokens are not kept. */
export class OfficeGrants {
  readonly turns: FileTurns
  readonly #sessions: Pick<Sessions, 'values'>
  readonly #now: () => number
  /** Other names for the documents after each start. */
  readonly #key = randomBytes(32)
  /** By the hash of their token. */
  readonly #grants = new Map<string, OfficeGrant>()
  /** What makes the token of a repeated request again. */
  readonly #reusable = new Map<string, { nonce: string; hash: string }>()

  constructor(sessions: Pick<Sessions, 'values'>, turns: FileTurns, now: () => number) {
    this.#sessions = sessions
    this.turns = turns
    this.#now = now
  }

  /** Opens a document for an editor. The same `reuseKey` gives the same token again, while that one holds unchanged. */
  issue(wanted: NewGrant, { ends = this.#now() + GRANT_TTL, reuseKey = '' } = {}): OfficeAccess {
    this.#prune()
    const expires = Math.min(ends, wanted.session.expires)
    const { session, accountId, nodeId, revision } = wanted
    const fileId = this.#digest([session.server.sessionUrl, accountId, nodeId])
    const binding = revisionOf([reuseKey, session.csrf, fileId, wanted.writable, wanted.relativeWritable])
    const known = reuseKey ? this.#reusable.get(binding) : undefined
    const again = known && this.#grants.get(known.hash)
    if (again?.revision === revision) return { token: this.#digest([binding, known!.nonce]), fileId, expires }

    if (
      this.#grants.values().reduce((sum, grant) => sum + Number(isSameUser(grant.session, session)), 0) >= MOST_GRANTS
    )
      throw new Failure(
        429,
        'OFFICE_SESSION_LIMIT',
        'Too many document sessions are open. Close a document and try again.',
      )
    const nonce = randomBytes(32).toString('base64url')
    const token = reuseKey ? this.#digest([binding, nonce]) : nonce
    this.#grants.set(revisionOf(token), { ...wanted, fileId, ends, sent: [], saves: 0 })
    if (reuseKey) this.#reusable.set(binding, { nonce, hash: revisionOf(token) })
    return { token, fileId, expires }
  }

  /** The grant of a token, for the document that it was made for. */
  resolve(token: string, fileId: string): OfficeGrant {
    const grant = this.find(token, fileId)
    this.assertActive(grant)
    return grant
  }

  /** The same when its sign-in is over. */
  find(token: string, fileId: string): OfficeGrant {
    const grant = this.#grants.get(revisionOf(token))
    if (grant?.fileId === fileId) return grant
    throw sessionEnded()
  }

  revoke(token: string): void {
    this.#grants.delete(revisionOf(token))
  }

  /** Asked before each step, since a sign-in may end between two of them. */
  assertActive(grant: OfficeGrant): void {
    const holder = this.#holder(grant)
    if (!holder) throw sessionEnded()
    grant.session = holder
  }

  /** A live sign-in of the same person, if this one is over. */
  successor(session: SignInSession): SignInSession | undefined {
    const isLive = (each: SignInSession) => !each.ended && each.expires > this.#now()
    if (isLive(session)) return session
    if (session.ended?.why === 'signed-out') return undefined
    return Iterator.from(this.#sessions.values()).find((other) => isSameUser(other, session) && isLive(other))
  }

  lockOf(grant: OfficeGrant): OfficeLock | undefined {
    return this.turns.locks.find(addressOf(grant))
  }

  /** After a save, all who had the document as it was before have it as it is now. */
  commitRevision({ fileId, revision }: OfficeGrant, next: string): void {
    for (const grant of this.#having(fileId, revision))
      Object.assign(grant, { revision: next, sent: [], saves: grant.saves + 1 })
  }

  /** The same for a save that was made earlier and had no answer. */
  settleRevision({ fileId, revision }: OfficeGrant, next: string): void {
    for (const grant of this.#having(fileId, revision)) Object.assign(grant, { revision: next, sent: [] })
  }

  /** Notes contents before they are written: should the answer get lost, they are known again. */
  noteSent({ fileId, revision }: OfficeGrant, content: SentContent): void {
    for (const grant of this.#having(fileId, revision)) grant.sent = [content, ...grant.sent].slice(0, MOST_SENT)
  }

  #having(fileId: string, revision: string): OfficeGrant[] {
    return Array.from(this.#grants.values()).filter((grant) => grant.fileId === fileId && grant.revision === revision)
  }

  /** Whoever signs in again goes on. After the end an editor may still save what it has, until it lets the document go. */
  #holder(grant: OfficeGrant): SignInSession | undefined {
    const { session, ends } = grant
    const next = this.#now() < ends ? this.successor(session) : undefined
    if (next) return next
    return this.#mayStillSave(grant) ? session : undefined
  }

  #mayStillSave(grant: OfficeGrant): boolean {
    const { writable, ends, session } = grant
    const end = Math.min(ends, session.expires, session.ended?.at ?? ends)
    const isKnown = session.ended?.why !== 'refused'
    return writable && isKnown && this.#now() < end + LAST_SAVE && this.lockOf(grant) !== undefined
  }

  /** Those whose sign-in has run out stay: their people may sign in again. */
  #prune(): void {
    for (const [hash, grant] of this.#grants) {
      const isOver = this.#now() >= grant.ends || grant.session.ended?.why === 'signed-out'
      if (isOver && !this.lockOf(grant)) this.#grants.delete(hash)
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
