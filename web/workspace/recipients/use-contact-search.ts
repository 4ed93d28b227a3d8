import { useEffect, useMemo, useState } from 'react'
import type { ContactSummary } from '../../../shared/contacts.ts'
import { LARGEST_DIRECTORY, loadContactDirectory } from '../../api/contact-directory.ts'
import { readyPage } from '../../api/contact-pages.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { pause } from '../../lib/clock.ts'
import { useWorkspace } from '../use-workspace.ts'
import { distanceFrom } from './suggestions.ts'

interface ContactSearch {
  contacts: ContactsSource | undefined
  accountId: string
  words: string
  /** Nothing is read while nobody types. */
  active?: boolean
}

/** The contacts that are at hand: partial names are found among them. */
type Directory = 'loading' | 'complete' | 'partial' | 'failed'
/** What the server finds by whole words. */
type Search = 'idle' | 'searching' | 'done' | 'failed'

const SEARCH_PAUSE = 250
const NOTHING: ContactSummary[] = []

/** Whom the user may mean: at once from the contacts that are here, soon after also from the server's search. */
export function useContactSearch({ contacts, accountId, words, active = true }: ContactSearch) {
  const directory = useDirectory(contacts, accountId, active)
  const search = useServerSearch(contacts, accountId, active ? words.trim() : '')
  const matches = useMemo(
    () => [...matching(directory.items, words), ...search.items],
    [directory.items, search.items, words],
  )
  return { matches, directory: directory.state, search: search.state, known: directory.items }
}

function useDirectory(contacts: ContactsSource | undefined, accountId: string, active: boolean) {
  const [directory, setDirectory] = useState<{ items: ContactSummary[]; state: Directory }>(EMPTY)
  useEffect(() => {
    if (!active || !contacts || !accountId) return
    const cancel = new AbortController()
    const report = (items: ContactSummary[], complete: boolean) =>
      setDirectory({ items, state: complete ? 'complete' : items.length < LARGEST_DIRECTORY ? 'loading' : 'partial' })
    loadContactDirectory(contacts, accountId, report, cancel.signal).catch(() =>
      setDirectory(({ items }) => ({ items, state: 'failed' })),
    )
    return () => cancel.abort()
  }, [contacts, accountId, active])
  return directory
}

const EMPTY = { items: NOTHING, state: 'loading' } as const

function useServerSearch(contacts: ContactsSource | undefined, accountId: string, query: string) {
  const { clock } = useWorkspace().surroundings
  const [search, setSearch] = useState<{ query: string; items: ContactSummary[]; state: Search }>(IDLE)
  useEffect(() => {
    if (!query || !contacts || !accountId) return
    const cancel = new AbortController()
    const { signal } = cancel
    const show = (state: Search, items = NOTHING) => signal.aborted || setSearch({ query, items, state })
    const find = async () => {
      await pause(clock, SEARCH_PAUSE, signal)
      show('searching')
      const { items } = await readyPage(contacts, accountId, { query }, signal, { clock })
      show('done', items)
    }
    find().catch(() => show('failed'))
    return () => cancel.abort()
  }, [contacts, accountId, query, clock])
  return search.query === query ? search : IDLE
}

const IDLE = { query: '', items: NOTHING, state: 'idle' } as const

/** Whose name or address contains what was typed; first those that begin with it. */
function matching(contacts: ContactSummary[], words: string): ContactSummary[] {
  const typed = words.toLowerCase()
  const found: ContactSummary[][] = [[], [], []]
  for (const contact of contacts)
    found[distanceFrom(typed, [contact.name, ...contact.emails.map(({ address }) => address)].join(' '))]?.push(contact)
  return found.flat()
}
