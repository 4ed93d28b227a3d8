import { type ContactOrder, type ContactSummary, contactSorts } from '../../../shared/contacts/contacts.ts'
import { isNonEmptyLine, isNonEmptyString, isWholeNumber } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'

const MAX_POSITION = 10_000_000
const MAX_CATEGORY_BYTES = 200
const MAX_STATE_LENGTH = 2048

export interface ContactListOptions {
  /** Words to look for. */
  query: string
  /** One address book; empty for all. */
  bookId: string
  subscribedOnly: boolean
  /** "group", or empty for all kinds. */
  kind: string
  sort: string
  category: string
  uncategorized: boolean
  position: number
  queryState: string | undefined
  state: string | undefined
  viewId: string | undefined
}

/** All subscribed contacts, the newest first. */
export const defaultListOptions: ContactListOptions = {
  query: '',
  bookId: '',
  subscribedOnly: true,
  kind: '',
  sort: 'updated',
  category: '',
  uncategorized: false,
  position: 0,
  queryState: undefined,
  state: undefined,
  viewId: undefined,
}

/** The order asked for, when the whole request is sound. */
export function validateOptions(options: ContactListOptions): ContactOrder {
  const { kind, category, uncategorized, query, bookId, position, state, viewId } = options
  const sort = (['closest', ...contactSorts] as const).find((known) => known === options.sort)
  const isValid =
    ['', 'group'].includes(kind) &&
    (category === '' || (isCategoryName(category) && !uncategorized)) &&
    (query === '' || isNonEmptyLine(query, 500)) &&
    bookId.length <= 1024 &&
    isWholeNumber(position, 0, MAX_POSITION) &&
    isValidState(state)
  if (!sort || !isValid) throw invalidQuery('Invalid contacts search.')
  if (viewId !== undefined && !/^[0-9a-f-]{36}$/.test(viewId)) throw invalidQuery('Invalid contact list.')
  return sort
}

/** Whether a contact is one of those that a list shows. */
export function matchesFilters(
  { kind, categories }: ContactSummary,
  filters: Pick<ContactListOptions, 'kind' | 'category' | 'uncategorized'>,
): boolean {
  return (
    (filters.kind === '' || kind === filters.kind) &&
    (filters.category === '' || categories.includes(filters.category)) &&
    (!filters.uncategorized || categories.length === 0)
  )
}

/** Whether a text can name a category in lists and searches. */
export function isCategoryName(value: unknown): value is string {
  return isNonEmptyLine(value) && Buffer.byteLength(value) <= MAX_CATEGORY_BYTES
}

/** Whether a value can be a state as an earlier page has told it; the first page has none. */
export function isValidState(value: string | undefined): boolean {
  return value === undefined || isNonEmptyString(value, MAX_STATE_LENGTH)
}

export function invalidQuery(message: string): Failure {
  return new Failure(400, 'INVALID_QUERY', message)
}
