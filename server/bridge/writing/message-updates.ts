import { isObject, trueKeys } from '../../../shared/lib/json.ts'
import { SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import { invalidProperties, SetError } from '../../jmap-host/errors.ts'
import { applyPointerPatch } from '../../jmap-host/pointer-patch.ts'
import type { Call } from '../call.ts'
import { rights } from '../folders/folder-roles.ts'
import type { ListedFolder, Listing } from '../folders/folders.ts'
import { emailId, type Place } from '../ids.ts'
import type { FetchedMessage } from '../imap/mailbox-connection.ts'
import { flagFromKeyword, keywordsFromFlags } from '../keywords.ts'
import { setVolatileKeywords, volatileKeywordsOf } from '../message-memory.ts'
import type { LocatedMessage } from '../reading/fetch-messages.ts'
import { moveMessages } from './move-messages.ts'
import { holdLock, releaseLock, reserveDrafts } from './reserve-drafts.ts'
import { storableKeywords } from './storable-keywords.ts'
import { storeFlags } from './store-flags.ts'
import { tooManyFolders } from './store-message.ts'

/** A planned change to a message. */
export interface Update {
  place: LocatedMessage
  add: string[]
  remove: string[]
  /** The keywords to keep in memory, as the folder can't store them. */
  volatile: ReadonlySet<string>
  addsVolatile: boolean
  /** The folder to which the message is moved. */
  target?: ListedFolder
}

/** Whether a patch reserves a draft for sending. Only one client may do so. */
export function isReservation(patch: unknown): boolean {
  return isObject(patch) && patch[`keywords/${SEND_PENDING}`] === true
}

/** Plans the changes that turn a message into what the patch describes. */
export async function planUpdate(
  call: Call,
  listing: Listing,
  { place, message, patch }: { place: LocatedMessage; message: FetchedMessage; patch: unknown },
): Promise<Update> {
  const volatileBefore = volatileKeywordsOf(call.account, place)
  const keywords = keywordsFromFlags([...(message.flags ?? []), ...volatileBefore])
  const unknownKey = isObject(patch) ? Object.keys(patch).find((key) => !/^(keywords|mailboxIds)(\/|$)/.test(key)) : ''
  if (!isObject(patch) || unknownKey !== undefined)
    throw invalidProperties('This property cannot be changed.', unknownKey ?? '')
  const patched = applyPointerPatch({ keywords, mailboxIds: { [place.folder.id]: true } }, patch)
  for (const [name, set] of Object.entries(patched))
    if (!isObject(set) || trueKeys(set).length < Object.keys(set).length)
      throw invalidProperties('Each value must be true.', name)

  const [before, after] = [new Set(Object.keys(keywords)), new Set(trueKeys(patched.keywords))]
  // A client reserves only drafts that it believes to be free. Not every server compares the flags itself.
  if (isReservation(patch) && before.has(SEND_PENDING))
    throw new SetError('stateMismatch', 'This message is already being sent.')
  const [added, removed] = [after.difference(before), before.difference(after)]
  if (![...added].every(flagFromKeyword)) throw invalidProperties('This is not a valid keyword.', 'keywords')
  const target = targetOf(call, listing, place, trueKeys(patched.mailboxIds))
  const storable = await storableKeywords(call, place.folder, [...added], target !== undefined)
  // At Gmail, a message without its star disappears from the Starred folder and would seem to be deleted. So it is
  // moved to All Mail instead.
  const isUnstarred = call.account.isGmail && !target && place.folder.role === 'flagged' && removed.has('$flagged')
  const allMail = isUnstarred ? listing.folders.values().find(({ role }) => role === 'all') : undefined
  if (allMail) removed.delete('$flagged')
  return {
    place,
    add: storable.flags,
    // In the server's spelling, as some servers distinguish upper and lower case.
    remove: [...(message.flags ?? [])].filter(
      (flag) =>
        Object.keys(keywordsFromFlags([flag])).some((word) => removed.has(word)) ||
        // Otherwise, the program that has set the flag would permanently delete the message in its new folder.
        (target && flag.toLowerCase() === '\\deleted'),
    ),
    volatile: volatileBefore.difference(removed).union(new Set(storable.volatile)),
    addsVolatile: storable.volatile.length > 0,
    target: target ?? allMail,
  }
}

function targetOf(
  { account }: Call,
  listing: Listing,
  { folder }: LocatedMessage,
  [id, ...others]: string[],
): ListedFolder | undefined {
  if (others.length > 0) throw tooManyFolders()
  const target = account.folders.find(listing, id)
  if (!target?.status) throw invalidProperties('A message has to be in a folder.', 'mailboxIds')
  if (target.path === folder.path) return undefined
  if (!rights(target).mayAddItems) throw new SetError('forbidden', 'Messages cannot be moved to this folder.')
  return target
}

/** Groups updates that can be sent as one command. */
export function groupUpdates(updates: readonly Update[]): Update[][] {
  const key = ({ place, add, remove, target }: Update) => JSON.stringify([place.path, add, remove, target?.path])
  return [...Map.groupBy(updates, key).values()]
}

/**
 * Applies a group of updates. Returns the ids of the messages that were skipped, as somebody else has changed them
 * since `unchangedSince`.
 */
export async function applyUpdates(call: Call, updates: Update[], unchangedSince?: string): Promise<Set<string>> {
  const [{ place, add, remove, target }] = updates as [Update]
  // There must be no `await` between this check and `setVolatileKeywords`.
  const available = updates.filter(
    ({ place, volatile, addsVolatile }) => !addsVolatile || !hasVolatile(call, place, volatile),
  )
  for (const { place, volatile } of available) setVolatileKeywords(call.account, place, volatile)
  const uids = available.map((update) => update.place.uid)
  const isFirst = add.includes(SEND_PENDING)
  const store = isFirst ? reserveDrafts : storeFlags
  const needsLock = available.some(({ volatile, addsVolatile }) => addsVolatile && volatile.has(SEND_PENDING))
  const lockedOut = needsLock ? await lockUpdated(call, available) : []
  const skipped = new Set([
    ...lockedOut,
    ...(await store(call, place.path, uids, { add, remove, unchangedSince, isFirst })),
  ])
  const remaining = available.map((update) => update.place).filter(({ uid }) => !skipped.has(uid))
  const gone = target && remaining.length > 0 ? (await moveMessages(call, remaining, target)).gone : []
  if (target || available.every(({ volatile }) => !volatile.has(SEND_PENDING)))
    releaseLock(call.account, place.path, uids)
  const applied = available.filter(({ place: { uid } }) => !skipped.has(uid) && !gone.includes(uid))
  return new Set(updates.filter((update) => !applied.includes(update)).map((update) => emailId(update.place)))
}

/** Other computers don't see the keywords that are kept in memory here, so a lock folder reserves the drafts. */
async function lockUpdated(call: Call, updates: readonly Update[]): Promise<readonly number[]> {
  const [{ place }] = updates as [Update]
  try {
    return await holdLock(
      call,
      place.path,
      updates.map((update) => update.place.uid),
    )
  } catch (error) {
    for (const { place, volatile } of updates)
      setVolatileKeywords(call.account, place, volatile.difference(new Set([SEND_PENDING])))
    throw error
  }
}

function hasVolatile({ account }: Call, place: Place, keywords: ReadonlySet<string>): boolean {
  return keywords.isSubsetOf(volatileKeywordsOf(account, place))
}
