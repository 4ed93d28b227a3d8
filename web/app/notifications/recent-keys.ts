/**
 * Keeps the time at which each key was last added, to tell whether it is still within its
 * lifetime.
 */
const MAX_KEYS = 2000

/** Remembers recent keys. Beyond the limit, the oldest ones are removed. */
export class RecentKeys {
  readonly #times = new Map<string, number>()
  readonly #lifetime: number

  constructor(lifetime = Number.POSITIVE_INFINITY) {
    this.#lifetime = lifetime
  }

  has(key: string, now = Date.now()): boolean {
    const time = this.#times.get(key)
    return time !== undefined && now - time < this.#lifetime
  }

  add(key: string, now = Date.now()): void {
    // A map keeps the position of an existing key. Deleting it first moves it to the end, so the
    // first key is the one added longest ago.
    this.#times.delete(key)
    this.#times.set(key, now)
    if (this.#times.size > MAX_KEYS) this.#times.delete(this.#times.keys().next().value!)
  }

  delete(key: string): void {
    this.#times.delete(key)
  }
}
