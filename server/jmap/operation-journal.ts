import { Failure } from '../lib/failure.ts'
import { revisionOf } from '../lib/revision.ts'

const LIFETIME_MS = 30 * 60_000

/** A change that the page has requested, possibly several times. */
export interface Operation<Plan> {
  /** What the first attempt has prepared. The next one continues from there. */
  plan?: Plan
}

interface Entry<Plan, Result> extends Operation<Plan> {
  digest: string
  expires: number
  running?: Promise<Result>
  result?: Result
  failure?: Failure
}

interface JournalRules {
  /** Within half an hour. */
  maxOperations: number
  full: () => Failure
  /** The id of an operation was used again for another change. */
  contentChanged: () => Failure
  /** Whether a failure is returned for each repetition as well. After any other failure, the next one tries again. */
  isFinal: (failure: Failure) => boolean
}

/**
 * Carries out each change only once, although the page repeats a request whose response never arrived. The page gives
 * each change an id. A repetition waits for the running attempt, gets the same result or failure again, or continues an
 * attempt whose outcome is unknown. Each sign-in has its own journal.
 */
export class OperationJournal<Plan, Result extends object> {
  readonly #rules: JournalRules
  readonly #entries = new Map<string, Entry<Plan, Result>>()

  constructor(rules: JournalRules) {
    this.#rules = rules
  }

  async run(
    id: string,
    content: unknown,
    attempt: (operation: Operation<Plan>) => Promise<Result>,
  ): Promise<Result | (Result & { unchanged: true })> {
    const entry = this.#entry(id, revisionOf(content))
    if (entry.result) return { ...entry.result, unchanged: true }
    if (entry.failure) throw entry.failure
    if (entry.running) return entry.running

    entry.running = attempt(entry)
    try {
      entry.result = await entry.running
      return entry.result
    } catch (error) {
      if (error instanceof Failure && this.#rules.isFinal(error)) entry.failure = error
      throw error
    } finally {
      delete entry.running
    }
  }

  #entry(id: string, digest: string): Entry<Plan, Result> {
    const now = Date.now()
    // All entries have the same lifetime, so the first ones expire first.
    for (const [earlierId, { running, expires }] of this.#entries) {
      if (expires > now) break
      if (!running) this.#entries.delete(earlierId)
    }
    const existing = this.#entries.get(id)
    if (existing && existing.digest !== digest) throw this.#rules.contentChanged()
    if (!existing && this.#entries.size >= this.#rules.maxOperations) throw this.#rules.full()
    const entry = existing ?? { digest, expires: now + LIFETIME_MS }
    this.#entries.set(id, entry)
    return entry
  }
}
