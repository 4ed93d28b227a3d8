import { type ContactOrder, type ContactSummary, contactSorts } from '../../../shared/contacts/contacts.ts'
import { isNonEmptyLine, isNonEmptyString, isWholeNumber } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'

const MAX_POSITION = 10_000_000
const MAX_CATEGORY_BYTES = 200
const MAX_STATE_LENGTH = 2048

export interface ContactListOptions {
  /** The search text. */
  query: string
  /** Empty for all address books. */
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

/** All contacts in subscribed address books, the most recently changed first. */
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

/** Throws if an option is invalid. Returns the order. */
export function validateOptions(options: ContactListOptions): ContactOrder {
  const { kind, category, uncategorized, query, bookId, position, state, viewId } = options
  const sort = (['closest', ...contactSorts] as const).find((each) => each === options.sort)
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

export function isCategoryName(value: unknown): value is string {
  return isNonEmptyLine(value) && Buffer.byteLength(value) <= MAX_CATEGORY_BYTES
}

/** Whether a value can be the state of an earlier page. For the first page it is undefined. */
export function isValidState(value: string | undefined): boolean {
  return value === undefined || isNonEmptyString(value, MAX_STATE_LENGTH)
}

export function invalidQuery(message: string): Failure {
  return new Failure(400, 'INVALID_QUERY', message)
}
