import { setImmediate } from 'node:timers/promises'
import { contactSearch } from '../../../shared/contacts/contact-search.ts'
import type { ContactOrder, ContactPage, ContactSummary } from '../../../shared/contacts/contacts.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { objectsIn } from '../../jmap/responses.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import { Failure } from '../../lib/failure.ts'
import { contactSummary, SUMMARY_PROPERTIES } from '../cards/contact-summary.ts'
import { type ContactsJmap, listChanged } from '../cards/contacts-jmap.ts'
import {
  addView,
  type ContactDirectory,
  type ContactView,
  catchUp,
  directoryOf,
  directoryWithView,
  forgetDirectory,
  readOn,
} from './contact-directories.ts'
import { inContactOrder } from './contact-order.ts'
import { type ContactListOptions, isListed } from './list-options.ts'

const PAGE = 25

interface SortedListOptions extends ContactListOptions {
  sort: ContactOrder
  filter: JsonObject
}

/**
 * A page of the contacts in an order, or as found by words, that no mail server offers. While they are still being read
 * for it, the page asks again with the `viewId`; until then a search has what the mail server itself finds.
 */
export async function sortedContacts(contacts: ContactsJmap, options: SortedListOptions): Promise<ContactPage> {
  const { directory, view } = openView(contacts, options)
  view.busy = true
  try {
    const early = view.items || directory.ready ? undefined : await readOrFind(directory, contacts, options)
    const shown = early ?? (await shownPage(contacts, directory, view, options))
    const { state = '', scanned, total: sourceTotal } = directory
    return { ...shown, viewId: view.id, queryState: view.id, state, scanned, sourceTotal, building: !view.items }
  } catch (error) {
    directory.views.delete(view.id)
    if (!directory.ready) forgetDirectory(directory)
    throw error
  } finally {
    view.busy = false
    view.touched = directory.touched = Date.now()
  }
}

function openView(contacts: ContactsJmap, options: SortedListOptions) {
  const { query, bookId, kind, sort, category, uncategorized, filter, position, viewId } = options
  const list = [contacts.accountId, query.trim(), bookId, kind, sort, category, uncategorized, filter]
  const scope = JSON.stringify(list)
  if (viewId === undefined) {
    if (position !== 0) throw listChanged()
    const directory = directoryOf(contacts, filter)
    return { directory, view: addView(directory, scope) }
  }
  const directory = directoryWithView(contacts.connection.session, viewId)
  const view = directory?.views.get(viewId)
  if (!directory || view?.scope !== scope)
    throw new Failure(409, 'CONTACT_VIEW_EXPIRED', 'This sorted list expired. Refresh contacts to load it again.')
  if (view.busy) throw new Failure(409, 'CONTACT_VIEW_BUSY', 'This contact list is still loading. Try again shortly.')
  return { directory, view }
}

/** Reads on. A search that has only begun gives what the mail server finds, if that comes sooner. */
async function readOrFind(directory: ContactDirectory, contacts: ContactsJmap, options: SortedListOptions) {
  const { viewId, query, filter } = options
  if (viewId !== undefined || query.trim() === '') return void (await readOn(directory, contacts, filter))
  const found = foundByMailServer(contacts, options)
  // In a request of its own, as one that reads many cards is answered late.
  const reading = awaitLater(setImmediate().then(() => readOn(directory, contacts, filter)))
  const whenRead = reading.then(() => (directory.ready ? undefined : found))
  const whenFound = found.then((page) => page ?? reading.then(() => undefined))
  return Promise.race([whenRead, whenFound])
}

/** Its index knows whole words only, and a new card only after a while. */
async function foundByMailServer(contacts: ContactsJmap, options: SortedListOptions) {
  const words = { text: options.query.trim() }
  const isAll = Object.keys(options.filter).length === 0
  const filter = isAll ? words : { operator: 'AND', conditions: [options.filter, words] }
  const query = { filter, place: { position: 0 }, limit: PAGE, properties: SUMMARY_PROPERTIES }
  const page = await contacts.page(query).catch(() => undefined)
  const items = page?.cards.map(contactSummary).filter((item) => isListed(item, options)) ?? []
  if (items.length === 0) return undefined
  return { items: inContactOrder(items, options.sort, options.query), total: null, nextPosition: 0 }
}

function arranged({ items }: ContactDirectory, options: SortedListOptions): ContactSummary[] {
  const matches = contactSearch(options.query)
  const shown = items.map(({ summary }) => summary).filter((item) => isListed(item, options) && matches(item))
  return inContactOrder(shown, options.sort, options.query)
}

/** A list shows the contacts as they were when it was opened, but never what somebody no longer shares. */
async function shownPage(
  contacts: ContactsJmap,
  directory: ContactDirectory,
  view: ContactView,
  options: SortedListOptions,
) {
  const { position, filter } = options
  for (let isCaughtUp = false; ; isCaughtUp = true) {
    // After too many changes the address books are read anew.
    if (!view.items && !directory.ready) return { items: [], total: null, nextPosition: 0 }
    // Others can bring the directory up to date while the mail server is asked.
    const { state } = directory
    const items = view.items ?? arranged(directory, options)
    const page = items.slice(position, position + PAGE)
    const answer = await contacts.call('ContactCard/get', { ids: page.map(({ id }) => id), properties: ['id'] })
    const isCurrent = answer.state === state
    if (!(view.items || isCurrent || isCaughtUp)) {
      await catchUp(directory, contacts, filter)
      continue
    }
    view.items = items
    const visible = new Set(objectsIn(answer, 'Invalid contact details.').map(({ id }) => id))
    if (isCurrent && visible.size < page.length) forgetDirectory(directory)
    const next = position + PAGE
    return {
      items: page.filter(({ id }) => visible.has(id)),
      total: items.length,
      nextPosition: next < items.length ? next : null,
    }
  }
}
