import { invalidProperties, MethodError, SetError } from '../../server/jmap-host/errors.ts'
import { asDate, headerValues } from '../../server/mime/headers.ts'
import { messageHeaders } from '../../server/mime/parse.ts'
import { type JsonObject, isObject } from '../../shared/lib/json.ts'
import { unescapePointer } from '../../shared/lib/json-pointer.ts'
import { accountOf, type Context } from '../protocol/context.ts'
import { withKnownIds } from '../protocol/creation-ids.ts'
import { checkState, filled, outcomes, setObjects } from '../protocol/set.ts'
import { may, mayReadMessage } from '../store/access.ts'
import type { Account, MailboxRight } from '../store/account.ts'
import { isBlobId } from '../store/blobs.ts'
import type { Message } from '../store/messages.ts'
import { readBlob } from '../store/read-blob.ts'
import { MessageWriter } from './email-create.ts'
import { normalKeyword } from './email-query.ts'

const TIME_FORM = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d+)?Z$/

export function setEmails(args: JsonObject, context: Context): JsonObject {
  const account = accountOf(args, context)
  const filer = new Filer(account, context)
  return setObjects(args, context, account, {
    type: 'Email',
    create: ({ mailboxIds, keywords, receivedAt, ...email }) => {
      const writer = new MessageWriter(email, (blobId) => readBlob(context.store, context.user, blobId))
      const domain = context.user.login.replace(/^.*@/, '')
      const place = filer.place({ mailboxIds, keywords, receivedAt })
      return filer.add(writer.write(context.store.clock.now(), domain), place)
    },
    update: (id, patch) => filer.update(id, patch),
    destroy: (id) => filer.destroy(id),
  })
}

export function importEmails(args: JsonObject, context: Context): JsonObject {
  const account = accountOf(args, context)
  const oldState = account.journal.state('Email')
  checkState(args.ifInState, oldState)
  if (!isObject(args.emails)) throw new MethodError('invalidArguments', 'Missing emails.')
  const emails = withKnownIds(args.emails, context.createdIds)
  const filer = new Filer(account, context)
  const { done, failed } = outcomes(Object.keys(emails), (key) => {
    const given = emails[key]
    if (!isObject(given) || typeof given.blobId !== 'string' || !isBlobId(given.blobId)) {
      throw invalidProperties('A blobId is needed.', 'blobId')
    }
    const place = filer.place(given)
    const source = readBlob(context.store, context.user, given.blobId)
    if (!source) throw new SetError('blobNotFound', 'No such blob.', { notFound: [given.blobId] })
    if (messageHeaders(source).length === 0) throw new SetError('invalidEmail', 'The blob is no message.')
    const made = filer.add(source, { receivedAt: newestReceived(source), ...place })
    context.createdIds.set(key, made.id)
    return made
  })
  const newState = account.journal.state('Email')
  return {
    accountId: account.id,
    oldState,
    newState,
    ...filled('created', done),
    ...filled('notCreated', failed),
  }
}

export function copyEmails(args: JsonObject, context: Context): JsonObject {
  const from = accountOf(args, context, 'fromAccountId')
  const account = accountOf(args, context)
  if (from === account) throw new MethodError('invalidArguments', 'Copies go to another account.')
  checkState(args.ifFromInState, from.journal.state('Email'))
  const oldState = account.journal.state('Email')
  checkState(args.ifInState, oldState)
  const create = withKnownIds((args.create ?? {}) as JsonObject, context.createdIds)
  const filer = new Filer(account, context)
  const copied: string[] = []
  const { done, failed } = outcomes(Object.keys(create), (key) => {
    const given = create[key]
    if (!isObject(given)) throw invalidProperties('Not an object.')
    const original = from.messages.get(String(given.id))
    if (!original || !mayReadMessage(from, original, context.user)) throw new SetError('notFound', 'No such message.')
    const place = { keywords: original.keywords, receivedAt: original.receivedAt, ...filer.place(given) }
    // Also when the copy is refused because it is there already, the original goes.
    copied.push(original.id)
    const twin = account.messages.twin(original.source)
    if (twin) throw new SetError('alreadyExists', 'The message is there.', { existingId: twin.id })
    const made = filer.add(original.source, place)
    context.createdIds.set(key, made.id)
    return made
  })
  if (args.onSuccessDestroyOriginal === true && copied.length > 0) {
    context.follow('Email/set', { accountId: from.id, ifInState: args.destroyFromIfInState ?? null, destroy: copied })
  }
  return {
    fromAccountId: from.id,
    accountId: account.id,
    oldState,
    newState: account.journal.state('Email'),
    ...filled('created', done),
    ...filled('notCreated', failed),
  }
}

function newestReceived(source: Buffer): number | undefined {
  const [received = ''] = headerValues(messageHeaders(source), 'Received')
  const time = asDate(received.replace(/^.*;/s, ''))
  return time === null ? undefined : Date.parse(time)
}

/** Where a message goes and how it is marked. */
interface Place {
  mailboxIds: Set<string>
  keywords?: Set<string>
  receivedAt?: number
}

/** Files messages for one user, as far as the user's rights reach. */
class Filer {
  readonly #account: Account
  readonly #context: Context

  constructor(account: Account, context: Context) {
    this.#account = account
    this.#context = context
  }

  place({ mailboxIds, keywords, receivedAt }: JsonObject): Place {
    if (receivedAt !== undefined && !TIME_FORM.test(String(receivedAt))) {
      throw invalidProperties('Not a time.', 'receivedAt')
    }
    const checked = this.#checkedMailboxes(truths(mailboxIds, 'mailboxIds'))
    this.#permit(checked, 'mayAddItems')
    return {
      mailboxIds: checked,
      ...(keywords ? { keywords: keywordSet(keywords) } : {}),
      ...(receivedAt === undefined ? {} : { receivedAt: Date.parse(String(receivedAt)) }),
    }
  }

  add(source: Buffer, { mailboxIds, keywords = new Set(), receivedAt }: Place) {
    const { messages } = this.#account
    this.#account.checkRoom(source.length)
    const now = this.#context.store.clock.now()
    const added = messages.add({ origin: { source }, mailboxIds, keywords, receivedAt: receivedAt ?? now })
    return { id: added.id, threadId: added.threadId, blobId: added.blobId, size: added.size }
  }

  update(id: string, patch: JsonObject): undefined {
    // Stalwart does not ask whether the user may read the message, which can so be taken out of a hidden folder.
    const message = this.#account.messages.get(id) ?? this.#find(id)
    const mailboxIds = this.#checkedMailboxes(patched(message.mailboxIds, 'mailboxIds', patch))
    const keywords = patched(message.keywords, 'keywords', patch)
    const other = Object.keys(patch).find((path) => !/^(mailboxIds|keywords)(\/|$)/.test(path))
    if (other !== undefined) throw invalidProperties('This property cannot change.', other)
    this.#permit(mailboxIds.difference(message.mailboxIds), 'mayAddItems')
    this.#permit(message.mailboxIds.difference(mailboxIds), 'mayRemoveItems')
    if (keywords.symmetricDifference(message.keywords).size > 0) this.#permit(message.mailboxIds, 'maySetKeywords')
    this.#account.messages.update(message, mailboxIds, keywords)
  }

  destroy(id: string): void {
    const message = this.#find(id)
    this.#permit(message.mailboxIds, 'mayRemoveItems')
    this.#account.messages.remove(message)
  }

  #find(id: string): Message {
    const message = this.#account.messages.get(id)
    if (!message || !mayReadMessage(this.#account, message, this.#context.user)) {
      throw new SetError('notFound', 'No such message.')
    }
    return message
  }

  #checkedMailboxes(ids: Set<string>): Set<string> {
    if (ids.size === 0) throw invalidProperties('A message lies in one mailbox at least.', 'mailboxIds')
    const unknown = [...ids].find((id) => !this.#account.mailboxes.get(id))
    if (unknown !== undefined) throw invalidProperties(`There is no mailbox ${unknown}.`, 'mailboxIds')
    return ids
  }

  #permit(mailboxIds: Iterable<string>, right: MailboxRight): void {
    for (const id of mailboxIds) {
      if (!may(this.#account, this.#account.mailboxes.get(id)!, this.#context.user, right)) {
        throw new SetError('forbidden', `You need the right ${right} for mailbox ${id}.`)
      }
    }
  }
}

function truths(value: unknown, property: string): Set<string> {
  if (!isObject(value)) throw invalidProperties('A map is needed.', property)
  return new Set(Object.keys(value).filter((key) => isSet(value[key], property)))
}

function isSet(value: unknown, property: string): boolean {
  if (typeof value !== 'boolean' && value !== null) throw invalidProperties('true or null is needed.', property)
  return value === true
}

const keywordSet = (value: unknown) => new Set([...truths(value, 'keywords')].map(normalKeyword))

/** The members of a set after a write to the whole or, by pointer, to single members. */
function patched(before: ReadonlySet<string>, property: 'mailboxIds' | 'keywords', patch: JsonObject): Set<string> {
  const normal = property === 'keywords' ? normalKeyword : (id: string) => id
  const whole = patch[property]
  const members = whole === undefined ? new Set(before) : new Set([...truths(whole ?? {}, property)].map(normal))
  for (const [path, value] of Object.entries(patch)) {
    if (!path.startsWith(`${property}/`)) continue
    const member = normal(unescapePointer(path.slice(property.length + 1)))
    if (isSet(value, path)) members.add(member)
    else members.delete(member)
  }
  return members
}
