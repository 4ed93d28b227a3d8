import { toSearchWords } from '../lib/search-form.ts'
import { isFamilyNameFirst } from './contact-structures.ts'
import type { ContactSummary } from './contacts.ts'

interface SearchText {
  /** The names and email addresses, with which the complete text begins. */
  names: string
  all: string
}

/** The searchable text of each contact, which is computed only once. */
const searchTexts = new WeakMap<ContactSummary, SearchText>()

/** Returns a function that checks whether a contact contains all words of a search. */
export function contactSearch(query: string): (item: ContactSummary) => boolean {
  const words = toSearchWords(query)
  return (item) => words.every((word) => containsWord(searchText(item).all, word))
}

/**
 * Phone numbers are also compared by their digits. A bracket at the start of one matches everything, because each
 * further character may only narrow the results.
 */
function containsWord(text: string, word: string): boolean {
  return text.includes(word) || (/^[\d+()./-]+$/.test(word) && text.includes(word.replace(/\D/g, '')))
}

/**
 * Sorts contacts for suggestions. Those with an email address come first, and among them those that start with the
 * query. People whose name contains it come before those who only work for a company of that name.
 */
export function sortByRelevance(items: ContactSummary[], query: string): ContactSummary[] {
  const normalizedQuery = toSearchWords(query).join(' ')
  const groups: ContactSummary[][] = Array.from({ length: 10 }, () => [])
  for (const item of items) {
    const hasAddress = item.emails.length > 0 || item.kind === 'group'
    const { names, all } = searchText(item)
    const nameRank = matchRank(normalizedQuery, names)
    const rank = nameRank < 2 ? nameRank : 1 + matchRank(normalizedQuery, all)
    groups[(hasAddress ? 0 : 5) + rank]!.push(item)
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

function searchText(item: ContactSummary): SearchText {
  const cachedText = searchTexts.get(item)
  if (cachedText !== undefined) return cachedText
  const { name, givenName, familyName, emails, phones, organizations, categories } = item
  const names = normalize([
    name,
    ...emails.map(({ address }) => address),
    givenName,
    familyName,
    // These names are often typed without a space.
    isFamilyNameFirst(familyName) ? familyName + givenName : '',
  ])
  const others = normalize([
    // Phone numbers can be found as they are stored, and without spaces.
    ...phones.flatMap(({ number }) => [number, number.replace(/[^\d+]/g, '')]),
    ...organizations,
    ...categories,
  ])
  const text = { names, all: `${names} ${others}` }
  searchTexts.set(item, text)
  return text
}

function normalize(fields: string[]): string {
  return toSearchWords(fields.join(' ')).join(' ')
}
