/** How people type letters that aren't on their keyboard, and the apostrophe that phones insert. */
const TYPED_FORMS: Record<string, string> = {
  ß: 'ss',
  æ: 'ae',
  œ: 'oe',
  þ: 'th',
  ø: 'o',
  ł: 'l',
  đ: 'd',
  ð: 'd',
  ı: 'i',
  '’': "'",
}
/**
 * Accents, and the vowels of Hebrew and Arabic. In other scripts, such as Japanese and Hindi, marks change the letter.
 */
const OPTIONAL_MARKS = /[\u0300-\u036f]|(?=[\p{scx=Hebr}\p{scx=Arab}])\p{M}/gu
const SPECIAL_LETTERS = new RegExp(`[${Object.keys(TYPED_FORMS).join('')}]`, 'g')

/** Returns the text as it is compared in searches: without case and accents, and with simple letters. */
export function toSearchForm(text: string): string {
  const simpleText = text.normalize('NFKD').replace(OPTIONAL_MARKS, '').toLocaleLowerCase('en')
  return simpleText.replace(SPECIAL_LETTERS, (letter) => TYPED_FORMS[letter]!)
}

/** Returns a search in that form, without the punctuation at its end, as in a dictated "Amy Ross.". */
export function toSearchText(search: string): string {
  return toSearchForm(search.trim()).replace(/[.,]+$/, '')
}

/**
 * Returns the words of a search in that form, without the punctuation after them, as in "Ross, Amy" or a dictated
 * "Amy Ross.".
 */
export function toSearchWords(search: string): string[] {
  return toSearchForm(search)
    .split(/[.,]*(?:\s+|$)/)
    .filter(Boolean)
}
