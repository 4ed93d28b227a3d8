import { accentSpellings } from './accent-spellings.ts'

/** A quoted phrase. Phones type “ ” for " ", and some languages have „ “ or « ». */
const PHRASE = /(?<!\S)(?:"([^"]+)"|[“„]([^“”]+)[“”]|«([^»]+)»|»([^«]+)«)(?![\p{L}\p{N}])/u
/** Sections of a law, such as "§ 40". IMAP servers would find the number alone in nearly all messages. */
const SECTION = /(?<!\S)(§+\s*\d[\p{L}\p{N}]*)/u
const TERM = new RegExp(`${PHRASE.source}|${SECTION.source}|\\S+`, 'gu')
const PHRASE_OR_DIVIDED_WORD = new RegExp(`(${PHRASE.source})|\\S*\\p{L}-\\s+\\p{Ll}\\S*`, 'gu')
/** What messages may have in "§ 40" instead of the space: a line break, as servers store it, or a space in HTML. */
const SECTION_SPACES = ['\r\n', '\n', '&nbsp;']
const COMMA_BELOW = '\u0326'
const CEDILLA = '\u0327'
const ACUTE_ACCENT = '\u0301'
const GREEK_ACCENTS = /(?<=[αεηιουω]\u0308?)\u0301/giu
/** The accent of a Greek word is in one of its last three syllables, which rarely have more vowels than this. */
const MAX_ACCENT_POSITIONS = 4
const UNCLOSED_QUOTE = /^["“”„«»]+(?=.)/

/**
 * Splits a search into words and phrases, which are in straight quotes (RFC 8621, section 4.4.1). Words without letters
 * or digits are ignored, since search indexes don't contain them.
 */
export function searchWords(text: string): string[] {
  const words = [...text.matchAll(TERM)].map(([word, ...phrases]) => {
    const phrase = phrases.find((each) => each !== undefined)
    return phrase === undefined ? word.replace(UNCLOSED_QUOTE, '') : `"${phrase}"`
  })
  const significantWords = words.filter((word) => /[\p{L}\p{N}]/u.test(word))
  return significantWords.length ? significantWords : words.slice(0, 1)
}

/**
 * Returns copied text as people would type it. The names of files on a Mac have separate accents, web pages have soft
 * hyphens, and PDF files have ligatures. Most search indexes don't recognize such words. Those that were divided at the
 * end of a line are left out if there are others, because "Vor- und Nachteile" must not be joined. Quoted phrases stay
 * complete.
 */
export function toTypedText(text: string): string {
  const expanded = text.replace(/[\ufb00-\ufb06]/g, (ligature) => ligature.normalize('NFKC'))
  const typed = expanded.replaceAll('\u00ad', '').normalize()
  const undivided = typed.replace(PHRASE_OR_DIVIDED_WORD, '$1')
  return /\p{L}/u.test(undivided) ? undivided : typed
}

/**
 * Returns the spellings of a text that look the same to people. The first one is plain (`toPlainSpelling`), and the last
 * one has the fewest ASCII characters.
 */
export function spellings(text: string): string[] {
  const accented = greekSpellings(toPlainCharacters(text)).flatMap(romanianSpellings)
  const sections = SECTION_SPACES.map((space) => accented[0]!.replace(/§ (?=\d)/g, `§${space}`))
  return [...new Set([...accented, ...sections, ...accented.map(withoutAscii)])]
}

/**
 * Returns a word with and without accents, since Stalwart and Dovecot take "Garcia" and "García" for different words. The
 * first `max` spellings are the most likely ones.
 */
export function indexedAccentSpellings(word: string, max: number): string[] {
  // Phrases, addresses, numbers and hostile texts stay as they are.
  return /^\p{L}[\p{L}'’-]{0,40}[.,]?$/u.test(word) ? [...greekSpellings(word), ...accentSpellings(word, max)] : []
}

/**
 * Returns a text without Greek accents, which capitals don't have and many people don't type, and then with them. If a
 * word was typed without an accent, it can be on any of the last vowels.
 */
function greekSpellings(text: string): string[] {
  const plain = withoutAccents(text, GREEK_ACCENTS)
  if (plain !== text || /\s/.test(text)) return [plain, text]
  const vowels = [...text.matchAll(/[αεηιουωϊϋ]/giu)].slice(-MAX_ACCENT_POSITIONS)
  const withAccent = (end: number) => (text.slice(0, end) + ACUTE_ACCENT + text.slice(end)).normalize()
  return [text, ...vowels.map(({ index }) => withAccent(index + 1))]
}

function withoutAccents(text: string, accents: RegExp): string {
  return text.normalize('NFD').replace(accents, '').normalize()
}

/**
 * Returns a text with commas below "ș" and "ț", as on current Romanian keyboards, and with the Turkish cedilla, as in
 * older programs and character sets. Separate accents are joined with their letters.
 */
export function romanianSpellings(text: string): string[] {
  return [COMMA_BELOW, CEDILLA].map((mark) =>
    text
      .normalize('NFD')
      .replace(/(?<=[st])[\u0326\u0327]/gi, mark)
      .normalize(),
  )
}

/** Returns a text with straight quotes, commas below, "§ 40" instead of "§40", and no Greek accents. */
export function toPlainSpelling(text: string): string {
  return withoutAccents(toPlainCharacters(text), GREEK_ACCENTS)
}

function toPlainCharacters(text: string): string {
  const straight = text.replace(/[‘’]/g, "'").replace(/[“”״]/g, '"')
  return romanianSpellings(straight.replace(/§(?:\s|&nbsp;)*(?=\d)/g, '§ '))[0]!
}

/** Uses typographic quotes, and "§40". Hebrew abbreviations such as ארה״ב have a quotation mark of their own. */
function withoutAscii(text: string): string {
  return text
    .replace(/§ (?=\d)/g, '§')
    .replaceAll("'", '’')
    .replace(/(?<=\p{Script=Hebrew})"/gu, '״')
    .replaceAll('"', '”')
}
