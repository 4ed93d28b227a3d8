import { asDate, last } from '../../server/mime/headers.ts'
import type { Threading } from '../seed.ts'
import type { Blobs, Origin } from './blobs.ts'
import { decodeId, encodeId } from './ids.ts'
import type { Journal } from './journal.ts'
import { type ParsedMessage, parseMessage } from './parsed-message.ts'
import { threadingOf } from './threading.ts'

interface NewMessage {
  origin: Origin & { threading?: Threading }
  mailboxIds: Iterable<string>
  keywords: Iterable<string>
  receivedAt: number
}

const THREAD_STEP = 2 ** 32
const MOST_OWN_KEYWORDS = 99
/** What Stalwart makes of a time before 1970. */
const STRAY_TIME = Date.UTC(32_538, 0, 1)

/** A stored message. Its bytes are parsed when somebody looks, and forgotten when memory is short. */
export class Message {
  id: string
  threadId: string
  readonly number: number
  readonly blobId: string
  readonly receivedAt: number
  mailboxIds: Set<string>
  keywords: Set<string>
  readonly #origin: Origin
  #parsed: WeakRef<ParsedMessage> | undefined
  #size: number | undefined
  #sentAt: number | undefined

  constructor(number: number, thread: number, blobId: string, from: NewMessage) {
    this.number = number
    this.blobId = blobId
    this.id = encodeId(thread * THREAD_STEP + number)
    this.threadId = encodeId(thread)
    this.receivedAt = from.receivedAt < 0 ? STRAY_TIME : Math.floor(from.receivedAt / 1000) * 1000
    this.mailboxIds = new Set(from.mailboxIds)
    this.keywords = new Set(from.keywords)
    this.#origin = from.origin
  }

  get source(): Buffer {
    return this.#origin.source
  }

  get size(): number {
    this.#size ??= this.source.length
    return this.#size
  }

  get parsed(): ParsedMessage {
    const kept = this.#parsed?.deref()
    if (kept) return kept
    const parsed = parseMessage(this.source)
    this.#parsed = new WeakRef(parsed)
    return parsed
  }

  /** When the sender says it was sent; messages without a date come first. */
  get sentAt(): number {
    this.#sentAt ??= Date.parse(asDate(last(this.parsed.root.headers, 'Date') ?? '') ?? '') || 0
    return this.#sentAt
  }

  moveTo(thread: number): void {
    this.id = encodeId(thread * THREAD_STEP + this.number)
    this.threadId = encodeId(thread)
  }
}

/** The thread that a message id names; it can be read even when the message is gone. */
export function threadOf(messageId: string): string {
  return encodeId(Math.floor((decodeId(messageId) ?? 0) / THREAD_STEP))
}

const byArrival = (a: Message, b: Message) => a.receivedAt - b.receivedAt || a.number - b.number

/** The messages of an account with the orders that a page of a folder is cut from. */
export class Messages {
  readonly #journal: Journal
  readonly #blobs: Blobs
  readonly #accountId: string
  readonly #byId = new Map<string, Message>()
  readonly #byThread = new Map<string, Message[]>()
  readonly #byMailbox = new Map<string, Message[]>()
  readonly #byArrival: Message[] = []
  /** Threads by what their messages share: a base subject and a message id that one of them names. */
  readonly #links = new Map<string, number>()
  /** The user's own keywords, also those that no message has any more. */
  readonly #ownKeywords = new Set<string>()
  /** Messages by the ids that they had before threads joined; those go on working. */
  readonly #formerly = new Map<string, Message>()
  /** When messages came that the index does not know yet. */
  readonly #unindexed = new Map<Message, number>()
  #nextNumber = 0
  #nextThread = 0

  constructor(journal: Journal, blobs: Blobs, accountId: string) {
    this.#journal = journal
    this.#blobs = blobs
    this.#accountId = accountId
  }

  get(id: string): Message | undefined {
    const message = this.#byId.get(id) ?? this.#formerly.get(id)
    return message && this.#byId.get(message.id)
  }

  /** What sorted lists and searches miss: their index is filled some milliseconds after a message came. */
  unindexed(lag: number): ReadonlySet<Message> {
    for (const [message, since] of this.#unindexed) {
      if (since + lag <= performance.now()) this.#unindexed.delete(message)
    }
    return new Set(this.#unindexed.keys())
  }

  /** All messages, or those of a folder, oldest first. Not to be changed by the caller. */
  inOrder(mailboxId?: string): readonly Message[] {
    return mailboxId === undefined ? this.#byArrival : (this.#byMailbox.get(mailboxId) ?? [])
  }

  /** The messages of a thread, oldest first. */
  thread(threadId: string): readonly Message[] {
    return this.#byThread.get(threadId) ?? []
  }

  threadIds(): string[] {
    return [...this.#byThread.keys()]
  }

  octets(): number {
    return this.#byArrival.reduce((total, message) => total + message.size, 0)
  }

  /** A message with the same bytes: it would be in the thread that this one joins. */
  twin(source: Buffer): Message | undefined {
    const { subject, messageIds } = threadingOf(source)
    const threads = messageIds.map((id) => this.#links.get(`${id}\n${subject}`)).filter((id) => id !== undefined)
    return threads.flatMap((id) => this.thread(encodeId(id))).find((message) => message.source.equals(source))
  }

  add(from: NewMessage): Message {
    const blob = this.#blobs.add({ accountId: this.#accountId, type: 'message/rfc822', origin: from.origin })
    const thread = this.#threadFor(from.origin.threading ?? threadingOf(from.origin.source))
    const message = new Message(this.#nextNumber++, thread, blob.id, { ...from, keywords: this.#kept(from.keywords) })
    blob.messageId = message.id
    insert(this.#byArrival, message)
    for (const mailboxId of message.mailboxIds) this.#file(message, mailboxId)
    this.#enter(message)
    this.#countsChanged(message)
    this.#unindexed.set(message, performance.now())
    return message
  }

  remove(message: Message): void {
    this.#leave(message)
    this.#blobs.remove(message.blobId)
    take(this.#byArrival, message)
    for (const mailboxId of message.mailboxIds) take(this.inOrder(mailboxId) as Message[], message)
    this.#countsChanged(message)
  }

  update(message: Message, mailboxIds: Set<string>, wanted: Set<string>): void {
    const keywords = this.#kept(wanted)
    const before = message.mailboxIds
    const moved = before.symmetricDifference(mailboxIds)
    if (moved.size === 0 && message.keywords.symmetricDifference(keywords).size === 0) return
    const countsChange = moved.size > 0 || changesCounts(message.keywords, keywords)
    for (const mailboxId of before.difference(mailboxIds)) take(this.inOrder(mailboxId) as Message[], message)
    for (const mailboxId of mailboxIds.difference(before)) this.#file(message, mailboxId)
    message.mailboxIds = mailboxIds
    message.keywords = keywords
    this.#journal.record('Email', message.id, 'updated')
    if (countsChange) this.#countsChanged(message, before)
  }

  /** Once there are as many own keywords as the server keeps, it drops further ones without a word. */
  #kept(keywords: Iterable<string>): Set<string> {
    return new Set(
      [...keywords].filter((keyword) => {
        if (keyword.startsWith('$') || this.#ownKeywords.has(keyword)) return true
        return this.#ownKeywords.size < MOST_OWN_KEYWORDS && this.#ownKeywords.add(keyword)
      }),
    )
  }

  #file(message: Message, mailboxId: string): void {
    const list = this.#byMailbox.get(mailboxId)
    if (list) insert(list, message)
    else this.#byMailbox.set(mailboxId, [message])
  }

  #enter(message: Message): void {
    this.#byId.set(message.id, message)
    const thread = this.#byThread.get(message.threadId)
    if (thread) insert(thread, message)
    else this.#byThread.set(message.threadId, [message])
    this.#journal.record('Email', message.id, 'created')
    this.#journal.record('Thread', message.threadId, thread ? 'updated' : 'created')
  }

  #leave(message: Message): void {
    this.#byId.delete(message.id)
    const thread = this.#byThread.get(message.threadId)!
    take(thread, message)
    if (thread.length === 0) this.#byThread.delete(message.threadId)
    this.#journal.record('Email', message.id, 'destroyed')
    this.#journal.record('Thread', message.threadId, thread.length === 0 ? 'destroyed' : 'updated')
  }

  /** One message can make a thread unread in every folder that holds another of its messages. */
  #countsChanged(message: Message, before: ReadonlySet<string> = message.mailboxIds): void {
    const touched = new Set([...before, ...message.mailboxIds])
    for (const other of this.thread(message.threadId)) for (const id of other.mailboxIds) touched.add(id)
    for (const id of touched) this.#journal.record('Mailbox', id, 'updated', true)
  }

  #threadFor({ subject, messageIds }: Threading): number {
    const keys = messageIds.map((id) => `${id}\n${subject}`)
    const known = new Set(keys.map((key) => this.#links.get(key)).filter((thread) => thread !== undefined))
    const [thread = this.#nextThread++, ...others] = known
    for (const other of others) this.#join(other, thread)
    for (const key of keys) this.#links.set(key, thread)
    return thread
  }

  /** A late message showed that two threads are one. An id holds its thread, so the moved messages get new ones. */
  #join(from: number, into: number): void {
    for (const message of [...this.thread(encodeId(from))]) {
      this.#leave(message)
      this.#formerly.set(message.id, message)
      message.moveTo(into)
      this.#blobs.find(message.blobId)!.blob.messageId = message.id
      this.#enter(message)
      this.#countsChanged(message)
    }
    for (const [key, thread] of this.#links) if (thread === from) this.#links.set(key, into)
  }
}

const COUNTED = ['$seen', '$draft']
const changesCounts = (before: Set<string>, after: Set<string>) =>
  COUNTED.some((keyword) => before.has(keyword) !== after.has(keyword))

function place(list: readonly Message[], message: Message): number {
  let low = 0
  let high = list.length
  while (low < high) {
    const middle = (low + high) >>> 1
    if (byArrival(list[middle]!, message) < 0) low = middle + 1
    else high = middle
  }
  return low
}

function insert(list: Message[], message: Message): void {
  const last = list.at(-1)
  if (!last || byArrival(last, message) < 0) list.push(message)
  else list.splice(place(list, message), 0, message)
}

function take(list: Message[], message: Message): void {
  list.splice(place(list, message), 1)
}
