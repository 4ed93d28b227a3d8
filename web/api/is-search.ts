import type { SearchFields } from '../../shared/mail.ts'

export function hasSearchCriteria(criteria: SearchFields): boolean {
  return Object.values(criteria).some(Boolean)
}

/** Words or criteria look through all mail; without them a folder is listed. */
export function isSearch(words: string, criteria: SearchFields): boolean {
  return words.trim() !== '' || hasSearchCriteria(criteria)
}
