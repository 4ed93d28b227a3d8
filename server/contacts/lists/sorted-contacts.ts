import { setImmediate } from 'node:timers/promises'
import { contactSearch } from '../../../shared/contacts/contact-search.ts'
import type { ContactOrder, ContactPage, ContactSummary } from '../../../shared/contacts/contacts.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import { objectsIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { contactSummary, SUMMARY_PROPERTIES } from '../cards/contact-summary.ts'
import { type ContactsJmap, listChanged } from '../cards/contacts-jmap.ts'
import {
  addView,
  type ContactDirectory,
  type ContactView,
  findDirectory,
  getDirectory,
  loadMore,
  refreshDirectory,
  removeDirectory,
} from './contact-directories.ts'
import { sortContacts } from './contact-order.ts'
import { type ContactListOptions, matchesFilters } from './list-options.ts'

const PAGE_SIZE = 25

interface SortedListOptions extends ContactListOptions {
  sort: ContactOrder
  filter: JsonObject
}

/**
 * Returns a page of a list that the mail server can't sort or search itself. Until all contacts have been read for it,
 * `building` is true and the page has to repeat the request with the `viewId`. Meanwhile a search returns what the mail
 * server finds.
 */
export async function listSortedContacts(contacts: ContactsJmap, options: SortedListOptions): Promise<ContactPage> {
  const { directory, view } = openView(contacts, options)
  view.busy = true
  try {
    const earlyPage = view.items || directory.ready ? undefined : await loadOrSearch(directory, contacts, options)
    const page = earlyPage ?? (await readCurrentPage(contacts, directory, view, options))
    const { state = '', scanned, total: sourceTotal } = directory
    return { ...page, viewId: view.id, queryState: view.id, state, scanned, sourceTotal, building: !view.items }
  } catch (error) {
    directory.views.delete(view.id)
    if (!directory.ready) removeDirectory(directory)
    throw error
  } finally {
    view.busy = false
    view.touched = directory.touched = Date.now()
  }
}

function openView(contacts: ContactsJmap, options: SortedListOptions) {
  const { query, bookId, kind, sort, category, uncategorized, filter, position, viewId } = options
  const listOptions = [contacts.accountId, query.trim(), bookId, kind, sort, category, uncategorized, filter]
  const scope = JSON.stringify(listOptions)
  if (viewId === undefined) {
    if (position !== 0) throw listChanged()
    const directory = getDirectory(contacts, filter)
    return { directory, view: addView(directory, scope) }
  }
  const directory = findDirectory(contacts.connection.session, viewId)
  const view = directory?.views.get(viewId)
  if (!directory || view?.scope !== scope)
    throw new Failure(409, 'CONTACT_VIEW_EXPIRED', 'This sorted list expired. Refresh contacts to load it again.')
  if (view.busy) throw new Failure(409, 'CONTACT_VIEW_BUSY', 'This contact list is still loading. Try again shortly.')
  return { directory, view }
}

/** Reads more contacts. The first request of a search returns the results of the mail server if they arrive earlier. */
async function loadOrSearch(directory: ContactDirectory, contacts: ContactsJmap, options: SortedListOptions) {
  const { viewId, query, filter } = options
  if (viewId !== undefined || query.trim() === '') return void (await loadMore(directory, contacts, filter))
  const searchResult = searchMailServer(contacts, options)
  // Starts later, so that it isn't sent in the same request as the search: reading many cards takes longer.
  const loading = awaitLater(setImmediate().then(() => loadMore(directory, contacts, filter)))
  const whenLoaded = loading.then(() => (directory.ready ? undefined : searchResult))
  const whenFound = searchResult.then((page) => page ?? loading.then(() => undefined))
  return Promise.race([whenLoaded, whenFound])
}

/** The index of the mail server contains only whole words, and new cards only after a while. */
async function searchMailServer(contacts: ContactsJmap, options: SortedListOptions) {
  const textFilter = { text: options.query.trim() }
  const hasNoFilter = Object.keys(options.filter).length === 0
  const filter = hasNoFilter ? textFilter : { operator: 'AND', conditions: [options.filter, textFilter] }
  const query = { filter, start: { position: 0 }, limit: PAGE_SIZE, properties: SUMMARY_PROPERTIES }
  const page = await contacts.readPage(query).catch(() => undefined)
  const items = page?.cards.map(contactSummary).filter((item) => matchesFilters(item, options)) ?? []
  if (items.length === 0) return undefined
  return { items: sortContacts(items, options.sort, options.query), total: null, nextPosition: 0 }
}

function arrangeContacts({ items }: ContactDirectory, options: SortedListOptions): ContactSummary[] {
  const matches = contactSearch(options.query)
  const listedItems = items
    .map(({ summary }) => summary)
    .filter((item) => matchesFilters(item, options) && matches(item))
  return sortContacts(listedItems, options.sort, options.query)
}

/** A list shows the contacts as they were when it was opened, except for those that are no longer shared. */
async function readCurrentPage(
  contacts: ContactsJmap,
  directory: ContactDirectory,
  view: ContactView,
  options: SortedListOptions,
) {
  const { position, filter } = options
  for (let isUpdated = false; ; isUpdated = true) {
    // After too many changes, the directory has to be loaded again.
    if (!view.items && !directory.ready) return { items: [], total: null, nextPosition: 0 }
    // Another request may update the directory during the call below.
    const { state } = directory
    const items = view.items ?? arrangeContacts(directory, options)
    const page = items.slice(position, position + PAGE_SIZE)
    const response = await contacts.call('ContactCard/get', { ids: page.map(({ id }) => id), properties: ['id'] })
    const isCurrent = response.state === state
    if (!(view.items || isCurrent || isUpdated)) {
      await refreshDirectory(directory, contacts, filter)
      continue
    }
    view.items = items
    const visibleIds = new Set(objectsIn(response, 'Invalid contact details.').map(({ id }) => id))
    if (isCurrent && visibleIds.size < page.length) removeDirectory(directory)
    const next = position + PAGE_SIZE
    return {
      items: page.filter(({ id }) => visibleIds.has(id)),
      total: items.length,
      nextPosition: next < items.length ? next : null,
    }
  }
}
