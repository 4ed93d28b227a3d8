import { asText, last } from '../../server/mime/headers.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import type { Context } from '../protocol/context.ts'
import { type Conditions, compileFilter } from '../protocol/filter.ts'
import { type Comparison, sortItems } from '../protocol/sort.ts'
import type { Account } from '../store/account.ts'
import { canReadMessage } from '../store/mailbox-access.ts'
import type { Message } from '../store/messages.ts'
import { asAddresses, type Part, readText } from '../store/parsed-message.ts'
import { htmlToText } from '../store/preview.ts'
import { QueryCache } from '../store/query-cache.ts'
import { matchesSearch, parseSearch } from '../store/search-words.ts'
import { baseSubject } from '../store/threading.ts'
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

/** Returns a keyword as it is stored. Standard keywords are case-insensitive, the user's own are not. */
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
  /** All words must be in the same field. */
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
    subject: searchIn([indexedSubject]),
    body: searchIn([bodyText]),
    text: searchIn([indexedSubject, ...['From', 'To', 'Cc', 'Bcc'].map(inHeader), bodyText, attachedText]),
    // Stalwart indexes no headers by default. It accepts this filter, but finds nothing.
    header: () => () => false,
  }
}

/** Parses the time once instead of for each message. */
const timeCondition = (test: (message: Message, time: number) => boolean) => (value: string) => {
  const time = Date.parse(value)
  return (message: Message) => test(message, time)
}

type Field = (message: Message) => string

/** Stalwart's index has names in capitals, such as "ΝΙΚΟΣ", with "σ" at the end. */
const inHeader = (name: string) => (message: Message) => headerText(message, name).replaceAll('Σ', 'σ')

/** Stalwart's index has subjects without prefixes such as "Re:", and without names in brackets at the start. */
const indexedSubject = (message: Message) =>
  baseSubject(headerText(message, 'Subject')).replace(/^(?:\[[^\]]*\]\s*)+(?=\S)/, '')

export function bodyText({ parsed }: Message): string {
  return textOf([...new Set([...parsed.textBody, ...parsed.htmlBody])])
}

/** The content of text files is searched, but not their names. */
const attachedText = ({ parsed }: Message) => textOf(parsed.attachments)

function textOf(parts: readonly Part[]): string {
  return parts
    .filter(({ type }) => type.startsWith('text/'))
    .map((part) => (part.type === 'text/html' ? htmlToText(readText(part).text) : readText(part).text))
    .join('\n')
}

const cache = new QueryCache('Email')

export function queryEmails(account: Account, args: JsonObject, { user, store }: Context): string[] {
  const { filter, sort, collapseThreads } = args
  const unindexed = usesIndex(sort, filter)
    ? account.messages.getUnindexed(store.switches.indexLag)
    : new Set<Message>()
  const query = [filter, sort, collapseThreads, unindexed.size]
  return cache.getIds(account, user, query, () => findMessages(account, user, args, unindexed))
}

const INDEXED = /"(?:text|from|to|cc|bcc|subject|body|before|after|sentBefore|sentAfter|minSize|maxSize)":/

/**
 * Whether a query needs the search index. Nearly all sorts and the searches for text, times and sizes do, but not those
 * for folders and keywords.
 */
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
  const ordered = isArrivalOrder(sort)
    ? sortByArrival(matches, sort)
    : sortItems(inStorageOrder(matches), sort, comparisons(account))
  return (collapseThreads ? firstPerThread(ordered) : ordered).map((message) => message.id)
}

/** Returns the condition of a filter that has only one, so that it is as fast without the operator. */
function unwrapFilter(filter: unknown): JsonObject {
  const { operator, conditions } = (filter ?? {}) as { operator?: string; conditions?: JsonObject[] }
  const isSingle = operator === 'AND' && conditions?.length === 1
  return isSingle ? unwrapFilter(conditions[0]) : ((filter ?? {}) as JsonObject)
}

/** Returns the messages that arrived after a time. They are at the end of the list. */
function receivedAfter(messages: readonly Message[], after?: string): readonly Message[] {
  if (after === undefined) return messages
  const time = Date.parse(after)
  return messages.slice(messages.findLastIndex(({ receivedAt }) => !(receivedAt > time)) + 1)
}

/** Whether the store already has this order. Sorting a large folder would take longer than the rest of the query. */
function isArrivalOrder(sort: unknown): boolean {
  const comparators = (sort as JsonObject[] | null | undefined) ?? []
  return comparators.length === 1 && comparators[0]!.property === 'receivedAt'
}

/** Sorts messages by arrival. If the newest are first, those of the same second still keep their order. */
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

/** Messages that are equal for a sort stay in the order in which they were stored. */
const inStorageOrder = (messages: readonly Message[]) => messages.toSorted((a, b) => a.number - b.number)

function firstPerThread(messages: Message[]): Message[] {
  const seen = new Set<string>()
  return messages.filter(({ threadId }) => !seen.has(threadId) && seen.add(threadId))
}
