/** Whether a text contains ASCII control characters, which include tabs and line breaks. */
export function hasControlCharacters(text: string): boolean {
  return /[\p{Cc}--[\u0080-\u009f]]/v.test(text)
}

export function byteLength(text: string): number {
  return new TextEncoder().encode(text).length
}

/** Shortens a text to a number of bytes in UTF-8, without splitting a character. */
export function truncateToBytes(text: string, maxBytes: number): string {
  return text.slice(0, new TextEncoder().encodeInto(text, new Uint8Array(maxBytes)).read)
}

/** Whether a value is a string without control characters other than tabs and line breaks. */
export function isPlainText(value: unknown, maxBytes: number): value is string {
  return (
    typeof value === 'string' && byteLength(value) <= maxBytes && !hasControlCharacters(value.replace(/[\t\n\r]/g, ''))
  )
}

/** Like `isPlainText`, but without line breaks. */
export function isPlainTextLine(value: unknown, maxBytes: number): value is string {
  return isPlainText(value, maxBytes) && !/[\r\n]/.test(value)
}

/**
 * Replaces the Unicode characters that change the direction of text. With them, the name of a program could look like
 * that of a picture.
 */
export function replaceBidiControls(text: string): string {
  return text.replace(/[\u202a-\u202e\u2066-\u2069]/g, '_')
}

/** Replaces control characters, line breaks included, and those that change the direction of text with spaces. */
export function visibleLine(text: string): string {
  return text.replace(/[\p{Cc}\u202a-\u202e\u2066-\u2069]/gu, ' ')
}
