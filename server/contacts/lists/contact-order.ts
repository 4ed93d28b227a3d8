/*
 * Puts contact summaries in the requested order: unchanged, by relevance to the query, or
 * alphabetically by a name field.
 */
import { sortByRelevance } from '../../../shared/contacts/contact-search.ts'
import type { ContactOrder, ContactSummary } from '../../../shared/contacts/contacts.ts'

const collator = new Intl.Collator('en', { sensitivity: 'base', numeric: true })

/** Sorts contacts. For "updated" they are returned unchanged, because they already are in that order. */
export function sortContacts(items: ContactSummary[], sort: ContactOrder, query: string): ContactSummary[] {
  if (sort === 'updated') return items
  if (sort === 'closest') return sortByRelevance(items, query)
  const [field, direction] = sort.split('-')
  const sign = direction === 'desc' ? -1 : 1
  // A contact without the chosen name part is sorted by its `name` instead.
  const keyOf = ({ name, givenName, familyName }: ContactSummary) =>
    (field === 'given' ? givenName : field === 'surname' ? familyName : '') || name
  // Equal names fall back to ascending `id`, outside `sign`, so ties keep the same order in both
  // directions.
  return items.toSorted(
    (a, b) =>
      sign * (collator.compare(keyOf(a), keyOf(b)) || collator.compare(a.name, b.name)) || (a.id < b.id ? -1 : 1),
  )
}
