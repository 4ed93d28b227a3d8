/*
 * Reduces a parsed message to one line of at most 256 characters. The first plain or HTML part
 * supplies the text, with `textBody` searched before `htmlBody`. Tags become spaces, so whitespace
 * is collapsed only after they are gone.
 */
import { contentText, type ParsedMessage } from './parse.ts'

const longest = 256
/** Characters of the body that are looked at. */
const beginning = 65_536
const entities: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ' }

/** The words that a message begins with. */
export function previewOf({ textBody, htmlBody }: ParsedMessage): string {
  const part = [...textBody, ...htmlBody].find(({ type }) => type === 'text/plain' || type === 'text/html')
  if (!part) return ''
  const text = contentText(part).text.slice(0, beginning)
  const words = (part.type === 'text/html' ? htmlToText(text) : text).replace(/\s+/g, ' ').trim()
  // A text of 300 characters is cut to 253, loses trailing spaces and gains three dots, so the
  // result stays within 256.
  return words.length > longest ? `${words.slice(0, longest - 3).trimEnd()}...` : words
}

export function htmlToText(html: string): string {
  return html
    .replace(/<(script|style|head|title)\b[\s\S]*?<\/\1\s*>|<!--[\s\S]*?-->/gi, ' ')
    .replace(/<[^<>]*>/g, ' ')
    .replace(/&(?:#(\d+)|#x([0-9a-f]+)|([a-z]+));/gi, (whole, decimal, hex, name) => {
      if (name) return entities[name.toLowerCase()] ?? whole
      const point = decimal ? Number(decimal) : Number.parseInt(hex, 16)
      return point <= 0x10ffff ? String.fromCodePoint(point) : whole
    })
}
