import { Failure } from '../../lib/failure.ts'

const MAX_WAITING = 64

interface Lock {
  readers: number
  isExclusive: boolean
  waiting: { exclusive: boolean; start: () => void }[]
}

/**
 * Locks by key, which several tasks can share unless one of them needs it exclusively. Tasks get a lock in the order in
 * which they have requested it.
 */
export class ReadWriteLocks {
  readonly #locks = new Map<string, Lock>()

  /** Waits for a lock, and returns the function that releases it. */
  async acquire(key: string, exclusive = false): Promise<() => void> {
    const lock = this.#locks.get(key) ?? { readers: 0, isExclusive: false, waiting: [] }
    if (lock.waiting.length >= MAX_WAITING)
      throw new Failure(429, 'OFFICE_FILE_BUSY', 'This account is busy. Try again shortly.')
    this.#locks.set(key, lock)
    const turn = new Promise<void>((start) => lock.waiting.push({ exclusive, start }))
    this.#startNext(key, lock)
    await turn
    let isReleased = false
    return () => {
      if (isReleased) return
      isReleased = true
      if (exclusive) lock.isExclusive = false
      else lock.readers--
      this.#startNext(key, lock)
    }
  }

  #startNext(key: string, lock: Lock): void {
    for (let next = lock.waiting[0]; next && !lock.isExclusive; next = lock.waiting[0]) {
      if (next.exclusive && lock.readers > 0) return
      if (next.exclusive) lock.isExclusive = true
      else lock.readers++
      lock.waiting.shift()
      next.start()
    }
    if (lock.readers === 0 && !lock.isExclusive) this.#locks.delete(key)
  }
}
