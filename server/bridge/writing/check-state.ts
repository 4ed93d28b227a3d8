import { isObject, type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import { MethodError } from '../../jmap-host/errors.ts'
import { toCrlf } from '../../mime/crlf.ts'
import type { Call } from '../call.ts'
import type { Listing } from '../folders/folders.ts'
import type { FetchedMessage } from '../imap/mailbox-connection.ts'
import { MAX_MESSAGE_SIZE, readBlob } from '../reading/blobs.ts'
import { changedMessages } from '../reading/email-changes.ts'
import { type LocatedMessage, locate } from '../reading/fetch-messages.ts'
import { hasPossibleCopy } from './has-possible-copy.ts'
import { isReservation } from './message-updates.ts'

/**
 * Checks `ifInState` and returns the current folders, and those in that state (`before`). The state may have changed if
 * the affected messages have not. If the messages themselves show that, a listing that is a few seconds old will do.
 * But a draft that is to be sent may have been replaced by a newer version.
 */
export async function checkState(args: JsonObject, call: Call): Promise<{ listing: Listing; before?: Listing }> {
  const { ifInState, create, update, destroy, emails } = args
  const { folders } = call.account
  const includesReservation = Object.values(update ?? {}).some(isReservation)
  const isCompared = !create && !emails && !includesReservation && (await detectsChanges(call, destroy))
  const listing = await (isCompared ? folders.recent() : folders.current())
  if (typeof ifInState !== 'string') return { listing }
  const state = await folders.resolveState(ifInState)
  if (state === listing.mailState) return { listing, before: listing }
  // While another program copies messages into the mailbox, the state changes faster than anything can be written.
  const before = state === undefined ? undefined : folders.atState(state)
  if (before?.localChanges !== listing.localChanges) throw stateMismatch(call)
  const isUnchanged =
    isCompared || (await (emails ? hasNoNewCopy : affectsOnlyUnchangedDrafts)(args, call, before, listing))
  if (!isUnchanged) throw stateMismatch(call)
  return { listing, before }
}

/** Whether no message has arrived that may be a copy of one that is to be stored. */
async function hasNoNewCopy({ emails }: JsonObject, call: Call, before: Listing, now: Listing): Promise<boolean> {
  const blobIds = Object.values(objectOf(emails)).map((email) => (isObject(email) ? email.blobId : undefined))
  const sources = await Promise.all(blobIds.map((blobId) => readBlob(call, blobId, MAX_MESSAGE_SIZE)))
  const stored = await Promise.all(sources.map((source) => source && toCrlf(source)))
  const sizes = stored.flatMap((source) => source?.length ?? [])
  return !(await hasPossibleCopy(call, sizes, before, now))
}

/** Whether only drafts are affected, and none of them has changed. */
async function affectsOnlyUnchangedDrafts(
  args: JsonObject,
  call: Call,
  before: Listing,
  now: Listing,
): Promise<boolean> {
  const drafts = now.folders.values().find(({ role }) => role === 'drafts')
  const old = drafts && before.folders.get(drafts.path)?.status
  if (!old) return false
  const changed = [...Object.keys(args.update ?? {}), ...(Array.isArray(args.destroy) ? args.destroy : [])]
  const isDraft = (id: unknown) => locate(call, now, id)?.path === drafts.path
  const isNewDraft = (email: unknown) => isObject(email) && trueKeys(email.mailboxIds).every((id) => id === drafts.id)
  if (!changed.every(isDraft) || !Object.values(args.create ?? {}).every(isNewDraft)) return false
  const { uidValidity, uidNext } = drafts.status!
  const isSame = uidValidity === old.uidValidity && uidNext === old.uidNext
  return isSame && (await changedMessages(call, drafts.path, old, drafts.status!))?.length === 0
}

/**
 * Whether the messages themselves show if they have changed. For messages that are only flagged or moved, simple
 * servers can't tell more than that they still exist.
 */
async function detectsChanges(call: Call, destroyed: unknown): Promise<boolean> {
  if (!Array.isArray(destroyed)) return true
  const { mailbox, folders } = call.account
  if (!mailbox.capabilities.has('CONDSTORE')) return false
  const listing = await folders.recent()
  return destroyed.every((id) => locate(call, listing, id)?.folder.status?.highestModseq !== undefined)
}

/** If the client retries immediately, it has to get the current state. */
export function stateMismatch({ account }: Call): MethodError {
  account.folders.invalidate()
  return new MethodError('stateMismatch', 'The mailbox has changed.')
}

/** Returns a function that tells whether a message was changed, or its folder renamed, since that listing. */
export function hasChangedSince({
  folders,
}: Listing): (found: { place: LocatedMessage; message: FetchedMessage }) => boolean {
  return ({ place, message }) => {
    const status = folders.get(place.path)?.status
    if (!status) return true
    const { highestModseq } = status
    return highestModseq !== undefined && message.modseq !== undefined && BigInt(message.modseq) > BigInt(highestModseq)
  }
}
