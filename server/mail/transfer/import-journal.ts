import { randomUUID } from 'node:crypto'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { isUuid } from '../../../shared/lib/uuid.ts'
import { backupKeyword, isDistinctList, MAX_KEYWORDS } from '../../../shared/mail/mail-backup.ts'
import type { ImportPhase, ImportReceipt } from '../../../shared/mail/mail-transfer.ts'
import { isSettled } from '../../../shared/mail/mail-transfer.ts'
import { isId } from '../../jmap/ids.ts'
import { Failure } from '../../lib/failure.ts'
import { type Scope, ScopeFiles, type ScopeStore } from '../../vault/scope-files.ts'
import { type ImportPlan, importPlan, invalidImport } from './import-plan.ts'

const MAX_ATTEMPTS = 1000
/**
 * Older reviews can be removed. Their file has expired on the mail server long before, and has to be selected again.
 */
const MAX_REVIEW_AGE_MS = 24 * 60 * 60_000
const MAX_TEXT_BYTES = 3_145_728
const MAX_FILE_SIZE = 4_194_304
const PHASES: unknown[] = ['prepared', 'pending', 'imported', 'present', 'rejected']
const STATUS_CHANGED = 'Import status changed. Check the current result.'

/** The errors of a mail server that prove that nothing was imported. */
const REJECTION_REASONS: unknown[] = [
  'stateMismatch',
  'forbidden',
  'overQuota',
  'tooLarge',
  'invalidEmail',
  'blobNotFound',
  'invalidProperties',
  'alreadyExists',
  'accountReadOnly',
]

/** The import of a file. Once it is pending, it can never be started again. */
export interface ImportAttempt {
  id: string
  /** Changes with each update. */
  revision: string
  phase: ImportPhase
  plan: ImportPlan
  createdAt: number
  updatedAt: number
  /** The state of the account's messages before the import was sent, or when a copy was found. */
  sinceState?: string
  emailId?: string
  reason?: string
  lostKeywords?: string[]
}

export type ImportOutcome =
  { phase: 'imported' | 'present'; emailId: string; lostKeywords?: string[] } | { phase: 'rejected'; reason: string }

interface History {
  version: 1
  /** The oldest comes first. */
  items: ImportAttempt[]
}

/**
 * Stores the imports of each account and their results. An attempt is saved as pending before its only request is sent,
 * so that no crash or lost response can lead to a second copy of a message.
 */
export class ImportJournal implements ScopeStore {
  readonly #files: ScopeFiles<History>
  readonly #now: () => number
  /**
   * The history of the account that was used last. Otherwise its file would be read and validated for each step of an
   * import.
   */
  #latest: { scope: string; items: ImportAttempt[] } | undefined

  constructor(directory: string, key: Buffer, now: () => number) {
    this.#now = now
    this.#files = new ScopeFiles(directory, key, {
      label: 'mail-imports-v1',
      maxTextBytes: MAX_TEXT_BYTES,
      maxFileBytes: MAX_FILE_SIZE,
      parse: parseHistory,
      invalidScope: invalidImport,
      unreadable: () =>
        new Failure(
          503,
          'IMPORT_STORAGE',
          'Import history could not be read or saved. Check the import result before trying again.',
        ),
    })
  }

  move(from: Scope, to: Scope): void {
    this.#latest = undefined
    this.#files.move(from, to)
  }

  list(scope: Scope): ImportAttempt[] {
    const name = JSON.stringify(scope)
    if (this.#latest?.scope !== name) this.#latest = { scope: name, items: this.#files.read(scope)?.items ?? [] }
    return this.#latest.items
  }

  get(scope: Scope, id: unknown): ImportAttempt {
    return findAttempt(this.list(scope), id)
  }

  /**
   * Adds an attempt. Returns the existing one if the same file is already pending, or prepared for the same
   * destination.
   */
  prepare(scope: Scope, input: unknown): { existing: boolean; item: ImportAttempt } {
    const plan = importPlan(input)
    const items = this.list(scope)
    const existing = items.find(
      ({ phase, plan: other }) =>
        other.fingerprint === plan.fingerprint &&
        (phase === 'pending' || (phase === 'prepared' && hasSameDestination(other, plan))),
    )
    if (existing) return { existing: true, item: existing }
    const now = this.#now()
    const remaining = items.length < MAX_ATTEMPTS ? items : makeRoom(items, now)
    if (remaining.length >= MAX_ATTEMPTS)
      throw new Failure(
        409,
        'IMPORT_HISTORY_FULL',
        'Finish or discard earlier reviews before preparing more files. Uncertain imports must be checked first.',
      )
    const item: ImportAttempt = {
      id: randomUUID(),
      revision: randomUUID(),
      phase: 'prepared',
      plan,
      createdAt: now,
      updatedAt: now,
    }
    this.#write(scope, [...remaining, item])
    return { existing: false, item }
  }

  /**
   * Marks a prepared attempt as pending. If that isn't possible, returns the attempt that prevents it. `wasSearched`
   * means that the account was just searched for the file, so that messages from earlier imports no longer exist.
   */
  start(
    scope: Scope,
    {
      id,
      revision,
      state,
      wasSearched = false,
    }: { id: string; revision: unknown; state: unknown; wasSearched?: boolean },
  ): { started: boolean; item: ImportAttempt } {
    const items = this.list(scope)
    const item = findAttempt(items, id)
    if (item.phase !== 'prepared') return { started: false, item }
    if (revision !== item.revision || !isId(state))
      throw changed('This import review changed. Review it again before importing.')
    const conflicting = items.find(
      ({ phase, plan }) =>
        plan.fingerprint === item.plan.fingerprint &&
        (phase === 'pending' || (!wasSearched && (phase === 'imported' || phase === 'present'))),
    )
    if (conflicting) return { started: false, item: conflicting }
    return { started: true, item: this.#change(scope, items, item, { phase: 'pending', sinceState: state }) }
  }

  settle(scope: Scope, { id, revision }: ImportAttempt, result: ImportOutcome): ImportAttempt {
    const outcome = parseOutcome({ ...result })
    if (!outcome) throw invalidImport()
    const items = this.list(scope)
    const item = findAttempt(items, id)
    const { phase, emailId, reason } = { emailId: undefined, reason: undefined, ...outcome }
    if (item.phase === phase && item.emailId === emailId && item.reason === reason) return item
    if (item.phase !== 'pending' || item.revision !== revision) throw changed(STATUS_CHANGED)
    return this.#change(scope, items, item, outcome)
  }

  /** Saves the result of an attempt, unless a parallel check has already found the message. */
  finish(scope: Scope, pending: ImportAttempt, outcome: ImportOutcome): ImportAttempt {
    const current = this.get(scope, pending.id)
    const isFound = current.phase === 'imported' || current.phase === 'present'
    if (isFound && outcome.phase !== 'rejected' && current.emailId === outcome.emailId) return current
    return this.settle(scope, pending, outcome)
  }

  /** Called if an identical message was found before anything was sent. */
  skip(
    scope: Scope,
    { id, revision, state, emailId }: { id: string; revision: unknown; state: unknown; emailId: string },
  ): ImportAttempt {
    const items = this.list(scope)
    const item = findAttempt(items, id)
    if (item.phase !== 'prepared') return item
    if (revision !== item.revision || !isId(state) || !isId(emailId)) throw changed(STATUS_CHANGED)
    return this.#change(scope, items, item, { phase: 'present', sinceState: state, emailId })
  }

  /** Removes a finished attempt. */
  forget(scope: Scope, id: unknown, revision: unknown): void {
    this.#remove(scope, { id, revision }, isFinished, 'Check this import before clearing its history.')
  }

  /** Removes an attempt for which nothing was sent. */
  cancel(scope: Scope, id: unknown, revision: unknown): void {
    const message = 'This import may already have started. Check its result before clearing it.'
    this.#remove(scope, { id, revision }, ({ phase }) => phase === 'prepared', message)
  }

  #remove(
    scope: Scope,
    { id, revision }: { id: unknown; revision: unknown },
    canBeRemoved: (item: ImportAttempt) => boolean,
    message: string,
  ): void {
    const items = this.list(scope)
    const item = findAttempt(items, id)
    if (!canBeRemoved(item) || item.revision !== revision) throw new Failure(409, 'IMPORT_UNRESOLVED', message)
    this.#write(
      scope,
      items.filter((each) => each !== item),
    )
  }

  #write(scope: Scope, items: ImportAttempt[]): void {
    this.#latest = undefined
    this.#files.write(scope, { version: 1, items })
    this.#latest = { scope: JSON.stringify(scope), items }
  }

  #change(scope: Scope, items: ImportAttempt[], item: ImportAttempt, changes: Partial<ImportAttempt>): ImportAttempt {
    const next = { ...item, ...changes, revision: randomUUID(), updatedAt: this.#now() }
    this.#write(
      scope,
      items.map((each) => (each === item ? next : each)),
    )
    return next
  }
}

/** Converts an attempt for the page, without the checksum and the state. */
export function importReceipt({ plan, sinceState: _, ...attempt }: ImportAttempt): ImportReceipt {
  const { fingerprint: __, ...visiblePlan } = plan
  return { ...attempt, ...visiblePlan }
}

const isFinished = ({ phase }: Pick<ImportAttempt, 'phase'>) => isSettled(phase)

export function uncertain(): Failure {
  return new Failure(
    409,
    'IMPORT_UNCERTAIN',
    'The import result is not confirmed. Check its status before importing this file again.',
  )
}

export function isRejectionReason(reason: unknown): reason is string {
  return REJECTION_REASONS.includes(reason)
}

function findAttempt(items: ImportAttempt[], id: unknown): ImportAttempt {
  if (!isUuid(id)) throw invalidImport()
  const item = items.find((each) => each.id === id)
  if (item) return item
  throw new Failure(404, 'IMPORT_NOT_FOUND', 'This import is no longer in the history. Review the source file again.')
}

/** Removes the older half of all finished and abandoned attempts, so that users never have to clear the history. */
function makeRoom(items: ImportAttempt[], now: number): ImportAttempt[] {
  const isAbandoned = ({ phase, updatedAt }: ImportAttempt) =>
    phase === 'prepared' && updatedAt < now - MAX_REVIEW_AGE_MS
  const removable = items.filter((item) => isFinished(item) || isAbandoned(item))
  const removed = new Set(removable.slice(0, Math.ceil(removable.length / 2)))
  return items.filter((item) => !removed.has(item))
}

function hasSameDestination(a: ImportPlan, b: ImportPlan): boolean {
  const destinationOf = ({ mailboxId, seen, receivedAt, organization }: ImportPlan) =>
    JSON.stringify([mailboxId, seen, receivedAt, organization])
  return destinationOf(a) === destinationOf(b)
}

function parseOutcome({ phase, emailId, reason, lostKeywords = [] }: JsonObject): ImportOutcome | undefined {
  if (phase === 'rejected') return isRejectionReason(reason) ? { phase, reason } : undefined
  const isKnown = phase === 'imported' || phase === 'present'
  if (!isKnown || !isId(emailId) || !isDistinctList(lostKeywords, backupKeyword, 0, MAX_KEYWORDS)) return undefined
  return { phase, emailId, ...(lostKeywords.length > 0 && { lostKeywords }) }
}

/** Validates the content of a file. */
function parseHistory(content: unknown): History | undefined {
  if (!isObject(content) || content.version !== 1 || !Array.isArray(content.items)) return undefined
  const items: unknown[] = content.items
  const isValid = items.length <= MAX_ATTEMPTS && items.every(isAttempt)
  return isValid && new Set(items.map(({ id }) => id)).size === items.length ? { version: 1, items } : undefined
}

function isAttempt(item: unknown): item is ImportAttempt {
  if (!isObject(item)) return false
  const { id, revision, phase, plan, createdAt, updatedAt, sinceState } = item
  return (
    isUuid(id) &&
    isUuid(revision) &&
    PHASES.includes(phase) &&
    JSON.stringify(importPlan(plan)) === JSON.stringify(plan) &&
    Number.isSafeInteger(createdAt) &&
    Number.isSafeInteger(updatedAt) &&
    (phase === 'prepared' || isId(sinceState)) &&
    (phase === 'prepared' || phase === 'pending' || parseOutcome(item) !== undefined)
  )
}

function changed(message: string): Failure {
  return new Failure(409, 'IMPORT_CHANGED', message)
}
