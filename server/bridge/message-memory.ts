import { SEND_CANCELED, SEND_PENDING } from '../../shared/mail/mail-tags.ts'
import { perSignIn } from '../jmap/per-sign-in.ts'
import { ExpiringCache } from '../lib/expiring-cache.ts'
import { isOutsider } from '../lib/outsiders.ts'
import { TemporaryFile } from '../vault/temporary-file.ts'
import type { Account } from './account.ts'
import { emailId, type Place } from './ids.ts'

const MAX_VOLATILE = 500
const MAX_SOURCE_BYTES = 50_331_648
const SOURCE_LIFETIME_MS = 300_000

/** Sending relies on these keywords, so they are kept in memory for folders that can't store them. */
export const VOLATILE_KEYWORDS: readonly string[] = [SEND_PENDING, SEND_CANCELED]

const volatileKeywords = perSignIn<ExpiringCache<ReadonlySet<string>>, Account>(
  () => new ExpiringCache({ maxSize: MAX_VOLATILE }),
)
/** Messages that were just stored. The client reads a saved draft back with all its files. */
const sources = perSignIn<ExpiringCache<TemporaryFile>, Account>(
  () =>
    new ExpiringCache({ maxSize: MAX_SOURCE_BYTES, lifetimeMs: SOURCE_LIFETIME_MS, sizeOf: ({ size }) => size + 1000 }),
)

/** Returns the current place of a message, by any id that it has had. */
export function currentPlace(account: Account, id: unknown): Place | undefined {
  return typeof id === 'string' ? account.movedMessages.placeOf(account.id, id) : undefined
}

/** Returns the id of the message in a place. It keeps the one that it had before it was moved. */
export function permanentId(account: Account, place: Place): string {
  return account.movedMessages.idOf(account.id, place)
}

export function recordMove(account: Account, from: Place, to: Place): void {
  account.movedMessages.recordMove(account.id, from, to)
  const keywords = volatileKeywords(account).get(emailId(from))
  if (keywords) volatileKeywords(account).set(emailId(to), keywords)
  const source = sources(account).get(emailId(from), account.now())
  if (source) sources(account).set(emailId(to), source, account.now())
}

/** Whether a message is not new, but was moved to its folder. */
export function wasMoved(account: Account, place: Place): boolean {
  return account.movedMessages.wasMoved(account.id, place)
}

export function volatileKeywordsOf(account: Account, place: Place): ReadonlySet<string> {
  return volatileKeywords(account).get(emailId(place)) ?? new Set()
}

export function setVolatileKeywords(account: Account, place: Place, keywords: ReadonlySet<string>): void {
  if (volatileKeywordsOf(account, place).symmetricDifference(keywords).size === 0) return
  volatileKeywords(account).set(emailId(place), keywords)
  account.folders.noteVolatileChange()
}

const pendingStores = perSignIn<Set<Promise<unknown>>, Account>(() => new Set())

/** Registers a message that is being stored, so that a search can wait for it. */
export async function trackStoring<T>(account: Account, storing: Promise<T>): Promise<T> {
  const pending = pendingStores(account)
  pending.add(storing)
  return storing.finally(() => pending.delete(storing))
}

/** Waits for all messages that are being stored. Returns false if there are none. */
export async function waitForStoring(account: Account): Promise<boolean> {
  const pending = [...pendingStores(account)]
  await Promise.allSettled(pending)
  return pending.length > 0
}

/** Caches a message to save a download. If that fails, it is read from the provider. */
export async function cacheSource(account: Account, place: Place, source: Buffer): Promise<void> {
  const file = await TemporaryFile.create([source], { isOutsider: isOutsider(account) }).catch(() => undefined)
  if (file) sources(account).set(emailId(place), file, account.now())
}

export async function cachedSource(account: Account, place: Place): Promise<Buffer | undefined> {
  return sources(account)
    .get(emailId(place), account.now())
    ?.readAll()
    .catch(() => undefined)
}
