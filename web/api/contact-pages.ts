import type { ContactPage } from '../../shared/contacts.ts'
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
