/*
 * Keeps saved searches in the browser's storage, as one JSON object with a list for each scope.
 * What is read back counts as unknown data, and entries that fail the checks are dropped. Adding a
 * search only returns a new list, which the caller has to write. A successful write then notifies
 * the listeners.
 */
import { isNonEmptyString, isObject } from '../../../shared/lib/json.ts'
import { isBoolean } from '../../../shared/lib/record.ts'
import type { SearchCriteria } from '../../../shared/mail/mail.ts'
import { validTagKeyword } from '../../../shared/mail/mail-tags.ts'
import { hasSearchCriteria } from '../../api/is-search.ts'
import { readStoredObject, writeStored } from '../../lib/browser-storage.ts'
import { randomId } from '../../lib/random-id.ts'
import { onPreferenceChange } from '../../ui/stored-preference.ts'

export interface SavedSearch {
  id: string
  name: string
  query: string
  criteria: SearchCriteria
}

const KEY = 'tavro.saved-searches.v1'
/**
 * Browsers send the `storage` event only to other tabs, so this tab needs an event of its own.
 */
const CHANGED = `${KEY}:changed`
const MAX_SEARCHES = 50
const MAX_NAME_LENGTH = 80

/**
 * The empty string needs its own case, because `isNonEmptyString` rejects it.
 */
const isShortText = (value: unknown) => value === '' || isNonEmptyString(value, 1024)
const isDate = (value: unknown) => typeof value === 'string' && !Number.isNaN(Date.parse(value))

/**
 * The `Record` type requires a check for every criterion, so one added to `SearchCriteria` doesn't
 * compile until it has a check here.
 */
const CRITERIA: Record<keyof SearchCriteria, (value: unknown) => boolean> = {
  keyword: validTagKeyword,
  from: isShortText,
  to: isShortText,
  subject: isShortText,
  mailboxId: isShortText,
  after: isDate,
  before: isDate,
  unread: isBoolean,
  starred: isBoolean,
  attachments: isBoolean,
}

/** Notifies when a search is saved or removed, here or in another tab. */
export const savedSearchChanges = {
  subscribe: (listener: () => void) => onPreferenceChange(CHANGED, KEY, listener),
}

export function readSavedSearches(scope: string): SavedSearch[] {
  const all = readStoredObject(KEY)
  // Without `Object.hasOwn`, a scope named like an inherited property, such as `constructor`,
  // would find a value that was never stored.
  const searches = Object.hasOwn(all, scope) ? all[scope] : []
  // The limit applies before the check: if 2 of 50 entries are invalid, 48 are returned.
  return Array.isArray(searches) ? searches.slice(0, MAX_SEARCHES).filter(isSavedSearch) : []
}

export function writeSavedSearches(scope: string, searches: SavedSearch[]): boolean {
  // Lists of other scopes are carried over, because all of them share one storage entry.
  const all = new Map(Object.entries(readStoredObject(KEY))).set(scope, searches.slice(0, MAX_SEARCHES))
  if (!writeStored(KEY, JSON.stringify(Object.fromEntries(all)))) return false
  // Sent only after the write succeeded, so listeners that read again find the new list.
  window.dispatchEvent(new Event(CHANGED))
  return true
}

/** Returns the list with the new search. Throws an error for the search dialog if it is invalid. */
export function withSavedSearch(searches: SavedSearch[], search: Omit<SavedSearch, 'id'>): SavedSearch[] {
  const name = search.name.trim()
  const query = search.query.trim()
  if (!isNonEmptyString(name, MAX_NAME_LENGTH)) throw new Error('Choose a search name of 1 to 80 characters.')
  if (!query && !hasSearchCriteria(search.criteria)) throw new Error('Add a search term or filter first.')
  if (searches.length >= MAX_SEARCHES) throw new Error('Remove a saved search before adding another.')
  // Compared with the trimmed name and without case: " work " collides with "Work".
  if (searches.some((other) => other.name.toLowerCase() === name.toLowerCase()))
    throw new Error('A saved search already uses this name.')
  return [...searches, { id: randomId(), name, query, criteria: search.criteria }]
}

function isSavedSearch(value: unknown): value is SavedSearch {
  if (!isObject(value) || typeof value.id !== 'string' || !isNonEmptyString(value.name, MAX_NAME_LENGTH)) return false
  if (typeof value.query !== 'string' || value.query.length > 500 || !isObject(value.criteria)) return false
  // `isCriterion` must come first, since calling a check that doesn't exist would throw. Empty
  // criteria pass.
  return Object.entries(value.criteria).every(([name, criterion]) => isCriterion(name) && CRITERIA[name](criterion))
}

function isCriterion(name: string): name is keyof SearchCriteria {
  return Object.hasOwn(CRITERIA, name)
}
