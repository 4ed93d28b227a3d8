import { isObject, objectOf } from '../../../shared/lib/json.ts'
import { toSearchForm } from '../../../shared/lib/search-form.ts'
import { searchWords } from '../../lib/search-words.ts'

/**
 * Returns a function that finds events and tasks with words that begin like those of a search. Stalwart only finds
 * complete words, and its index keeps accents and the dot of the Turkish "İzmir". People type "sympo" for "Symposium" and
 * "controle" for "Contrôle", and some programs write "MATHEMATIQUES".
 */
export function wordMatcher(query: string): (entry: { title?: unknown; locations?: unknown }) => boolean {
  const words = searchWords(query).map((word) => {
    const start = RegExp.escape(toSearchForm(word.replaceAll('"', '')))
    return new RegExp(`(?<![\\p{L}\\p{M}\\p{N}])${start}`, 'u')
  })
  return ({ title, locations }) => {
    const places = Object.values(objectOf(locations)).map((place) => (isObject(place) ? place.name : ''))
    const text = toSearchForm([title, ...places].join(' '))
    return words.every((word) => word.test(text))
  }
}
