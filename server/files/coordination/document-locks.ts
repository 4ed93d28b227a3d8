import { Failure } from '../../lib/failure.ts'

const OFFICE_LOCK_TTL = 30 * 60_000
/** Per user. */
const MAX_LOCKS = 1000
export const LOCK_MISMATCH = 'OFFICE_LOCK_MISMATCH'
const LOCK_VALUE = /^[ -~]{1,1024}$/

/** Identifies a file on a mail server, regardless of who is using it. */
export interface FileAddress {
  serverUrl: string
  accountId: string
  nodeId: string
}

export interface OfficeLock extends FileAddress {
  /** Chosen by the editor. */
  value: string
  expires: number
  /** The folders that contain the document, as far as the user who has locked it can see them. */
  folders: string[]
  person: string
}

/** An error that also tells the editor the current lock of the document. */
export class OfficeConflict extends Failure {
  /** The value of the lock. Empty if the document isn't locked. */
  readonly lock: string

  constructor(code: string, message: string, lock = '') {
    super(409, code, message)
    this.lock = lock
  }
}

export function lockMismatch(lock?: OfficeLock): OfficeConflict {
  return new OfficeConflict(LOCK_MISMATCH, 'The document is locked by another editing session.', lock?.value)
}

/**
 * The locks of documents that are open in an editor. A lock doesn't end together with the sign-in that has set it,
 * since others may be editing the same document.
 */
export class DocumentLocks {
  readonly #now: () => number
  readonly #locks = new Map<string, OfficeLock>()

  constructor(now: () => number) {
    this.#now = now
  }

  find(file: FileAddress): OfficeLock | undefined {
    const lock = this.#locks.get(keyOf(file))
    if (!lock || lock.expires > this.#now()) return lock
    this.#locks.delete(keyOf(file))
    return undefined
  }

  /** The locks in one account. */
  list({ serverUrl, accountId }: Omit<FileAddress, 'nodeId'>): OfficeLock[] {
    return Array.from(this.#locks.values()).filter(
      (lock) => lock.serverUrl === serverUrl && lock.accountId === accountId && this.find(lock) !== undefined,
    )
  }

  /** Locks a document or renews its lock. With `old`, replaces the lock that has this value. */
  lock(file: FileAddress, holder: Pick<OfficeLock, 'person' | 'folders'>, value: unknown, old?: unknown): void {
    const existing = this.find(file)
    if (!isLockValue(value) || (old !== undefined && !isLockValue(old))) throw invalidRequest()
    const isExpected = old === undefined ? !existing || existing.value === value : existing?.value === old
    if (!isExpected) throw lockMismatch(existing)
    if (!existing) this.#checkLimit(holder.person)
    const { serverUrl, accountId, nodeId } = file
    const expires = this.#now() + OFFICE_LOCK_TTL
    this.#locks.set(keyOf(file), { serverUrl, accountId, nodeId, value, expires, ...holder })
  }

  refresh(file: FileAddress, value: unknown): void {
    this.#require(file, value).expires = this.#now() + OFFICE_LOCK_TTL
  }

  unlock(file: FileAddress, value: unknown): void {
    this.#require(file, value)
    this.#locks.delete(keyOf(file))
  }

  #require(file: FileAddress, value: unknown): OfficeLock {
    if (!isLockValue(value)) throw invalidRequest()
    const lock = this.find(file)
    if (lock?.value !== value) throw lockMismatch(lock)
    return lock
  }

  #checkLimit(person: string): void {
    for (const lock of this.#locks.values()) this.find(lock)
    if (Array.from(this.#locks.values()).filter((lock) => lock.person === person).length >= MAX_LOCKS)
      throw new Failure(429, 'OFFICE_LOCK_LIMIT', 'Too many documents are being edited. Try again shortly.')
  }
}

export function keyOf({ serverUrl, accountId, nodeId }: FileAddress): string {
  return JSON.stringify([serverUrl, accountId, nodeId])
}

function isLockValue(value: unknown): value is string {
  return typeof value === 'string' && LOCK_VALUE.test(value)
}

export function invalidRequest(): Failure {
  return new Failure(400, 'OFFICE_REQUEST_INVALID', 'The document editor sent an invalid request.')
}
