/*
 * Creates, imports, copies, changes and destroys stored messages. The exported functions resolve
 * the account and hand each entry to an EmailWriter, which checks mailboxes, rights and quota
 * before it touches the store. Creating composes the bytes of a message, importing reads them from
 * a blob, and copying takes them from a message in another account. All three then parse the
 * mailboxes, keywords and arrival time into a Placement and end in the writer's add. Changes are
 * different: they compute the new sets from a patch and compare them with the stored ones to find
 * out which rights are needed.
 */
import { invalidProperties, MethodError, SetError } from '../../server/jmap-host/errors.ts'
import { asDate, headerValues } from '../../server/mime/headers.ts'
import { messageHeaders } from '../../server/mime/parse.ts'
import { isObject, type JsonObject } from '../../shared/lib/json.ts'
import { unescapePointer } from '../../shared/lib/json-pointer.ts'
import { type Context, requireAccount } from '../protocol/context.ts'
import { resolveCreationIds } from '../protocol/creation-ids.ts'
import { checkState, runEach, setObjects, unlessEmpty } from '../protocol/set.ts'
import type { Account, MailboxRight } from '../store/account.ts'
import { isBlobId } from '../store/blobs.ts'
import { canReadMessage, hasRight } from '../store/mailbox-access.ts'
import type { Message } from '../store/messages.ts'
import { readBlob } from '../store/read-blob.ts'
import { normalKeyword } from './email-query.ts'
import { MessageComposer } from './message-composer.ts'

/**
 * Only UTC times with a final Z match: 2024-05-01T10:00:00Z passes, 2024-05-01T12:00:00+02:00
 * doesn't.
 */
const TIME_PATTERN = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d+)?Z$/

export function setEmails(args: JsonObject, context: Context): JsonObject {
  const account = requireAccount(args, context)
  const writer = new EmailWriter(account, context)
  return setObjects(args, context, account, {
    type: 'Email',
    // The three placement properties are split off, so the composer gets only the rest.
    create: ({ mailboxIds, keywords, receivedAt, ...email }) => {
      const composer = new MessageComposer(email, (blobId) => readBlob(context.store, context.user, blobId))
      const domain = context.user.login.replace(/^.*@/, '')
      // Parsed before composer.write runs, so a wrong mailbox or a missing right ends the creation
      // early.
      const placement = writer.parsePlacement({ mailboxIds, keywords, receivedAt })
      return writer.add(composer.write(context.store.clock.now(), domain), placement)
    },
    update: (id, patch) => writer.update(id, patch),
    destroy: (id) => writer.destroy(id),
  })
}

export function importEmails(args: JsonObject, context: Context): JsonObject {
  const account = requireAccount(args, context)
  // Read before the loop, because the response needs the state from before the first import.
  const oldState = account.journal.state('Email')
  checkState(args.ifInState, oldState)
  if (!isObject(args.emails)) throw new MethodError('invalidArguments', 'Missing emails.')
  const emails = resolveCreationIds(args.emails, context.createdIds)
  const writer = new EmailWriter(account, context)
  const { done, failed } = runEach(Object.keys(emails), (key) => {
    const properties = emails[key]
    if (!isObject(properties) || typeof properties.blobId !== 'string' || !isBlobId(properties.blobId)) {
      throw invalidProperties('A blobId is needed.', 'blobId')
    }
    const placement = writer.parsePlacement(properties)
    const source = readBlob(context.store, context.user, properties.blobId)
    if (!source) throw new SetError('blobNotFound', 'No such blob.', { notFound: [properties.blobId] })
    if (messageHeaders(source).length === 0) throw new SetError('invalidEmail', "The blob isn't a message.")
    // The spread comes last, so a receivedAt from the client wins over the Received header. This
    // works because parsePlacement leaves out an absent key. A key set to undefined would
    // overwrite the time from the header.
    const created = writer.add(source, { receivedAt: newestReceived(source), ...placement })
    // Later calls with the same context can refer to the message by this key.
    context.createdIds.set(key, created.id)
    return created
  })
  const newState = account.journal.state('Email')
  return {
    accountId: account.id,
    oldState,
    newState,
    ...unlessEmpty('created', done),
    ...unlessEmpty('notCreated', failed),
  }
}

export function copyEmails(args: JsonObject, context: Context): JsonObject {
  const from = requireAccount(args, context, 'fromAccountId')
  const account = requireAccount(args, context)
  if (from === account) throw new MethodError('invalidArguments', 'Copies go to another account.')
  checkState(args.ifFromInState, from.journal.state('Email'))
  const oldState = account.journal.state('Email')
  checkState(args.ifInState, oldState)
  const create = resolveCreationIds((args.create ?? {}) as JsonObject, context.createdIds)
  const writer = new EmailWriter(account, context)
  const copiedIds: string[] = []
  const { done, failed } = runEach(Object.keys(create), (key) => {
    const properties = create[key]
    if (!isObject(properties)) throw invalidProperties('Not an object.')
    const original = from.messages.get(String(properties.id))
    // A message that the user can't read gets the same error as a missing one, so the answer
    // doesn't reveal that it exists.
    if (!original || !canReadMessage(from, original, context.user)) throw new SetError('notFound', 'No such message.')
    // Keywords and arrival time come from the original unless the client gives its own. The
    // mailboxes must come from the client, because they belong to the target account. If
    // parsePlacement throws, the id isn't noted below and the original is kept.
    const placement = {
      keywords: original.keywords,
      receivedAt: original.receivedAt,
      ...writer.parsePlacement(properties),
    }
    // The original is destroyed even if the copy is rejected because the message already exists.
    copiedIds.push(original.id)
    const duplicate = account.messages.findDuplicate(original.source)
    if (duplicate) throw new SetError('alreadyExists', 'The message already exists.', { existingId: duplicate.id })
    const created = writer.add(original.source, placement)
    context.createdIds.set(key, created.id)
    return created
  })
  // The originals are destroyed by a separate Email/set call on the source account, which has its
  // own state condition.
  if (args.onSuccessDestroyOriginal === true && copiedIds.length > 0) {
    context.addCall('Email/set', {
      accountId: from.id,
      ifInState: args.destroyFromIfInState ?? null,
      destroy: copiedIds,
    })
  }
  return {
    fromAccountId: from.id,
    accountId: account.id,
    oldState,
    newState: account.journal.state('Email'),
    ...unlessEmpty('created', done),
    ...unlessEmpty('notCreated', failed),
  }
}

function newestReceived(source: Buffer): number | undefined {
  // Mail servers add their Received field at the top, so the first one is the newest. Its date
  // follows the last semicolon: "from a by b; Wed, 1 May 2024 10:00:00 +0000" is cut down to the
  // date.
  const [received = ''] = headerValues(messageHeaders(source), 'Received')
  const time = asDate(received.replace(/^.*;/s, ''))
  // Without a usable date the result is undefined, and add takes the current time.
  return time === null ? undefined : Date.parse(time)
}

/** The folders, keywords and arrival time of a message. */
interface Placement {
  mailboxIds: Set<string>
  keywords?: Set<string>
  receivedAt?: number
}

/** Adds, changes and destroys messages as far as the user has the rights. */
class EmailWriter {
  readonly #account: Account
  readonly #context: Context

  constructor(account: Account, context: Context) {
    this.#account = account
    this.#context = context
  }

  /**
   * Throws unless mailboxIds is a map with at least one existing mailbox to which the user may add
   * messages. The other two properties are optional.
   */
  parsePlacement({ mailboxIds, keywords, receivedAt }: JsonObject): Placement {
    if (receivedAt !== undefined && !TIME_PATTERN.test(String(receivedAt))) {
      throw invalidProperties('Not a time.', 'receivedAt')
    }
    const checkedIds = this.#checkMailboxes(parseSet(mailboxIds, 'mailboxIds'))
    this.#requireRight(checkedIds, 'mayAddItems')
    return {
      mailboxIds: checkedIds,
      ...(keywords ? { keywords: parseKeywords(keywords) } : {}),
      ...(receivedAt === undefined ? {} : { receivedAt: Date.parse(String(receivedAt)) }),
    }
  }

  add(source: Buffer, { mailboxIds, keywords = new Set(), receivedAt }: Placement) {
    const { messages } = this.#account
    this.#account.checkQuota(source.length)
    const now = this.#context.store.clock.now()
    const message = messages.add({ origin: { source }, mailboxIds, keywords, receivedAt: receivedAt ?? now })
    return { id: message.id, threadId: message.threadId, blobId: message.blobId, size: message.size }
  }

  /**
   * Works out the new sets, then checks the rights, and writes last, so a refused patch leaves the
   * message as it was.
   */
  update(id: string, patch: JsonObject): undefined {
    // Stalwart doesn't check whether the user can read the message, so it can be moved out of a hidden folder.
    const message = this.#account.messages.get(id) ?? this.#find(id)
    const mailboxIds = this.#checkMailboxes(patchSet(message.mailboxIds, 'mailboxIds', patch))
    const keywords = patchSet(message.keywords, 'keywords', patch)
    // Accepts a whole property or a pointer below it: "keywords" and "keywords/$seen" match,
    // "subject" doesn't.
    const other = Object.keys(patch).find((path) => !/^(mailboxIds|keywords)(\/|$)/.test(path))
    if (other !== undefined) throw invalidProperties('This property cannot change.', other)
    // Only mailboxes that change need a right. From {a, b} to {b, c}, the user needs mayAddItems
    // for c and mayRemoveItems for a, but nothing for b.
    this.#requireRight(mailboxIds.difference(message.mailboxIds), 'mayAddItems')
    this.#requireRight(message.mailboxIds.difference(mailboxIds), 'mayRemoveItems')
    // Sending the keywords that the message already has needs no right. A real change needs it in
    // each mailbox that held the message before the patch, even if the patch also moves the
    // message.
    if (keywords.symmetricDifference(message.keywords).size > 0)
      this.#requireRight(message.mailboxIds, 'maySetKeywords')
    this.#account.messages.update(message, mailboxIds, keywords)
  }

  destroy(id: string): void {
    const message = this.#find(id)
    // The message disappears from all of its mailboxes, so the right is needed in each of them.
    this.#requireRight(message.mailboxIds, 'mayRemoveItems')
    this.#account.messages.remove(message)
  }

  #find(id: string): Message {
    const message = this.#account.messages.get(id)
    if (!message || !canReadMessage(this.#account, message, this.#context.user)) {
      throw new SetError('notFound', 'No such message.')
    }
    return message
  }

  #checkMailboxes(ids: Set<string>): Set<string> {
    // This also stops a patch that would take a message out of its last mailbox.
    if (ids.size === 0) throw invalidProperties('A message must be in at least one mailbox.', 'mailboxIds')
    const unknown = [...ids].find((id) => !this.#account.mailboxes.get(id))
    if (unknown !== undefined) throw invalidProperties(`There is no mailbox ${unknown}.`, 'mailboxIds')
    return ids
  }

  #requireRight(mailboxIds: Iterable<string>, right: MailboxRight): void {
    // An empty collection passes. The ids must belong to existing mailboxes, because the result of
    // the lookup isn't tested.
    for (const id of mailboxIds) {
      if (!hasRight(this.#account, this.#account.mailboxes.get(id)!, this.#context.user, right)) {
        throw new SetError('forbidden', `You need the right ${right} for mailbox ${id}.`)
      }
    }
  }
}

function parseSet(value: unknown, property: string): Set<string> {
  if (!isObject(value)) throw invalidProperties('A map is needed.', property)
  // {a: true, b: false, c: null} becomes the set {a}. A value such as 1 or "yes" throws.
  return new Set(Object.keys(value).filter((key) => parseMembership(value[key], property)))
}

function parseMembership(value: unknown, property: string): boolean {
  if (typeof value !== 'boolean' && value !== null) throw invalidProperties('true or null is needed.', property)
  return value === true
}

/**
 * Two spellings that normalize to the same keyword become one member.
 */
const parseKeywords = (value: unknown) => new Set([...parseSet(value, 'keywords')].map(normalKeyword))

/** Returns the members of a set after a patch of the whole property or, by pointer, of single members. */
function patchSet(before: ReadonlySet<string>, property: 'mailboxIds' | 'keywords', patch: JsonObject): Set<string> {
  const normalize = property === 'keywords' ? normalKeyword : (id: string) => id
  const newSet = patch[property]
  // The copy leaves the stored set intact, which update still has to compare with the result. A
  // null property counts as an empty map: it clears the keywords, but for mailboxIds the empty set
  // is then refused by #checkMailboxes.
  const members = newSet === undefined ? new Set(before) : new Set([...parseSet(newSet ?? {}, property)].map(normalize))
  // Pointers are applied on top of the whole property. With {a, b} before, the patch
  // {"mailboxIds/a": null, "mailboxIds/c": true} gives {b, c}.
  for (const [path, value] of Object.entries(patch)) {
    if (!path.startsWith(`${property}/`)) continue
    // A pointer writes a slash in a name as ~1, so the name is unescaped before it is normalized
    // and compared.
    const member = normalize(unescapePointer(path.slice(property.length + 1)))
    if (parseMembership(value, path)) members.add(member)
    else members.delete(member)
  }
  return members
}
