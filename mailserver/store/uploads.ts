import { RateLimit } from '../rate-limit.ts'
import type { Account } from './account.ts'
import type { Blob } from './blobs.ts'
import type { Clock } from './clock.ts'
import type { Store } from './store.ts'

const HOUR = 3_600_000
const MAX_FILES = 1000
const MAX_OCTETS = 50_000_000

/** Limits a user's uploads until the next full hour. Those that are already part of a message count as well. */
export class UploadLimits {
  readonly #files: RateLimit
  readonly #octets: RateLimit

  constructor(clock: Clock, hasLimits: boolean) {
    this.#files = new RateLimit(clock, hasLimits ? MAX_FILES : Number.POSITIVE_INFINITY, HOUR)
    this.#octets = new RateLimit(clock, hasLimits ? MAX_OCTETS : Number.POSITIVE_INFINITY, HOUR)
  }

  get secondsLeft(): number {
    return this.#files.secondsLeft
  }

  allows(user: Account, octets: number): boolean {
    return this.#octets.allows(user.id, octets) && this.#files.allows(user.id)
  }
}

/** Stores an upload for an hour. Returns undefined if the user has uploaded too much. */
export function storeUpload(
  { blobs, clock, uploads }: Store,
  account: Account,
  user: Account,
  bytes: Buffer,
  type: string,
): Blob | undefined {
  const now = clock.now()
  for (const blob of blobs.uploadsOf(user.id)) if (blob.upload!.expiresAt <= now) blobs.remove(blob.id)
  if (!uploads.allows(user, bytes.length)) return undefined
  const upload = { userId: user.id, expiresAt: now + HOUR }
  return blobs.add({ accountId: account.id, type, origin: { source: bytes }, upload })
}
