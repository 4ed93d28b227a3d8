import { randomUUID } from 'node:crypto'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { isUuid } from '../../../shared/lib/uuid.ts'
import { backupKeyword, isDistinctList, MAX_KEYWORDS } from '../../../shared/mail/mail-backup.ts'
import type { ImportPhase, ImportReceipt } from '../../../shared/mail/mail-transfer.ts'
import { isSettled } from '../../../shared/mail/mail-transfer.ts'
import { isId } from '../../jmap/ids.ts'
import { Failure } from '../../lib/failure.ts'
import { type Scope, ScopeFiles } from '../../vault/scope-files.ts'
import { type ImportPlan, importPlan, invalidImport } from './import-plan.ts'

const MOST_ATTEMPTS = 1000
/** Milliseconds. The file of a review is gone from the mail server long before, and has to be chosen again. */
const LONGEST_REVIEW = 24 * 60 * 60_000
const LARGEST_TEXT = 3_145_728
const LARGEST_FILE = 4_194_304
const PHASES: unknown[] = ['prepared', 'pending', 'imported', 'present', 'rejected']
const STATUS_CHANGED = 'Import status changed. Check the current result.'

/** The errors of a mail server that prove that nothing was made. */
const REFUSALS: unknown[] = [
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

/** The import of one file. Once it is pending, it can only be settled, never started again. */
export interface ImportAttempt {
  id: string
  /** Another with each change. */
  revision: string
  phase: ImportPhase
  plan: ImportPlan
  createdAt: number
  updatedAt: number
  /** The state of the account's mail just before the import was sent, or a copy was found. */
  sinceState?: string
  emailId?: string
  reason?: string
  lostKeywords?: string[]
}

export type ImportOutcome =
  { phase: 'imported' | 'present'; emailId: string; lostKeywords?: string[] } | { phase: 'rejected'; reason: string }

interface History {
  version: 1
  /** Oldest first. */
  items: ImportAttempt[]
}

/**
 * What was to be imported into each account, and what became of it. An attempt is on the disk as pending before its one
 * request is sent, so that no crash and no lost answer can make a message come twice.
 */
export class ImportJournal {
  readonly #files: ScopeFiles<History>
  readonly #now: () => number
  /** That of the account that imports now: read and checked once, not at every step of each message. */
  #latest: { scope: string; items: ImportAttempt[] } | undefined

  constructor(directory: string, key: Buffer, now: () => number) {
    this.#now = now
    this.#files = new ScopeFiles(directory, key, {
      label: 'mail-imports-v1',
      maxTextBytes: LARGEST_TEXT,
      maxFileBytes: LARGEST_FILE,
      parse: history,
      invalidScope: invalidImport,
      unreadable: () =>
        new Failure(
          503,
          'IMPORT_STORAGE',
          'Import history could not be read or saved. Check the import result before trying again.',
        ),
    })
  }

  list(scope: Scope): ImportAttempt[] {
    const name = JSON.stringify(scope)
    if (this.#latest?.scope !== name) this.#latest = { scope: name, items: this.#files.read(scope)?.items ?? [] }
    return this.#latest.items
  }

  get(scope: Scope, id: unknown): ImportAttempt {
    return find(this.list(scope), id)
  }

  /** Notes what is to be done. The same bytes for the same place are one attempt, and so are bytes under way. */
  prepare(scope: Scope, input: unknown): { existing: boolean; item: ImportAttempt } {
    const plan = importPlan(input)
    const items = this.list(scope)
    const known = items.find(
      ({ phase, plan: other }) =>
        other.fingerprint === plan.fingerprint &&
        (phase === 'pending' || (phase === 'prepared' && isSameWork(other, plan))),
    )
    if (known) return { existing: true, item: known }
    const now = this.#now()
    const kept = items.length < MOST_ATTEMPTS ? items : withRoom(items, now)
    if (kept.length >= MOST_ATTEMPTS)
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
    this.#write(scope, [...kept, item])
    return { existing: false, item }
  }

  /**
   * Marks an attempt as pending, once; otherwise gives the attempt that stands in the way.
   * `searched` says that the account has just been searched for the bytes, and has none of what was imported earlier.
   */
  start(
    scope: Scope,
    { id, revision, state, searched = false }: { id: string; revision: unknown; state: unknown; searched?: boolean },
  ): { started: boolean; item: ImportAttempt } {
    const items = this.list(scope)
    const item = find(items, id)
    if (item.phase !== 'prepared') return { started: false, item }
    if (revision !== item.revision || !isId(state))
      throw changed('This import review changed. Review it again before importing.')
    const rival = items.find(
      ({ phase, plan }) =>
        plan.fingerprint === item.plan.fingerprint &&
        (phase === 'pending' || (!searched && (phase === 'imported' || phase === 'present'))),
    )
    if (rival) return { started: false, item: rival }
    return { started: true, item: this.#change(scope, items, item, { phase: 'pending', sinceState: state }) }
  }

  settle(scope: Scope, { id, revision }: ImportAttempt, given: ImportOutcome): ImportAttempt {
    const outcome = cleanOutcome({ ...given })
    if (!outcome) throw invalidImport()
    const items = this.list(scope)
    const item = find(items, id)
    const { phase, emailId, reason } = { emailId: undefined, reason: undefined, ...outcome }
    if (item.phase === phase && item.emailId === emailId && item.reason === reason) return item
    if (item.phase !== 'pending' || item.revision !== revision) throw changed(STATUS_CHANGED)
    return this.#change(scope, items, item, outcome)
  }

  /** Settles an attempt, unless a check beside it has already found the same message. */
  finish(scope: Scope, pending: ImportAttempt, outcome: ImportOutcome): ImportAttempt {
    const now = this.get(scope, pending.id)
    const isFound = now.phase === 'imported' || now.phase === 'present'
    if (isFound && outcome.phase !== 'rejected' && now.emailId === outcome.emailId) return now
    return this.settle(scope, pending, outcome)
  }

  /** A copy of the bytes was found before anything was sent. */
  skip(
    scope: Scope,
    { id, revision, state, emailId }: { id: string; revision: unknown; state: unknown; emailId: string },
  ): ImportAttempt {
    const items = this.list(scope)
    const item = find(items, id)
    if (item.phase !== 'prepared') return item
    if (revision !== item.revision || !isId(state) || !isId(emailId)) throw changed(STATUS_CHANGED)
    return this.#change(scope, items, item, { phase: 'present', sinceState: state, emailId })
  }

  /** Drops a finished attempt. */
  forget(scope: Scope, id: unknown, revision: unknown): void {
    this.#remove(scope, { id, revision }, isOver, 'Check this import before clearing its history.')
  }

  /** Drops an attempt that nothing was sent for. */
  cancel(scope: Scope, id: unknown, revision: unknown): void {
    const message = 'This import may already have started. Check its result before clearing it.'
    this.#remove(scope, { id, revision }, ({ phase }) => phase === 'prepared', message)
  }

  #remove(
    scope: Scope,
    { id, revision }: { id: unknown; revision: unknown },
    mayGo: (item: ImportAttempt) => boolean,
    message: string,
  ): void {
    const items = this.list(scope)
    const item = find(items, id)
    if (!mayGo(item) || item.revision !== revision) throw new Failure(409, 'IMPORT_UNRESOLVED', message)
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

/** An attempt as the page sees it: without the fingerprint and the state of the mail. */
export function importReceipt({ plan, sinceState: _, ...attempt }: ImportAttempt): ImportReceipt {
  const { fingerprint: __, ...shown } = plan
  return { ...attempt, ...shown }
}

const isOver = ({ phase }: Pick<ImportAttempt, 'phase'>) => isSettled(phase)

export function uncertain(): Failure {
  return new Failure(
    409,
    'IMPORT_UNCERTAIN',
    'The import result is not confirmed. Check its status before importing this file again.',
  )
}

export function isRefusal(reason: unknown): reason is string {
  return REFUSALS.includes(reason)
}

function find(items: ImportAttempt[], id: unknown): ImportAttempt {
  if (!isUuid(id)) throw invalidImport()
  const item = items.find((each) => each.id === id)
  if (item) return item
  throw new Failure(404, 'IMPORT_NOT_FOUND', 'This import is no longer in the history. Review the source file again.')
}

/** Without the older half of what is over, or was reviewed and left: nobody has to clear a history to go on. */
function withRoom(items: ImportAttempt[], now: number): ImportAttempt[] {
  const isLeft = ({ phase, updatedAt }: ImportAttempt) => phase === 'prepared' && updatedAt < now - LONGEST_REVIEW
  const over = items.filter((item) => isOver(item) || isLeft(item))
  const dropped = new Set(over.slice(0, Math.ceil(over.length / 2)))
  return items.filter((item) => !dropped.has(item))
}

function isSameWork(a: ImportPlan, b: ImportPlan): boolean {
  const work = ({ mailboxId, seen, receivedAt, organization }: ImportPlan) =>
    JSON.stringify([mailboxId, seen, receivedAt, organization])
  return work(a) === work(b)
}

function cleanOutcome({ phase, emailId, reason, lostKeywords = [] }: JsonObject): ImportOutcome | undefined {
  if (phase === 'rejected') return isRefusal(reason) ? { phase, reason } : undefined
  const isKnown = phase === 'imported' || phase === 'present'
  if (!isKnown || !isId(emailId) || !isDistinctList(lostKeywords, backupKeyword, 0, MAX_KEYWORDS)) return undefined
  return { phase, emailId, ...(lostKeywords.length > 0 && { lostKeywords }) }
}

/** A file's content, when all of it is as this journal writes it. */
function history(content: unknown): History | undefined {
  if (!isObject(content) || content.version !== 1 || !Array.isArray(content.items)) return undefined
  const items: unknown[] = content.items
  const isWhole = items.length <= MOST_ATTEMPTS && items.every(isAttempt)
  return isWhole && new Set(items.map(({ id }) => id)).size === items.length ? { version: 1, items } : undefined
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
    (phase === 'prepared' || phase === 'pending' || cleanOutcome(item) !== undefined)
  )
}

function changed(message: string): Failure {
  return new Failure(409, 'IMPORT_CHANGED', message)
}
