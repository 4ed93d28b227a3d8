import { setImmediate } from 'node:timers/promises'
import { contactSearch } from '../../../shared/contact-search.ts'
import type { ContactOrder, ContactPage, ContactSummary } from '../../../shared/contacts.ts'
import type { JsonObject } from '../../../shared/json.ts'
import { foundObjects } from '../../jmap/answers.ts'
import { Failure } from '../../jmap/failure.ts'
import { underWay } from '../../jmap/joint-reads.ts'
import { refreshRequired } from '../../jmap/paged-read.ts'
import { contactSummary, SUMMARY_PROPERTIES } from '../cards/contact-summary.ts'
import type { ContactsJmap } from '../cards/contacts-jmap.ts'
import {
  addView,
  type ContactDirectory,
  type ContactView,
  catchUp,
  directoryOf,
  directoryWithView,
  forgetDirectory,
  LIST_CHANGED,
  readOn,
} from './contact-directories.ts'
import { inContactOrder } from './contact-order.ts'
import { type ContactListOptions, isListed } from './list-options.ts'

const PAGE = 25
const MOST_TRIES = 3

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
    const early = directory.ready ? undefined : await readOrFind(directory, contacts, options)
    const shown = early ?? (await visiblePage(contacts, directory, view, options))
    const { queryState, state = '', scanned, total: sourceTotal } = directory
    const building = early !== undefined || !directory.ready
    return { ...shown, viewId: view.id, queryState, state, scanned, sourceTotal, building }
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
  const { query, bookId, kind, sort, category, uncategorized, filter, position, viewId, state, queryState } = options
  const list = [contacts.accountId, query.trim(), bookId, kind, sort, category, uncategorized, filter]
  const scope = JSON.stringify(list)
  if (viewId === undefined) {
    if (position !== 0) throw refreshRequired(LIST_CHANGED)
    const directory = directoryOf(contacts, filter)
    return { directory, view: addView(directory, scope) }
  }
  const directory = directoryWithView(contacts.connection.session, viewId)
  const view = directory?.views.get(viewId)
  if (!directory || view?.scope !== scope)
    throw new Failure(409, 'CONTACT_VIEW_EXPIRED', 'This sorted list expired. Refresh contacts to load it again.')
  if (view.busy) throw new Failure(409, 'CONTACT_VIEW_BUSY', 'This contact list is still loading. Try again shortly.')
  const isSame = (given: string | undefined, now: string | undefined) => given === undefined || given === now
  if (view.items && !(isSame(state, view.state) && isSame(queryState, directory.queryState))) {
    directory.views.delete(viewId)
    throw refreshRequired(LIST_CHANGED)
  }
  return { directory, view }
}

/** Reads on. A search that has only begun gives what the mail server finds, if that comes sooner. */
async function readOrFind(directory: ContactDirectory, contacts: ContactsJmap, options: SortedListOptions) {
  const { viewId, query, filter } = options
  if (viewId !== undefined || query.trim() === '') return void (await readOn(directory, contacts, filter))
  const found = foundByMailServer(contacts, options)
  // In a request of its own, as one that reads many cards is answered late.
  const reading = underWay(setImmediate().then(() => readOn(directory, contacts, filter)))
  const whenRead = reading.then(() => (directory.ready ? undefined : found))
  const whenFound = found.then((page) => page ?? reading.then(() => undefined))
  return Promise.race([whenRead, whenFound])
}

/** Its index knows whole words only, and a new card only after a while. */
async function foundByMailServer(contacts: ContactsJmap, options: SortedListOptions) {
  const words = { text: options.query.trim() }
  const isAll = Object.keys(options.filter).length === 0
  const filter = isAll ? words : { operator: 'AND', conditions: [options.filter, words] }
  const query = { filter, position: 0, limit: PAGE, properties: SUMMARY_PROPERTIES }
  const page = await contacts.page(query, LIST_CHANGED).catch(() => undefined)
  const items = page?.cards.map(contactSummary).filter((item) => isListed(item, options)) ?? []
  if (items.length === 0) return undefined
  return { items: inContactOrder(items, options.sort, options.query), total: null, nextPosition: 0 }
}

function arranged({ items }: ContactDirectory, options: SortedListOptions): ContactSummary[] {
  const matches = contactSearch(options.query)
  const shown = items.map(({ summary }) => summary).filter((item) => isListed(item, options) && matches(item))
  return inContactOrder(shown, options.sort, options.query)
}

/** Reads the cards shown once more: what somebody no longer shares must not come out of memory. */
async function visiblePage(
  contacts: ContactsJmap,
  directory: ContactDirectory,
  view: ContactView,
  options: SortedListOptions,
) {
  const { position, filter } = options
  const isNew = view.items === undefined
  for (let tries = 1; directory.ready; tries++) {
    if (isNew) Object.assign(view, { items: arranged(directory, options), state: directory.state })
    const items = view.items ?? []
    const shown = items.slice(position, position + PAGE)
    const ids = shown.map(({ id }) => id)
    const answer = await contacts.call('ContactCard/get', { ids, properties: ['id'] })
    const isCurrent = answer.state === view.state
    if (isCurrent && foundObjects(answer, 'Invalid contact details.').length === ids.length) {
      const next = position + PAGE
      return { items: shown, total: items.length, nextPosition: next < items.length ? next : null }
    }
    if (isCurrent) forgetDirectory(directory)
    if (isCurrent || !isNew || tries === MOST_TRIES) throw refreshRequired(LIST_CHANGED)
    await catchUp(directory, contacts, filter)
  }
  view.items = undefined
  return { items: [], total: null, nextPosition: 0 }
}
