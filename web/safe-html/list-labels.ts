const ROMAN = Object.entries({
  m: 1000,
  cm: 900,
  d: 500,
  cd: 400,
  c: 100,
  xc: 90,
  l: 50,
  xl: 40,
  x: 10,
  ix: 9,
  v: 5,
  iv: 4,
  i: 1,
})
/** Browsers also show larger numbers with digits. */
const MAX_ROMAN = 3999

/**
 * Returns the number of a list item as browsers show it, such as "3", "c" or "IV". `type` is that of the `ol` element.
 */
export function listLabel(number: number, type: string | null): string {
  if (type === 'A' || type === 'I') return listLabel(number, type.toLowerCase()).toUpperCase()
  if (type === 'a' && number > 0) return letters(number)
  if (type === 'i' && number > 0 && number <= MAX_ROMAN) return roman(number)
  return String(number)
}

function letters(number: number): string {
  const last = String.fromCharCode(97 + ((number - 1) % 26))
  return number > 26 ? letters(Math.floor((number - 1) / 26)) + last : last
}

function roman(number: number): string {
  const [digits, value] = ROMAN.find(([, value]) => value <= number) ?? ['', 0]
  return value ? digits + roman(number - value) : ''
}
