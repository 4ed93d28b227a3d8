/*
 * Serves the two methods that write mail: one creates, updates and destroys messages, the other
 * imports stored blobs. Both check the client's state first, which yields the folder listing that
 * the later steps work from. Each item then succeeds or fails on its own, and the failures are
 * returned beside the successes, whereas a state mismatch thrown here ends the whole call.
 * Creations run first, then updates, then deletions, and the new state is created after the last
 * of them. Updates and deletions are bundled, so that one command covers several messages of a
 * folder.
 */
import { ATTACHMENT_LIMIT } from '../../../shared/lib/attachment-limit.ts'
import { isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import { SetError } from '../../jmap-host/errors.ts'
import { toCrlf } from '../../mime/crlf.ts'
import { type Call, type Method, uninterruptible } from '../call.ts'
import type { Listing } from '../folders/folders.ts'
import { emailId } from '../ids.ts'
import type { FetchedMessage } from '../imap/mailbox-connection.ts'
import { runEach, writeToProvider } from '../provider-errors.ts'
import { MAX_MESSAGE_SIZE, readBlob } from '../reading/blobs.ts'
import { type LocatedMessage, locate, prefetch } from '../reading/fetch-messages.ts'
import { buildMessage } from './build-message.ts'
import { checkState, hasChangedSince, stateMismatch } from './check-state.ts'
import { applyUpdates, groupUpdates, isReservation, planUpdate, type Update } from './message-updates.ts'
import { moveMessages } from './move-messages.ts'
import { toRefusalError } from './refusal-error.ts'
import { storeMessage } from './store-message.ts'

export const writingMethods: Record<string, Method> = { 'Email/set': setEmails, 'Email/import': importEmails }

export async function setEmails(args: JsonObject, call: Call): Promise<JsonObject> {
  const update = objectOf(args.update)
  // The result is not awaited, so the preparation does not hold up the reservation itself.
  if (Object.values(update).some(isReservation)) call.account.submit?.prepare?.()
  const destroy = Array.isArray(args.destroy) ? args.destroy.map(String) : []
  // Covers the updated and the destroyed ids together; the same reader is used again below for the
  // deletions.
  const read = prefetch(call, [...Object.keys(update), ...destroy], { flags: true })
  const { listing, before } = await checkState(args, call)
  const messages = await findMessages(Object.keys(update), call, listing, read)
  // With `ifInState`, the client has seen the messages in that state. If one is missing, somebody else has moved or
  // deleted it.
  if (before && (messages.failed.length > 0 || messages.existing.some(hasChangedSince(before))))
    throw stateMismatch(call)
  const create = objectOf(args.create)
  const created = await runEach(Object.keys(create), call, (key) => createEmail(create[key], call, listing))
  // With `ifInState`, two updates of which one is skipped are reported one by one. If both are
  // skipped and nothing was created, the whole call fails below instead.
  const updated = await updateEmails(messages, { update, before }, call, listing)
  // If two computers reserve the same draft at the same moment, one of them has to fail.
  if (before && updated.skippedCount > 0 && updated.done.length + created.done.size === 0) throw stateMismatch(call)
  // The messages to destroy are located only now, after the updates, which may have moved some of
  // them.
  const destroyed = await destroyEmails(await findMessages(destroy, call, listing, read), before, call, listing)
  const newState = call.account.folders.createPendingState()
  // Only reservations that succeeded count. A skipped or failed one may belong to another client,
  // whose reservation must stay.
  const reserved = updated.done.filter((id) => isReservation(update[id]))
  if (!call.isAwaited()) await releaseDrafts(reserved, call)
  return {
    oldState: listing.mailState,
    newState,
    created: Object.fromEntries(created.done),
    updated: Object.fromEntries(updated.done.map((id) => [id, null])),
    destroyed: destroyed.done,
    notCreated: Object.fromEntries(created.failed),
    notUpdated: Object.fromEntries(updated.failed),
    notDestroyed: Object.fromEntries(destroyed.failed),
  }
}

/**
 * Releases reserved drafts if the client has disconnected before it learned that they are reserved or could not be
 * sent. It will do nothing more with them, and nobody else could send them.
 */
export async function releaseDrafts(ids: string[], call: Call): Promise<void> {
  if (ids.length === 0) return
  // In a patch, null removes the keyword. As `isReservation` asks for true, the nested `setEmails`
  // reserves nothing and so doesn't get back here.
  const patch = { [`keywords/${SEND_PENDING}`]: null }
  await setEmails({ update: Object.fromEntries(ids.map((id) => [id, patch])) }, uninterruptible(call))
}

async function importEmails(args: JsonObject, call: Call): Promise<JsonObject> {
  const { listing } = await checkState(args, call)
  const emails = objectOf(args.emails)
  const { done, failed } = await runEach(Object.keys(emails), call, async (key) => {
    const email = emails[key]
    // An entry that isn't an object leaves `source` undefined and is refused like a missing blob.
    // This is also why the cast below holds.
    const source = isObject(email) ? await readBlob(call, email.blobId, MAX_MESSAGE_SIZE) : undefined
    if (!source) throw new SetError('blobNotFound', 'This message does not exist.')
    return storeMessage(call, listing, await toCrlf(source), email as JsonObject)
  })
  return {
    oldState: listing.mailState,
    newState: call.account.folders.createPendingState(),
    created: Object.fromEntries(done),
    notCreated: Object.fromEntries(failed),
  }
}

async function createEmail(email: unknown, call: Call, listing: Listing): Promise<JsonObject> {
  if (!isObject(email)) throw new SetError('invalidProperties', 'The message is invalid.')
  const readAttachment = async (blobId: string) => {
    const bytes = await readBlob(call, blobId, ATTACHMENT_LIMIT)
    // Only this error makes the page ask the user to attach the file again.
    if (!bytes) throw new SetError('blobNotFound', 'An attachment is unavailable', { notFound: [blobId] })
    return bytes
  }
  // The message is built completely before it is stored, so a missing attachment leaves nothing
  // behind in the folder.
  return storeMessage(call, listing, await buildMessage(email, readAttachment, call.account.now()), email)
}

interface Results {
  done: string[]
  failed: [string, JsonObject][]
}

/**
 * The result of `findMessages`. The update and delete steps append their own failures to `failed`
 * and return the same array.
 */
interface FoundMessages {
  /** With the ids that the client has used. */
  existing: { id: string; place: LocatedMessage; message: FetchedMessage }[]
  /** The messages that no longer exist. */
  failed: [string, JsonObject][]
}

async function findMessages(
  ids: string[],
  call: Call,
  listing: Listing,
  read: ReturnType<typeof prefetch>,
): Promise<FoundMessages> {
  // As a map, it holds a repeated id once, so the message is handled once.
  const places = new Map(ids.map((id) => [id, locate(call, listing, id)]))
  const rows = await read([...places.values()].filter((place) => place !== undefined))
  const existing = [...places].flatMap(([id, place]) => {
    // Rows are looked up by the id of the located place, which can differ from the id that the
    // client has used.
    const message = place && rows.get(emailId(place))
    return message ? { id, place, message } : []
  })
  const existingIds = new Set(existing.map(({ id }) => id))
  const notFound = new SetError('notFound', 'This message does not exist.').details
  // Covers ids without a place as well as places without a message. A missing id given twice is
  // listed twice here, but becomes one key in the response.
  const failed = ids.filter((id) => !existingIds.has(id)).map((id): [string, JsonObject] => [id, notFound])
  return { existing, failed }
}

/**
 * Updates messages. Equal changes are sent as one command. With `ifInState`, the server itself skips messages that have
 * changed since.
 */
async function updateEmails(
  { existing, failed }: FoundMessages,
  { update, before }: { update: JsonObject; before: Listing | undefined },
  call: Call,
  listing: Listing,
): Promise<Results & { skippedCount: number }> {
  const messages = new Map(existing.map((message) => [message.id, message]))
  const planned = await runEach([...messages.keys()], call, (id) =>
    planUpdate(call, listing, { ...messages.get(id)!, patch: update[id] }),
  )
  failed.push(...planned.failed)
  // Leads from a plan back to the client's id. The keys are the plan objects themselves, so
  // grouping must pass them on uncopied.
  const ids = new Map<Update, string>([...planned.done].map(([id, each]) => [each, id]))
  const groups = new Map(groupUpdates([...ids.keys()]).map((group, index) => [String(index), group]))
  const written = await runEach([...groups.keys()], call, (key) => {
    const group = groups.get(key)!
    // All updates of a group share one folder, so the first one stands for the rest. Without
    // `before`, the value is undefined and the command is unconditional.
    return applyUpdates(call, group, before?.folders.get(group[0]!.place.path)?.status?.highestModseq)
  })

  const done: string[] = []
  let skippedCount = 0
  for (const [key, skipped] of written.done) {
    skippedCount += skipped.size
    for (const each of groups.get(key)!) {
      // Without `ifInState`, a message is skipped only if it is gone.
      const type = before ? 'stateMismatch' : 'notFound'
      if (skipped.has(emailId(each.place))) failed.push([ids.get(each)!, { type }])
      else done.push(ids.get(each)!)
    }
  }
  // One command serves the whole group, so its error applies to each message in it.
  for (const [key, error] of written.failed)
    failed.push(...groups.get(key)!.map((each): [string, JsonObject] => [ids.get(each)!, error]))
  return { done, failed, skippedCount }
}

async function destroyEmails(
  { existing, failed }: FoundMessages,
  before: Listing | undefined,
  call: Call,
  listing: Listing,
): Promise<Results> {
  // A changed message fails the call before anything is deleted. One that is already gone doesn't;
  // it is merely reported as not destroyed.
  if (before && existing.some(hasChangedSince(before))) throw stateMismatch(call)
  // `deleteMessages` takes the messages of a single folder, hence one group for each path.
  const groups = Map.groupBy(existing, ({ place }) => place.path)
  const written = await runEach([...groups.keys()], call, (path) =>
    deleteMessages(
      call,
      listing,
      groups.get(path)!.map(({ place }) => place),
    ),
  )
  for (const [path, error] of written.failed)
    failed.push(...groups.get(path)!.map(({ id }): [string, JsonObject] => [id, error]))
  return { done: [...written.done.keys()].flatMap((path) => groups.get(path)!.map(({ id }) => id)), failed }
}

/**
 * Permanently deletes messages. At Gmail, they have to be moved to the Trash first, as it keeps messages that are
 * deleted elsewhere.
 */
export async function deleteMessages(call: Call, { folders }: Listing, places: LocatedMessage[]): Promise<void> {
  // The list must not be empty, and its messages must share a folder, as the first place decides
  // for all of them.
  const [{ folder }] = places as [LocatedMessage]
  const trash = call.account.isGmail ? folders.values().find(({ role }) => role === 'trash') : undefined
  // Messages that are already in the Trash, or for which no usable Trash is listed, are deleted
  // where they are. After a move, only the new places count, since the old UIDs no longer apply.
  const finalPlaces =
    trash?.status && trash.path !== folder.path ? (await moveMessages(call, places, trash)).movedPlaces : places
  // After a move, this happens if no message could be found again in the Trash. There is then no
  // first place to take the path from.
  if (finalPlaces.length === 0) return
  const uids = finalPlaces.map(({ uid }) => uid)
  await writeToProvider(call, (mailbox) => mailbox.expunge(finalPlaces[0]!.path, uids), toRefusalError)
}
