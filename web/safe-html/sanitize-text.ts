import { visibleLine } from '../../shared/lib/plain-text.ts'

const MAX_LINE_LENGTH = 1000

/**
 * Removes what would block the browser. A letter with thousands of accents takes minutes to render, and no language
 * uses more than a few. In scripts without spaces, browsers look up each word to find line breaks, so long runs get
 * invisible ones. Apple Mail marks the place of each attachment with a character that Macs show as a box with "OBJ".
 */
export function sanitizeText(text: string): string {
  return text
    .replaceAll('\ufffc', '')
    .replace(/(\p{M}{20})\p{M}+/gu, '$1')
    .replace(/[\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}]{1000,1040}?(?!\p{M})/gu, '$&\u200b')
}

/**
 * For names, addresses and subjects. Truncates long texts, and removes characters that would make the text look like
 * another one.
 */
export function sanitizeLine(text: string): string {
  return visibleLine(sanitizeText(text.slice(0, MAX_LINE_LENGTH).toWellFormed()))
}
