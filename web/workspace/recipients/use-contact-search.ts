import { useEffect, useMemo, useRef, useState } from 'react'
import { contactSearch } from '../../../shared/contacts/contact-search.ts'
import type { ContactPage, ContactSummary } from '../../../shared/contacts/contacts.ts'
import { loadContactPage } from '../../api/contact-pages.ts'
import type { ContactQuery, ContactsSource } from '../../api/contacts-source.ts'
import { isListChanged } from '../../api/request.ts'
import { pause } from '../../lib/clock.ts'
import { useWorkspace } from '../use-workspace.ts'

interface ContactSearch {
  contacts: ContactsSource | undefined
  accountId: string
  words: string
  /** Nothing is asked for while nobody types. */
  active?: boolean
  /** Whether those found so far will do; else the next ones are asked for, too. */
  isEnough?(found: ContactSummary[]): boolean
}

interface Found {
  accountId: string
  words: string
  items: ContactSummary[]
  /** All there are: whoever types on only narrows them. */
  whole: boolean
  /** Where the next ones begin. */
  next?: ContactQuery
  state: 'searching' | 'done' | 'failed'
}

const TYPING_PAUSE = 250
const NOTHING: Found = { accountId: '', words: '', items: [], whole: false, state: 'searching' }

/** Whom the user may mean, the closest first. The first letters are asked for at once, more of them after a pause. */
export function useContactSearch({ contacts, accountId, words, active = true, isEnough = () => true }: ContactSearch) {
  const { clock } = useWorkspace().environment
  const [found, setFound] = useState(NOTHING)
  const typing = useRef(false)
  const isSame = found.accountId === accountId && found.words === words
  const isNarrowed = found.accountId === accountId && found.whole && words.startsWith(found.words)
  const next = isSame ? found.next : undefined
  const before = next ? found.items : NOTHING.items
  const matches = useMemo(
    () => (found.accountId === accountId ? found.items.filter(contactSearch(words)) : []),
    [found, accountId, words],
  )
  const isKnown = found.state !== 'searching' && (isNarrowed || (isSame && (!next || isEnough(matches))))

  useEffect(() => {
    if (!active || !words) typing.current = false
    if (!active || isKnown || !contacts || !accountId) return
    const cancel = new AbortController()
    const { signal } = cancel
    const show = (state: Found['state'], items: ContactSummary[], place: Pick<Found, 'whole' | 'next'>) =>
      signal.aborted || setFound({ accountId, words, items: [...before, ...items], state, ...place })
    const find = async () => {
      if (typing.current && !next) await pause(clock, TYPING_PAUSE, signal)
      typing.current = true
      const progress = ({ items }: ContactPage) => items.length > 0 && show('searching', items, { whole: false, next })
      const query = { query: words, sort: 'closest', ...next } as const
      const { items, nextPosition, ...page } = await loadContactPage(contacts, accountId, query, signal, {
        clock,
        progress,
      })
      const { state, queryState, viewId } = page
      const whole = nextPosition === null
      if (!whole && nextPosition <= (next?.position ?? 0)) throw new Error('Contacts paging did not advance.')
      show('done', items, { whole, next: whole ? undefined : { position: nextPosition, state, queryState, viewId } })
    }
    find().catch((error) => {
      // A list that has changed meanwhile begins anew.
      show(next && isListChanged(error) ? 'searching' : 'failed', [], { whole: false })
    })
    return () => cancel.abort()
  }, [contacts, accountId, words, active, isKnown, next, before, clock])

  return { matches, state: isKnown ? found.state : 'searching' }
}
