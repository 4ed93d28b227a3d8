import { hash } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import type { ContactCategoryPage, ContactPage } from '../../../shared/contacts/contacts.ts'
import { isWholeNumber, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import { type PageStart, pageCursor, readFromCursor } from '../../jmap/paged-read.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { Failure } from '../../lib/failure.ts'
import { contactSummary, SUMMARY_PROPERTIES } from '../cards/contact-summary.ts'
import { type ContactsJmap, listChanged, type StoredCard } from '../cards/contacts-jmap.ts'
import { type ContactListOptions, invalidQuery, isCategoryName, isValidState, validateOptions } from './list-options.ts'
import { listSortedContacts } from './sorted-contacts.ts'

/** Identifies the position where the next page starts. */
type Continuation = Pick<ContactListOptions, 'position' | 'queryState'>

type CardListPage = Omit<ContactPage, 'items'> & { cards: StoredCard[] }

interface ListQuery {
  filter: JsonObject
  sort?: JsonObject[]
  limit: number
  properties: string[]
}

const PAGE_SIZE = 25
const MAX_CONTACTS_FOR_CATEGORIES = 100_000
const MAX_CATEGORY_PAGE_SIZE = 100
/** The query state of a list without any address book. */
const EMPTY_LIST_STATE = 'subscribed-empty'

/**
 * The filters with which the newest contacts were last read, by account and address book. Most of the time they are
 * still the right ones.
 */
const lastFilters = perSignIn(() => new Map<string, JsonObject>())

/**
 * Returns a page of the contact list. The mail server sorts by the last change. Tavro does all other sorting and
 * searching itself.
 */
export async function listContacts(contacts: ContactsJmap, options: ContactListOptions): Promise<ContactPage> {
  const sort = validateOptions(options)
  const { bookId, subscribedOnly } = options
  const isSearch = options.query.trim() !== ''
  // The mail server can't filter by kind or category.
  const hasContactFilter = options.kind !== '' || options.category !== '' || options.uncategorized
  if (sort === 'updated' && !isSearch && !hasContactFilter) {
    const { cards, ...page } = await listNewestCards(contacts, options, SUMMARY_PROPERTIES)
    return { ...page, items: cards.map(contactSummary) }
  }
  const filter = await listFilter(contacts, bookId, subscribedOnly)
  if (!filter) {
    const { cards: items, ...page } = await readEmptyPage(contacts, options)
    return { ...page, items }
  }
  return listSortedContacts(contacts, { ...options, sort: isSearch && sort === 'updated' ? 'closest' : sort, filter })
}

/** Returns a page of the cards that were changed most recently. */
export async function listNewestCards(
  contacts: ContactsJmap,
  { bookId, subscribedOnly, ...continuation }: Continuation & Pick<ContactListOptions, 'bookId' | 'subscribedOnly'>,
  properties: string[],
): Promise<CardListPage> {
  const filtersByList = lastFilters(contacts.connection.session)
  const key = JSON.stringify([contacts.accountId, bookId, subscribedOnly])
  const lastFilter = filtersByList.get(key)
  const sort = [{ property: 'updated', isAscending: false }]
  const limit = Math.min(contacts.connection.session.batchSize, PAGE_SIZE)
  const read = (filter: JsonObject) => readCardPage(contacts, continuation, { filter, sort, limit, properties })
  const filterRead = listFilter(contacts, bookId, subscribedOnly)
  // Sent in the same request as the read of the address books, which shows if the filter is still right.
  const earlyPage = lastFilter && awaitLater(read(lastFilter))
  const filter = await filterRead
  if (!filter) return readEmptyPage(contacts, continuation)
  filtersByList.set(key, filter)
  return earlyPage && isDeepStrictEqual(filter, lastFilter) ? earlyPage : read(filter)
}

/**
 * Returns the filter for the address books of a list, or undefined if there are none. Searches never use the mail
 * server's index alone, because it contains new cards only after a while.
 */
export async function listFilter(
  contacts: ContactsJmap,
  bookId: string,
  subscribedOnly: boolean,
): Promise<JsonObject | undefined> {
  if (bookId !== '') return { inAddressBook: bookId }
  const isOwnAccount = contacts.accountId === contacts.connection.session.primaryContactAccountId
  if (!subscribedOnly && isOwnAccount) return {}
  // In accounts of other users, mail servers may return contacts outside the shared address books if there is no
  // filter.
  const readable = (await contacts.books()).filter(({ myRights }) => myRights.mayRead)
  // Users are not subscribed to address books that others share. If there is no subscribed one, the list shows all of
  // them.
  const subscribed = readable.filter(({ isSubscribed }) => subscribedOnly && isSubscribed)
  const conditions = (subscribed.length > 0 ? subscribed : readable)
    .map(({ id }) => ({ inAddressBook: id }))
    .sort((a, b) => (a.inAddressBook < b.inAddressBook ? -1 : 1))
  return conditions.length > 1 ? { operator: 'OR', conditions } : conditions[0]
}

/** Returns the categories of a page of contacts. */
export async function listCategories(
  contacts: ContactsJmap,
  { bookId, state, ...continuation }: Continuation & { bookId: string; state: string | undefined },
): Promise<ContactCategoryPage> {
  const { position, queryState } = continuation
  const hasStates = position === 0 || (queryState !== undefined && state !== undefined)
  if (
    bookId.length > 1024 ||
    !isWholeNumber(position, 0, MAX_CONTACTS_FOR_CATEGORIES) ||
    !isValidState(queryState) ||
    !isValidState(state) ||
    !hasStates
  )
    throw invalidQuery('Reload contact categories.')
  const filter = await listFilter(contacts, bookId, true)
  const limit = Math.min(contacts.connection.session.batchSize, MAX_CATEGORY_PAGE_SIZE)
  const { cards, ...page } = await (filter
    ? readCardPage(contacts, continuation, { filter, limit, properties: ['id', 'keywords'] })
    : readEmptyPage(contacts, continuation))
  if (Math.max(page.total ?? 0, page.nextPosition ?? 0) > MAX_CONTACTS_FOR_CATEGORIES)
    throw new Failure(
      413,
      'CONTACT_DIRECTORY_LARGE',
      'This directory is too large to suggest every category. Type an exact category name.',
    )
  const names = cards.flatMap(({ keywords }) => trueKeys(keywords)).filter(isCategoryName)
  return { ...page, items: [...new Set(names)].sort() }
}

async function readEmptyPage(
  contacts: ContactsJmap,
  { position }: Continuation,
): Promise<CardListPage & { cards: [] }> {
  if (position !== 0) throw listChanged()
  return { cards: [], total: 0, state: await contacts.readState(), queryState: EMPTY_LIST_STATE, nextPosition: null }
}

/**
 * Continues after the previous page, even if contacts were added or removed. Fails if the address books of the list
 * have changed.
 */
async function readCardPage(
  contacts: ContactsJmap,
  { position, queryState = '' }: Continuation,
  query: ListQuery,
): Promise<CardListPage> {
  const source = hash('sha256', JSON.stringify(query.filter))
  const read = (start: PageStart) => contacts.readPage({ ...query, start })
  if (position > 0 && !queryState.startsWith(source)) throw listChanged()
  const cursor = queryState.slice(source.length + 1)
  const page = await (position === 0 ? read({ position }) : readFromCursor(position, cursor, read, listChanged))
  const { ids, cards, isLast, state, total } = page
  return {
    cards,
    state,
    total,
    queryState: `${source} ${pageCursor(ids, position)}`,
    nextPosition: isLast ? null : position + ids.length,
  }
}
