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
const LATIN_ACUTES = /(?<=[aeiou])\u0301/giu
const LATIN_ACCENTS = /(?<=[a-z])\p{M}+/giu
/** Letters that people type without their accents, as in "francois", "garcia", "muller" and "kljucevi". */
const ACCENTED_LETTERS: Record<string, string> = {
  a: 'áäàãâąă',
  c: 'çčć',
  d: 'đ',
  e: 'éèêëęě',
  i: 'íìîï',
  l: 'ł',
  n: 'ñńň',
  o: 'óöòôõ',
  r: 'ř',
  s: 'šśș',
  t: 'țť',
  u: 'úüùûů',
  y: 'ý',
  z: 'žżź',
}
/** Czech names often have several of these. */
const CZECH_LETTERS: Record<string, string> = {
  ...{ a: 'á', c: 'č', e: 'ě', i: 'í', n: 'ň', r: 'ř', s: 'š', t: 'ť', u: 'ů', y: 'ý', z: 'ž' },
}
/** All Māori words consist of these syllables. People type them without macrons, such as "wanaka" for "Wānaka". */
const MAORI_WORD = /^(?:(?:ng|wh|[hkmnprtw])?[aeiou])+$/i
const LONG_VOWELS: Record<string, string> = { a: 'ā', e: 'ē', i: 'ī', o: 'ō', u: 'ū' }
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
 * Returns a word with and without accents, since Stalwart and Dovecot take "Garcia" and "García" for different words.
 * Most words have only one accent, but many French ones have an "é" as well, such as "Jérôme" and "général", and Spanish
 * names such as "Núñez" an "ñ". In Serbian and Croatian, people type "đ" as "dj", and in French "œ" as "oe", except on
 * phones.
 */
export function indexedAccentSpellings(word: string): string[] {
  // Phrases, addresses and numbers stay as they are.
  if (!/^\p{L}[\p{L}'’-]*[.,]?$/u.test(word)) return []
  const plain = withoutAccents(word.replace(/đ/giu, 'dj').replace(/ł/giu, 'l'), LATIN_ACCENTS)
  // Most Portuguese words with several accents end like "informação" and "eleições".
  const portuguese = plain.replace(/cao\b/i, 'ção').replace(/coes\b/i, 'ções')
  // Capitals often lack some accents, as in "NUÑEZ" and "Echéance".
  if (plain !== word)
    return [plain, withoutAccents(word, LATIN_ACUTES), plain.slice(0, 1) + word.normalize().slice(1), portuguese]
  const forms = [word, word.replace(/e/i, 'é'), word.replace(/n(?=ez$)/i, 'ñ'), word.replace(/dj/gi, 'đ')]
  const ligatures = [word.replace(/oe/gi, 'œ'), word.replace(/œ/gi, 'oe')]
  const maori = MAORI_WORD.test(word) ? withOneAccent([word], LONG_VOWELS) : []
  const commonSpellings = [...greekSpellings(word), ...forms, portuguese, ...ligatures, ...maori]
  return [...commonSpellings, ...withOneAccent(forms), ...czechSpellings(word)]
}

/** Returns a word with two accents, as in "Jiří" and "Tomáš", and with another one at the end, as in "Dvořáková". */
function czechSpellings(word: string): string[] {
  const forms = [word, word.replace(/a$/i, 'á').replace(/y$/i, 'ý')]
  return withOneAccent(withOneAccent(forms, CZECH_LETTERS), CZECH_LETTERS)
}

/** Returns the words with one more accent. Those with the most common accent of a letter come first. */
function withOneAccent(words: string[], accentedLetters = ACCENTED_LETTERS): string[] {
  const spellings = words.flatMap((word) =>
    [...word].flatMap((letter, index) =>
      [...(accentedLetters[letter.toLowerCase()] ?? '')].map((accented, rank) => ({
        rank,
        spelling: word.slice(0, index) + accented + word.slice(index + 1),
      })),
    ),
  )
  return spellings.sort((a, b) => a.rank - b.rank).map(({ spelling }) => spelling)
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
