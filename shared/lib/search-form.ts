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
const SPECIAL_LETTERS = new RegExp(`[${Object.keys(TYPED_FORMS).join('')}]`, 'g')

/** Returns the text as it is compared in searches: without case and accents, and with simple letters. */
export function toSearchForm(text: string): string {
  const simpleText = text.normalize('NFKD').replace(/\p{M}/gu, '').toLocaleLowerCase('en')
  return simpleText.replace(SPECIAL_LETTERS, (letter) => TYPED_FORMS[letter]!)
}
