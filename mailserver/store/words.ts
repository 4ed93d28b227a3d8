/** The words of a text as the search index keeps them: lower case, without accents and common English endings. */
export function wordsOf(text: string): Set<string> {
  return new Set(stems(text))
}

/** What somebody searches for: the words, and those that stand between quotes together. */
export interface Wanted {
  words: ReadonlySet<string>
  phrases: readonly string[]
}

export function wantedIn(search: string): Wanted {
  const quoted = [...search.matchAll(/"([^"]*)"/g)].map(([, phrase]) => stems(phrase!))
  return { words: wordsOf(search), phrases: quoted.filter(({ length }) => length > 1).map(joined) }
}

/**
 * Whether a text has all that is searched for; without a single word, nothing is found. Most texts are out at the first
 * look, without being taken apart.
 */
export function hasWords(text: string, { words, phrases }: Wanted): boolean {
  if (words.size === 0) return false
  const all = plain(text)
  if (![...words].every((word) => all.includes(word))) return false
  const found = stems(text)
  return words.isSubsetOf(new Set(found)) && phrases.every((phrase) => joined(found).includes(phrase))
}

const joined = (words: readonly string[]) => ` ${words.join(' ')} `

const stems = (text: string) => (plain(text).match(/[\p{L}\p{N}]+/gu) ?? []).map(stem)

function plain(text: string): string {
  const isAscii = /^[\0-\x7f]*$/.test(text)
  return (isAscii ? text : text.normalize('NFKD').replace(/\p{M}/gu, '').replaceAll('ß', 'ss')).toLowerCase()
}

function stem(word: string): string {
  if (word.length < 5) return word.replace(/(?<=..)s$/, '')
  return word.replace(/(?:ing|ed|es|s)$/, '').replace(/e$/, '')
}
