import { isObject, objectOf } from '../../../shared/lib/json.ts'
import { toSearchForm } from '../../../shared/lib/search-form.ts'
import { searchWords } from '../../lib/search-words.ts'

/**
 * Whether an event or a task contains words that begin like those of a search. Stalwart only finds complete words, and
 * its index keeps accents and the dot of the Turkish "İzmir". People type "sympo" for "Symposium" and "controle" for
 * "Contrôle", and some programs write "MATHEMATIQUES".
 */
export function hasMatchingWords(
  { title, locations }: { title?: unknown; locations?: unknown },
  query: string,
): boolean {
  const places = Object.values(objectOf(locations)).map((place) => (isObject(place) ? place.name : ''))
  const text = toSearchForm([title, ...places].join(' '))
  return searchWords(query).every((word) => {
    const start = RegExp.escape(toSearchForm(word.replaceAll('"', '')))
    return new RegExp(`(?<![\\p{L}\\p{M}\\p{N}])${start}`, 'u').test(text)
  })
}
