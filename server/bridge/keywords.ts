import { fromBase36 } from '../../shared/lib/from-base36.ts'

const SYSTEM_KEYWORDS: Record<string, string> = {
  '\\seen': '$seen',
  '\\flagged': '$flagged',
  '\\answered': '$answered',
  '\\draft': '$draft',
}
/** In the spelling of other programs, as some servers distinguish upper and lower case. */
const FLAG_SPELLINGS: Record<string, string> = {
  $seen: '\\Seen',
  $flagged: '\\Flagged',
  $answered: '\\Answered',
  $draft: '\\Draft',
  $forwarded: '$Forwarded',
  $junk: '$Junk',
  $notjunk: '$NotJunk',
  $mdnsent: '$MDNSent',
  $phishing: '$Phishing',
}
const ATOM = /^[!#$&'+-Z[^-z|}~]{1,255}$/
/** Dovecot, which many providers use, rejects longer flags. */
const MAX_FLAG_LENGTH = 50
/** The keyword of a user's tag ends in a UUID. If it is too long, the flag contains the UUID in base 36. */
const TAG_KEYWORD = /^tavro-([\w-]+)-([\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})$/
const SHORTENED_TAG = /^([\w-]+)[.~]([\da-z]{25})$/

/** Returns the keywords for the flags of a message. Flags of the server itself are left out. */
export function keywordsFromFlags(flags: Iterable<string>): Record<string, true> {
  const keywords = Array.from(flags, (flag) => {
    const lower = flag.toLowerCase()
    return lower.startsWith('\\') ? SYSTEM_KEYWORDS[lower] : ATOM.test(lower) ? expandTag(lower) : undefined
  })
  return Object.fromEntries(keywords.flatMap((keyword) => (keyword ? [[keyword, true as const]] : [])))
}

/** Returns the flag that stores a keyword, or undefined if IMAP can't express it. */
export function flagFromKeyword(keyword: string): string | undefined {
  if (!ATOM.test(keyword) || keyword !== keyword.toLowerCase()) return undefined
  return Object.hasOwn(FLAG_SPELLINGS, keyword) ? FLAG_SPELLINGS[keyword] : shortenTag(keyword)
}

/**
 * Returns all flags that may store a keyword. Older messages may have a "~", which Courier rejects, or the long form if
 * the server accepted it.
 */
export function flagsFromKeyword(keyword: string): string[] {
  const flag = flagFromKeyword(keyword)
  if (flag === undefined) return []
  return shortenTag(keyword) === keyword ? [flag] : [flag, shortenTag(keyword, '~'), keyword]
}

function shortenTag(keyword: string, separator = '.'): string {
  const [, name, uuid] = TAG_KEYWORD.exec(keyword) ?? []
  if (!uuid || keyword.length <= MAX_FLAG_LENGTH) return keyword
  const number = BigInt(`0x${uuid.replaceAll('-', '')}`)
  return `${name}${separator}${number.toString(36).padStart(25, '0')}`
}

function expandTag(flag: string): string {
  const [, name, digits = ''] = SHORTENED_TAG.exec(flag) ?? []
  if (!name) return flag
  const uuid = fromBase36(digits).toString(16).padStart(32, '0')
  return `tavro-${name}-${uuid.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')}`
}

/** Whether a folder can store a keyword. If the server reports no permanent flags, it stores all. */
export function canStore(keyword: string, permanentFlags: ReadonlySet<string> | undefined): boolean {
  const flag = flagFromKeyword(keyword)
  if (!flag || !permanentFlags) return flag !== undefined
  const permanent = Array.from(permanentFlags, (each) => each.toLowerCase())
  return permanent.includes(flag.toLowerCase()) || (!flag.startsWith('\\') && permanent.includes('\\*'))
}
