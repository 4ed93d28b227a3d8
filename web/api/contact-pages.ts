import type { ContactPage, ContactSummary } from '../../shared/contacts/contacts.ts'
import { type Clock, pageClock, pause } from '../lib/clock.ts'
import type { ContactQuery, ContactsSource } from './contacts-source.ts'
import { initialAccount } from './initial-account.ts'

const BUILDING_PAUSE = 100
const LARGEST_DIRECTORY = 10_000

interface Reading {
  /** Told while the server still reads the contacts of a sorted or searched list, with what is found until then. */
  progress?(answer: ContactPage): void
  clock?: Clock
}

/** A page of a list, once the server has it ready. */
export async function loadContactPage(
  contacts: Pick<ContactsSource, 'list'>,
  accountId: string,
  query: ContactQuery,
  signal: AbortSignal,
  { progress, clock = pageClock }: Reading = {},
): Promise<ContactPage> {
  let page = await contacts.list(accountId, query, signal)
  while (page.building) {
    progress?.(page)
    await pause(clock, BUILDING_PAUSE, signal)
    const { viewId, state, queryState } = page
    page = await contacts.list(accountId, { ...query, viewId, state, queryState }, signal)
  }
  return page
}

/** The contact with this address in the user's own account, where there is one. */
export async function findContactByAddress(
  contacts: ContactsSource,
  address: string,
  signal: AbortSignal,
): Promise<{ accountId: string; contact: ContactSummary } | undefined> {
  const accountId = initialAccount(contacts)?.id
  if (!accountId) return undefined
  const contact = await contacts.byAddress(accountId, address, signal)
  return contact ? { accountId, contact } : undefined
}

/** All contacts of one prepared list, in its order: the server refuses to go on when they change meanwhile. */
export async function loadAllContacts(
  contacts: Pick<ContactsSource, 'list'>,
  accountId: string,
  query: ContactQuery,
  signal: AbortSignal,
  show: (done: number, total?: number | null) => void = () => {},
  clock?: Clock,
): Promise<ContactSummary[]> {
  const found = new Map<string, ContactSummary>()
  const progress = ({ scanned = 0, sourceTotal }: ContactPage) => show(scanned, sourceTotal)
  let place: ContactQuery = {}
  for (;;) {
    const page = await loadContactPage(contacts, accountId, { ...query, ...place }, signal, { clock, progress })
    for (const item of page.items) found.set(item.id, item)
    const { nextPosition, state, queryState, viewId, total } = page
    if (Math.max(total ?? 0, found.size) > LARGEST_DIRECTORY)
      throw new Error('Scan up to 10,000 contacts at once. Choose a smaller address book.')
    show(found.size, total)
    if (nextPosition === null) return [...found.values()]
    if (nextPosition <= (place.position ?? 0)) throw new Error('Contacts paging did not advance.')
    place = { position: nextPosition, state, queryState, viewId }
  }
}
