import { useEffect, useMemo, useRef, useState } from 'react'
import { contactSearch } from '../../../shared/contacts/contact-search.ts'
import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import { readyPage } from '../../api/contact-pages.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { pause } from '../../lib/clock.ts'
import { useWorkspace } from '../use-workspace.ts'

interface ContactSearch {
  contacts: ContactsSource | undefined
  accountId: string
  words: string
  /** Nothing is asked for while nobody types. */
  active?: boolean
}

interface Found {
  accountId: string
  words: string
  items: ContactSummary[]
  /** All there are: whoever types on only narrows them. */
  whole: boolean
  state: 'searching' | 'done' | 'failed'
}

const TYPING_PAUSE = 250
const NOTHING: Found = { accountId: '', words: '', items: [], whole: false, state: 'searching' }

/** Whom the user may mean, the closest first. The first letters are asked for at once, more of them after a pause. */
export function useContactSearch({ contacts, accountId, words, active = true }: ContactSearch) {
  const { clock } = useWorkspace().surroundings
  const [found, setFound] = useState(NOTHING)
  const typing = useRef(false)
  const isNarrowed = found.whole && words.startsWith(found.words)
  const isKnown = found.accountId === accountId && found.state !== 'searching' && (isNarrowed || found.words === words)

  useEffect(() => {
    if (!active || !words) typing.current = false
    if (!active || isKnown || !contacts || !accountId) return
    const cancel = new AbortController()
    const { signal } = cancel
    const show = (state: Found['state'], items: ContactSummary[], whole = false) =>
      signal.aborted || setFound({ accountId, words, items, whole, state })
    const find = async () => {
      if (typing.current) await pause(clock, TYPING_PAUSE, signal)
      typing.current = true
      const progress = ({ items }: { items: ContactSummary[] }) => items.length > 0 && show('searching', items)
      const query = { query: words, sort: 'closest' } as const
      const page = await readyPage(contacts, accountId, query, signal, { clock, progress })
      show('done', page.items, page.nextPosition === null)
    }
    find().catch(() => show('failed', []))
    return () => cancel.abort()
  }, [contacts, accountId, words, active, isKnown, clock])

  const matches = useMemo(
    () => (found.accountId === accountId ? found.items.filter(contactSearch(words)) : []),
    [found, accountId, words],
  )
  return { matches, state: isKnown ? found.state : 'searching' }
}
