import { asText, last } from '../../server/mime/headers.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import type { Context } from '../protocol/context.ts'
import { type Conditions, compileFilter } from '../protocol/filter.ts'
import { type Comparison, sortItems } from '../protocol/sort.ts'
import { canReadMessage } from '../store/access.ts'
import type { Account } from '../store/account.ts'
import { QueryCache } from '../store/kept-results.ts'
import type { Message } from '../store/messages.ts'
import { asAddresses, readText, type Part } from '../store/parsed-message.ts'
import { htmlToText } from '../store/preview.ts'
import { baseSubject } from '../store/threading.ts'
import { matchesSearch, parseSearch } from '../store/words.ts'
import { hasAttachment } from './email-properties.ts'

export const headerText = (message: Message, name: string) => asText(last(message.parsed.root.headers, name) ?? '')
const addressKey = (message: Message, name: string) => {
  const [first] = asAddresses(last(message.parsed.root.headers, name) ?? '')
  return (first?.name ?? first?.email ?? '').toLowerCase()
}
const byText = (key: (message: Message) => string): Comparison<Message> => {
  const keys = new Map<Message, string>()
  const keyOf = (message: Message) => {
    const cached = keys.get(message) ?? key(message)
    keys.set(message, cached)
    return cached
  }
  return (a, b) => (keyOf(a) < keyOf(b) ? -1 : keyOf(a) > keyOf(b) ? 1 : 0)
}
const byTest =
  (test: (message: Message, keyword: string) => boolean): Comparison<Message> =>
  (a, b, comparator) =>
    Number(test(a, keywordOf(comparator))) - Number(test(b, keywordOf(comparator)))
const keywordOf = (comparator: JsonObject) => normalKeyword(String(comparator.keyword))

/** The keywords that standards know are the same in any case; the users' own are not. */
export function normalKeyword(keyword: string): string {
  return (keyword.startsWith('$') ? keyword.toLowerCase() : keyword).slice(0, 128)
}

const comparisons = ({ messages }: Account): Record<string, Comparison<Message>> => ({
  receivedAt: (a, b) => a.receivedAt - b.receivedAt,
  size: (a, b) => a.size - b.size,
  from: byText((message) => addressKey(message, 'From')),
  to: byText((message) => addressKey(message, 'To')),
  cc: byText((message) => addressKey(message, 'Cc')),
  subject: byText((message) => baseSubject(headerText(message, 'Subject')).toLowerCase()),
  sentAt: (a, b) => a.sentAt - b.sentAt,
  hasKeyword: byTest((message, keyword) => message.keywords.has(keyword)),
  allInThreadHaveKeyword: byTest((message, keyword) =>
    messages.thread(message.threadId).every((other) => other.keywords.has(keyword)),
  ),
  someInThreadHaveKeyword: byTest((message, keyword) =>
    messages.thread(message.threadId).some((other) => other.keywords.has(keyword)),
  ),
})

const conditions = ({ messages }: Account): Conditions<Message> => {
  const thread = (message: Message) => messages.thread(message.threadId)
  /** All that is searched for must stand in one of these fields, not some of it here and some there. */
  const searchIn = (fields: readonly Field[]) => (value: string) => {
    const terms = parseSearch(value)
    return (message: Message) => fields.some((field) => matchesSearch(field(message), terms))
  }
  return {
    id: (value: string) => (message) => message.id === value,
    inThread: (value: string) => (message) => message.threadId === value,
    inMailbox: (value: string) => (message) => message.mailboxIds.has(value),
    inMailboxOtherThan: (value: string[]) => (message) => [...message.mailboxIds].some((id) => !value.includes(id)),
    before: timeCondition(({ receivedAt }, time) => receivedAt < time),
    after: timeCondition(({ receivedAt }, time) => receivedAt > time),
    sentBefore: timeCondition(({ sentAt }, time) => sentAt < time),
    sentAfter: timeCondition(({ sentAt }, time) => sentAt > time),
    minSize: (value: number) => (message) => message.size >= value,
    maxSize: (value: number) => (message) => message.size < value,
    hasKeyword: (value: string) => (message) => message.keywords.has(normalKeyword(value)),
    notKeyword: (value: string) => (message) => !message.keywords.has(normalKeyword(value)),
    allInThreadHaveKeyword: (value: string) => (message) =>
      thread(message).every((other) => other.keywords.has(normalKeyword(value))),
    someInThreadHaveKeyword: (value: string) => (message) =>
      thread(message).some((other) => other.keywords.has(normalKeyword(value))),
    noneInThreadHaveKeyword: (value: string) => (message) =>
      !thread(message).some((other) => other.keywords.has(normalKeyword(value))),
    hasAttachment: (value: boolean) => (message) => hasAttachment(message.parsed) === value,
    from: searchIn([inHeader('From')]),
    to: searchIn([inHeader('To')]),
    cc: searchIn([inHeader('Cc')]),
    bcc: searchIn([inHeader('Bcc')]),
    subject: searchIn([inHeader('Subject')]),
    body: searchIn([bodyText]),
    text: searchIn([...['Subject', 'From', 'To', 'Cc', 'Bcc'].map(inHeader), bodyText, attachedText]),
    // Stalwart indexes no headers unless it is set up to: the filter is known and finds nothing.
    header: () => () => false,
  }
}

/** The time is read once, not for each message of a great account. */
const timeCondition = (test: (message: Message, time: number) => boolean) => (value: string) => {
  const time = Date.parse(value)
  return (message: Message) => test(message, time)
}

type Field = (message: Message) => string

const inHeader = (name: string) => (message: Message) => headerText(message, name)

export function bodyText({ parsed }: Message): string {
  return textOf([...new Set([...parsed.textBody, ...parsed.htmlBody])])
}

/** What text files say is found, their names are not. */
const attachedText = ({ parsed }: Message) => textOf(parsed.attachments)

function textOf(parts: readonly Part[]): string {
  return parts
    .filter(({ type }) => type.startsWith('text/'))
    .map((part) => (part.type === 'text/html' ? htmlToText(readText(part).text) : readText(part).text))
    .join('\n')
}

const cache = new QueryCache('Email')

export function queryEmails(account: Account, { user, store }: Context, args: JsonObject): string[] {
  const { filter, sort, collapseThreads } = args
  const unindexed = usesIndex(sort, filter) ? account.messages.getUnindexed(store.switches.indexLag) : new Set<Message>()
  const query = [filter, sort, collapseThreads, unindexed.size]
  return cache.getIds(account, user, query, () => findMessages(account, user, args, unindexed))
}

const INDEXED = /"(?:text|from|to|cc|bcc|subject|body|before|after|sentBefore|sentAfter|minSize|maxSize)":/

/** Nearly all sorts and the searches for text, times and sizes go by an index; folders and keywords do not. */
function usesIndex(sort: unknown, filter: unknown): boolean {
  const comparators = (sort as JsonObject[] | null | undefined) ?? []
  const byIndex = comparators.some(({ property }) => !String(property).endsWith('Keyword'))
  return byIndex || INDEXED.test(JSON.stringify(filter ?? null))
}

function findMessages(
  account: Account,
  user: Account,
  { filter, sort, collapseThreads }: JsonObject,
  unindexed: ReadonlySet<Message>,
): string[] {
  const { inMailbox, after, ...others } = unwrapFilter(filter) as JsonObject & { inMailbox?: string; after?: string }
  const isMatch = compileFilter(others, conditions(account))
  const canRead = account === user ? () => true : (message: Message) => canReadMessage(account, message, user)
  const matches = receivedAfter(account.messages.inOrder(inMailbox), after).filter(
    (message) => !unindexed.has(message) && canRead(message) && isMatch(message),
  )
  const ordered = isArrivalOrder(sort) ? sortByArrival(matches, sort) : sortItems(inStorageOrder(matches), sort, comparisons(account))
  return (collapseThreads ? firstPerThread(ordered) : ordered).map((message) => message.id)
}

/** One condition costs the same however it is wrapped up. */
function unwrapFilter(filter: unknown): JsonObject {
  const { operator, conditions } = (filter ?? {}) as { operator?: string; conditions?: JsonObject[] }
  const isSingle = operator === 'AND' && conditions?.length === 1
  return isSingle ? unwrapFilter(conditions[0]) : ((filter ?? {}) as JsonObject)
}

/** What came in later lies at the end. */
function receivedAfter(messages: readonly Message[], after?: string): readonly Message[] {
  if (after === undefined) return messages
  const time = Date.parse(after)
  return messages.slice(messages.findLastIndex(({ receivedAt }) => !(receivedAt > time)) + 1)
}

/** The store already keeps this order: a sort of a great folder would cost more than the rest of the query. */
function isArrivalOrder(sort: unknown): boolean {
  const comparators = (sort as JsonObject[] | null | undefined) ?? []
  return comparators.length === 1 && comparators[0]!.property === 'receivedAt'
}

/** Newest first turns the times around, but not the messages of one second. */
function sortByArrival(messages: Message[], sort: unknown): Message[] {
  const [comparator] = sort as JsonObject[]
  if (comparator?.isAscending !== false) return messages
  const newest = messages.reverse()
  for (let start = 0, end = 1; end <= newest.length; end++) {
    if (newest[end]?.receivedAt === newest[start]!.receivedAt) continue
    if (end - start > 1) newest.splice(start, end - start, ...newest.slice(start, end).reverse())
    start = end
  }
  return newest
}

/** What no sort tells apart stays in the order in which it was stored. */
const inStorageOrder = (messages: readonly Message[]) => messages.toSorted((a, b) => a.number - b.number)

function firstPerThread(messages: Message[]): Message[] {
  const seen = new Set<string>()
  return messages.filter(({ threadId }) => !seen.has(threadId) && seen.add(threadId))
}
