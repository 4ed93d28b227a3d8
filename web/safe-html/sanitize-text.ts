import { visibleLine } from '../../shared/lib/plain-text.ts'

const LONGEST_LINE = 1000

/**
 * What would keep a browser busy is made harmless. A letter under thousands of accents takes minutes, and no script puts
 * more than a few on one. Where words stand without spaces, each is looked up to find the end of a line: a long row of
 * them gets invisible breaks.
 */
export function sanitizeText(text: string): string {
  return text
    .replace(/(\p{M}{20})\p{M}+/gu, '$1')
    .replace(/[\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}]{1000,1040}?(?!\p{M})/gu, '$&\u200b')
}

/** A name, an address or a subject: nobody reads more of it, and turned around it would read like another one. */
export function sanitizeLine(text: string): string {
  return visibleLine(sanitizeText(text.slice(0, LONGEST_LINE).toWellFormed()))
}
