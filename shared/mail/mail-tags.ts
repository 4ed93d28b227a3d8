import { trueKeys } from '../lib/json.ts'

/** Set on a draft before it is sent, so that it can't be sent twice. The sent message keeps the keyword. */
export const SEND_PENDING = 'tavro-send-pending'
/** Scheduled sending of this revision was canceled, so it is never sent. */
export const SEND_CANCELED = 'tavro-send-canceled'

/** Keywords with a special meaning, which can't be tags. */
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

/**
 * Keywords that other mail programs set for their own purposes. They aren't shown as tags, but may be in stored tag
 * lists.
 */
const PROGRAM_KEYWORDS = new Set([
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
  '$deleted',
  // Fastmail
  '$x-me-annot-2',
  '$ismailinglist',
  '$isnotification',
  '$istrusted',
  '$maskedemail',
  '$canunsubscribe',
  '$unsubscribed',
  '$hastd',
  '$sievefailed',
  '$new',
  '$notify',
  '$followed',
  '$muted',
  '$memo',
  '$hasmemo',
  '$autosent',
  '$imported',
])

const PRINTABLE = /^[!-~]{1,255}$/
/**
 * Characters that IMAP doesn't allow in keywords, and capital letters, since mail servers return keywords in lower
 * case.
 */
const FORBIDDEN = /[A-Z(){\]%*"\\]/

/** Whether a keyword can be used as a tag. */
export function validTagKeyword(value: unknown): value is string {
  return typeof value === 'string' && PRINTABLE.test(value) && !FORBIDDEN.test(value) && !SYSTEM_KEYWORDS.has(value)
}

export function isProgramKeyword(keyword: string): boolean {
  return PROGRAM_KEYWORDS.has(keyword)
}

/** Returns the keywords of a message that are tags. */
export function messageTagKeywords(keywords?: Record<string, unknown>): string[] {
  return trueKeys(keywords).filter((keyword) => validTagKeyword(keyword) && !isProgramKeyword(keyword))
}
