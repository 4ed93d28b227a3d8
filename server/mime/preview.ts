import { byteLength, truncateToBytes } from '../../shared/lib/plain-text.ts'

const MAX_PREVIEW_LENGTH = 256
const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ' }

/** Converts HTML to text for previews. Markup and invisible elements become spaces. */
export function htmlToText(html: string): string {
  return html
    .replace(/<(script|style|head|title)(?=[\s/>])[\s\S]*?(?:<\/\1>|$)/gi, ' ')
    .replace(/<!--[\s\S]*?(?:-->|$)/g, ' ')
    .replace(/<[^>]*(?:>|$)/g, ' ')
    .replace(/&(?:#x([0-9a-f]{1,6})|#(\d{1,7})|([a-z]{2,8}));/gi, (whole, hex, decimal, name) => {
      if (name) return ENTITIES[name.toLowerCase()] ?? whole
      const point = hex ? Number.parseInt(hex, 16) : Number(decimal)
      return point > 0 && point <= 0x10ffff ? String.fromCodePoint(point) : ' '
    })
}

/** Returns the beginning of a text for message lists. */
export function previewText(text: string, type: string): string {
  const words = (type === 'text/html' ? htmlToText(text) : text)
    .replace(/[[\p{Cc}--[\u0080-\u009f]]\u200b-\u200f\ufeff\s]+/gv, ' ')
    .trim()
  return Array.from(words.slice(0, 2 * MAX_PREVIEW_LENGTH))
    .slice(0, MAX_PREVIEW_LENGTH)
    .join('')
}

/**
 * Returns a text with LF line breaks, as in JMAP. It is truncated to a number of bytes, or not at all if that is 0,
 * without splitting a character.
 */
export function boundedValue(text: string, limit: number): { value: string; isTruncated: boolean } {
  const value = text.replaceAll('\r\n', '\n')
  if (limit === 0 || byteLength(value) <= limit) return { value, isTruncated: false }
  return { value: truncateToBytes(value, limit), isTruncated: true }
}
