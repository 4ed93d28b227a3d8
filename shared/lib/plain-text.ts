/** Whether a text has any of ASCII's control characters, tabs and line breaks among them. */
export function hasControls(text: string): boolean {
  return /[\p{Cc}--[\u0080-\u009f]]/v.test(text)
}

export function byteLength(text: string): number {
  return new TextEncoder().encode(text).length
}

/** The beginning of a text that has no more bytes; no letter is cut apart. */
export function cutToBytes(text: string, most: number): string {
  return text.slice(0, new TextEncoder().encodeInto(text, new Uint8Array(most)).read)
}

/** Whether a value is text of at most so many bytes, without control characters but tabs and line breaks. */
export function plainText(value: unknown, bytes: number): value is string {
  return typeof value === 'string' && byteLength(value) <= bytes && !hasControls(value.replace(/[\t\n\r]/g, ''))
}

/** The same, without line breaks. */
export function plainLine(value: unknown, bytes: number): value is string {
  return plainText(value, bytes) && !/[\r\n]/.test(value)
}

/** The text without the signs that turn the reading direction: with one, a program reads like a picture. */
export function readOneWay(text: string): string {
  return text.replace(/[\u202a-\u202e\u2066-\u2069]/g, '_')
}

/** The text in one line, without what nobody sees or what turns the reading direction. */
export function visibleLine(text: string): string {
  return text.replace(/[\p{Cc}\u202a-\u202e\u2066-\u2069]/gu, ' ')
}
