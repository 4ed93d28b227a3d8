import { type JsonObject, object, text, trueKeys } from '../../../shared/lib/json.ts'
import { invalidProperties, SetError } from '../../jmap-host/errors.ts'
import { asMessageIds, last } from '../../mime/headers.ts'
import { messageHeaders } from '../../mime/parse.ts'
import type { FailureKind } from '../bridge-error.ts'
import type { Call } from '../call.ts'
import { rights } from '../folders/folder-roles.ts'
import type { ListedFolder, Listing } from '../folders/folders.ts'
import { emailId, messageBlobId, threadId } from '../ids.ts'
import type { MailboxConnection } from '../imap/mailbox-connection.ts'
import { keepSource, mark, whileStored } from '../message-memory.ts'
import { LARGEST_MESSAGE } from '../reading/blobs.ts'
import { atProvider } from '../set-outcomes.ts'
import { keptIn } from './keywords-in-folder.ts'

/** Puts a message into a folder, with what a client says of it beside its text. */
export async function storeMessage(
  call: Call,
  listing: Listing,
  source: Buffer,
  { mailboxIds, keywords = {}, receivedAt }: JsonObject,
): Promise<JsonObject> {
  const { account } = call
  const folder = onlyFolder(call, listing, mailboxIds)
  const words = trueKeys(keywords)
  if (!object(keywords) || words.length < Object.keys(keywords).length)
    throw invalidProperties('Keywords are set or left out.', 'keywords')
  const date = new Date(text(receivedAt) ? receivedAt : account.now())
  if (Number.isNaN(date.getTime())) throw invalidProperties('This is no time.', 'receivedAt')
  if (source.length > LARGEST_MESSAGE) throw new SetError('tooLarge', 'The message is too large.')
  const { flags, marks } = await keptIn(call, folder, words)

  const message = { source, flags, receivedAt: date }
  const storing = atProvider(call, (mailbox) => mailbox.append(folder.path, message), refused)
  const appended = await whileStored(account, storing)
  const uid = appended.uid ?? (await copyIn(account.mailbox, folder.path, messageIdOf(source)))
  if (uid === undefined) throw new SetError('serverFail', 'The message was stored but could not be located.')
  const uidValidity = appended.uidValidity ?? (await account.mailbox.select(folder.path)).uidValidity
  const place = { path: folder.path, uidValidity, uid }
  await keepSource(account, place, source)
  if (marks.length > 0) mark(account, place, new Set(marks))
  return { id: emailId(place), blobId: messageBlobId(place), threadId: threadId(place), size: source.length }
}

function onlyFolder({ account }: Call, listing: Listing, mailboxIds: unknown): ListedFolder {
  const [id, ...others] = trueKeys(mailboxIds)
  if (others.length > 0) throw oneFolder()
  const folder = account.folders.find(listing, id)
  if (!folder || !rights(folder).mayAddItems) throw invalidProperties('No message can lie there.', 'mailboxIds')
  return folder
}

export function oneFolder(): SetError {
  return new SetError('tooManyMailboxes', 'This provider keeps each message in one folder.')
}

function refused(kind: FailureKind): SetError {
  return kind === 'limit'
    ? new SetError('overQuota', 'The mailbox is full.')
    : new SetError('invalidEmail', 'The provider refused this message.')
}

export function messageIdOf(header: Buffer): string | undefined {
  return asMessageIds(last(messageHeaders(header), 'Message-ID') ?? '')?.at(0)
}

/** The newest message with this id, for servers that do not tell where they have put it. */
async function copyIn(
  mailbox: MailboxConnection,
  path: string,
  messageId: string | undefined,
): Promise<number | undefined> {
  if (messageId === undefined) return undefined
  return (await mailbox.search(path, { header: 'Message-ID', value: messageId })).at(-1)
}
