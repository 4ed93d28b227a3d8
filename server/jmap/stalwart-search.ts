import { isNonEmptyString, isObject, type JsonObject } from '../../shared/lib/json.ts'
import { indexedAccentSpellings, romanianSpellings, searchWords, toPlainSpelling } from '../lib/search-words.ts'

const PREFIX =
  '(?:re|res|sv|antw|ref|aw|απ|השב|vá|r|rif|bls|odp|ynt|atb|رد|回复|转发|fwd|fw|rv|enc|vs|doorst|vl|tr|wg|πρθ|הועבר|továbbítás|i|fs|trs|vb|pd|yml|回覆|轉寄|i̇lt|İLT)' +
  '\\s*(?:\\[\\d+\\])?\\s*:'
/** "Re:", "[Ticket 12]", and the beginning of "[Fwd: Minutes]". */
const LEADING_PART = new RegExp(`^(["“”„«»]?)\\s*(?:${PREFIX}|\\[(?=${PREFIX})|\\[[^\\]]*\\])`, 'iu')

/**
 * Removes what Stalwart's index doesn't contain from the beginning of a subject: prefixes such as "Re:", and names in
 * brackets. A part remains if there is nothing after it.
 */
export function toIndexedSubject(text: string): string {
  const rest = text.trim().replace(LEADING_PART, '$1')
  return rest === text.trim() || !/[\p{L}\p{N}]/u.test(rest) ? text.trim() : toIndexedSubject(rest)
}

/** Fields in which Stalwart recognizes the language of a search. */
const FIELDS_WITH_LANGUAGE = ['text', 'subject', 'body', 'title', 'description', 'location']
const FIELDS = [...FIELDS_WITH_LANGUAGE, 'from', 'to', 'cc', 'bcc']

/**
 * Stalwart looks for each text in seven fields. If it uses OpenSearch for its index, that rejects searches with more than
 * 1,024 conditions.
 */
const MAX_SPELLINGS = 140

/** Extends the text conditions of a filter so that Stalwart finds all spellings that its index has for a word. */
export function withIndexedSpellings(filter: unknown, maxPerWord = MAX_SPELLINGS / countWords(filter)): unknown {
  if (!isObject(filter)) return filter
  if (Array.isArray(filter.conditions))
    return { ...filter, conditions: filter.conditions.map((each) => withIndexedSpellings(each, maxPerWord)) }
  const extended = FIELDS.flatMap((field) => extendedConditions(field, filter[field], maxPerWord))
  if (extended.length === 0) return filter
  const extendedFields = new Set(extended.map(({ field }) => field))
  const others = Object.entries(filter).filter(([field]) => !extendedFields.has(field))
  const conditions = extended.map(({ condition }) => condition)
  return {
    operator: 'AND',
    conditions: others.length > 0 ? [Object.fromEntries(others), ...conditions] : conditions,
  }
}

function countWords(filter: unknown): number {
  if (!isObject(filter)) return 0
  if (Array.isArray(filter.conditions)) return filter.conditions.reduce((sum, each) => sum + countWords(each), 0)
  return FIELDS.flatMap((field) => wordsOf(filter[field])).length
}

const wordsOf = (text: unknown) => (isNonEmptyString(text) ? searchWords(text) : [])

/** Returns a condition for each word of a text, or none if each word has only one spelling. */
function extendedConditions(
  field: string,
  text: unknown,
  maxPerWord: number,
): { field: string; condition: JsonObject }[] {
  const hasLanguage = FIELDS_WITH_LANGUAGE.includes(field)
  const max = Math.max(1, maxPerWord)
  const words = wordsOf(text).map((word) => indexedSpellings(word, hasLanguage, max).slice(0, max))
  if (words.every(({ length }) => length === 1)) return []
  return words.map((spellings) => {
    const conditions = spellings.map((spelling) => ({ [field]: spelling }))
    return { field, condition: conditions.length === 1 ? conditions[0]! : { operator: 'OR', conditions } }
  })
}

function indexedSpellings(word: string, hasLanguage: boolean, max: number): string[] {
  const inOtherTexts = hasLanguage && /\p{Script=Han}/u.test(word) ? hanSpellings(word) : []
  const spellers = [romanianSpellings, turkishSpellings, greekCapitalSpellings, indexedAccentSpellings]
  const otherSpellings = spellers.flatMap((spell) => spell(word, max))
  return [...new Set([word, ...otherSpellings, ...inOtherTexts])]
}

/**
 * Stalwart takes words without kana for Chinese, and splits them differently from those in Japanese texts. There, it can
 * also split words of three characters, such as "契約書", depending on the text around them. In texts of other languages,
 * such as "Flight to 東京", it doesn't split any.
 */
function hanSpellings(word: string): string[] {
  const parts = /^\p{Script=Han}{3}$/u.test(word) ? [word.replace(/^./u, '$& '), word.replace(/.$/u, ' $&')] : []
  return [...[word, ...parts].map((form) => `ja:${form}`), `en:${word}`]
}

/**
 * Stalwart's index has a name in capitals, such as "ΥΠΟΥΡΓΕΙΟ ΥΓΕΙΑΣ", with "σ" at the end instead of "ς". It reads a
 * search in capitals in the same way, which then misses other names.
 */
function greekCapitalSpellings(word: string, max: number): string[] {
  const small = word.toLowerCase()
  return small.endsWith('ς') ? [toPlainSpelling(small).replace(/ς$/, 'σ'), ...indexedAccentSpellings(small, max)] : []
}

/**
 * Stalwart's index has "İzmir" with a dot above the small i, and "YILDIZ" as "yildiz". So this returns the word as it can
 * be in a Turkish text, in small letters, with a capital, and in capitals. "Izmir" can also be typed without the dot.
 */
function turkishSpellings(word: string): string[] {
  if (!/[iıİI]/.test(word)) return []
  const smallForms = [word.toLocaleLowerCase('tr'), word.replaceAll('I', 'i').toLocaleLowerCase('tr')]
  const spellings = smallForms.flatMap((small) => [
    small,
    small.replace(/\p{L}/u, (first) => first.toLocaleUpperCase('tr')),
    small.toLocaleUpperCase('tr'),
  ])
  const indexedForms = new Map(spellings.map((spelling) => [spelling.toLowerCase(), spelling]))
  indexedForms.delete(word.toLowerCase())
  return [...indexedForms.values()]
}
