import type { ContactSummary } from '../../shared/contacts.ts'
import type { ContactsSource } from './contacts-source.ts'
import { ApiError } from './request.ts'

/** What was read of an account's contacts, so that parts of names are found without asking for each letter. */
interface ContactDirectory {
  items: ContactSummary[]
  /** Where the next page begins; null when all are here. */
  position: number | null
  queryState?: string
  refreshed: number
}

type Lister = Pick<ContactsSource, 'list'>
type Report = (items: ContactSummary[], complete: boolean) => void

export const LARGEST_DIRECTORY = 10_000
const FRESH_FOR = 60_000

const directories = new WeakMap<Lister, Map<string, ContactDirectory>>()

/** Reads on until all contacts are here, telling of each page. Cancelled, it ends quietly and can go on later. */
export async function loadContactDirectory(
  contacts: Lister,
  accountId: string,
  report: Report,
  signal: AbortSignal,
): Promise<void> {
  const known = directories.get(contacts)?.get(accountId)
  let directory = known && Date.now() - known.refreshed <= FRESH_FOR ? known : begin(contacts, accountId)
  let restarted = false
  report(directory.items, directory.position === null)
  while (directory.position !== null && directory.items.length < LARGEST_DIRECTORY && !signal.aborted) {
    try {
      await readPage(contacts, accountId, directory, signal)
    } catch (error) {
      if (signal.aborted) return
      const isChanged = error instanceof ApiError && error.code === 'REFRESH_REQUIRED'
      if (!isChanged || restarted) throw error
      restarted = true
      directory = begin(contacts, accountId)
    }
    if (!signal.aborted) report(directory.items, directory.position === null)
  }
}

/** After a change of contacts. */
export function forgetContactDirectory(contacts: Lister, accountId: string): void {
  directories.get(contacts)?.delete(accountId)
}

function begin(contacts: Lister, accountId: string): ContactDirectory {
  const directory: ContactDirectory = { items: [], position: 0, refreshed: Date.now() }
  const accounts = directories.get(contacts) ?? new Map()
  directories.set(contacts, accounts.set(accountId, directory))
  return directory
}

async function readPage(contacts: Lister, accountId: string, directory: ContactDirectory, signal: AbortSignal) {
  const position = directory.position ?? 0
  const { queryState } = directory
  const page = await contacts.list(accountId, { position, queryState }, signal)
  if (signal.aborted) return
  if (page.nextPosition !== null && page.nextPosition <= position) throw new Error('Contacts paging did not advance.')
  const known = new Set(directory.items.map(({ id }) => id))
  directory.items = [...directory.items, ...page.items.filter(({ id }) => !known.has(id))]
  directory.position = page.nextPosition
  directory.queryState = page.queryState
  directory.refreshed = Date.now()
}
