import { hash } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import type { ContactCategoryPage, ContactPage } from '../../../shared/contacts/contacts.ts'
import { type JsonObject, trueKeys, isWholeNumber } from '../../../shared/lib/json.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import { pageCursor, type PageStart, readFromCursor } from '../../jmap/paged-read.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { Failure } from '../../lib/failure.ts'
import { contactSummary, SUMMARY_PROPERTIES } from '../cards/contact-summary.ts'
import { type ContactsJmap, listChanged, type StoredCard } from '../cards/contacts-jmap.ts'
import { type ContactListOptions, checkedSort, invalidQuery, isCategory, isGivenState } from './list-options.ts'
import { sortedContacts } from './sorted-views.ts'

/** What a later page of a list quotes of the one before. */
type Continuation = Pick<ContactListOptions, 'position' | 'queryState'>

type CardListPage = Omit<ContactPage, 'items'> & { cards: StoredCard[] }

interface Listed {
  filter: JsonObject
  sort?: JsonObject[]
  limit: number
  properties: string[]
}

const PAGE = 25
const MOST_FOR_CATEGORIES = 100_000
const LARGEST_CATEGORY_PAGE = 100
/** The query state of a list that has no address book to read from. */
const NO_BOOKS = 'subscribed-empty'

/** What the newest contacts were last looked for in, by account and book. Mostly they still are. */
const filters = perSignIn(() => new Map<string, JsonObject>())

/** One page of the contacts: the newest first, or in an order or search that only this server knows. */
export async function contactPage(contacts: ContactsJmap, options: ContactListOptions): Promise<ContactPage> {
  const sort = checkedSort(options)
  const { bookId, subscribedOnly } = options
  const isSearch = options.query.trim() !== ''
  // The mail server cannot pick out groups and categories.
  const isPicked = options.kind !== '' || options.category !== '' || options.uncategorized
  if (sort === 'updated' && !isSearch && !isPicked) {
    const { cards, ...page } = await newestCards(contacts, options, SUMMARY_PROPERTIES)
    return { ...page, items: cards.map(contactSummary) }
  }
  const filter = await listFilter(contacts, bookId, subscribedOnly)
  if (!filter) {
    const { cards: items, ...page } = await emptyPage(contacts, options)
    return { ...page, items }
  }
  return sortedContacts(contacts, { ...options, sort: isSearch && sort === 'updated' ? 'closest' : sort, filter })
}

/** One page of the cards that were changed last. */
export async function newestCards(
  contacts: ContactsJmap,
  { bookId, subscribedOnly, ...place }: Continuation & Pick<ContactListOptions, 'bookId' | 'subscribedOnly'>,
  properties: string[],
): Promise<CardListPage> {
  const seen = filters(contacts.connection.session)
  const list = JSON.stringify([contacts.accountId, bookId, subscribedOnly])
  const before = seen.get(list)
  const sort = [{ property: 'updated', isAscending: false }]
  const limit = Math.min(contacts.connection.session.batchSize, PAGE)
  const read = (filter: JsonObject) => cardPage(contacts, place, { filter, sort, limit, properties })
  const reading = listFilter(contacts, bookId, subscribedOnly)
  // In the same request as the address books, which tell whether it is the right one.
  const early = before && awaitLater(read(before))
  const filter = await reading
  if (!filter) return emptyPage(contacts, place)
  seen.set(list, filter)
  return early && isDeepStrictEqual(filter, before) ? early : read(filter)
}

/**
 * Which cards a list is about, or nothing when no address book is left to read.
 * Words are never looked for by the mail server: its index learns of a new card only after a while.
 */
export async function listFilter(
  contacts: ContactsJmap,
  bookId: string,
  subscribedOnly: boolean,
): Promise<JsonObject | undefined> {
  if (bookId !== '') return { inAddressBook: bookId }
  const isOwn = contacts.accountId === contacts.connection.session.primaryContactAccountId
  if (!subscribedOnly && isOwn) return {}
  // Of what others have, mail servers may tell more than lies in the address books that they share.
  const readable = (await contacts.books()).filter(({ myRights }) => myRights.mayRead)
  // Nobody is subscribed to what others share: without any such book all are meant.
  const subscribed = readable.filter(({ isSubscribed }) => subscribedOnly && isSubscribed)
  const conditions = (subscribed.length > 0 ? subscribed : readable)
    .map(({ id }) => ({ inAddressBook: id }))
    .sort((a, b) => (a.inAddressBook < b.inAddressBook ? -1 : 1))
  return conditions.length > 1 ? { operator: 'OR', conditions } : conditions[0]
}

/** The names of the categories that contacts are in, page by page of the contacts. */
export async function categoryPage(
  contacts: ContactsJmap,
  { bookId, state, ...place }: Continuation & { bookId: string; state: string | undefined },
): Promise<ContactCategoryPage> {
  const { position, queryState } = place
  const isKnown = position === 0 || (queryState !== undefined && state !== undefined)
  if (
    bookId.length > 1024 ||
    !isWholeNumber(position, 0, MOST_FOR_CATEGORIES) ||
    !isGivenState(queryState) ||
    !isGivenState(state) ||
    !isKnown
  )
    throw invalidQuery('Reload contact categories.')
  const filter = await listFilter(contacts, bookId, true)
  const limit = Math.min(contacts.connection.session.batchSize, LARGEST_CATEGORY_PAGE)
  const { cards, ...page } = await (filter
    ? cardPage(contacts, place, { filter, limit, properties: ['id', 'keywords'] })
    : emptyPage(contacts, place))
  if (Math.max(page.total ?? 0, page.nextPosition ?? 0) > MOST_FOR_CATEGORIES)
    throw new Failure(
      413,
      'CONTACT_DIRECTORY_LARGE',
      'This directory is too large to suggest every category. Type an exact category name.',
    )
  const names = cards.flatMap(({ keywords }) => trueKeys(keywords)).filter(isCategory)
  return { ...page, items: [...new Set(names)].sort() }
}

async function emptyPage(contacts: ContactsJmap, { position }: Continuation): Promise<CardListPage & { cards: [] }> {
  if (position !== 0) throw listChanged()
  return { cards: [], total: 0, state: await contacts.state(), queryState: NO_BOOKS, nextPosition: null }
}

/** Goes on where the page before ended, whatever has come and gone since, as long as the same books are shown. */
async function cardPage(
  contacts: ContactsJmap,
  { position, queryState = '' }: Continuation,
  listed: Listed,
): Promise<CardListPage> {
  const source = hash('sha256', JSON.stringify(listed.filter))
  const read = (place: PageStart) => contacts.page({ ...listed, place })
  if (position > 0 && !queryState.startsWith(source)) throw listChanged()
  const end = queryState.slice(source.length + 1)
  const page = await (position === 0 ? read({ position }) : readFromCursor(position, end, read, listChanged))
  const { ids, cards, isLast, state, total } = page
  return {
    cards,
    state,
    total,
    queryState: `${source} ${pageCursor(ids, position)}`,
    nextPosition: isLast ? null : position + ids.length,
  }
}
