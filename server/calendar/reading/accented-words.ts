import { isObject, objectOf } from '../../../shared/lib/json.ts'
import { toSearchForm } from '../../../shared/lib/search-form.ts'
import { searchWords } from '../../lib/search-words.ts'

/**
 * Whether an event or a task matches a search that Stalwart may miss, because its index keeps accents and the dot of
 * the Turkish "İzmir". People type "controle" for "Contrôle", and some programs write "MATHEMATIQUES".
 */
export function hasAccentedMatch(
  { title, locations }: { title?: unknown; locations?: unknown },
  query: string,
): boolean {
  const places = Object.values(objectOf(locations)).map((place) => (isObject(place) ? place.name : ''))
  const text = [title, ...places].join(' ')
  const isMatch = (word: string) => ` ${toSearchForm(text)}`.includes(` ${toSearchForm(word.replaceAll('"', ''))}`)
  return /[^\0-\x7f]/.test(text + query) && searchWords(query).every(isMatch)
}
