import { useEffect, useMemo, useState } from 'react'
import type { ContactSummary } from '../../shared/contacts.ts'
import { LARGEST_DIRECTORY, loadContactDirectory } from '../api/contact-directory.ts'
import { readyPage } from '../api/contact-pages.ts'
import type { ContactsSource } from '../api/contacts-source.ts'
import { pause } from '../lib/clock.ts'
import {
  type RecipientSuggestion,
  recipientSuggestions,
  trailingRecipientQuery,
} from '../workspace/recipients/suggestions.ts'
import { useWorkspace } from '../workspace/use-workspace.ts'

/** The contact account that suggestions come from. */
export interface ContactsAccount {
  contacts: ContactsSource
  id: string
  name: string
}

interface Typed {
  account: ContactsAccount | undefined
  text: string
  caret: number
  /** What stands in the other fields. */
  others: string
  /** The field has the focus and can be changed. */
  active: boolean
}

const SEARCH_PAUSE = 250

/** Whom the user may mean: at once from the contacts that are here, soon after also from the server's search. */
export function useRecipientSuggestions({ account, text, caret, others, active }: Typed) {
  const directory = useDirectory(account, active)
  const typed = active && account ? trailingRecipientQuery(text, caret) : undefined
  const { prefix = '', query = '' } = typed ?? {}
  const search = useSearch(account, query)

  const suggestions = useMemo((): RecipientSuggestion[] => {
    if (!query) return []
    const matches = matching(directory.items, query)
    return recipientSuggestions([...matches, ...search.items], `${prefix}, ${others}`, true)
  }, [directory.items, search.items, query, prefix, others])

  const found =
    search.done && suggestions.length === 0 ? NOBODY : `${suggestions.length} suggestions from ${account?.name}`
  const status = [search.done ? found : search.status, directory.status].filter(Boolean).join(' / ')
  return { typed, suggestions, status }
}

const LOADING = 'Loading address suggestions...'
const NOBODY = 'No matching contacts. You can type an address.'
const NOTHING: ContactSummary[] = []

function useDirectory(account: ContactsAccount | undefined, active: boolean) {
  const [directory, setDirectory] = useState({ items: NOTHING, status: '' })
  const { contacts, id } = account ?? {}
  useEffect(() => {
    if (!active || !contacts || !id) return
    const cancel = new AbortController()
    const report = (items: ContactSummary[], complete: boolean) =>
      setDirectory({ items, status: complete ? '' : items.length < LARGEST_DIRECTORY ? LOADING : PARTIAL })
    loadContactDirectory(contacts, id, report, cancel.signal).catch(() =>
      setDirectory(({ items }) => ({ items, status: INCOMPLETE })),
    )
    return () => cancel.abort()
  }, [contacts, id, active])
  return directory
}

const PARTIAL = 'Partial-name suggestions cover the first 10,000 contacts. Full-word search remains available.'
const INCOMPLETE = 'Some contacts could not load. Full-word search is still available.'

/** What the server finds, once the user has stopped typing. */
function useSearch(account: ContactsAccount | undefined, query: string) {
  const { clock } = useWorkspace().surroundings
  const [search, setSearch] = useState({ query: '', items: NOTHING, status: '', done: false })
  const { contacts, id } = account ?? {}
  useEffect(() => {
    if (!query || !contacts || !id) return
    const cancel = new AbortController()
    const { signal } = cancel
    const find = async () => {
      await pause(clock, SEARCH_PAUSE, signal)
      setSearch({ query, items: NOTHING, status: 'Searching contacts…', done: false })
      const { items } = await readyPage(contacts, id, { query }, signal, { clock })
      if (!signal.aborted) setSearch({ query, items, status: '', done: true })
    }
    find().catch(() => {
      if (!signal.aborted) setSearch({ query, items: NOTHING, status: UNAVAILABLE, done: false })
    })
    return () => cancel.abort()
  }, [contacts, id, query, clock])
  return search.query === query ? search : IDLE
}

const IDLE = { items: NOTHING, status: '', done: false }
const UNAVAILABLE = 'Contact suggestions unavailable. You can still type an address.'

/** Whose name or address contains what was typed; first those where a word begins with it. */
function matching(contacts: ContactSummary[], query: string): ContactSummary[] {
  const typed = query.toLowerCase()
  const begins: ContactSummary[] = []
  const contains: ContactSummary[] = []
  for (const contact of contacts) {
    const text = [contact.name, ...contact.emails.map(({ address }) => address)].join(' ').toLowerCase()
    if (text.startsWith(typed) || text.includes(` ${typed}`)) begins.push(contact)
    else if (text.includes(typed)) contains.push(contact)
  }
  return [...begins, ...contains]
}
