import { useMemo } from 'react'
import type { ContactsSource } from '../api/contacts-source.ts'
import {
  byDistance,
  type RecipientSuggestion,
  recipientSuggestions,
  trailingRecipientQuery,
} from '../workspace/recipients/suggestions.ts'
import { useContactSearch } from '../workspace/recipients/use-contact-search.ts'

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

/** Whom the user may mean at the end of a field, and how far that is known. */
export function useRecipientSuggestions({ account, text, caret, others, active }: Typed) {
  const typed = active && account ? trailingRecipientQuery(text, caret) : undefined
  const { prefix = '', query = '' } = typed ?? {}
  const { matches, state } = useContactSearch({
    contacts: account?.contacts,
    accountId: account?.id ?? '',
    words: query,
    active: query !== '',
  })
  const suggestions = useMemo(
    (): RecipientSuggestion[] =>
      query ? byDistance(recipientSuggestions(matches, `${prefix}, ${others}`, true), query) : [],
    [matches, query, prefix, others],
  )
  const statusWords = {
    searching: 'Searching contacts…',
    done: suggestions.length
      ? `${suggestions.length} ${suggestions.length === 1 ? 'suggestion' : 'suggestions'} from ${account?.name}`
      : 'No matching contacts. You can type an address.',
    failed: 'Contact suggestions unavailable. You can still type an address.',
  }
  return { typed, suggestions, status: query && statusWords[state], isSearching: state === 'searching' }
}
