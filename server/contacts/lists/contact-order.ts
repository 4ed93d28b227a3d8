import type { ContactSort, ContactSummary } from '../../../shared/contacts.ts'

const collator = new Intl.Collator('en', { sensitivity: 'base', numeric: true })

/** Puts contacts in an order; "updated" is the one they come in. */
export function inContactOrder(items: ContactSummary[], sort: ContactSort): ContactSummary[] {
  if (sort === 'updated') return items
  const [by, direction] = sort.split('-')
  const sign = direction === 'desc' ? -1 : 1
  const keyOf = ({ name, givenName, familyName }: ContactSummary) =>
    (by === 'given' ? givenName : by === 'surname' ? familyName : '') || name
  return items.toSorted(
    (a, b) =>
      sign * (collator.compare(keyOf(a), keyOf(b)) || collator.compare(a.name, b.name)) || (a.id < b.id ? -1 : 1),
  )
}

/** What a search looks through, made once for each contact that is kept. */
const searched = new WeakMap<ContactSummary, string>()

/** Tells whether a contact has every word of a search somewhere. Capitals and accents do not count, and ß is ss. */
export function contactSearch(query: string): (item: ContactSummary) => boolean {
  const words = plain(query).trim().split(/\s+/).filter(Boolean)
  return (item) => {
    if (words.length === 0) return true
    const all = searched.get(item) ?? searchText(item)
    searched.set(item, all)
    return words.every((word) => all.includes(word))
  }
}

function searchText({
  name,
  givenName,
  familyName,
  emails,
  phones,
  organizations,
  categories,
}: ContactSummary): string {
  const shown = [
    name,
    givenName,
    familyName,
    ...emails.map(({ address }) => address),
    // Numbers are typed as they were written, or without the spaces.
    ...phones.flatMap(({ number }) => [number, number.replace(/[^\d+]/g, '')]),
    ...organizations,
    ...categories,
  ]
  return plain(shown.join(' '))
}

function plain(text: string): string {
  return text.normalize('NFKD').replace(/\p{M}/gu, '').toLocaleLowerCase('en').replaceAll('ß', 'ss')
}
