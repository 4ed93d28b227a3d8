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
  /** Stalwart finds Chinese characters only in texts of the same language. A search can have it as a prefix, "ja:". */
  language?: string
}

export function parseSearch(searchWithLanguage: string): SearchTerms {
  const [, prefix, search = ''] = /^(?:(ja|en):)?(.*)$/s.exec(searchWithLanguage) ?? []
  const phrases = [...search.matchAll(/"([^"]*)"/g)].map(([, phrase]) => stemsOf(phrase!))
  return {
    words: wordsOf(search),
    phrases: phrases.filter(({ length }) => length > 1).map(joinWords),
    ...(/\p{Script=Han}/u.test(search) && { language: prefix ?? languageOf(search) }),
  }
}

function languageOf(text: string): string {
  if (/\p{Script=Latin}{2}/u.test(text)) return 'en'
  return /[\p{Script=Hiragana}\p{Script=Katakana}]/u.test(text) ? 'ja' : 'zh'
}

/**
 * Whether a text contains all words and phrases. A search without words has no results. Most texts are ruled out before
 * they are split into words.
 */
export function matchesSearch(text: string, { words, phrases, language }: SearchTerms): boolean {
  if (words.size === 0 || (language && language !== languageOf(text))) return false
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
