import type { ContactPage, ContactSummary } from '../../shared/contacts/contacts.ts'
import { type Clock, pageClock, pause } from '../lib/clock.ts'
import type { ContactQuery, ContactsSource } from './contacts-source.ts'
import { initialAccount } from './initial-account.ts'

const POLL_INTERVAL_MS = 100
const MAX_CONTACTS = 10_000

interface LoadOptions {
  /**
   * Called with the contacts found so far while the server is still reading the contacts of a sorted or searched list.
   */
  onProgress?(page: ContactPage): void
  clock?: Clock
}

/** Loads a page of a list. Waits until the server has prepared it. */
export async function loadContactPage(
  contacts: Pick<ContactsSource, 'list'>,
  accountId: string,
  query: ContactQuery,
  signal: AbortSignal,
  { onProgress, clock = pageClock }: LoadOptions = {},
): Promise<ContactPage> {
  let page = await contacts.list(accountId, query, signal)
  while (page.building) {
    onProgress?.(page)
    await pause(clock, POLL_INTERVAL_MS, signal)
    const { viewId, state, queryState } = page
    page = await contacts.list(accountId, { ...query, viewId, state, queryState }, signal)
  }
  return page
}

/** Finds the contact with this address in the user's own account. */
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

/** Loads all contacts of a list in their order. Fails if they change meanwhile. */
export async function loadAllContacts(
  contacts: Pick<ContactsSource, 'list'>,
  accountId: string,
  query: ContactQuery,
  signal: AbortSignal,
  setProgress: (done: number, total?: number | null) => void = () => {},
  clock?: Clock,
): Promise<ContactSummary[]> {
  const byId = new Map<string, ContactSummary>()
  const progress = ({ scanned = 0, sourceTotal }: ContactPage) => setProgress(scanned, sourceTotal)
  let cursor: ContactQuery = {}
  for (;;) {
    const page = await loadContactPage(contacts, accountId, { ...query, ...cursor }, signal, {
      clock,
      onProgress: progress,
    })
    for (const item of page.items) byId.set(item.id, item)
    const { nextPosition, state, queryState, viewId, total } = page
    if (Math.max(total ?? 0, byId.size) > MAX_CONTACTS)
      throw new Error('Scan up to 10,000 contacts at once. Choose a smaller address book.')
    setProgress(byId.size, total)
    if (nextPosition === null) return [...byId.values()]
    if (nextPosition <= (cursor.position ?? 0)) throw new Error('Contacts paging did not advance.')
    cursor = { position: nextPosition, state, queryState, viewId }
  }
}
