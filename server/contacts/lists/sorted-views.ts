import type { ContactPage, ContactSort } from '../../../shared/contacts.ts'
import type { JsonObject } from '../../../shared/json.ts'
import { Failure } from '../../jmap/failure.ts'
import { refreshRequired } from '../../jmap/paged-read.ts'
import type { ContactsJmap } from '../cards/contacts-jmap.ts'
import {
  addView,
  type ContactDirectory,
  type ContactView,
  currentDirectory,
  directoryWithView,
  forgetDirectory,
  listChanged,
  readOn,
} from './contact-directories.ts'
import { contactSearch, inContactOrder } from './contact-order.ts'
import { type ContactListOptions, isListed } from './list-options.ts'

const PAGE = 25

interface SortedListOptions extends ContactListOptions {
  sort: ContactSort
  filter: JsonObject
}

/**
 * A page of the contacts in an order, or as found by words, that no mail server offers.
 * While they are still being read for it there are no items: the page asks again with the `viewId`.
 */
export async function sortedContacts(contacts: ContactsJmap, options: SortedListOptions): Promise<ContactPage> {
  const { directory, view } = await openView(contacts, options)
  view.busy = true
  try {
    if (!directory.ready) await readOn(directory, contacts, options.filter)
    if (directory.ready) view.items ??= arranged(directory, options)
    const shown = await visiblePage(contacts, directory, view, options.position)
    const { queryState, state = '', scanned, total: sourceTotal, ready } = directory
    return { ...shown, viewId: view.id, queryState, state, scanned, sourceTotal, building: !ready }
  } catch (error) {
    forgetDirectory(directory)
    throw error
  } finally {
    view.busy = false
    view.touched = directory.touched = Date.now()
  }
}

async function openView(contacts: ContactsJmap, options: SortedListOptions) {
  const { query, bookId, kind, sort, category, uncategorized, filter, position, viewId, state, queryState } = options
  const list = [contacts.accountId, query.trim(), bookId, kind, sort, category, uncategorized, filter]
  const scope = JSON.stringify(list)
  if (viewId === undefined) {
    if (position !== 0) throw refreshRequired(listChanged)
    const directory = await currentDirectory(contacts, filter)
    return { directory, view: addView(directory, scope) }
  }
  const directory = directoryWithView(contacts.connection.session, viewId)
  const view = directory?.views.get(viewId)
  if (!directory || view?.scope !== scope)
    throw new Failure(409, 'CONTACT_VIEW_EXPIRED', 'This sorted list expired. Refresh contacts to load it again.')
  if (view.busy) throw new Failure(409, 'CONTACT_VIEW_BUSY', 'This contact list is still loading. Try again shortly.')
  const isSame = (given: string | undefined, now: string | undefined) => given === undefined || given === now
  if (!isSame(state, directory.state) || !isSame(queryState, directory.queryState)) throw refreshRequired(listChanged)
  return { directory, view }
}

function arranged({ items }: ContactDirectory, options: SortedListOptions) {
  const matches = contactSearch(options.query)
  return inContactOrder(
    items.map(({ summary }) => summary).filter((item) => isListed(item, options) && matches(item)),
    options.sort,
  )
}

/** Reads the cards shown once more: what somebody no longer shares must not come out of memory. */
async function visiblePage(
  contacts: ContactsJmap,
  { state = '' }: ContactDirectory,
  { items }: ContactView,
  position: number,
) {
  if (!items) return { items: [], total: null, nextPosition: 0 }
  const shown = items.slice(position, position + PAGE)
  const ids = shown.map(({ id }) => id)
  if (ids.length > 0) await contacts.cardsIn(state, ids, ['id'], listChanged)
  else if ((await contacts.state()) !== state) throw refreshRequired(listChanged)
  const next = position + PAGE
  return { items: shown, total: items.length, nextPosition: next < items.length ? next : null }
}
