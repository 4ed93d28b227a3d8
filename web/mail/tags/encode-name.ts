import { fromBase36 } from '../../../shared/lib/from-base36.ts'

/** These take little space in all names. */
const COMMON_CHARACTERS = '0123456789 '
const ENCODED_NAME = /^_([\da-z]+)_([\da-z]+)_([\da-z]+)$/
const MAX_CODE_POINT = 0x10ffff

/**
 * Encodes a name in Greek, Japanese or another script for a keyword, which can only contain ASCII characters. The
 * letters are the digits of a number whose base is the size of the alphabet. The end of a long name is left out.
 */
export function encodeName(name: string, maxLength: number): string {
  const simpleName = name.normalize('NFKC').toLowerCase()
  const characters = Array.from(simpleName.replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ').trim())
  const codes = characters.filter((each) => !COMMON_CHARACTERS.includes(each)).map((each) => each.codePointAt(0)!)
  const first = Math.min(...codes)
  const base = COMMON_CHARACTERS.length + Math.max(...codes) - first + 1
  const digitOf = (character: string) => {
    const index = COMMON_CHARACTERS.indexOf(character)
    return index < 0 ? COMMON_CHARACTERS.length + character.codePointAt(0)! - first : index
  }
  for (let length = characters.length; ; length--) {
    // Begins with 1, so that a zero at the beginning of the name isn't lost.
    const number = characters
      .slice(0, length)
      .reduce((sum, character) => sum * BigInt(base) + BigInt(digitOf(character)), 1n)
    const encoded = `_${[first, base, number].map((each) => each.toString(36)).join('_')}`
    if (encoded.length <= maxLength) return encoded
  }
}

/** Returns undefined if the text isn't an encoded name. */
export function decodeName(encoded: string): string | undefined {
  const [first, base, number] = (ENCODED_NAME.exec(encoded) ?? []).slice(1).map(fromBase36)
  if (first === undefined || !base || !number || base < 2n || first + base > MAX_CODE_POINT) return undefined
  let name = ''
  for (let rest = number; rest > 1n; rest /= base) {
    const digit = Number(rest % base)
    const character = COMMON_CHARACTERS[digit] ?? String.fromCodePoint(Number(first) + digit - COMMON_CHARACTERS.length)
    name = character + name
  }
  return name
}
