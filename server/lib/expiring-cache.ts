interface CacheOptions<Value> {
  /** How long an entry is kept after it was set. */
  lifetimeMs?: number
  /** The most entries, or the total of their sizes where `sizeOf` is given. The oldest are removed first. */
  maxSize?: number
  sizeOf?: (value: Value) => number
}

/**
 * How far `now` may be behind the time at which an entry was set: callers may pass the time at which their work began.
 */
const CLOCK_TOLERANCE_MS = 60_000

/** A map whose entries expire. Each method takes the current time, since tests and callers have clocks of their own. */
export class ExpiringCache<Value> {
  /** The first to expire comes first. */
  readonly #entries = new Map<string, { value: Value; expires: number; size: number }>()
  readonly #lifetimeMs: number
  readonly #maxSize: number
  readonly #sizeOf: (value: Value) => number
  #size = 0

  constructor({
    lifetimeMs = Number.POSITIVE_INFINITY,
    maxSize = Number.POSITIVE_INFINITY,
    sizeOf = () => 1,
  }: CacheOptions<Value>) {
    this.#lifetimeMs = lifetimeMs
    this.#maxSize = maxSize
    this.#sizeOf = sizeOf
  }

  get(key: string, now = Date.now()): Value | undefined {
    const entry = this.#entries.get(key)
    if (!entry || entry.expires <= now) return undefined
    // After the system clock was set back, an entry would otherwise last much longer than its lifetime.
    return entry.expires - now > this.#lifetimeMs + CLOCK_TOLERANCE_MS ? undefined : entry.value
  }

  /** Setting a key again restarts its lifetime. */
  set(key: string, value: Value, now = Date.now()): void {
    this.delete(key)
    const size = this.#sizeOf(value)
    this.#entries.set(key, { value, expires: now + this.#lifetimeMs, size })
    this.#size += size
    for (const [oldest, { expires }] of this.#entries) {
      if (expires > now && this.#size <= this.#maxSize) break
      this.delete(oldest)
    }
  }

  delete(key: string): void {
    this.#size -= this.#entries.get(key)?.size ?? 0
    this.#entries.delete(key)
  }

  count(now = Date.now()): number {
    for (const [oldest, { expires }] of this.#entries) {
      if (expires > now) break
      this.delete(oldest)
    }
    return this.#entries.size
  }
}
