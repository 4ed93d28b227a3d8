import { setTimeout as sleep } from 'node:timers/promises'
import { SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import { perSignIn } from '../../jmap/sign-in-memory.ts'
import type { Account } from '../account.ts'
import { BridgeError } from '../bridge-error.ts'
import type { Call } from '../call.ts'
import { digest } from '../folders/folders.ts'
import { CLAIM, isClaim } from '../imap/claims.ts'
import type { FetchedMessage, FlagChange, FolderEntry, MailboxConnection } from '../imap/mailbox-connection.ts'
import { lossOfProvider } from '../set-outcomes.ts'
import { isDone, storeFlags } from './store-flags.ts'

const PAUSE = 250
/** Milliseconds for which somebody may hold a claim. After that he has broken off, and others may take it. */
const LONGEST_CLAIM = 20_000
/** Milliseconds in which the mark has to follow the claim, well before others take it away. */
const TIME_TO_MARK = 15_000
/** Milliseconds in which somebody who has marked a draft mostly has sent it. */
const TIME_TO_SEND = 5000
/** Some servers say that they are busy, and mean that they make no such folder. */
const LONGEST_BUSY = 1000
const MOST_TRIES = 3
const A_SECOND = 1000
/** Milliseconds between two looks at a provider that stays away. */
const LONGEST_WAIT = 3_600_000

/**
 * Marks drafts as being sent. Many servers would set the mark for everybody who asks at the same moment, and when its
 * answer is lost, nobody could tell his own mark from another's. But they make a folder for one only, so whoever has made
 * the folder named after a draft is alone with it. Stalwart makes one for everybody, and tells only the first of them that
 * it has set the mark: neither is enough alone. Gives the messages that somebody else has marked, or taken away.
 */
export async function reserve(
  call: Call,
  path: string,
  uids: readonly number[],
  change: FlagChange,
): Promise<readonly number[]> {
  const { mailbox } = call.account
  const claim = await claimOn(call, path, uids)
  const { since, found } = await claimed(call, claim, path, uids)
  const open = found.filter((row) => !isMarked(row)).map(({ uid }) => uid)
  let lost = uids
  try {
    const isLate = since !== undefined && performance.now() - since > TIME_TO_MARK
    if (open.length > 0 && !isLate) {
      const left = await storeFlags(call, path, open, change)
      // Others may have taken the claim since: nobody can say whose mark it is.
      if (since !== undefined && performance.now() - since > LONGEST_CLAIM) throw new BridgeError('unavailable')
      lost = uids.filter((uid) => left.includes(uid) || !open.includes(uid))
    }
  } finally {
    // Nobody has to wait for that.
    if (since !== undefined) void giveUp(mailbox, claim)
  }
  // Whoever has lost wants to know next whether it was sent.
  for (let waited = 0; lost.length > 0 && waited < TIME_TO_SEND; waited += PAUSE) {
    const marked = { and: [{ uid: lost.join() }, { flag: SEND_PENDING, set: true }] }
    if ((await mailbox.search(path, marked)).length === 0) break
    await sleep(PAUSE)
  }
  return lost
}

function isMarked(row: FetchedMessage): boolean {
  return isDone(row, { add: [SEND_PENDING] })
}

async function claimOn({ account }: Call, path: string, uids: readonly number[]): Promise<string> {
  const { prefix } = await account.folders.recent()
  return `${prefix}${CLAIM}${digest([path, uids])}`
}

/** Claims on letters that are on their way, by these. */
const held = perSignIn<Map<string, { claim: string; end: NodeJS.Timeout }>, Account>(() => new Map())

/**
 * The same at a server that keeps no such marks: there the folder itself says that the drafts are being sent, until they
 * are let go, or for as long as others wait.
 */
export async function hold(call: Call, path: string, uids: readonly number[]): Promise<readonly number[]> {
  const { account } = call
  const claim = await claimOn(call, path, uids)
  const { since, found } = await claimed(call, claim, path, uids)
  if (since !== undefined) {
    const end = setTimeout(() => letGo(account, path, uids), LONGEST_CLAIM).unref()
    held(account).set(digest([path, uids]), { claim, end })
  }
  if (found.length === 0) letGo(account, path, uids)
  return uids.filter((uid) => !found.some((row) => row.uid === uid))
}

export function letGo(account: Account, path: string, uids: readonly number[]): void {
  const name = digest([path, uids])
  const own = held(account).get(name)
  if (!own) return
  held(account).delete(name)
  // Or it would end the next claim on the same drafts too early.
  clearTimeout(own.end)
  void giveUp(account.mailbox, own.claim)
}

/** When the line breaks, nobody knows whether the claim is still there, and other programs would show it for ever. */
async function giveUp(mailbox: MailboxConnection, claim: string): Promise<void> {
  if (!(await isRemoved(mailbox, claim))) removeLatecomers(mailbox)
}

/** False when the provider is away, so that it has to be tried later. */
async function isRemoved(mailbox: MailboxConnection, claim: string): Promise<boolean> {
  // Some servers take seconds for that, and whatever is asked on the same line would wait.
  const line = mailbox.aside()
  let loss: ReturnType<typeof lossOfProvider>
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    try {
      await line.deleteFolder(claim)
      return true
    } catch (error) {
      if (error instanceof BridgeError && error.kind === 'missing') return true
      loss = lossOfProvider(error)
    }
    // Cyrus refuses to delete two folders of one name in the same second.
    if (!loss) await sleep(A_SECOND)
  }
  return !loss || loss === 'auth'
}

/** Removes what computers have left behind that broke off while they were sending, and nothing that is in use. */
export function removeLeftClaims(
  mailbox: MailboxConnection,
  claims: readonly FolderEntry[],
  waited = LONGEST_CLAIM,
): void {
  const later = () => removeLatecomers(mailbox, 2 * waited)
  if (claims.length > 0) setTimeout(() => void remove().catch(later), LONGEST_CLAIM).unref()

  async function remove(): Promise<void> {
    const { folders } = await mailbox.list()
    for (const { path, status } of claims) {
      const isSame = (now: FolderEntry) => now.path === path && now.status?.uidValidity === status?.uidValidity
      if (folders.some(isSame) && !(await isRemoved(mailbox, path))) return later()
    }
  }
}

/** Mailboxes in which claims are looked for in a while. */
const toBeSearched = new WeakSet<MailboxConnection>()

/**
 * A claim that was given up can still be made, long after everybody has gone on, or could not be removed as the provider
 * was away. One that stays away is asked less and less often.
 */
function removeLatecomers(mailbox: MailboxConnection, wait = LONGEST_CLAIM): void {
  if (toBeSearched.has(mailbox) || wait > LONGEST_WAIT) return
  toBeSearched.add(mailbox)
  setTimeout(async () => {
    toBeSearched.delete(mailbox)
    const list = await mailbox.list().catch(() => undefined)
    if (list) removeLeftClaims(mailbox, list.folders.filter(isClaim), wait)
    else removeLatecomers(mailbox, 2 * wait)
  }, wait).unref()
}

interface Claimed {
  /** Absent where the server lets nobody make such a folder, or somebody else has it. */
  since?: number
  found: readonly FetchedMessage[]
}

/** Makes a folder, once nobody else has it, and then looks how messages are marked. */
async function claimed({ account }: Call, claim: string, path: string, uids: readonly number[]): Promise<Claimed> {
  const { mailbox } = account
  for (let waited = 0; ; waited += PAUSE) {
    const since = performance.now()
    try {
      return { since, found: await mailbox.claim(claim, path, uids) }
    } catch (error) {
      const kind = error instanceof BridgeError ? error.kind : 'auth'
      if (kind === 'auth' || waited > 2 * LONGEST_CLAIM) throw error
      if (kind === 'unavailable') removeLatecomers(mailbox)
      // When the line broke, it may be there all the same; and not every server says why it refuses.
      const isThere = kind === 'exists' || (await mailbox.list()).folders.some((folder) => folder.path === claim)
      const isPassing = kind === 'unavailable' || (kind === 'busy' && waited < LONGEST_BUSY)
      if (isThere || !isPassing) {
        await mailbox.select(path)
        const found = await mailbox.fetch(path, uids, { flags: true })
        // What is being sent already is worth no wait.
        if (!isThere || found.every(isMarked)) return { found }
      }
      if (isThere && waited >= LONGEST_CLAIM) await mailbox.deleteFolder(claim).catch(() => {})
    }
    await sleep(PAUSE)
  }
}
