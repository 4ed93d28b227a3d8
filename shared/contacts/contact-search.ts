import type { ContactSummary } from './contacts.ts'

/** What a search looks through, made once for each contact that is kept. */
const searched = new WeakMap<ContactSummary, string>()

/** Tells whether a contact has every word of a search somewhere. Capitals and accents do not count, and ß is ss. */
export function contactSearch(query: string): (item: ContactSummary) => boolean {
  const words = plain(query).trim().split(/\s+/).filter(Boolean)
  return (item) => words.every((word) => searchText(item).includes(word))
}

/** Whom somebody means who begins to type: those that can be written to first, and of them those that begin so. */
export function closestFirst(items: ContactSummary[], query: string): ContactSummary[] {
  const typed = plain(query).trim()
  const groups: ContactSummary[][] = Array.from({ length: 8 }, () => [])
  for (const item of items) {
    const canBeWrittenTo = item.emails.length > 0 || item.kind === 'group'
    groups[(canBeWrittenTo ? 0 : 4) + distanceFrom(typed, searchText(item))]!.push(item)
  }
  return groups.flat()
}

/** How well a text fits what was typed: begun by it, with a word begun by it, or less. */
export function distanceFrom(typed: string, text: string): number {
  if (text.startsWith(typed)) return 0
  if (text.includes(` ${typed}`)) return 1
  return text.includes(typed) ? 2 : 3
}

function searchText(item: ContactSummary): string {
  const known = searched.get(item)
  if (known !== undefined) return known
  const { name, givenName, familyName, emails, phones, organizations, categories } = item
  const shown = [
    name,
    ...emails.map(({ address }) => address),
    givenName,
    familyName,
    // Numbers are typed as they were written, or without the spaces.
    ...phones.flatMap(({ number }) => [number, number.replace(/[^\d+]/g, '')]),
    ...organizations,
    ...categories,
  ]
  const all = plain(shown.join(' '))
  searched.set(item, all)
  return all
}

function plain(text: string): string {
  return text.normalize('NFKD').replace(/\p{M}/gu, '').toLocaleLowerCase('en').replaceAll('ß', 'ss')
}
