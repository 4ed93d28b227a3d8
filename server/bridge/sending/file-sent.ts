import { setTimeout as sleep } from 'node:timers/promises'
import type { JsonObject } from '../../../shared/lib/json.ts'
import type { Account } from '../account.ts'
import { type Call, goingOn } from '../call.ts'
import type { ListedFolder } from '../folders/folders.ts'
import { emailId, type Place, parseEmailId } from '../ids.ts'
import type { FetchedMessage, MailboxConnection, Uids } from '../imap/mailbox-connection.ts'
import { noteMove, placeNow } from '../message-memory.ts'
import { locate, readRows, relocate } from '../reading/message-rows.ts'
import { lossOfProvider } from '../set-outcomes.ts'
import { destroyIn } from '../writing/email-set.ts'
import { carryOut, plannedUpdate } from '../writing/message-updates.ts'
import { messageIdOf, storeMessage } from '../writing/store-message.ts'
import type { UnfiledLetter } from './unfiled-letters.ts'

/** Milliseconds in which a provider that keeps sent mail by itself is expected to have done so. */
const PROVIDER_TIME = 5000
const PAUSE = 1000
/** Milliseconds for which a copy that comes later than that is looked for, each time after twice as long. */
const LATEST = 64_000
const MOST_TRIES = 3
/** Messages of the Sent folder among which a copy is looked for. */
const NEWEST = 20

type Copy = Place & Pick<FetchedMessage, 'serverId'>

/** Mailboxes in which letters are filed again and again until all are. */
const beingFiled = new WeakSet<Account>()

/**
 * Files a draft that was sent. That can be tried again until it is done, as it never makes a second copy: while the
 * provider is away, and also after a restart of this server. Nothing else tells then that the letter has left.
 */
export async function afterSend(call: Call, letter: UnfiledLetter, source: Buffer): Promise<void> {
  const { unfiled } = call.account
  unfiled.add(letter)
  for (let tries = 1; ; tries++) {
    try {
      await file(call, letter, source)
      return unfiled.delete(letter)
    } catch (error) {
      if (lossOfProvider(error) === 'unavailable' && tries < MOST_TRIES) continue
      void fileLater(call, PAUSE)
      throw error
    }
  }
}

/** Goes on until all that has left a mailbox is filed, or nobody uses it any more. */
export async function fileLater(call: Call, pause = 0): Promise<void> {
  const { account } = call
  if (beingFiled.has(account)) return
  beingFiled.add(account)
  let wait = pause
  do {
    await sleep(wait, undefined, { ref: false })
    wait = Math.min(2 * wait + PAUSE, LATEST)
  } while ((await fileAll(call)) && account.unfiled.list().length > 0)
  beingFiled.delete(account)
}

/**
 * Tries each letter once, unless the provider is lost meanwhile. False when no more can come of it: providers shut out
 * whoever comes back with a wrong password.
 */
async function fileAll(call: Call): Promise<boolean> {
  const { account } = call
  for (const letter of account.unfiled.list()) {
    if (account.isClosed) return false
    try {
      // What an earlier try has read may have changed.
      await file(goingOn(call), letter)
      account.unfiled.delete(letter)
    } catch (error) {
      const loss = lossOfProvider(error)
      if (loss) return loss !== 'auth'
    }
  }
  return true
}

/** Without its text when it left long ago. */
async function file(call: Call, { emailId: id, messageId, patch }: UnfiledLetter, source?: Buffer): Promise<void> {
  const { account } = call
  const isOld = source === undefined
  const listing = await account.folders.recent()
  const sent = listing.folders.values().find(({ role, status }) => role === 'sent' && status)
  const place = locate(call, listing, id)
  // The draft comes last, so that its folder is open then.
  const [copy, rows] = await Promise.all([
    sent && place?.path !== sent.path ? sentCopy(call, sent, messageId, isOld) : undefined,
    readRows(call, place ? [place] : [], { flags: true, ...(isOld && { headers: ['Message-ID'] }) }),
  ])
  const found = place && rows.get(emailId(place))
  // A mailbox that was made anew since can have another draft there.
  const isOther = found?.headers !== undefined && (messageIdOf(found.headers) ?? null) !== messageId
  const row = isOther ? undefined : found
  // Gmail may take both for one message, which lies in two folders then: that is no copy, and would go with the draft.
  const isDraft = account.isGmail && row?.serverId !== undefined && copy?.serverId === row.serverId
  if (copy && !isDraft) {
    if (row) await destroyAt(call, place!)
    noteMove(account, parseEmailId(id)!, copy)
    return
  }
  const update = row && (await plannedUpdate(call, listing, { place: place!, row, patch: filedIn(sent, patch) }))
  if (update) await carryOut(call, [update])
  // Somebody may have deleted the draft while it was on its way: what was sent is kept all the same. Servers also say that
  // they have moved what was there no more.
  const isFiled = placeNow(account, id)?.path === sent?.path
  if (!isFiled && sent && source && !(await sentCopy(call, sent, messageId)))
    await storeMessage(call, listing, source, { mailboxIds: { [sent.id]: true }, keywords: { $seen: true } })
  if (sent && account.server.smtp?.savesSent) void keepOne(call, id, sent, messageId).catch(() => {})
}

/** What makes the draft a sent message. Another program may have renamed the folders since the letter left. */
function filedIn(sent: ListedFolder | undefined, patch: JsonObject): JsonObject {
  if (!sent) return patch
  const keywords = Object.entries(patch).filter(([name]) => name.startsWith('keywords'))
  return { ...Object.fromEntries(keywords), mailboxIds: { [sent.id]: true } }
}

/** Deletes what lies there and nothing else: by the id of a draft, the copy that stays may be known by now. */
async function destroyAt(call: Call, place: Place): Promise<void> {
  const listing = await call.account.folders.recent()
  const located = relocate(call, listing, place)
  if (located) await destroyIn(call, listing, [located])
}

/** A provider that keeps sent mail by itself can be late. Then its copy stays, and ours goes. */
async function keepOne(call: Call, id: string, sent: ListedFolder, messageId: string | null): Promise<void> {
  const { path } = sent
  const { account } = call
  for (let wait = 2 * PAUSE; wait <= LATEST; wait *= 2) {
    await sleep(wait, undefined, { ref: false })
    const ours = placeNow(account, id)
    if (ours?.path !== path) return
    const copies = await copiesOf(account.mailbox, sent, messageId)
    const theirs = copies.findLast(({ uid }) => uid !== ours.uid)
    if (!theirs) continue
    await destroyAt(call, ours)
    return noteMove(account, ours, theirs)
  }
}

/** The copy of a sent letter that the provider has made, or an earlier try. */
async function sentCopy(
  { account }: Call,
  sent: ListedFolder,
  messageId: string | null,
  isOld = false,
): Promise<Copy | undefined> {
  const { server, mailbox } = account
  const patience = server.smtp?.savesSent ? PROVIDER_TIME : 0
  for (let waited = 0; ; waited += PAUSE) {
    const copy = (await copiesOf(mailbox, sent, messageId, isOld)).at(-1)
    if (copy || waited >= patience) return copy
    await sleep(PAUSE)
  }
}

/** The messages of a folder that have this id: new ones without a search, which takes long in a great folder. */
async function copiesOf(
  mailbox: MailboxConnection,
  { path, status }: ListedFolder,
  messageId: string | null,
  isOld = false,
): Promise<Copy[]> {
  if (messageId === null) return []
  const isTold = status?.uidValidity !== undefined && status.uidNext !== undefined
  // Where nothing has to be awaited before, this is read along with what else is asked at the moment.
  const { uidValidity = 0, uidNext, ...counted } = isTold ? status : await mailbox.select(path)
  const next = uidNext ?? ('exists' in counted ? counted.exists : 1)
  const among = async (uids: Uids) => {
    const rows = await mailbox.fetch(path, uids, { headers: ['Message-ID'] })
    const copies = rows.filter(({ headers }) => headers && messageIdOf(headers) === messageId)
    return copies.map(({ uid, serverId }) => ({ path, uid, uidValidity, serverId }))
  }
  const newest = await among(`${Math.max(next - NEWEST, 1)}:*`)
  // Not every server finds messages by this field, so the search comes second.
  if (newest.length > 0 || !isOld) return newest
  return among(await mailbox.search(path, { header: 'Message-ID', value: messageId }))
}
