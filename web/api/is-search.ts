import type { SearchCriteria } from '../../shared/mail/mail.ts'

export function hasSearchCriteria(criteria: SearchCriteria): boolean {
  return Object.values(criteria).some(Boolean)
}

/** Whether this is a search in all mail. Otherwise a folder is listed. */
export function isSearch(query: string, criteria: SearchCriteria): boolean {
  return query.trim() !== '' || hasSearchCriteria(criteria)
}
