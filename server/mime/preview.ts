import { byteLength, truncateToBytes } from '../../shared/lib/plain-text.ts'

const LONGEST_PREVIEW = 256
const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ' }

/** What HTML says, for previews: markup and what is not shown become spaces. */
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

/** The beginning of a text as a list shows it. */
export function previewText(text: string, type: string): string {
  const words = (type === 'text/html' ? htmlToText(text) : text)
    .replace(/[[\p{Cc}--[\u0080-\u009f]]\u200b-\u200f\ufeff\s]+/gv, ' ')
    .trim()
  return Array.from(words.slice(0, 2 * LONGEST_PREVIEW))
    .slice(0, LONGEST_PREVIEW)
    .join('')
}

/** A text with the line ends of JMAP, cut to a number of bytes (0 for all) without cutting a character. */
export function boundedValue(text: string, limit: number): { value: string; isTruncated: boolean } {
  const value = text.replaceAll('\r\n', '\n')
  if (limit === 0 || byteLength(value) <= limit) return { value, isTruncated: false }
  return { value: truncateToBytes(value, limit), isTruncated: true }
}
