import { SEND_CANCELED, SEND_PENDING } from '../../shared/mail/mail-tags.ts'
import { perSignIn } from '../jmap/per-sign-in.ts'
import { ExpiringCache } from '../lib/expiring-cache.ts'
import { isOutsider } from '../lib/outsiders.ts'
import { TemporaryFile } from '../vault/temporary-file.ts'
import type { Account } from './account.ts'
import { emailId, type Place, parseEmailId } from './ids.ts'

const MAX_ALIASES = 2000
const MAX_ALIAS_CHAIN = 8
const MAX_VOLATILE = 500
const MAX_SOURCE_BYTES = 50_331_648
const SOURCE_LIFETIME_MS = 300_000

/** Sending relies on these keywords, so they are kept in memory for folders that can't store them. */
export const VOLATILE_KEYWORDS: readonly string[] = [SEND_PENDING, SEND_CANCELED]

/** A moved message gets a new id. These lead from the old ids to the new ones. */
const aliases = perSignIn<ExpiringCache<string>, Account>(() => new ExpiringCache({ maxSize: MAX_ALIASES }))
/** The new ids of moved messages. */
const movedIds = perSignIn<ExpiringCache<true>, Account>(() => new ExpiringCache({ maxSize: MAX_ALIASES }))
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
  let current = id
  for (let step = 0; typeof current === 'string' && step < MAX_ALIAS_CHAIN; step++) {
    const next = aliases(account).get(current)
    if (next === undefined) break
    current = next
  }
  return parseEmailId(current)
}

export function recordMove(account: Account, from: Place, to: Place): void {
  aliases(account).set(emailId(from), emailId(to))
  movedIds(account).set(emailId(to), true)
  const keywords = volatileKeywords(account).get(emailId(from))
  if (keywords) volatileKeywords(account).set(emailId(to), keywords)
  const source = sources(account).get(emailId(from), account.now())
  if (source) sources(account).set(emailId(to), source, account.now())
}

/** Whether a message is not new, but was moved to its folder. */
export function wasMoved(account: Account, id: string): boolean {
  return movedIds(account).get(id) === true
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
