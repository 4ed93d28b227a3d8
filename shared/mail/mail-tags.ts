import { trueKeys } from '../lib/json.ts'

/** Reserves a revision of a draft for the one attempt to send it. The sent message keeps it. */
export const SEND_PENDING = 'tavro-send-pending'
/** The revision's scheduled send was canceled, and it is never submitted again. */
export const SEND_CANCELED = 'tavro-send-canceled'

/** Keywords with a meaning of their own, which are never tags. */
const SYSTEM_KEYWORDS = new Set([
  '$seen',
  '$flagged',
  '$draft',
  '$answered',
  '$forwarded',
  '$junk',
  '$notjunk',
  '$phishing',
  '$notphishing',
  '$mdnsent',
  '$important',
  '$hasattachment',
  '$hasnoattachment',
  SEND_PENDING,
  SEND_CANCELED,
])

/** What other mail programs note for themselves on the messages that they have seen. Stored lists may name them as tags. */
const MARKS = new Set([
  'junk',
  'nonjunk',
  'notjunk',
  'junkrecorded',
  '$spam',
  '$ham',
  '$mailflagbit0',
  '$mailflagbit1',
  '$mailflagbit2',
  'forwarded',
  'redirected',
  'receipt-handled',
  '$replied',
  '$sent',
  '$submitpending',
  '$submitted',
  '$attachment',
  '$invitation',
  '$has_cal',
  '$signed',
  '$encrypted',
  '$watched',
  '$ignored',
])

const PRINTABLE = /^[!-~]{1,255}$/
/** What an IMAP atom cannot hold, and capitals: mail servers report keywords in lower case. */
const FORBIDDEN = /[A-Z(){\]%*"\\]/

/** Whether a mail keyword may be used as a tag. */
export function validTagKeyword(value: unknown): value is string {
  return typeof value === 'string' && PRINTABLE.test(value) && !FORBIDDEN.test(value) && !SYSTEM_KEYWORDS.has(value)
}

export function isMark(keyword: string): boolean {
  return MARKS.has(keyword)
}

/** The tags among a message's keywords. */
export function messageTagKeywords(keywords?: Record<string, unknown>): string[] {
  return trueKeys(keywords).filter((keyword) => validTagKeyword(keyword) && !isMark(keyword))
}
