import { isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { isId } from '../../jmap/ids.ts'
import { toIndexedSubject } from '../../jmap/stalwart-search.ts'
import { Failure } from '../../lib/failure.ts'
import { searchWords, toTypedText } from '../../lib/search-words.ts'
import { type SpellingsOf, searchConditions, textCondition } from './search-conditions.ts'

export interface MessageListOptions {
  mailboxId?: string | null
  /** Simple search for words anywhere in the account's messages. */
  query?: string
  /** The fields of the advanced search, as JSON text or as an object. */
  search?: unknown
  /** A `MessageFilter`. Other values are rejected. */
  filter?: string
  position?: number
  /** The number of rows. By default the usual page size. */
  limit?: number | undefined
  /** Oldest first. */
  reverse?: boolean
  /** From the response for the previous page. */
  queryState?: string | null
  excludeMailboxId?: string
  /** Whether to group the messages of a folder by conversation. */
  collapse?: boolean
  /** Return the rows without the rest of their conversations, if that is faster. The page requests these afterwards. */
  rowsFirst?: boolean
}

export const MAX_LIST_LENGTH = 10_000_000
export const MAX_PAGE_SIZE = 100
const MAX_QUERY_LENGTH = 500

const FILTERS: Record<string, JsonObject[]> = {
  all: [],
  unread: [{ notKeyword: '$seen' }],
  starred: [{ hasKeyword: '$flagged' }],
  attachments: [{ hasAttachment: true }],
}

/** Cyrus marks attachments only in messages that were saved over JMAP. Most others have this type. */
const CYRUS_ATTACHMENTS = {
  operator: 'OR',
  conditions: [{ hasAttachment: true }, { header: ['Content-Type', 'multipart/mixed'] }],
}

interface ServerSearch {
  isStalwart?: boolean
  spellingsOf?: SpellingsOf
}

/** Returns the filter for a message list, and whether it is grouped by conversation. Search results never are. */
export function messageQuery(
  options: MessageListOptions,
  { isStalwart = false, spellingsOf }: ServerSearch = {},
): { filter: JsonObject | null; grouped: boolean } {
  const { mailboxId, query = '', search, filter = 'all', position = 0, excludeMailboxId, collapse = false } = options
  const isValidLimit = options.limit === undefined || isWholeNumber(options.limit, 1, MAX_PAGE_SIZE)
  if (
    !isValidLimit ||
    !isWholeNumber(position, 0, MAX_LIST_LENGTH) ||
    query.length > MAX_QUERY_LENGTH ||
    !Object.hasOwn(FILTERS, filter)
  )
    throw invalidQuery('Invalid message query.')
  if (excludeMailboxId !== undefined && !isId(excludeMailboxId)) throw invalidQuery('Invalid excluded folder.')

  // The page shortens a pasted text to this length, which can divide its last word.
  const wholeWords = query.length < MAX_QUERY_LENGTH ? query : query.replace(/\s\S*$/, '')
  const typedQuery = toTypedText(wholeWords)
  const text = isStalwart ? toIndexedSubject(typedQuery) : typedQuery.trim()
  const conditions = advancedSearch(search, spellingsOf).map((condition) =>
    isStalwart && typeof condition.subject === 'string' ? { subject: toIndexedSubject(condition.subject) } : condition,
  )
  const folder = !text && conditions.length === 0 && mailboxId ? mailboxId : undefined
  // Mail servers only find the words of one condition within the same field.
  conditions.push(...searchWords(text).map((word) => textCondition('text', word)))
  if (folder) conditions.push({ inMailbox: folder })
  if (excludeMailboxId) conditions.push({ operator: 'NOT', conditions: [{ inMailbox: excludeMailboxId }] })
  conditions.push(...(FILTERS[filter] ?? []))
  return {
    filter: conditions.length ? { operator: 'AND', conditions } : null,
    grouped: collapse && folder !== undefined,
  }
}

/** Replaces the condition for attachments, which finds hardly any message at Cyrus. */
export function toCyrusFilter(filter: JsonObject | null): JsonObject | null {
  if (!filter) return null
  const conditions = filter.conditions as JsonObject[]
  return { ...filter, conditions: conditions.map((each) => (each.hasAttachment ? CYRUS_ATTACHMENTS : each)) }
}

function advancedSearch(search: unknown, spellingsOf?: SpellingsOf): JsonObject[] {
  try {
    return searchConditions(search, spellingsOf)
  } catch (error) {
    throw invalidQuery((error as Error).message)
  }
}

function invalidQuery(message: string): Failure {
  return new Failure(400, 'INVALID_QUERY', message)
}
