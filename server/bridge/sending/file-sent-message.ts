import { setTimeout as sleep } from 'node:timers/promises'
import type { JsonObject } from '../../../shared/lib/json.ts'
import type { Account } from '../account.ts'
import { type Call, uninterruptible } from '../call.ts'
import type { ListedFolder } from '../folders/folders.ts'
import { emailId, type Place, parseEmailId } from '../ids.ts'
import type { FetchedMessage, MailboxConnection, Uids } from '../imap/mailbox-connection.ts'
import { currentPlace, recordMove } from '../message-memory.ts'
import { providerFailure } from '../provider-errors.ts'
import { fetchMessages, locate, locatePlace } from '../reading/fetch-messages.ts'
import { deleteMessages } from '../writing/email-set.ts'
import { applyUpdates, planUpdate } from '../writing/message-updates.ts'
import { messageIdOf, storeMessage } from '../writing/store-message.ts'
import type { UnfiledMessage } from './unfiled-messages.ts'

/** A provider that files sent messages itself has usually done so after this time. */
const PROVIDER_TIME_MS = 5000
const PAUSE_MS = 1000
/** The provider's copy may come later. It is looked for until then, after twice the time in each round. */
const MAX_WAIT_MS = 64_000
const MAX_TRIES = 3
/** A copy is expected among the newest messages in the Sent folder. */
const NEWEST_COUNT = 20

type Copy = Place & Pick<FetchedMessage, 'serverId'>

/** The accounts for which `fileRemaining` is running. */
const accountsBeingFiled = new WeakSet<Account>()

/**
 * Moves a draft that has been sent to the Sent folder. This can be repeated until it succeeds, even after a restart,
 * since it never creates a second copy. Until it is done, nothing else shows that the message has been sent.
 */
export async function afterSend(call: Call, message: UnfiledMessage, source: Buffer): Promise<void> {
  const { unfiled } = call.account
  unfiled.add(message)
  for (let tries = 1; ; tries++) {
    try {
      await file(call, message, source)
      return unfiled.delete(message)
    } catch (error) {
      if (providerFailure(error) === 'unavailable' && tries < MAX_TRIES) continue
      void fileRemaining(call, PAUSE_MS)
      throw error
    }
  }
}

/** Files all sent messages of an account, and retries until it succeeds or the account is closed. */
export async function fileRemaining(call: Call, pause = 0): Promise<void> {
  const { account } = call
  if (accountsBeingFiled.has(account)) return
  accountsBeingFiled.add(account)
  let wait = pause
  do {
    await sleep(wait, undefined, { ref: false })
    wait = Math.min(2 * wait + PAUSE_MS, MAX_WAIT_MS)
  } while ((await fileEach(call)) && account.unfiled.list().length > 0)
  accountsBeingFiled.delete(account)
}

/**
 * Tries to file each message once, unless the provider fails. Returns false if there is no point in retrying: providers
 * lock accounts after repeated wrong passwords.
 */
async function fileEach(call: Call): Promise<boolean> {
  const { account } = call
  for (const message of account.unfiled.list()) {
    if (account.isClosed) return false
    try {
      // With a new call, which doesn't reuse messages that the previous try has read.
      await file(uninterruptible(call), message)
      account.unfiled.delete(message)
    } catch (error) {
      const failure = providerFailure(error)
      if (failure) return failure !== 'auth'
    }
  }
  return true
}

/** Files a message. Its source is undefined if it was sent in an earlier try. */
async function file(call: Call, { emailId: id, messageId, patch }: UnfiledMessage, source?: Buffer): Promise<void> {
  const { account } = call
  const isRetry = source === undefined
  const listing = await account.folders.recent()
  const sent = listing.folders.values().find(({ role, status }) => role === 'sent' && status)
  const place = locate(call, listing, id)
  // The draft is read last, so that its folder is selected afterwards.
  const [copy, rows] = await Promise.all([
    sent && place?.path !== sent.path ? findSentCopy(call, sent, messageId, isRetry) : undefined,
    fetchMessages(call, place ? [place] : [], { flags: true, ...(isRetry && { headers: ['Message-ID'] }) }),
  ])
  const storedDraft = place && rows.get(emailId(place))
  // If the mailbox was replaced since, the id may belong to another draft.
  const isOtherDraft = storedDraft?.headers !== undefined && (messageIdOf(storedDraft.headers) ?? null) !== messageId
  const message = isOtherDraft ? undefined : storedDraft
  // Gmail may treat the draft and the copy as one message in two folders. Then deleting the draft would delete the
  // copy.
  const isDraft = account.isGmail && message?.serverId !== undefined && copy?.serverId === message.serverId
  if (copy && !isDraft) {
    if (message) await deleteAt(call, place!)
    recordMove(account, parseEmailId(id)!, copy)
    return
  }
  const update =
    message && (await planUpdate(call, listing, { place: place!, message, patch: filingPatch(sent, patch) }))
  if (update) await applyUpdates(call, [update])
  // Somebody may have deleted the draft while it was being sent. The sent message is stored all the same. Some servers
  // even report success when they move a message that is gone.
  const isFiled = currentPlace(account, id)?.path === sent?.path
  if (!isFiled && sent && source && !(await findSentCopy(call, sent, messageId)))
    await storeMessage(call, listing, source, { mailboxIds: { [sent.id]: true }, keywords: { $seen: true } })
  if (sent && account.server.smtp?.savesSent) void removeDuplicate(call, id, sent, messageId).catch(() => {})
}

/** Returns the patch that turns the draft into a sent message. Another program may have renamed the folders since. */
function filingPatch(sent: ListedFolder | undefined, patch: JsonObject): JsonObject {
  if (!sent) return patch
  const keywords = Object.entries(patch).filter(([name]) => name.startsWith('keywords'))
  return { ...Object.fromEntries(keywords), mailboxIds: { [sent.id]: true } }
}

/** Deletes the message in exactly this place. The id of the draft may already lead to the copy that has to stay. */
async function deleteAt(call: Call, place: Place): Promise<void> {
  const listing = await call.account.folders.recent()
  const located = locatePlace(call, listing, place)
  if (located) await deleteMessages(call, listing, [located])
}

/** Some providers file sent messages themselves, but late. Then their copy is kept, and ours is deleted. */
async function removeDuplicate(call: Call, id: string, sent: ListedFolder, messageId: string | null): Promise<void> {
  const { path } = sent
  const { account } = call
  for (let wait = 2 * PAUSE_MS; wait <= MAX_WAIT_MS; wait *= 2) {
    await sleep(wait, undefined, { ref: false })
    const ownCopy = currentPlace(account, id)
    if (ownCopy?.path !== path) return
    const copies = await findCopies(account.mailbox, sent, messageId)
    const providerCopy = copies.findLast(({ uid }) => uid !== ownCopy.uid)
    if (!providerCopy) continue
    await deleteAt(call, ownCopy)
    return recordMove(account, ownCopy, providerCopy)
  }
}

/** Finds a copy of a sent message, made by the provider or in an earlier try. */
async function findSentCopy(
  { account }: Call,
  sent: ListedFolder,
  messageId: string | null,
  isRetry = false,
): Promise<Copy | undefined> {
  const { server, mailbox } = account
  const maxWait = server.smtp?.savesSent ? PROVIDER_TIME_MS : 0
  for (let waited = 0; ; waited += PAUSE_MS) {
    const copy = (await findCopies(mailbox, sent, messageId, isRetry)).at(-1)
    if (copy || waited >= maxWait) return copy
    await sleep(PAUSE_MS)
  }
}

/**
 * Finds messages by their Message-ID. The newest messages are checked without a search, which takes long in a large
 * folder.
 */
async function findCopies(
  mailbox: MailboxConnection,
  { path, status }: ListedFolder,
  messageId: string | null,
  isOld = false,
): Promise<Copy[]> {
  if (messageId === null) return []
  const hasStatus = status?.uidValidity !== undefined && status.uidNext !== undefined
  // If there is nothing to wait for here, this read is sent together with others.
  const { uidValidity = 0, uidNext, ...counted } = hasStatus ? status : await mailbox.select(path)
  const next = uidNext ?? ('exists' in counted ? counted.exists : 1)
  const findAmong = async (uids: Uids) => {
    const rows = await mailbox.fetch(path, uids, { headers: ['Message-ID'] })
    const matching = rows.filter(({ headers }) => headers && messageIdOf(headers) === messageId)
    return matching.map(({ uid, serverId }) => ({ path, uid, uidValidity, serverId }))
  }
  const newest = await findAmong(`${Math.max(next - NEWEST_COUNT, 1)}:*`)
  // Some servers can't search for this header field, so the search comes second.
  if (newest.length > 0 || !isOld) return newest
  return findAmong(await mailbox.search(path, { header: 'Message-ID', value: messageId }))
}
