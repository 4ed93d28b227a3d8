import { SEND_CANCELED, SEND_PENDING } from '../../shared/mail/mail-tags.ts'
import { perSignIn, ShortMemory } from '../jmap/sign-in-memory.ts'
import { SetAside } from '../vault/set-aside.ts'
import type { Account } from './account.ts'
import { emailId, type Place, parseEmailId } from './ids.ts'

const MOST_MOVES = 2000
const LONGEST_WAY = 8
const MOST_MARKED = 500
const MOST_BYTES = 50_331_648
const SOURCE_LIFETIME = 300_000

/** Marks that sending relies on. They are kept here for folders that cannot store them. */
export const VITAL_MARKS: readonly string[] = [SEND_PENDING, SEND_CANCELED]

/** A message that is moved gets another id; by these, the one before still leads to it. */
const moves = perSignIn<ShortMemory<string>, Account>(() => new ShortMemory({ most: MOST_MOVES }))
/** Ids that messages got by being moved here. */
const arrivals = perSignIn<ShortMemory<true>, Account>(() => new ShortMemory({ most: MOST_MOVES }))
const marks = perSignIn<ShortMemory<ReadonlySet<string>>, Account>(() => new ShortMemory({ most: MOST_MARKED }))
/** Messages that were just stored: whoever saves a letter reads it back, with all its files. */
const sources = perSignIn<ShortMemory<SetAside>, Account>(
  () => new ShortMemory({ most: MOST_BYTES, lifetime: SOURCE_LIFETIME, weigh: ({ size }) => size + 1000 }),
)

/** Where a message was put last, by any id that it has had. */
export function placeNow(account: Account, id: unknown): Place | undefined {
  let now = id
  for (let step = 0; typeof now === 'string' && step < LONGEST_WAY; step++) {
    const next = moves(account).get(now)
    if (next === undefined) break
    now = next
  }
  return parseEmailId(now)
}

export function noteMove(account: Account, from: Place, to: Place): void {
  moves(account).set(emailId(from), emailId(to))
  arrivals(account).set(emailId(to), true)
  const kept = marks(account).get(emailId(from))
  if (kept) marks(account).set(emailId(to), kept)
  const source = sources(account).get(emailId(from), account.now())
  if (source) sources(account).set(emailId(to), source, account.now())
}

/** Whether a message only looks new, having been moved to where it is. */
export function wasMoved(account: Account, id: string): boolean {
  return arrivals(account).get(id) === true
}

export function marksOf(account: Account, place: Place): ReadonlySet<string> {
  return marks(account).get(emailId(place)) ?? new Set()
}

export function mark(account: Account, place: Place, wanted: ReadonlySet<string>): void {
  if (marksOf(account, place).symmetricDifference(wanted).size === 0) return
  marks(account).set(emailId(place), wanted)
  account.folders.marked()
}

/** Letters that are being stored. */
const underWay = perSignIn<Set<Promise<unknown>>, Account>(() => new Set())

/** Lets nobody say that a letter is not there while it is still on its way into the mailbox. */
export async function whileStored<T>(account: Account, storing: Promise<T>): Promise<T> {
  const all = underWay(account)
  all.add(storing)
  return storing.finally(() => all.delete(storing))
}

/** Waits for the letters that are being stored; false when there are none. */
export async function allStored(account: Account): Promise<boolean> {
  const all = [...underWay(account)]
  await Promise.allSettled(all)
  return all.length > 0
}

/** Only spares the way to the provider, so nothing depends on it. */
export async function keepSource(account: Account, place: Place, source: Buffer): Promise<void> {
  const kept = await SetAside.put([source], { isOutsider: account.server.custom }).catch(() => undefined)
  if (kept) sources(account).set(emailId(place), kept, account.now())
}

export async function sourceOf(account: Account, place: Place): Promise<Buffer | undefined> {
  return sources(account)
    .get(emailId(place), account.now())
    ?.whole()
    .catch(() => undefined)
}
