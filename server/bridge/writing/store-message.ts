/*
 * Appends a raw message to exactly one folder and returns the ids by which the client will know
 * it. What the client sent is checked before the append, so a request that fails a check stores
 * nothing. Afterwards the place of the message (path, UIDVALIDITY and UID) is taken from the
 * server's response, or looked up where the response leaves it out. The cache, the volatile
 * keywords and the returned ids all build on that place.
 */
import { isNonEmptyString, isObject, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { invalidProperties, SetError } from '../../jmap-host/errors.ts'
import { asMessageIds, last } from '../../mime/headers.ts'
import { messageHeaders } from '../../mime/parse.ts'
import type { FailureKind } from '../bridge-error.ts'
import type { Call } from '../call.ts'
import { rights } from '../folders/folder-roles.ts'
import type { ListedFolder, Listing } from '../folders/folders.ts'
import { messageBlobId, parseEmailId, threadId } from '../ids.ts'
import type { MailboxConnection } from '../imap/mailbox-connection.ts'
import { cacheSource, permanentId, setVolatileKeywords, trackStoring } from '../message-memory.ts'
import { writeToProvider } from '../provider-errors.ts'
import { MAX_MESSAGE_SIZE } from '../reading/blobs.ts'
import { storableKeywords } from './storable-keywords.ts'

/** Stores a message in a folder, with the keywords and the date that the client specifies. */
export async function storeMessage(
  call: Call,
  listing: Listing,
  source: Buffer,
  { mailboxIds, keywords = {}, receivedAt }: JsonObject,
): Promise<JsonObject> {
  const { account } = call
  const folder = targetFolder(call, listing, mailboxIds)
  const keywordNames = trueKeys(keywords)
  // Fewer true keys than keys means that some value was not true: `{ a: true, b: false }` gives 1
  // < 2 and is refused. The isObject test has to come first, as Object.keys throws on null.
  if (!isObject(keywords) || keywordNames.length < Object.keys(keywords).length)
    throw invalidProperties('The value of each keyword must be true.', 'keywords')
  const date = new Date(isNonEmptyString(receivedAt) ? receivedAt : account.now())
  if (Number.isNaN(date.getTime())) throw invalidProperties('This is not a valid date.', 'receivedAt')
  if (source.length > MAX_MESSAGE_SIZE) throw new SetError('tooLarge', 'The message is too large.')
  const { flags, volatile } = await storableKeywords(call, folder, keywordNames)

  const message = { source, flags, receivedAt: date }
  const storing = writeToProvider(call, (mailbox) => mailbox.append(folder.path, message), toSetError)
  const appended = await trackStoring(account, storing)
  const uid = appended.uid ?? (await findStored(account.mailbox, folder.path, messageIdOf(source)))
  if (uid === undefined) throw new SetError('serverFail', 'The message was stored but could not be located.')
  // A UID identifies a message only together with the UIDVALIDITY of its folder, so a response
  // without one costs an extra select.
  const uidValidity = appended.uidValidity ?? (await account.mailbox.select(folder.path)).uidValidity
  const place = { path: folder.path, uidValidity, uid }
  await cacheSource(account, place, source)
  if (volatile.length > 0) setVolatileKeywords(account, place, new Set(volatile))
  const id = permanentId(account, place)
  // The blob and thread ids follow the place that the id names, which need not be the new one. The
  // new place serves only if the id can't be parsed.
  const origin = parseEmailId(id) ?? place
  return { id, blobId: messageBlobId(origin), threadId: threadId(origin), size: source.length }
}

function targetFolder({ account }: Call, listing: Listing, mailboxIds: unknown): ListedFolder {
  const [id, ...others] = trueKeys(mailboxIds)
  // Several folders are refused before any is looked up, so the client learns about the limit even
  // if one of the ids is unknown.
  if (others.length > 0) throw tooManyFolders()
  const folder = account.folders.find(listing, id)
  if (!folder || !rights(folder).mayAddItems) throw invalidProperties('A message cannot be stored there.', 'mailboxIds')
  return folder
}

export function tooManyFolders(): SetError {
  return new SetError('tooManyMailboxes', 'This provider keeps each message in one folder.')
}

function toSetError(kind: FailureKind): SetError {
  return kind === 'limit'
    ? new SetError('overQuota', 'The mailbox is full.')
    : new SetError('invalidEmail', 'The provider rejected this message.')
}

/**
 * Takes the first id of the last Message-ID header. Without a usable one the result is undefined,
 * and findStored then gives up without searching.
 */
export function messageIdOf(header: Buffer): string | undefined {
  return asMessageIds(last(messageHeaders(header), 'Message-ID') ?? '')?.at(0)
}

/** Finds the UID of a stored message, for servers that don't report it. */
async function findStored(
  mailbox: MailboxConnection,
  path: string,
  messageId: string | undefined,
): Promise<number | undefined> {
  if (messageId === undefined) return undefined
  // Copies of the same message share a Message-ID, so the last match is taken as the one just
  // appended: of 4 and 9, it is 9. No match gives undefined.
  return (await mailbox.search(path, { header: 'Message-ID', value: messageId })).at(-1)
}
