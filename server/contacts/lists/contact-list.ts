import { hash } from 'node:crypto'
import type { ContactCategoryPage, ContactPage, ContactSummary } from '../../../shared/contacts.ts'
import { type JsonObject, trueKeys, whole } from '../../../shared/json.ts'
import { invalidAnswer } from '../../jmap/answers.ts'
import { Failure } from '../../jmap/failure.ts'
import { nextPosition, refreshRequired } from '../../jmap/paged-read.ts'
import { contactSummary, SUMMARY_PROPERTIES } from '../cards/contact-summary.ts'
import type { ContactsJmap } from '../cards/contacts-jmap.ts'
import {
  type ContactListOptions,
  checkedSort,
  invalidQuery,
  isCategory,
  isGivenState,
  isListed,
} from './list-options.ts'
import { sortedContacts } from './sorted-views.ts'

/** What a later page of a list quotes of the one before. */
type Place = Pick<ContactListOptions, 'position' | 'queryState' | 'state'>

const PAGE = 25
const MOST_SCANNED_PAGES = 10
const MOST_FOR_CATEGORIES = 100_000
const LARGEST_CATEGORY_PAGE = 100
/** The query state of a list that has no address book to read from. */
const NO_BOOKS = 'subscribed-empty'

/** One page of the contacts: the newest first, or in an order or search that only this server knows. */
export async function contactPage(contacts: ContactsJmap, options: ContactListOptions): Promise<ContactPage> {
  const sort = checkedSort(options)
  const filter = await listFilter(contacts, options.bookId, options.subscribedOnly)
  if (!filter) return emptyPage(contacts, options, 'Contacts changed. Refresh this list before continuing.')
  if (sort !== 'updated' || options.query.trim() !== '') return sortedContacts(contacts, { ...options, sort, filter })
  if (options.kind !== '' || options.category !== '' || options.uncategorized)
    return scannedPage(contacts, options, filter)
  return newestPage(contacts, options, filter, options.subscribedOnly)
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
  if (!subscribedOnly) return {}
  const books = (await contacts.books()).filter(({ isSubscribed, myRights }) => isSubscribed && myRights.mayRead)
  const conditions = books
    .map(({ id }) => ({ inAddressBook: id }))
    .sort((a, b) => (a.inAddressBook < b.inAddressBook ? -1 : 1))
  return conditions.length > 1 ? { operator: 'OR', conditions } : conditions[0]
}

/** The names of the categories that contacts are in, page by page of the contacts. */
export async function categoryPage(
  contacts: ContactsJmap,
  { bookId, ...place }: Place & { bookId: string },
): Promise<ContactCategoryPage> {
  const { position, queryState, state } = place
  const isKnown = position === 0 || (queryState !== undefined && state !== undefined)
  if (
    bookId.length > 1024 ||
    !whole(position, 0, MOST_FOR_CATEGORIES) ||
    !isGivenState(queryState) ||
    !isGivenState(state) ||
    !isKnown
  )
    throw invalidQuery('Reload contact categories.')
  const changed = 'Contacts changed. Reload categories.'
  const filter = await listFilter(contacts, bookId, true)
  if (!filter) return emptyPage(contacts, place, changed)

  const limit = Math.min(contacts.connection.session.batchSize, LARGEST_CATEGORY_PAGE)
  const page = await contacts.page({ filter, position, limit, properties: ['id', 'keywords'] }, changed)
  const shownState = boundState(filter, page.queryState)
  if (state !== undefined && state !== page.state) throw refreshRequired(changed)
  if (position !== 0 && queryState !== shownState) throw refreshRequired(changed)
  const next = nextPosition(position, page.cards.length, page.total)
  if ((page.total ?? 0) > MOST_FOR_CATEGORIES || position + page.cards.length > MOST_FOR_CATEGORIES)
    throw new Failure(
      413,
      'CONTACT_DIRECTORY_LARGE',
      'This directory is too large to suggest every category. Type an exact category name.',
    )
  const names = page.cards.flatMap(({ keywords }) => trueKeys(keywords)).filter(isCategory)
  return {
    items: [...new Set(names)].sort(),
    // Without a total only a page that is not full is the last one.
    nextPosition: page.total === null && page.cards.length < limit ? null : next,
    queryState: shownState,
    state: page.state,
    total: page.total,
  }
}

async function emptyPage(contacts: ContactsJmap, place: Place, changed: string) {
  const state = await contacts.state()
  if ((place.state !== undefined && place.state !== state) || place.position !== 0) throw refreshRequired(changed)
  return { items: [], total: 0, state, queryState: NO_BOOKS, nextPosition: null }
}

async function newestPage(
  contacts: ContactsJmap,
  { position, queryState, state }: Place,
  filter: JsonObject,
  subscribedOnly: boolean,
): Promise<ContactPage> {
  const changed = 'Contacts changed. Refresh this list before loading more.'
  const sort = [{ property: 'updated', isAscending: false }]
  const limit = Math.min(contacts.connection.session.batchSize, PAGE)
  const page = await contacts.page({ filter, sort, position, limit, properties: SUMMARY_PROPERTIES }, changed)
  const shownState = subscribedOnly ? boundState(filter, page.queryState) : page.queryState
  if (state !== undefined && state !== page.state) throw refreshRequired(changed)
  if (position !== 0 && queryState !== shownState) throw refreshRequired(changed)
  return {
    items: page.cards.map(contactSummary),
    total: page.total,
    queryState: shownState,
    state: page.state,
    nextPosition: nextPosition(position, page.cards.length, page.total),
  }
}

/** The mail server cannot pick out groups and categories, so some pages are read at once and sifted here. */
async function scannedPage(
  contacts: ContactsJmap,
  options: ContactListOptions,
  filter: JsonObject,
): Promise<ContactPage> {
  const items: ContactSummary[] = []
  let place: Place = options
  for (let pages = 1; ; pages++) {
    const page = await newestPage(contacts, place, filter, options.subscribedOnly)
    items.push(...page.items.filter((item) => isListed(item, options)))
    const { nextPosition: next, queryState, state } = page
    if (next === null) return { ...page, items, total: options.position === 0 ? items.length : null }
    if (next <= place.position) throw invalidAnswer('Contacts paging did not advance.')
    if (pages === MOST_SCANNED_PAGES || items.length >= PAGE) return { ...page, items, total: null }
    place = { position: next, queryState, state }
  }
}

/** Changes with the address books that are subscribed, too. */
function boundState(filter: JsonObject, queryState: string): string {
  return hash('sha256', JSON.stringify([filter, queryState]))
}
