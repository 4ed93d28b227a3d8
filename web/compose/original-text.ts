import { truncateToBytes } from '../../shared/lib/plain-text.ts'
import type { MailMessage } from '../api/message.ts'
import { CROSSED_OUT } from '../safe-html/crossed-out-text.ts'
import { collapseBlankLines } from '../safe-html/html-text.ts'
import { htmlToPlainText } from '../safe-html/message-text.ts'
import { sanitizeText } from '../safe-html/sanitize-text.ts'
import { isRightToLeft } from '../safe-html/text-direction.ts'
import { joined } from './reply-addresses.ts'

const MAX_QUOTE_LENGTH = 40_000
/**
 * More than in a reply, since the recipients don't have the original. Leaves room in the draft, which can have 256 KB,
 * for formatting and for what the user writes.
 */
const MAX_FORWARDED_BYTES = 120_000

const SHORTENED = '[Original message shortened. Open the original for the full text.]'
const FILES_MISSING = '[Original attachments could not be loaded.]'

/**
 * Marks both ends of a Hebrew or Arabic date or time. In English text, its day would be separated from the month, and the
 * name that follows would change places with it.
 */
function inEnglishText(date: string): string {
  return isRightToLeft(date) ? `\u200f${date}\u200e` : date
}

/** Quotes the text of a message in a reply to it. */
export function quotation({ from, email, day, time }: MailMessage, text: string): string {
  return `On ${inEnglishText(day)} at ${inEnglishText(time)}, ${from} <${email}> wrote:\n> ${text.replaceAll('\n', '\n> ')}`
}

/** Tells the recipient of a forwarded message who wrote the original, and when. */
export function forwardedHeader({ from, email, day, time, subject, addresses }: MailMessage): string {
  const lines = [
    '---------- Forwarded message ----------',
    `From: ${from} <${email}>`,
    `Date: ${inEnglishText(`${day} ${time}`)}`,
    `Subject: ${subject}`,
    `To: ${joined(addresses.to)}`,
  ]
  if (addresses.cc.length) lines.push(`Cc: ${joined(addresses.cc)}`)
  return lines.join('\n')
}

/** Returns the text of the message that is answered or forwarded, and whether it had to be shortened. */
export function originalText(message: MailMessage, forward: boolean): { text: string; shortened: boolean } {
  const body = bodyText(message)
  const original = forward && isMissingFiles(message) ? `${body}\n${FILES_MISSING}` : body
  const quote = forward ? truncateToBytes(original, MAX_FORWARDED_BYTES) : truncate(original, MAX_QUOTE_LENGTH)
  const shortened = message.truncated || quote.length < original.length
  const text = quote.trim()
  return { text: shortened ? `${text}\n${SHORTENED}` : text, shortened }
}

/** Matches cells that extend into the next row. */
const MERGED_CELL = /\srowspan\s*=\s*["']?(?![01]\b)\d/i
/** Matches an empty cell between others. There is none next to the logo of a signature, which is also a merged cell. */
const GAP = /\S\t\t/

/**
 * Returns the plain text, or the text of the HTML part if the plain one has different words: some programs leave it
 * empty, or only write there that the message needs an HTML viewer. Most don't mark there what is crossed out, and leave
 * no gap where a merged cell continues, so that the next cells are in the wrong column.
 */
function bodyText({ body, html }: MailMessage): string {
  const text = body.join('\n\n')
  // Where people press Enter twice in a formatted message, its plain text has three empty lines. Outlook writes a space
  // into the second one.
  const plain = html ? collapseBlankLines(text.replace(/^[^\S\n]+$/gm, '')) : text
  const formatted = html ? sanitizeText(htmlToPlainText(html)) : ''
  if (formatted.includes(CROSSED_OUT) && !plain.includes(CROSSED_OUT)) return formatted
  const [plainWords, htmlWords] = [wordsOf(plain), wordsOf(formatted)]
  const commonWords = plainWords.intersection(htmlWords).size
  if (html && MERGED_CELL.test(html) && GAP.test(formatted) && commonWords > plainWords.size / 2) return formatted
  const differs = commonWords < htmlWords.size / 2
  // If the HTML part shows its text as an image, only the plain text has it.
  return differs && (htmlWords.size > plainWords.size || /\bHTML\b/i.test(plain)) ? formatted : plain
}

/**
 * The different words of a text, without URLs. Chinese and other scripts don't separate words with spaces, so each
 * character counts.
 */
function wordsOf(text: string): Set<string> {
  return new Set(text.replace(/https?:\S+/g, '').match(/\p{Lo}|[^\s\p{P}\p{S}\p{Lo}]+/gu))
}

export function isMissingFiles({ hasAttachment, files, forwardAttachments }: MailMessage): boolean {
  return (hasAttachment || files.length > 0) && forwardAttachments.length === 0
}

/** Truncates the text without leaving half a surrogate pair, which can't be sent. */
export function truncate(text: string, length: number): string {
  return text.length > length ? text.slice(0, length).replace(/\p{Surrogate}$/u, '') : text
}
