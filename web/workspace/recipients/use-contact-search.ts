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
  searchText: string
  /** Whether to search. False while the field isn't used. */
  active?: boolean
  /** Whether there are enough matches. Otherwise the next page is loaded. */
  isEnough?(matches: ContactSummary[]): boolean
}

interface SearchResult {
  accountId: string
  searchText: string
  items: ContactSummary[]
  /** Whether these are all matches. Then a longer query only needs to filter them. */
  isComplete: boolean
  /** The position of the next page. */
  next?: ContactQuery
  state: 'searching' | 'done' | 'failed'
}

const TYPING_DELAY_MS = 250
const NO_MATCHES: SearchResult = { accountId: '', searchText: '', items: [], isComplete: false, state: 'searching' }

/**
 * Finds contacts, the best match first. The first search starts immediately and goes on while people type, because it
 * usually finds everything that a longer text matches. Later ones start after a short pause in typing.
 */
export function useContactSearch({
  contacts,
  accountId,
  searchText,
  active = true,
  isEnough = () => true,
}: ContactSearch) {
  const { clock } = useWorkspace().environment
  const [result, setResult] = useState(NO_MATCHES)
  const [firstSearch, setFirstSearch] = useState('')
  const isTyping = useRef(false)
  const requestedText = firstSearch && searchText.startsWith(firstSearch) ? firstSearch : searchText
  const isSameSearch = result.accountId === accountId && result.searchText === searchText
  const isNarrowed = result.accountId === accountId && result.isComplete && searchText.startsWith(result.searchText)
  const next = isSameSearch ? result.next : undefined
  const previousItems = next ? result.items : NO_MATCHES.items
  const matches = useMemo(
    () => (result.accountId === accountId ? result.items.filter(contactSearch(searchText)) : []),
    [result, accountId, searchText],
  )
  const isDone = result.state !== 'searching' && (isNarrowed || (isSameSearch && (!next || isEnough(matches))))

  useEffect(() => {
    if (!active || !requestedText) isTyping.current = false
    if (!active || isDone || !contacts || !accountId) return
    const controller = new AbortController()
    const { signal } = controller
    const setMatches = (
      state: SearchResult['state'],
      items: ContactSummary[],
      continuation: Pick<SearchResult, 'isComplete' | 'next'>,
    ) => {
      if (signal.aborted) return
      if (state !== 'searching') setFirstSearch('')
      setResult({ accountId, searchText: requestedText, items: [...previousItems, ...items], state, ...continuation })
    }
    const search = async () => {
      if (!isTyping.current) setFirstSearch(requestedText)
      else if (!next) await pause(clock, TYPING_DELAY_MS, signal)
      isTyping.current = true
      const onProgress = ({ items }: ContactPage) =>
        items.length > 0 && setMatches('searching', items, { isComplete: false, next })
      const query = { query: requestedText, sort: 'closest', ...next } as const
      const { items, nextPosition, ...page } = await loadContactPage(contacts, accountId, query, signal, {
        clock,
        onProgress,
      })
      const { state, queryState, viewId } = page
      const isComplete = nextPosition === null
      if (!isComplete && nextPosition <= (next?.position ?? 0)) throw new Error('Contacts paging did not advance.')
      setMatches('done', items, {
        isComplete,
        next: isComplete ? undefined : { position: nextPosition, state, queryState, viewId },
      })
    }
    search().catch((error) => {
      // If the list has changed meanwhile, the search starts again.
      setMatches(next && isListChanged(error) ? 'searching' : 'failed', [], { isComplete: false })
    })
    return () => controller.abort()
  }, [contacts, accountId, requestedText, active, isDone, next, previousItems, clock])

  return { matches, state: isDone ? result.state : 'searching' }
}
