import { setTimeout as sleep } from 'node:timers/promises'
import { SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import type { Account } from '../account.ts'
import { BridgeError } from '../bridge-error.ts'
import type { Call } from '../call.ts'
import { digest } from '../folders/folders.ts'
import { isLockFolder, LOCK_PREFIX } from '../imap/lock-folders.ts'
import type { FetchedMessage, FlagChange, FolderEntry, MailboxConnection } from '../imap/mailbox-connection.ts'
import { providerFailure } from '../provider-errors.ts'
import { hasFlags, storeFlags } from './store-flags.ts'

const PAUSE_MS = 250
/** After this time, the owner of a lock must have crashed, and others may take it. */
const LOCK_LIFETIME_MS = 20_000
/** The flag has to be set well before others may take the lock. */
const FLAG_TIMEOUT_MS = 15_000
/** A draft has usually been sent this long after it was reserved. */
const SEND_TIMEOUT_MS = 5000
/** Some servers respond "busy" when they don't allow such a folder. */
const BUSY_TIMEOUT_MS = 1000
const MAX_TRIES = 3
const CYRUS_PAUSE_MS = 1000
/** The longest pause between two searches for stale locks. */
const MAX_WAIT_MS = 3_600_000

/**
 * Reserves drafts for sending by setting a flag. If several clients do that at the same moment, many servers report
 * success to all of them, and after a lost response, nobody can tell who has set the flag. But only one client can
 * create a folder with a certain name, so a folder named after the drafts serves as a lock. Stalwart lets several
 * clients create the same folder, but reports only to the first that it has set the flag. So both are needed. Returns
 * the messages that somebody else has reserved or removed.
 */
export async function reserveDrafts(
  call: Call,
  path: string,
  uids: readonly number[],
  change: FlagChange,
): Promise<readonly number[]> {
  const { mailbox } = call.account
  const lock = await lockName(call, path, uids)
  const { since, messages } = await acquireLock(call, lock, path, uids)
  const available = messages.filter((row) => !isReserved(row)).map(({ uid }) => uid)
  let skipped = uids
  try {
    const isLate = since !== undefined && performance.now() - since > FLAG_TIMEOUT_MS
    if (available.length > 0 && !isLate) {
      const changedByOthers = await storeFlags(call, path, available, change)
      // Others may have taken the lock by now, so the flag may be theirs.
      if (since !== undefined && performance.now() - since > LOCK_LIFETIME_MS) throw new BridgeError('unavailable')
      skipped = uids.filter((uid) => changedByOthers.includes(uid) || !available.includes(uid))
    }
  } finally {
    if (since !== undefined) void removeLock(mailbox, lock)
  }
  // The client will ask next whether the draft was sent by the other one.
  for (let waited = 0; skipped.length > 0 && waited < SEND_TIMEOUT_MS; waited += PAUSE_MS) {
    const reserved = { and: [{ uid: skipped.join() }, { flag: SEND_PENDING, set: true }] }
    if ((await mailbox.search(path, reserved)).length === 0) break
    await sleep(PAUSE_MS)
  }
  return skipped
}

function isReserved(row: FetchedMessage): boolean {
  return hasFlags(row, { add: [SEND_PENDING] })
}

async function lockName({ account }: Call, path: string, uids: readonly number[]): Promise<string> {
  const { prefix } = await account.folders.recent()
  return `${prefix}${LOCK_PREFIX}${digest([path, uids])}`
}

/** The locks of drafts that are being sent, by the hash of their UIDs. */
const heldLocks = perSignIn<Map<string, { lock: string; timer: NodeJS.Timeout }>, Account>(() => new Map())

/**
 * Reserves drafts in a folder that can't store the flag. The lock folder is kept until the drafts are released, or
 * until others may take it.
 */
export async function holdLock(call: Call, path: string, uids: readonly number[]): Promise<readonly number[]> {
  const { account } = call
  const lock = await lockName(call, path, uids)
  const { since, messages } = await acquireLock(call, lock, path, uids)
  if (since !== undefined) {
    const timer = setTimeout(() => releaseLock(account, path, uids), LOCK_LIFETIME_MS).unref()
    heldLocks(account).set(digest([path, uids]), { lock, timer })
  }
  if (messages.length === 0) releaseLock(account, path, uids)
  return uids.filter((uid) => !messages.some((row) => row.uid === uid))
}

export function releaseLock(account: Account, path: string, uids: readonly number[]): void {
  const name = digest([path, uids])
  const heldLock = heldLocks(account).get(name)
  if (!heldLock) return
  heldLocks(account).delete(name)
  // Otherwise, it would release the next lock on the same drafts too early.
  clearTimeout(heldLock.timer)
  void removeLock(account.mailbox, heldLock.lock)
}

/** Deletes a lock folder. If that fails, it is searched for later, as other programs would show the folder forever. */
async function removeLock(mailbox: MailboxConnection, lock: string): Promise<void> {
  if (!(await tryRemove(mailbox, lock))) scheduleSearch(mailbox)
}

/** Returns false if the provider is unavailable and it has to be tried later. */
async function tryRemove(mailbox: MailboxConnection, lock: string): Promise<boolean> {
  // Some servers take seconds to delete a folder, which would block the main connection.
  const connection = mailbox.inBackground()
  let failure: ReturnType<typeof providerFailure>
  for (let tries = 0; tries < MAX_TRIES; tries++) {
    try {
      await connection.deleteFolder(lock)
      return true
    } catch (error) {
      if (error instanceof BridgeError && error.kind === 'missing') return true
      failure = providerFailure(error)
    }
    // Cyrus refuses to delete two folders of one name in the same second.
    if (!failure) await sleep(CYRUS_PAUSE_MS)
  }
  return !failure || failure === 'auth'
}

/** Deletes the locks of clients that have crashed while sending, but none that is in use. */
export function removeStaleLocks(
  mailbox: MailboxConnection,
  locks: readonly FolderEntry[],
  waited = LOCK_LIFETIME_MS,
): void {
  const retryLater = () => scheduleSearch(mailbox, 2 * waited)
  if (locks.length > 0) setTimeout(() => void remove().catch(retryLater), LOCK_LIFETIME_MS).unref()

  async function remove(): Promise<void> {
    const { folders } = await mailbox.list()
    for (const { path, status } of locks) {
      const isSame = (now: FolderEntry) => now.path === path && now.status?.uidValidity === status?.uidValidity
      if (folders.some(isSame) && !(await tryRemove(mailbox, path))) return retryLater()
    }
  }
}

/** Mailboxes with a scheduled search for stale locks. */
const scheduledSearches = new WeakSet<MailboxConnection>()

/**
 * Searches for stale locks later. The server may still create a lock folder after the client has given up, or be
 * unavailable when it is to be deleted. The pauses between searches get longer and longer.
 */
function scheduleSearch(mailbox: MailboxConnection, wait = LOCK_LIFETIME_MS): void {
  if (scheduledSearches.has(mailbox) || wait > MAX_WAIT_MS) return
  scheduledSearches.add(mailbox)
  setTimeout(async () => {
    scheduledSearches.delete(mailbox)
    const list = await mailbox.list().catch(() => undefined)
    if (list) removeStaleLocks(mailbox, list.folders.filter(isLockFolder), wait)
    else scheduleSearch(mailbox, 2 * wait)
  }, wait).unref()
}

interface AcquiredLock {
  /** Undefined if the server doesn't allow such a folder, or if somebody else has the lock. */
  since?: number
  messages: readonly FetchedMessage[]
}

/** Creates a lock folder as soon as nobody else has it, then reads the flags of the messages. */
async function acquireLock(
  { account }: Call,
  lock: string,
  path: string,
  uids: readonly number[],
): Promise<AcquiredLock> {
  const { mailbox } = account
  for (let waited = 0; ; waited += PAUSE_MS) {
    const since = performance.now()
    try {
      return { since, messages: await mailbox.createLock(lock, path, uids) }
    } catch (error) {
      const kind = error instanceof BridgeError ? error.kind : 'auth'
      if (kind === 'auth' || waited > 2 * LOCK_LIFETIME_MS) throw error
      if (kind === 'unavailable') scheduleSearch(mailbox)
      // After a lost connection, the folder may exist all the same, and not every server gives a reason when it
      // refuses.
      const lockExists = kind === 'exists' || (await mailbox.list()).folders.some((folder) => folder.path === lock)
      const isTemporary = kind === 'unavailable' || (kind === 'busy' && waited < BUSY_TIMEOUT_MS)
      if (lockExists || !isTemporary) {
        await mailbox.select(path)
        const messages = await mailbox.fetch(path, uids, { flags: true })
        // There is no point in waiting for drafts that are already being sent.
        if (!lockExists || messages.every(isReserved)) return { messages }
      }
      if (lockExists && waited >= LOCK_LIFETIME_MS) await mailbox.deleteFolder(lock).catch(() => {})
    }
    await sleep(PAUSE_MS)
  }
}
