import { ATTACHMENT_LIMIT } from '../../../shared/lib/attachment-limit.ts'
import { type JsonObject, object, trueKeys } from '../../../shared/lib/json.ts'
import { SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import { MethodError, SetError } from '../../jmap-host/errors.ts'
import { withMailLineEnds } from '../../mime/line-ends.ts'
import { type Call, goingOn, type Method } from '../call.ts'
import type { Listing } from '../folders/folders.ts'
import { emailId } from '../ids.ts'
import type { FetchedMessage } from '../imap/mailbox-connection.ts'
import { LARGEST_MESSAGE, readBlob } from '../reading/blobs.ts'
import { markedMessages } from '../reading/email-changes.ts'
import { type LocatedMessage, locate, readAhead } from '../reading/message-rows.ts'
import { atProvider, outcomes } from '../set-outcomes.ts'
import { buildMessage } from './build-message.ts'
import { mayHaveCome } from './copies-since.ts'
import { alike, carryOut, isReservation, moveMessages, plannedUpdate, type Update } from './message-updates.ts'
import { refused } from './refused.ts'
import { storeMessage } from './store-message.ts'

export const writingMethods: Record<string, Method> = { 'Email/set': setEmails, 'Email/import': importEmails }

export async function setEmails(args: JsonObject, call: Call): Promise<JsonObject> {
  const update = object(args.update) ? args.update : {}
  if (Object.values(update).some(isReservation)) call.account.submit?.prepare?.()
  const destroy = Array.isArray(args.destroy) ? args.destroy.map(String) : []
  const read = readAhead(call, [...Object.keys(update), ...destroy], { flags: true })
  const { listing, before } = await unchanged(args, call)
  const messages = await find(Object.keys(update), call, listing, read)
  // Whoever names a state has seen the messages there: one that is gone was moved or deleted by somebody else since.
  if (before && (messages.failed.length > 0 || messages.found.some(hasChangedSince(before)))) throw overtaken(call)
  const create = object(args.create) ? args.create : {}
  const created = await outcomes(Object.keys(create), call, (key) => createEmail(create[key], call, listing))
  const updated = await updateEmails(messages, { update, before }, call, listing)
  // Of two computers that reserve one draft at the same moment, one has to lose.
  if (before && updated.overtaken > 0 && updated.done.length + created.done.size === 0) throw overtaken(call)
  const destroyed = await destroyEmails(await find(destroy, call, listing, read), before, call, listing)
  const newState = call.account.folders.nameState()
  const reserved = updated.done.filter((id) => isReservation(update[id]))
  if (!call.isAwaited()) await giveBack(reserved, call)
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
 * Makes drafts free again whose sender waits no longer to hear that they are reserved, or were not sent: he will do
 * nothing more with them, and nobody else could.
 */
export async function giveBack(ids: string[], call: Call): Promise<void> {
  if (ids.length === 0) return
  const patch = { [`keywords/${SEND_PENDING}`]: null }
  await setEmails({ update: Object.fromEntries(ids.map((id) => [id, patch])) }, goingOn(call))
}

async function importEmails(args: JsonObject, call: Call): Promise<JsonObject> {
  const { listing } = await unchanged(args, call)
  const emails = object(args.emails) ? args.emails : {}
  const { done, failed } = await outcomes(Object.keys(emails), call, async (key) => {
    const email = emails[key]
    const source = object(email) ? await readBlob(call, email.blobId, LARGEST_MESSAGE) : undefined
    if (!source) throw new SetError('blobNotFound', 'There is no such message.')
    return storeMessage(call, listing, await withMailLineEnds(source), email as JsonObject)
  })
  return {
    oldState: listing.mailState,
    newState: call.account.folders.nameState(),
    created: Object.fromEntries(done),
    notCreated: Object.fromEntries(failed),
  }
}

/**
 * The folders as they are, and as they were `before`, in the state that the caller names, if what is to be written still
 * is as it was then. Where each message tells that for itself, it is enough to have looked at the folders some seconds ago;
 * but for a draft that is to be sent, a newer text may have come.
 */
async function unchanged(args: JsonObject, call: Call): Promise<{ listing: Listing; before?: Listing }> {
  const { ifInState, create, update, destroy, emails } = args
  const { folders } = call.account
  const isReserved = Object.values(update ?? {}).some(isReservation)
  const isCompared = !create && !emails && !isReserved && (await tellsChanges(call, destroy))
  const listing = await (isCompared ? folders.recent() : folders.current())
  if (typeof ifInState !== 'string') return { listing }
  const state = await folders.knownState(ifInState)
  if (state === listing.mailState) return { listing, before: listing }
  // Where another program copies mail in, the state never stays the same for as long as it takes to write something.
  const before = state === undefined ? undefined : folders.at(state)
  if (before?.unseenChanges !== listing.unseenChanges) throw overtaken(call)
  const isSame = isCompared || (await (emails ? isWithoutCopy : isOfDraftsAlone)(args, call, before, listing))
  if (!isSame) throw overtaken(call)
  return { listing, before }
}

/** Whether nothing has come in since then that could be a copy of what is to be stored: nobody wants that twice. */
async function isWithoutCopy({ emails }: JsonObject, call: Call, before: Listing, now: Listing): Promise<boolean> {
  const blobIds = Object.values(object(emails) ? emails : {}).map((email) => (object(email) ? email.blobId : undefined))
  const sources = await Promise.all(blobIds.map((blobId) => readBlob(call, blobId, LARGEST_MESSAGE)))
  const stored = await Promise.all(sources.map((source) => source && withMailLineEnds(source)))
  const sizes = stored.flatMap((source) => source?.length ?? [])
  return !(await mayHaveCome(call, sizes, before, now))
}

/** Whether only drafts are written, and those stand as they did before. */
async function isOfDraftsAlone(args: JsonObject, call: Call, before: Listing, now: Listing): Promise<boolean> {
  const drafts = now.folders.values().find(({ role }) => role === 'drafts')
  const old = drafts && before.folders.get(drafts.path)?.status
  if (!old) return false
  const changed = [...Object.keys(args.update ?? {}), ...(Array.isArray(args.destroy) ? args.destroy : [])]
  const isDraft = (id: unknown) => locate(call, now, id)?.path === drafts.path
  const isNewDraft = (email: unknown) => object(email) && trueKeys(email.mailboxIds).every((id) => id === drafts.id)
  if (!changed.every(isDraft) || !Object.values(args.create ?? {}).every(isNewDraft)) return false
  const { uidValidity, uidNext } = drafts.status!
  const isSame = uidValidity === old.uidValidity && uidNext === old.uidNext
  return isSame && (await markedMessages(call, drafts.path, old, drafts.status!))?.length === 0
}

/**
 * Whether a message is known to be as it was by looking at it alone. Of one that is only marked or moved, the counters of
 * simple servers tell no more than that it is still there.
 */
async function tellsChanges(call: Call, destroyed: unknown): Promise<boolean> {
  if (!Array.isArray(destroyed)) return true
  const { mailbox, folders } = call.account
  if (!mailbox.capabilities.has('CONDSTORE')) return false
  const listing = await folders.recent()
  return destroyed.every((id) => locate(call, listing, id)?.folder.status?.highestModseq !== undefined)
}

/** Whoever tries again at once has to see the state as it is. */
function overtaken({ account }: Call): MethodError {
  account.folders.outdated()
  return new MethodError('stateMismatch', 'Mail has changed.')
}

async function createEmail(email: unknown, call: Call, listing: Listing): Promise<JsonObject> {
  if (!object(email)) throw new SetError('invalidProperties', 'This is no message.')
  const read = async (blobId: string) => {
    const bytes = await readBlob(call, blobId, ATTACHMENT_LIMIT)
    // The one refusal after which people are asked to attach a file again.
    if (!bytes) throw new SetError('blobNotFound', 'An attachment is unavailable', { notFound: [blobId] })
    return bytes
  }
  return storeMessage(call, listing, await buildMessage(email, read, call.account.now()), email)
}

interface Results {
  done: string[]
  failed: [string, JsonObject][]
}

interface Found {
  /** With their ids as the caller knows them. */
  found: { id: string; place: LocatedMessage; row: FetchedMessage }[]
  /** Those that are gone. */
  failed: [string, JsonObject][]
}

async function find(ids: string[], call: Call, listing: Listing, read: ReturnType<typeof readAhead>): Promise<Found> {
  const places = new Map(ids.map((id) => [id, locate(call, listing, id)]))
  const rows = await read([...places.values()].filter((place) => place !== undefined))
  const found = [...places].flatMap(([id, place]) => {
    const row = place && rows.get(emailId(place))
    return row ? { id, place, row } : []
  })
  const known = new Set(found.map(({ id }) => id))
  const notFound = new SetError('notFound', 'There is no such message.').details
  const failed = ids.filter((id) => !known.has(id)).map((id): [string, JsonObject] => [id, notFound])
  return { found, failed }
}

/** Whether a message was changed, or its folder renamed, after the folders were counted. */
function hasChangedSince({ folders }: Listing): (message: Found['found'][0]) => boolean {
  return ({ place, row }) => {
    const status = folders.get(place.path)?.status
    if (!status) return true
    const { highestModseq } = status
    return highestModseq !== undefined && row.modseq !== undefined && BigInt(row.modseq) > BigInt(highestModseq)
  }
}

/**
 * Messages that change alike go in one command. Where the caller has named a state, the server itself leaves alone what
 * has changed since.
 */
async function updateEmails(
  { found, failed }: Found,
  { update, before }: { update: JsonObject; before: Listing | undefined },
  call: Call,
  listing: Listing,
): Promise<Results & { overtaken: number }> {
  const messages = new Map(found.map((message) => [message.id, message]))
  const planned = await outcomes([...messages.keys()], call, (id) =>
    plannedUpdate(call, listing, { ...messages.get(id)!, patch: update[id] }),
  )
  failed.push(...planned.failed)
  const ids = new Map<Update, string>([...planned.done].map(([id, each]) => [each, id]))
  const groups = new Map(alike([...ids.keys()]).map((group, index) => [String(index), group]))
  const written = await outcomes([...groups.keys()], call, (key) => {
    const group = groups.get(key)!
    return carryOut(call, group, before?.folders.get(group[0]!.place.path)?.status?.highestModseq)
  })

  const done: string[] = []
  let overtaken = 0
  for (const [key, lost] of written.done) {
    overtaken += lost.size
    for (const each of groups.get(key)!) {
      // Who has named no state can lose only what is gone.
      const type = before ? 'stateMismatch' : 'notFound'
      if (lost.has(emailId(each.place))) failed.push([ids.get(each)!, { type }])
      else done.push(ids.get(each)!)
    }
  }
  for (const [key, error] of written.failed)
    failed.push(...groups.get(key)!.map((each): [string, JsonObject] => [ids.get(each)!, error]))
  return { done, failed, overtaken }
}

async function destroyEmails(
  { found, failed }: Found,
  before: Listing | undefined,
  call: Call,
  listing: Listing,
): Promise<Results> {
  if (before && found.some(hasChangedSince(before))) throw overtaken(call)
  const groups = Map.groupBy(found, ({ place }) => place.path)
  const written = await outcomes([...groups.keys()], call, (path) =>
    destroyIn(
      call,
      listing,
      groups.get(path)!.map(({ place }) => place),
    ),
  )
  for (const [path, error] of written.failed)
    failed.push(...groups.get(path)!.map(({ id }): [string, JsonObject] => [id, error]))
  return { done: [...written.done.keys()].flatMap((path) => groups.get(path)!.map(({ id }) => id)), failed }
}

/** Gmail keeps what is deleted in any other folder than its Trash. */
export async function destroyIn(call: Call, { folders }: Listing, places: LocatedMessage[]): Promise<void> {
  const [{ folder }] = places as [LocatedMessage]
  const trash = call.account.isGmail ? folders.values().find(({ role }) => role === 'trash') : undefined
  const last = trash?.status && trash.path !== folder.path ? (await moveMessages(call, places, trash)).now : places
  if (last.length === 0) return
  const uids = last.map(({ uid }) => uid)
  await atProvider(call, (mailbox) => mailbox.expunge(last[0]!.path, uids), refused)
}
