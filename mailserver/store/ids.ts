const DIGITS = 'abcdefghijklmnopqrstuvwxyz792013'

/** Encodes a number as an id, like Stalwart. The first one is "a". */
export function encodeId(value: number): string {
  let text = ''
  let rest = value
  do {
    text = DIGITS[rest % 32] + text
    rest = Math.floor(rest / 32)
  } while (rest > 0)
  return text
}

/** Decodes an id. Returns undefined for texts that aren't ids. */
export function decodeId(text: string): number | undefined {
  let value = 0
  for (const character of text) {
    const digit = DIGITS.indexOf(character)
    if (digit < 0) return undefined
    value = value * 32 + digit
  }
  return text !== '' && Number.isSafeInteger(value) ? value : undefined
}
