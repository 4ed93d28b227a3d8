/** Does work for all tabs of the browser: it waits while another one does it, and goes on from there when that one ends. */
export async function inOneTab(lock: string, signal: AbortSignal, work: () => Promise<void>): Promise<void> {
  try {
    await navigator.locks.request(lock, { signal }, () => (signal.aborted ? undefined : work()))
  } catch (error) {
    if (!signal.aborted) throw error
  }
}

const MOST_KEYS = 2000

/** What was seen lately. The oldest is forgotten first. */
export class Seen {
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
    this.#times.delete(key)
    this.#times.set(key, now)
    if (this.#times.size > MOST_KEYS) this.#times.delete(this.#times.keys().next().value!)
  }

  forget(key: string): void {
    this.#times.delete(key)
  }
}
