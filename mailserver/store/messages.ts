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

const IDS_PER_THREAD = 2 ** 32
const MAX_USER_KEYWORDS = 99
/** Stalwart stores times before 1970 as dates in this year. */
const TIME_BEFORE_1970 = Date.UTC(32_538, 0, 1)

/** A stored message. It is parsed when necessary, and the result may be garbage-collected. */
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

  constructor(number: number, thread: number, blobId: string, properties: NewMessage) {
    this.number = number
    this.blobId = blobId
    this.id = encodeId(thread * IDS_PER_THREAD + number)
    this.threadId = encodeId(thread)
    this.receivedAt = properties.receivedAt < 0 ? TIME_BEFORE_1970 : Math.floor(properties.receivedAt / 1000) * 1000
    this.mailboxIds = new Set(properties.mailboxIds)
    this.keywords = new Set(properties.keywords)
    this.#origin = properties.origin
  }

  get source(): Buffer {
    return this.#origin.source
  }

  get size(): number {
    this.#size ??= this.source.length
    return this.#size
  }

  get parsed(): ParsedMessage {
    const cached = this.#parsed?.deref()
    if (cached) return cached
    const parsed = parseMessage(this.source)
    this.#parsed = new WeakRef(parsed)
    return parsed
  }

  /** The time in the Date header, or 0 if there is none. */
  get sentAt(): number {
    this.#sentAt ??= Date.parse(asDate(last(this.parsed.root.headers, 'Date') ?? '') ?? '') || 0
    return this.#sentAt
  }

  moveToThread(thread: number): void {
    this.id = encodeId(thread * IDS_PER_THREAD + this.number)
    this.threadId = encodeId(thread)
  }
}

/** Returns the thread id that a message id contains, even if the message no longer exists. */
export function threadIdIn(messageId: string): string {
  return encodeId(Math.floor((decodeId(messageId) ?? 0) / IDS_PER_THREAD))
}

const byArrival = (a: Message, b: Message) => a.receivedAt - b.receivedAt || a.number - b.number

/** The messages of an account. Those of each folder are sorted by arrival, so that its pages are fast. */
export class Messages {
  readonly #journal: Journal
  readonly #blobs: Blobs
  readonly #accountId: string
  readonly #byId = new Map<string, Message>()
  readonly #byThread = new Map<string, Message[]>()
  readonly #byMailbox = new Map<string, Message[]>()
  readonly #byArrival: Message[] = []
  /** Threads by a base subject and a message id that their messages have in common. */
  readonly #threadsByLink = new Map<string, number>()
  /** The user's own keywords, including those that no message has any longer. */
  readonly #userKeywords = new Set<string>()
  /** Messages by the ids that they had before threads were merged. These ids remain valid. */
  readonly #byFormerId = new Map<string, Message>()
  /** When messages were added that aren't in the search index yet. */
  readonly #unindexed = new Map<Message, number>()
  #nextNumber = 0
  #nextThread = 0

  constructor(journal: Journal, blobs: Blobs, accountId: string) {
    this.#journal = journal
    this.#blobs = blobs
    this.#accountId = accountId
  }

  get(id: string): Message | undefined {
    const message = this.#byId.get(id) ?? this.#byFormerId.get(id)
    return message && this.#byId.get(message.id)
  }

  /**
   * Returns the messages that sorted lists and searches don't include yet. The index is updated some milliseconds after
   * a message has arrived.
   */
  getUnindexed(lag: number): ReadonlySet<Message> {
    for (const [message, addedAt] of this.#unindexed) {
      if (addedAt + lag <= performance.now()) this.#unindexed.delete(message)
    }
    return new Set(this.#unindexed.keys())
  }

  /** Returns all messages, or those of a folder, oldest first. Callers must not modify the list. */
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

  totalSize(): number {
    return this.#byArrival.reduce((total, message) => total + message.size, 0)
  }

  /** Returns a message with the same source. It can only be in a thread that the source belongs to. */
  findDuplicate(source: Buffer): Message | undefined {
    const { subject, messageIds } = threadingOf(source)
    const threads = messageIds
      .map((id) => this.#threadsByLink.get(`${id}\n${subject}`))
      .filter((id) => id !== undefined)
    return threads.flatMap((id) => this.thread(encodeId(id))).find((message) => message.source.equals(source))
  }

  add(properties: NewMessage): Message {
    const blob = this.#blobs.add({ accountId: this.#accountId, type: 'message/rfc822', origin: properties.origin })
    const thread = this.#findOrCreateThread(properties.origin.threading ?? threadingOf(properties.origin.source))
    const message = new Message(this.#nextNumber++, thread, blob.id, {
      ...properties,
      keywords: this.#storableKeywords(properties.keywords),
    })
    blob.messageId = message.id
    insert(this.#byArrival, message)
    for (const mailboxId of message.mailboxIds) this.#addToMailbox(message, mailboxId)
    this.#addToThread(message)
    this.#recordCountChanges(message)
    this.#unindexed.set(message, performance.now())
    return message
  }

  remove(message: Message): void {
    this.#removeFromThread(message)
    this.#blobs.remove(message.blobId)
    removeMessage(this.#byArrival, message)
    for (const mailboxId of message.mailboxIds) removeMessage(this.inOrder(mailboxId) as Message[], message)
    this.#recordCountChanges(message)
  }

  update(message: Message, mailboxIds: Set<string>, newKeywords: Set<string>): void {
    const keywords = this.#storableKeywords(newKeywords)
    const previousIds = message.mailboxIds
    const changedIds = previousIds.symmetricDifference(mailboxIds)
    if (changedIds.size === 0 && message.keywords.symmetricDifference(keywords).size === 0) return
    const areCountsAffected = changedIds.size > 0 || affectsCounts(message.keywords, keywords)
    for (const mailboxId of previousIds.difference(mailboxIds))
      removeMessage(this.inOrder(mailboxId) as Message[], message)
    for (const mailboxId of mailboxIds.difference(previousIds)) this.#addToMailbox(message, mailboxId)
    message.mailboxIds = mailboxIds
    message.keywords = keywords
    this.#journal.record('Email', message.id, 'updated')
    if (areCountsAffected) this.#recordCountChanges(message, previousIds)
  }

  /**
   * Returns the keywords that Stalwart stores. If the user already has many of their own, it silently drops new ones.
   */
  #storableKeywords(keywords: Iterable<string>): Set<string> {
    return new Set(
      [...keywords].filter((keyword) => {
        if (keyword.startsWith('$') || this.#userKeywords.has(keyword)) return true
        return this.#userKeywords.size < MAX_USER_KEYWORDS && this.#userKeywords.add(keyword)
      }),
    )
  }

  #addToMailbox(message: Message, mailboxId: string): void {
    const list = this.#byMailbox.get(mailboxId)
    if (list) insert(list, message)
    else this.#byMailbox.set(mailboxId, [message])
  }

  #addToThread(message: Message): void {
    this.#byId.set(message.id, message)
    const thread = this.#byThread.get(message.threadId)
    if (thread) insert(thread, message)
    else this.#byThread.set(message.threadId, [message])
    this.#journal.record('Email', message.id, 'created')
    this.#journal.record('Thread', message.threadId, thread ? 'updated' : 'created')
  }

  #removeFromThread(message: Message): void {
    this.#byId.delete(message.id)
    const thread = this.#byThread.get(message.threadId)!
    removeMessage(thread, message)
    if (thread.length === 0) this.#byThread.delete(message.threadId)
    this.#journal.record('Email', message.id, 'destroyed')
    this.#journal.record('Thread', message.threadId, thread.length === 0 ? 'destroyed' : 'updated')
  }

  /** One message can make a thread unread in every folder that contains another message of it. */
  #recordCountChanges(message: Message, previousIds: ReadonlySet<string> = message.mailboxIds): void {
    const affectedIds = new Set([...previousIds, ...message.mailboxIds])
    for (const other of this.thread(message.threadId)) for (const id of other.mailboxIds) affectedIds.add(id)
    for (const id of affectedIds) this.#journal.record('Mailbox', id, 'updated', true)
  }

  #findOrCreateThread({ subject, messageIds }: Threading): number {
    const keys = messageIds.map((id) => `${id}\n${subject}`)
    const existing = new Set(keys.map((key) => this.#threadsByLink.get(key)).filter((thread) => thread !== undefined))
    const [thread = this.#nextThread++, ...others] = existing
    for (const other of others) this.#mergeThreads(other, thread)
    for (const key of keys) this.#threadsByLink.set(key, thread)
    return thread
  }

  /**
   * Merges two threads that a new message has linked. A message id contains the thread, so the moved messages get new
   * ids.
   */
  #mergeThreads(from: number, into: number): void {
    for (const message of [...this.thread(encodeId(from))]) {
      this.#removeFromThread(message)
      this.#byFormerId.set(message.id, message)
      message.moveToThread(into)
      this.#blobs.find(message.blobId)!.blob.messageId = message.id
      this.#addToThread(message)
      this.#recordCountChanges(message)
    }
    for (const [key, thread] of this.#threadsByLink) if (thread === from) this.#threadsByLink.set(key, into)
  }
}

const COUNTED_KEYWORDS = ['$seen', '$draft']
const affectsCounts = (before: Set<string>, after: Set<string>) =>
  COUNTED_KEYWORDS.some((keyword) => before.has(keyword) !== after.has(keyword))

function findPosition(list: readonly Message[], message: Message): number {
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
  else list.splice(findPosition(list, message), 0, message)
}

function removeMessage(list: Message[], message: Message): void {
  list.splice(findPosition(list, message), 1)
}
