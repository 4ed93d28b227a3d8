import { Failure } from '../../lib/failure.ts'

const OFFICE_LOCK_TTL = 30 * 60_000
/** Of one person. */
const MOST_LOCKS = 1000
export const LOCK_MISMATCH = 'OFFICE_LOCK_MISMATCH'
const LOCK_VALUE = /^[ -~]{1,1024}$/

/** One file at one mail server, whoever reaches it. */
export interface FileAddress {
  serverUrl: string
  accountId: string
  nodeId: string
}

export interface OfficeLock extends FileAddress {
  /** The editor's own text. */
  value: string
  expires: number
  /** The folders that it lies in, as far as whoever locked it may see them. */
  folders: string[]
  person: string
}

/** A refusal that tells the editor who has the document. */
export class OfficeConflict extends Failure {
  /** Empty when nobody has it. */
  readonly lock: string

  constructor(code: string, message: string, lock = '') {
    super(409, code, message)
    this.lock = lock
  }
}

export function lockMismatch(lock?: OfficeLock): OfficeConflict {
  return new OfficeConflict(LOCK_MISMATCH, 'The document is locked by another editing session.', lock?.value)
}

/** The documents that editors work on. A lock outlives those who work: others may still be in the same document. */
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

  /** Those of one account. */
  of({ serverUrl, accountId }: Omit<FileAddress, 'nodeId'>): OfficeLock[] {
    return Array.from(this.#locks.values()).filter(
      (lock) => lock.serverUrl === serverUrl && lock.accountId === accountId && this.find(lock) !== undefined,
    )
  }

  /** Locks a document, or renews its lock; with an old value, it takes the place of that one. */
  lock(file: FileAddress, by: Pick<OfficeLock, 'person' | 'folders'>, value: unknown, old?: unknown): void {
    const held = this.find(file)
    if (!isLockValue(value) || (old !== undefined && !isLockValue(old))) throw invalidRequest()
    const isMeant = old === undefined ? !held || held.value === value : held?.value === old
    if (!isMeant) throw lockMismatch(held)
    if (!held) this.#makeRoom(by.person)
    const { serverUrl, accountId, nodeId } = file
    const expires = this.#now() + OFFICE_LOCK_TTL
    this.#locks.set(keyOf(file), { serverUrl, accountId, nodeId, value, expires, ...by })
  }

  refresh(file: FileAddress, value: unknown): void {
    this.#held(file, value).expires = this.#now() + OFFICE_LOCK_TTL
  }

  unlock(file: FileAddress, value: unknown): void {
    this.#held(file, value)
    this.#locks.delete(keyOf(file))
  }

  #held(file: FileAddress, value: unknown): OfficeLock {
    if (!isLockValue(value)) throw invalidRequest()
    const held = this.find(file)
    if (held?.value !== value) throw lockMismatch(held)
    return held
  }

  #makeRoom(person: string): void {
    for (const lock of this.#locks.values()) this.find(lock)
    if (Array.from(this.#locks.values()).filter((lock) => lock.person === person).length >= MOST_LOCKS)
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
