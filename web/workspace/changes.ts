import type { Environment } from '../lib/environment.ts'
import { Store } from '../lib/store.ts'

interface ChangesState {
  /** The objects that changes run on or wait for, each as often as there are. */
  pending: readonly string[]
}

/**
 * The changes that the user asked for and the mail server has not confirmed. Two of one object never overtake each
 * other; those of different objects run beside each other.
 */
export class Changes extends Store<ChangesState> {
  readonly #last = new Map<string, Promise<void>>()

  readonly #environment: Environment

  constructor(environment: Environment) {
    super({ pending: [] })
    this.#environment = environment
  }

  /** Does the work when all earlier changes of these objects are done, well or not. */
  async run<T>(objects: string | string[], work: () => Promise<T>): Promise<T> {
    const keys = [objects].flat()
    // It may be shown as done already.
    const release = this.#environment.addUnsavedWork()
    const earlier = keys.flatMap((key) => this.#last.get(key) ?? [])
    const { promise: turn, resolve: done } = Promise.withResolvers<void>()
    for (const key of keys) this.#last.set(key, turn)
    this.set({ pending: [...this.state.pending, ...keys] })
    try {
      if (earlier.length) await Promise.all(earlier)
      return await work()
    } finally {
      done()
      release()
      for (const key of keys) if (this.#last.get(key) === turn) this.#last.delete(key)
      this.set({ pending: without(this.state.pending, keys) })
    }
  }

  /** Whether anything, or this object, is being changed. */
  isBusy(object?: string): boolean {
    const { pending } = this.state
    return object === undefined ? pending.length > 0 : pending.includes(object)
  }
}

function without(pending: readonly string[], done: string[]): string[] {
  return done.reduce((left, key) => left.toSpliced(left.indexOf(key), 1), [...pending])
}
