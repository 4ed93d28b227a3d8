/**
 * Returns the words of a text as the search index has them: in lower case, without accents and common English endings.
 */
export function wordsOf(text: string): Set<string> {
  return new Set(stemsOf(text))
}

const KANA = /[\p{Script=Hiragana}\p{Script=Katakana}]/u

/** The words of a search, and the phrases in quotes. */
export interface SearchTerms {
  words: ReadonlySet<string>
  phrases: readonly string[]
  /** Stalwart finds Chinese characters in Japanese texts only if the search has the prefix "ja:". */
  isChinese: boolean
}

export function parseSearch(searchWithLanguage: string): SearchTerms {
  const search = searchWithLanguage.replace(/^ja:/, '')
  const isChinese = search === searchWithLanguage && /\p{Script=Han}/u.test(search) && !KANA.test(search)
  const phrases = [...search.matchAll(/"([^"]*)"/g)].map(([, phrase]) => stemsOf(phrase!))
  return { words: wordsOf(search), phrases: phrases.filter(({ length }) => length > 1).map(joinWords), isChinese }
}

/**
 * Whether a text contains all words and phrases. A search without words has no results. Most texts are ruled out before
 * they are split into words.
 */
export function matchesSearch(text: string, { words, phrases, isChinese }: SearchTerms): boolean {
  if (words.size === 0 || (isChinese && KANA.test(text))) return false
  const normalized = normalizeText(text)
  if (![...words].every((word) => normalized.includes(word))) return false
  const textStems = stemsOf(text)
  return words.isSubsetOf(new Set(textStems)) && phrases.every((phrase) => joinWords(textStems).includes(phrase))
}

const joinWords = (words: readonly string[]) => ` ${words.join(' ')} `

const stemsOf = (text: string) => (normalizeText(text).match(/[\p{L}\p{N}]+/gu) ?? []).map(stem)

/** Keeps accents as they are, so that neither "reunion" nor another encoding of "é" finds "Réunion", as in Stalwart. */
function normalizeText(text: string): string {
  return text.toLowerCase()
}

function stem(word: string): string {
  if (word.length < 5) return word.replace(/(?<=..)s$/, '')
  return word.replace(/(?:ing|ed|es|s)$/, '').replace(/e$/, '')
}
