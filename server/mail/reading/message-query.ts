import { type JsonObject, isWholeNumber } from '../../../shared/lib/json.ts'
import { isId } from '../../jmap/ids.ts'
import { Failure } from '../../lib/failure.ts'
import { type Spellings, searchConditions } from './search-conditions.ts'

export interface MessageListOptions {
  mailboxId?: string | null
  /** Simple search: words anywhere in the account's mail. */
  query?: string
  /** The advanced-search form, as JSON text or as an object. */
  search?: unknown
  /** A `MessageFilter`; anything else is refused. */
  filter?: string
  position?: number
  /** How many rows are wanted; the usual page without it. */
  limit?: number | undefined
  /** Oldest first. */
  reverse?: boolean
  /** What the page before has answered. */
  queryState?: string | null
  excludeMailboxId?: string
  /** One row for each conversation, where the list shows a folder. */
  collapse?: boolean
  /** What else the conversations hold is asked for afterwards, where rows come sooner without it. */
  rowsFirst?: boolean
}

export const LONGEST_LIST = 10_000_000
export const LONGEST_PAGE = 100

const FILTERS: Record<string, JsonObject[]> = {
  all: [],
  unread: [{ notKeyword: '$seen' }],
  starred: [{ hasKeyword: '$flagged' }],
  attachments: [{ hasAttachment: true }],
}

/** The filter of a message list, and whether its page folds into conversations: searches never do. */
export function messageQuery(
  options: MessageListOptions,
  spellingsOf?: Spellings,
): { filter: JsonObject | null; grouped: boolean } {
  const { mailboxId, query = '', search, filter = 'all', position = 0, excludeMailboxId, collapse = false } = options
  const isPage = options.limit === undefined || isWholeNumber(options.limit, 1, LONGEST_PAGE)
  if (!isPage || !isWholeNumber(position, 0, LONGEST_LIST) || query.length > 500 || !Object.hasOwn(FILTERS, filter))
    throw invalidQuery('Invalid message query.')
  if (excludeMailboxId !== undefined && !isId(excludeMailboxId)) throw invalidQuery('Invalid excluded folder.')

  const words = query.trim()
  const conditions = advancedSearch(search, spellingsOf)
  const folder = !words && conditions.length === 0 && mailboxId ? mailboxId : undefined
  conditions.push(...searchWords(words).map((word) => ({ text: word })))
  if (folder) conditions.push({ inMailbox: folder })
  if (excludeMailboxId) conditions.push({ operator: 'NOT', conditions: [{ inMailbox: excludeMailboxId }] })
  conditions.push(...(FILTERS[filter] ?? []))
  return {
    filter: conditions.length ? { operator: 'AND', conditions } : null,
    grouped: collapse && folder !== undefined,
  }
}

/**
 * What a message has to hold somewhere: mail servers want all words of one condition in the same field.
 * A phrase in quotes stays whole, and signs alone are left out, as they are in no server's index.
 */
function searchWords(query: string): string[] {
  const words = query.match(/"[^"]*"|[^\s"]+/g) ?? []
  const telling = words.filter((word) => /[\p{L}\p{N}]/u.test(word))
  return telling.length ? telling : words.slice(0, 1)
}

function advancedSearch(search: unknown, spellingsOf?: Spellings): JsonObject[] {
  try {
    return searchConditions(search, spellingsOf)
  } catch (error) {
    throw invalidQuery((error as Error).message)
  }
}

function invalidQuery(message: string): Failure {
  return new Failure(400, 'INVALID_QUERY', message)
}
