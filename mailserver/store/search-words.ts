/**
 * Returns the words of a text as the search index has them: in lower case, without accents and common English endings.
 */
export function wordsOf(text: string): Set<string> {
  return new Set(stemsOf(text))
}

/** The words of a search, and the phrases in quotes. */
export interface SearchTerms {
  words: ReadonlySet<string>
  phrases: readonly string[]
}

export function parseSearch(search: string): SearchTerms {
  const phrases = [...search.matchAll(/"([^"]*)"/g)].map(([, phrase]) => stemsOf(phrase!))
  return { words: wordsOf(search), phrases: phrases.filter(({ length }) => length > 1).map(joinWords) }
}

/**
 * Whether a text contains all words and phrases. A search without words has no results. Most texts are ruled out before
 * they are split into words.
 */
export function matchesSearch(text: string, { words, phrases }: SearchTerms): boolean {
  if (words.size === 0) return false
  const normalized = normalizeText(text)
  if (![...words].every((word) => normalized.includes(word))) return false
  const textStems = stemsOf(text)
  return words.isSubsetOf(new Set(textStems)) && phrases.every((phrase) => joinWords(textStems).includes(phrase))
}

const joinWords = (words: readonly string[]) => ` ${words.join(' ')} `

const stemsOf = (text: string) => (normalizeText(text).match(/[\p{L}\p{N}]+/gu) ?? []).map(stem)

function normalizeText(text: string): string {
  const isAscii = /^[\0-\x7f]*$/.test(text)
  return (isAscii ? text : text.normalize('NFKD').replace(/\p{M}/gu, '').replaceAll('ß', 'ss')).toLowerCase()
}

function stem(word: string): string {
  if (word.length < 5) return word.replace(/(?<=..)s$/, '')
  return word.replace(/(?:ing|ed|es|s)$/, '').replace(/e$/, '')
}
