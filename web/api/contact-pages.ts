import type { ContactPage, ContactSummary } from '../../shared/contacts.ts'
import { type Clock, pageClock, pause } from '../lib/clock.ts'
import type { ContactQuery, ContactsSource } from './contacts-source.ts'

const BUILDING_PAUSE = 100

interface Reading {
  /** Told while the server still reads the contacts of a sorted or searched list. */
  progress?(answer: ContactPage): void
  clock?: Clock
}

/** A page of a list, once the server has it ready. */
export async function readyPage(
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
export async function contactByAddress(
  contacts: ContactsSource,
  address: string,
  signal: AbortSignal,
): Promise<{ accountId: string; contact: ContactSummary } | undefined> {
  const accountId = contacts.primaryAccountId ?? contacts.accounts[0]?.id
  if (!accountId) return undefined
  const wanted = address.toLowerCase()
  const { items } = await readyPage(contacts, accountId, { query: wanted }, signal)
  const contact = items.find(({ emails }) => emails.some((email) => email.address.toLowerCase() === wanted))
  return contact && { accountId, contact }
}
