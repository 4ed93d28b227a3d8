/*
 * Derives a short plain-text preview from a parsed message. The first plain or HTML part is read,
 * cut to the scan limit, converted if it is HTML, and shortened last, so markup doesn't use up the
 * preview's length.
 */
import { type ParsedMessage, readText } from './parsed-message.ts'

const MAX_PREVIEW_LENGTH = 256
/** The number of characters of the body that are considered. */
const MAX_SCANNED_LENGTH = 65_536
const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ' }

/** Returns the beginning of a message, with its line breaks and spaces. */
export function previewOf({ textBody, htmlBody }: ParsedMessage): string {
  const part = [...textBody, ...htmlBody].find(({ type }) => type === 'text/plain' || type === 'text/html')
  if (!part) return ''
  const text = readText(part).text.slice(0, MAX_SCANNED_LENGTH)
  const plainText = part.type === 'text/html' ? htmlToText(text) : text
  // The dots count towards the limit: 300 characters become 253 plus three dots, so 256.
  return plainText.length > MAX_PREVIEW_LENGTH ? `${plainText.slice(0, MAX_PREVIEW_LENGTH - 3)}...` : plainText
}

export function htmlToText(html: string): string {
  // Source whitespace collapses before tags become line breaks, or those would be lost. Entities
  // are decoded last, so `&lt;b&gt;` stays visible as `<b>`.
  return html
    .replace(/<(script|style|head|title)\b[\s\S]*?<\/\1\s*>|<!--[\s\S]*?-->/gi, ' ')
    .replace(/\s+/g, ' ')
    .replace(/<br\b[^<>]*>|<\/(?:p|div|li|tr|h\d)\s*>/gi, '\n')
    .replace(/<[^<>]*>/g, ' ')
    .replace(/ +/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .trimStart()
    .replace(/&(?:#(\d+)|#x([0-9a-f]+)|([a-z]+));/gi, (whole, decimal, hex, name) => {
      if (name) return ENTITIES[name.toLowerCase()] ?? whole
      const point = decimal ? Number(decimal) : Number.parseInt(hex, 16)
      return point <= 0x10ffff ? String.fromCodePoint(point) : whole
    })
}
