import type { ContactSummary } from './contacts.ts'

/** The searchable text of each contact, which is computed only once. */
const searchTexts = new WeakMap<ContactSummary, string>()

/**
 * Returns a function that checks whether a contact contains all words of a search. It ignores case and accents, and
 * treats ß as ss.
 */
export function contactSearch(query: string): (item: ContactSummary) => boolean {
  const words = normalize(query).trim().split(/\s+/).filter(Boolean)
  return (item) => words.every((word) => searchText(item).includes(word))
}

/**
 * Sorts contacts for suggestions. Those with an email address come first, and among them those that start with the
 * query.
 */
export function sortByRelevance(items: ContactSummary[], query: string): ContactSummary[] {
  const normalizedQuery = normalize(query).trim()
  const groups: ContactSummary[][] = Array.from({ length: 8 }, () => [])
  for (const item of items) {
    const hasAddress = item.emails.length > 0 || item.kind === 'group'
    groups[(hasAddress ? 0 : 4) + matchRank(normalizedQuery, searchText(item))]!.push(item)
  }
  return groups.flat()
}

/**
 * The lower the rank, the better the match: 0 if the text starts with the query, 1 if a word does, 2 if the text
 * contains it.
 */
export function matchRank(query: string, text: string): number {
  if (text.startsWith(query)) return 0
  if (text.includes(` ${query}`)) return 1
  return text.includes(query) ? 2 : 3
}

function searchText(item: ContactSummary): string {
  const cachedText = searchTexts.get(item)
  if (cachedText !== undefined) return cachedText
  const { name, givenName, familyName, emails, phones, organizations, categories } = item
  const fields = [
    name,
    ...emails.map(({ address }) => address),
    givenName,
    familyName,
    // Phone numbers can be found as they are stored, and without spaces.
    ...phones.flatMap(({ number }) => [number, number.replace(/[^\d+]/g, '')]),
    ...organizations,
    ...categories,
  ]
  const text = normalize(fields.join(' '))
  searchTexts.set(item, text)
  return text
}

function normalize(text: string): string {
  return text.normalize('NFKD').replace(/\p{M}/gu, '').toLocaleLowerCase('en').replaceAll('ß', 'ss')
}
