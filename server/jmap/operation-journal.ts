import { Failure } from '../lib/failure.ts'
import { revisionOf } from '../lib/revision.ts'

const LIFETIME = 30 * 60_000

/** One change that the page asked for, however often it repeats the request. */
export interface Operation<Plan> {
  /** What the first attempt worked out; a later one goes on from there. */
  plan?: Plan
}

interface Entry<Plan, Result> extends Operation<Plan> {
  digest: string
  expires: number
  running?: Promise<Result>
  result?: Result
  refusal?: Failure
}

interface JournalRules {
  /** Most operations within half an hour. */
  most: number
  full: () => Failure
  /** A request has the id of another operation. */
  altered: () => Failure
  /** Whether a failure answers every repeat, too; after any other the next repeat makes a new attempt. */
  isFinal: (failure: Failure) => boolean
}

/**
 * The operations of one sign-in, by ids that the page makes: a repeated request joins the running attempt, gets the
 * result or the refusal again, or goes on where an attempt with an open outcome ended.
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
    if (entry.refusal) throw entry.refusal
    if (entry.running) return entry.running

    entry.running = attempt(entry)
    try {
      entry.result = await entry.running
      return entry.result
    } catch (error) {
      if (error instanceof Failure && this.#rules.isFinal(error)) entry.refusal = error
      throw error
    } finally {
      delete entry.running
    }
  }

  #entry(id: string, digest: string): Entry<Plan, Result> {
    const now = Date.now()
    // All live equally long, so that the oldest come first.
    for (const [old, { running, expires }] of this.#entries) {
      if (expires > now) break
      if (!running) this.#entries.delete(old)
    }
    const known = this.#entries.get(id)
    if (known && known.digest !== digest) throw this.#rules.altered()
    if (!known && this.#entries.size >= this.#rules.most) throw this.#rules.full()
    const entry = known ?? { digest, expires: now + LIFETIME }
    this.#entries.set(id, entry)
    return entry
  }
}
