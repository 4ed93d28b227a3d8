/*
 * Turns the text before the caret of a recipient field into a contact search, and its matches into
 * sorted suggestions with a status text. Everything hangs on `query`: without focus, an account or
 * typed text it is empty, which turns off the search and leaves no suggestions or status.
 */
import { useMemo } from 'react'
import type { ContactsSource } from '../api/contacts-source.ts'
import {
  type RecipientSuggestion,
  recipientSuggestions,
  sortByMatch,
  trailingRecipientQuery,
  withoutOtherAddresses,
} from '../workspace/recipients/suggestions.ts'
import { useContactSearch } from '../workspace/recipients/use-contact-search.ts'

/** The account whose contacts are suggested. */
export interface ContactsAccount {
  contacts: ContactsSource
  id: string
  /**
   * Shown in the status text, as in “2 suggestions from Mira”.
   */
  name: string
}

interface RecipientInput {
  account: ContactsAccount | undefined
  text: string
  caret: number
  /** The addresses in the other fields. */
  others: string
  /** The field has the focus and can be edited. */
  active: boolean
}

/** Suggests contacts for the text before the caret. */
export function useRecipientSuggestions({ account, text, caret, others, active }: RecipientInput) {
  // Stays undefined while the field is inactive, so the defaults below apply.
  const typed = active && account ? trailingRecipientQuery(text, caret) : undefined
  const { prefix = '', query = '' } = typed ?? {}
  const { matches, state } = useContactSearch({
    contacts: account?.contacts,
    accountId: account?.id ?? '',
    searchText: query,
    active: query !== '',
  })
  const suggestions = useMemo((): RecipientSuggestion[] => {
    if (!query) return []
    // Joins the recipients of this field and the others with commas, so that they are read as one
    // list.
    const candidates = recipientSuggestions(matches, `${prefix}, ${query}, ${others}`, true)
    return sortByMatch(withoutOtherAddresses(candidates, query), query)
  }, [matches, query, prefix, others])
  const statusTexts = {
    searching: 'Searching contacts…',
    done: suggestions.length
      ? `${suggestions.length} ${suggestions.length === 1 ? 'suggestion' : 'suggestions'} from ${account?.name}`
      : 'No matching contacts. You can type an address.',
    failed: 'Contact suggestions unavailable. You can still type an address.',
  }
  // `status` is an empty string while there is no query.
  return { typed, suggestions, status: query && statusTexts[state], isSearching: state === 'searching' }
}
