/*
 * Keeps the history of merges for each account in encrypted files and decides which changes to a
 * merge are allowed. An item goes from a reviewed plan through one pending step at a time to its
 * end. It gets a new revision with each change, so a change based on an old one is refused. Such
 * changes go through `#change`, which copies the item, writes the file and then updates the cache.
 * What is read from a file is checked again: the plan must follow from its input, and the phase
 * must fit the results.
 */
import { randomUUID } from 'node:crypto'
import type { MergePhase, RemovalCheck } from '../../../shared/contacts/contact-merges.ts'
import { isObject, isWholeNumber } from '../../../shared/lib/json.ts'
import { isUuid } from '../../../shared/lib/uuid.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision } from '../../lib/revision.ts'
import { type Scope, ScopeFiles, type ScopeStore } from '../../vault/scope-files.ts'
import { contactFingerprint } from '../cards/contact-fingerprint.ts'
import {
  type HashedRecoveryPlan,
  invalidRecovery,
  isTextId,
  mergeRecoveryPlan,
  type RecoveryPlan,
} from './recovery-plan.ts'

const MAX_TEXT_BYTES = 33_554_432
/** The size that encryption adds to a file. */
const ENCRYPTION_BYTES = 28
/**
 * A stored history with more items is refused as a whole, so a lower limit would affect files that
 * already exist.
 */
const MAX_ITEMS = 20
const MAX_VERIFIED_PLANS = 100
const MAX_CACHED_HISTORIES = 3
/**
 * Up to 80 letters and digits. Codes with an underscore, such as `MERGE_UNCONFIRMED`, don't match.
 */
const ERROR_TYPE = /^[A-Za-z][A-Za-z0-9]{0,79}$/
const PHASES: MergePhase[] = [
  'reviewed',
  'pending',
  'updates-confirmed',
  'removing',
  'complete',
  'blocked',
  'abandoned',
]
/**
 * `blocked` isn't final: such a merge still keeps others away from its contacts until it is
 * abandoned.
 */
const FINAL_PHASES: MergePhase[] = ['complete', 'abandoned']

export interface MergeItem {
  id: string
  /** Changes with each update. */
  revision: string
  createdAt: number
  updatedAt: number
  /**
   * While a step is pending, the earlier phase isn't kept. `confirm` derives the next one from the
   * steps and the approval.
   */
  phase: MergePhase
  plan: RecoveryPlan
  /**
   * Identifies the same merge in `prepare`, and shows whether a stored plan was altered.
   */
  planHash: string
  /** The confirmation of each step. Null if it isn't confirmed yet. */
  results: (StepResult | null)[]
  /** The step that was sent or is about to be sent. */
  pending: { index: number; state: string } | null
  removal: RemovalCheck | null
  /**
   * Stays if a blocked merge is abandoned, so the rejected step can still be shown.
   */
  failure?: { index: number; reason: string }
}

interface StepResult {
  state: string
  observedFingerprint: string
}

interface Document {
  version: 1
  items: MergeItem[]
}

/**
 * Stores the merges of each account. A step is stored as pending before it is sent, and is sent only once. After that,
 * either the mail server rejects it, or reading the card shows whether it was successful.
 */
export class MergeJournal implements ScopeStore {
  readonly #files: ScopeFiles<Document>
  readonly #now: () => number
  /**
   * Hashes of the plans that were found to match their input. Checking all of them at each read would take too long.
   */
  readonly #verifiedPlans = new Set<string>()
  /** Reading a long history blocks the server for a moment. */
  readonly #cachedItems = new ExpiringCache<MergeItem[]>({ lifetimeMs: 60_000, maxSize: MAX_CACHED_HISTORIES })

  constructor(directory: string, key: Buffer, now: () => number) {
    this.#now = now
    this.#files = new ScopeFiles(directory, key, {
      label: 'contact-merges-v1',
      maxTextBytes: MAX_TEXT_BYTES,
      maxFileBytes: MAX_TEXT_BYTES + ENCRYPTION_BYTES,
      parse: (content) => (this.#isDocument(content) ? content : undefined),
      invalidScope: invalidRecovery,
      unreadable: () =>
        new Failure(
          503,
          'MERGE_STORAGE',
          'Merge recovery could not be read or saved. Check its status before making further changes.',
        ),
    })
  }

  move(from: Scope, to: Scope): void {
    this.#files.move(from, to)
    for (const scope of [from, to]) this.#cachedItems.delete(JSON.stringify(scope))
  }

  /** The returned items must not be modified. */
  list(scope: Scope): readonly MergeItem[] {
    const key = JSON.stringify(scope)
    const items = this.#cachedItems.get(key, this.#now()) ?? this.#files.read(scope)?.items ?? []
    this.#cachedItems.set(key, items, this.#now())
    return items
  }

  get(scope: Scope, id: unknown): MergeItem {
    return findItem(this.list(scope), id)
  }

  /** Stores a reviewed merge. If the same one already exists, returns that instead. */
  prepare(scope: Scope, { plan, planHash }: HashedRecoveryPlan): MergeItem {
    const items = this.list(scope)
    // A complete merge also counts, but an abandoned one doesn't, so the same merge can be started
    // again after it was given up.
    const existing = items.find((item) => item.planHash === planHash && item.phase !== 'abandoned')
    if (existing) return existing
    // Steps include cards that only refer to a duplicate. If an open merge of A and B updates the
    // group G, a merge of C and D that updates G too has to wait.
    const cards = new Set(plan.steps.map(({ id }) => id))
    const overlaps = ({ phase, plan: { steps } }: MergeItem) =>
      !FINAL_PHASES.includes(phase) && steps.some(({ id }) => cards.has(id))
    if (items.some(overlaps))
      throw new Failure(
        409,
        'MERGE_OVERLAP',
        'Another unfinished merge affects these contacts or their references. Resolve that merge first.',
      )
    const isFull = items.length >= MAX_ITEMS
    // New items are added at the end and updates keep their place, so the first finished item is
    // the oldest. With 20 items it makes room for the new one, while unfinished ones stay.
    const oldestFinished = items.find(({ phase }) => FINAL_PHASES.includes(phase))
    if (isFull && !oldestFinished)
      throw new Failure(429, 'MERGE_HISTORY_FULL', 'Remove completed merge history before starting another merge.')
    const now = this.#now()
    const item: MergeItem = {
      id: randomUUID(),
      revision: randomUUID(),
      createdAt: now,
      updatedAt: now,
      phase: 'reviewed',
      plan,
      planHash,
      results: plan.steps.map(() => null),
      pending: null,
      removal: null,
    }
    this.#write(scope, [...items.filter((each) => !isFull || each !== oldestFinished), item])
    // The caller has just made the plan from its input, so the next read doesn't have to repeat
    // that.
    this.#markVerified(planHash)
    return item
  }

  /** Marks a step as pending. `send` is false if it already was, because then it may have been sent. */
  begin(scope: Scope, id: string, revision: string, index: number, state: string): { item: MergeItem; send: boolean } {
    if (!isWholeNumber(index) || !isTextId(state)) throw invalidRecovery()
    const current = this.get(scope, id)
    // Comes before the revision is compared, so a repeated call with the same state gets the
    // pending item instead of an error.
    if (current.pending?.index === index && current.pending.state === state) return { item: current, send: false }
    const item = this.#change(scope, id, revision, (item) => {
      // Steps can't be skipped or repeated: with results for steps 0 and 1, only index 2 is
      // accepted.
      const isNext = ['reviewed', 'updates-confirmed', 'removing'].includes(item.phase) && index === nextStepIndex(item)
      if (item.pending || !isNext) throw changedElsewhere()
      if (item.plan.steps[index]?.kind === 'destroy') {
        if (!item.removal)
          throw new Failure(
            409,
            'MERGE_REMOVAL_REVIEW',
            'Review current duplicate removal and group references before deleting contacts.',
          )
        // The caller has just checked that the approved contacts are unchanged, so other changes don't matter.
        item.removal.state = state
      }
      item.pending = { index, state }
      item.phase = 'pending'
    })
    return { item, send: true }
  }

  /** Marks the pending step as confirmed after reading the card. */
  confirm(scope: Scope, id: string, revision: string, index: number, proof: StepResult & { id: string }): MergeItem {
    const { id: cardId, state, observedFingerprint } = proof
    if (!isTextId(state) || !isRevision(observedFingerprint)) throw invalidRecovery()
    return this.#change(scope, id, revision, (item) => {
      const step = item.plan.steps[index]
      // The proof must be about the card of this step, not about another card that was read.
      if (item.pending?.index !== index || step?.id !== cardId) throw changedElsewhere()
      item.results[index] = { state, observedFingerprint }
      item.pending = null
      if (step.kind === 'destroy' && item.removal) item.removal.state = state
      // With the steps update, update, destroy, the phase becomes `reviewed` after the first and
      // `updates-confirmed` after the second. Once the removal is approved and confirmed, it is
      // `complete`.
      const next = item.plan.steps[index + 1]
      if (!next) item.phase = 'complete'
      else if (item.removal) item.phase = 'removing'
      else item.phase = next.kind === 'update' ? 'reviewed' : 'updates-confirmed'
    })
  }

  approveRemoval(scope: Scope, id: string, revision: string, { state, referenceFingerprint }: RemovalCheck): MergeItem {
    if (!isTextId(state) || !isRevision(referenceFingerprint)) throw invalidRecovery()
    return this.#change(scope, id, revision, (item) => {
      // Also possible in `removing`, where a new approval replaces the earlier one.
      const isReady =
        !item.pending && ['updates-confirmed', 'removing'].includes(item.phase) && areUpdatesConfirmed(item)
      if (!isReady) throw changedElsewhere()
      item.removal = { state, referenceFingerprint }
      item.phase = 'removing'
    })
  }

  /** Stops a merge after the mail server has rejected a step. */
  reject(scope: Scope, id: string, revision: string, reason: string): MergeItem {
    if (!ERROR_TYPE.test(reason)) throw invalidRecovery()
    return this.#change(scope, id, revision, (item) => {
      if (!item.pending) throw changedElsewhere()
      // Keeps the index, because `pending` is cleared next and the status of the rejected step
      // depends on it.
      item.failure = { index: item.pending.index, reason }
      item.pending = null
      item.phase = 'blocked'
    })
  }

  /**
   * Ends a merge, even if a step is pending. That step can only take effect while the contacts are unchanged, and does
   * what the user has approved.
   */
  abandon(scope: Scope, id: string, revision: string): MergeItem {
    return this.#change(scope, id, revision, (item) => {
      if (item.phase === 'complete') throw changedElsewhere()
      // The results and the plan remain, so the backup is still available.
      item.pending = null
      item.phase = 'abandoned'
    })
  }

  forget(scope: Scope, id: string, revision: string): void {
    const items = this.list(scope)
    const item = findItem(items, id)
    // An unfinished merge can't be deleted, because its plan is needed to continue it or to
    // restore the originals.
    if (item.revision !== revision || item.pending || !FINAL_PHASES.includes(item.phase)) throw changedElsewhere()
    this.#write(
      scope,
      items.filter((each) => each !== item),
    )
  }

  /**
   * Nothing is awaited between reading and writing, so no other request in this process can come
   * in between.
   */
  #change(scope: Scope, id: string, revision: string, apply: (item: MergeItem) => void): MergeItem {
    const items = this.list(scope)
    const before = findItem(items, id)
    if (before.revision !== revision) throw changedElsewhere()
    // The plan doesn't change and can contain large photos, so it is shared and not copied. The
    // rest is copied, so the cached item stays as it was if `apply` or the write throws.
    const { plan, ...progress } = before
    const item = { ...structuredClone(progress), plan }
    apply(item)
    item.revision = randomUUID()
    item.updatedAt = this.#now()
    this.#write(
      scope,
      items.map((each) => (each === before ? item : each)),
    )
    return item
  }

  #write(scope: Scope, items: MergeItem[]): void {
    // The file comes first: if writing fails, the cache isn't updated with something that was not
    // stored.
    this.#files.write(scope, { version: 1, items })
    this.#cachedItems.set(JSON.stringify(scope), items, this.#now())
  }

  #isDocument(content: unknown): content is Document {
    if (!isObject(content) || content.version !== 1 || !Array.isArray(content.items)) return false
    const { items } = content
    const areDistinct = new Set(items.map((item) => isObject(item) && item.id)).size === items.length
    return items.length <= MAX_ITEMS && areDistinct && items.every((item) => this.#isItem(item))
  }

  #isItem(value: unknown): value is MergeItem {
    if (!isObject(value)) return false
    const item = value as Partial<MergeItem>
    return (
      isUuid(item.id) &&
      isUuid(item.revision) &&
      PHASES.includes(item.phase as MergePhase) &&
      Number.isSafeInteger(item.createdAt) &&
      Number.isSafeInteger(item.updatedAt) &&
      isObject(item.plan) &&
      this.#isValidPlan(item as MergeItem) &&
      isConsistent(item as MergeItem)
    )
  }

  #markVerified(planHash: string): void {
    // Starts over instead of removing single hashes. The cost is that plans are checked once more.
    if (this.#verifiedPlans.size >= MAX_VERIFIED_PLANS) this.#verifiedPlans.clear()
    this.#verifiedPlans.add(planHash)
  }

  /** Whether the stored plan is the result of its input. */
  #isValidPlan({ plan, planHash }: MergeItem): boolean {
    if (contactFingerprint(plan) !== planHash) return false
    if (this.#verifiedPlans.has(planHash)) return true
    // Requires that `mergeRecoveryPlan` gives the same plan for the same input. If its result
    // changes, merges that are already stored no longer pass.
    if (contactFingerprint(mergeRecoveryPlan(plan.input)) !== planHash) return false
    this.#markVerified(planHash)
    return true
  }
}

/** The first step that isn't confirmed, or -1. */
export function nextStepIndex({ results }: MergeItem): number {
  return results.indexOf(null)
}

/** Whether all updates are confirmed that must happen before a contact is removed. */
function areUpdatesConfirmed({ plan, results }: MergeItem): boolean {
  // With updates at 0 and 1 and the first removal at 2, the results 0 and 1 have to be there.
  const removal = plan.steps.findIndex(({ kind }) => kind === 'destroy')
  return results.slice(0, removal).every((result) => result !== null)
}

function isConsistent(item: MergeItem): boolean {
  const { phase, plan, results, pending, removal } = item
  if (!Array.isArray(results) || results.length !== plan.steps.length) return false
  const next = nextStepIndex(item)
  const confirmed = next < 0 ? results : results.slice(0, next)
  // Confirmations have no gaps: a result followed by two nulls is possible, but a null between two
  // results isn't.
  const areOthersOpen = results.slice(confirmed.length).every((result) => result === null)
  const areResultsValid = confirmed.every(
    (each) => isObject(each) && isRevision(each.observedFingerprint) && isTextId(each.state),
  )
  if (!areOthersOpen || !areResultsValid) return false
  // Undefined if all steps are confirmed, which rules out `reviewed`, `updates-confirmed` and
  // `removing` below.
  const kind = plan.steps[next]?.kind
  if ((phase === 'pending') !== (pending !== null)) return false
  if (pending && (pending.index !== next || !isTextId(pending.state))) return false
  if (phase === 'complete' && next >= 0) return false
  if (removal && !(isTextId(removal.state) && isRevision(removal.referenceFingerprint) && areUpdatesConfirmed(item)))
    return false
  if (phase === 'reviewed' && (kind !== 'update' || removal)) return false
  if (phase === 'updates-confirmed' && (kind !== 'destroy' || removal)) return false
  if (phase === 'removing' && (!kind || !removal)) return false
  // A removal can be pending only with an approval for the same state, as `begin` stores it.
  return !(pending && kind === 'destroy') || removal?.state === pending.state
}

function findItem(items: readonly MergeItem[], id: unknown): MergeItem {
  if (!isUuid(id)) throw invalidRecovery()
  const item = items.find((each) => each.id === id)
  if (!item) throw new Failure(404, 'MERGE_NOT_FOUND', 'This merge is not in the recovery history.')
  return item
}

function changedElsewhere(): Failure {
  return new Failure(409, 'MERGE_RECOVERY_CHANGED', 'This merge changed in another request. Reload its status.')
}
