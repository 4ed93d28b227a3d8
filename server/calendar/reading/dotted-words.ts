import { isObject, objectOf } from '../../../shared/lib/json.ts'
import { toSearchForm } from '../../../shared/lib/search-form.ts'
import { searchWords } from '../../lib/search-words.ts'

/**
 * Whether Stalwart may miss events and tasks in a search. Its index has "İzmir" with a dot above the small i, which no
 * search in calendars can contain.
 */
export function mayMissDottedWords(query: string): boolean {
  return searchWords(query).some((word) => /^"?[iıIİ]/.test(word))
}

/** Whether an event or a task is one of those that Stalwart misses, and matches a search. */
export function hasDottedMatch({ title, locations }: { title?: unknown; locations?: unknown }, query: string): boolean {
  const places = Object.values(objectOf(locations)).map((place) => (isObject(place) ? place.name : ''))
  const text = [title, ...places].join(' ')
  const isMatch = (word: string) => ` ${toSearchForm(text)}`.includes(` ${toSearchForm(word.replaceAll('"', ''))}`)
  return text.includes('İ') && searchWords(query).every(isMatch)
}
