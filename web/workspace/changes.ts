import type { Environment } from '../lib/environment.ts'
import { Store } from '../lib/store.ts'

interface ChangesState {
  /** The keys of all objects with running or waiting changes, once per change. */
  pending: readonly string[]
}

/**
 * Changes that the mail server has not confirmed yet. Changes of the same object run one after another, changes of
 * different objects run in parallel.
 */
export class Changes extends Store<ChangesState> {
  readonly #lastChanges = new Map<string, Promise<void>>()

  readonly #environment: Environment

  constructor(environment: Environment) {
    super({ pending: [] })
    this.#environment = environment
  }

  /** Runs `work` once all earlier changes of these objects have finished, whether they succeeded or not. */
  async run<T>(objects: string | string[], work: () => Promise<T>): Promise<T> {
    const keys = [objects].flat()
    // The page may already show the change as done.
    const release = this.#environment.addUnsavedWork()
    const earlierChanges = keys.flatMap((key) => this.#lastChanges.get(key) ?? [])
    const { promise: change, resolve: finish } = Promise.withResolvers<void>()
    for (const key of keys) this.#lastChanges.set(key, change)
    this.set({ pending: [...this.state.pending, ...keys] })
    try {
      if (earlierChanges.length) await Promise.all(earlierChanges)
      return await work()
    } finally {
      finish()
      release()
      for (const key of keys) if (this.#lastChanges.get(key) === change) this.#lastChanges.delete(key)
      this.set({ pending: withoutKeys(this.state.pending, keys) })
    }
  }

  /** Whether this object is being changed, or without a key, whether any object is. */
  isBusy(object?: string): boolean {
    const { pending } = this.state
    return object === undefined ? pending.length > 0 : pending.includes(object)
  }
}

function withoutKeys(pending: readonly string[], keys: string[]): string[] {
  return keys.reduce((remaining, key) => remaining.toSpliced(remaining.indexOf(key), 1), [...pending])
}
