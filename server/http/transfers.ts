import { setTimeout as sleep } from 'node:timers/promises'
import { Failure } from '../jmap/failure.ts'

/** The transfer flags of one sign-in. */
interface TransferFlags {
  uploading?: boolean
  downloading?: boolean
}

/** Milliseconds that a transfer waits for its place. */
const PATIENCE = 10_000
const BUSY = 'Another file is transferring. Try again shortly.'

/** Each holds a whole file in memory: `most` bounds what all of them take. */
const KINDS = {
  upload: { running: 'uploads', flag: 'uploading', most: 10 },
  download: { running: 'downloads', flag: 'downloading', most: 10 },
} as const

/** Admits file transfers: one upload and one download of each sign-in, and only so many of all people together. */
export class Transfers {
  uploads = 0
  downloads = 0
  #ended = Promise.withResolvers<void>()

  /** Counts a transfer, as soon as there is room for it. The caller runs the given function when it ends. */
  async begin(kind: keyof typeof KINDS, flags: TransferFlags, code: string, message = BUSY): Promise<() => void> {
    const { running, flag, most } = KINDS[kind]
    const isFull = () => flags[flag] || this[running] >= most
    if (isFull()) {
      const waiting = new AbortController()
      const late = sleep(PATIENCE, true, { signal: waiting.signal, ref: false }).catch(() => true)
      while (isFull()) if (await Promise.race([this.#ended.promise, late])) throw new Failure(429, code, message)
      waiting.abort()
    }
    this[running]++
    flags[flag] = true
    let released = false
    return () => {
      if (released) return
      released = true
      this[running]--
      flags[flag] = false
      const ended = this.#ended
      this.#ended = Promise.withResolvers()
      ended.resolve()
    }
  }
}
