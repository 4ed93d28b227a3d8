const SYSTEM_KEYWORDS: Record<string, string> = {
  '\\seen': '$seen',
  '\\flagged': '$flagged',
  '\\answered': '$answered',
  '\\draft': '$draft',
}
/** As other programs write them; some servers tell letters apart by their case. */
const FLAGS: Record<string, string> = {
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
/** Dovecot, which many providers run, refuses flags that are longer. */
const LONGEST_FLAG = 50
/** The keyword of a tag that somebody made, which ends in a UUID, and the flag for one that is too long. */
const OWN_TAG = /^tavro-([\w-]+)-([\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})$/
const SHORTENED_TAG = /^([\w-]+)~([\da-z]{25})$/

/** The keywords that a message's flags stand for. What belongs to the server itself is none. */
export function keywordsFromFlags(flags: Iterable<string>): Record<string, true> {
  const keywords = Array.from(flags, (flag) => {
    const lower = flag.toLowerCase()
    return lower.startsWith('\\') ? SYSTEM_KEYWORDS[lower] : ATOM.test(lower) ? lengthened(lower) : undefined
  })
  return Object.fromEntries(keywords.flatMap((keyword) => (keyword ? [[keyword, true as const]] : [])))
}

/** The flag that stores a keyword; nothing for one that IMAP cannot write. */
export function flagFromKeyword(keyword: string): string | undefined {
  if (!ATOM.test(keyword) || keyword !== keyword.toLowerCase()) return undefined
  return Object.hasOwn(FLAGS, keyword) ? FLAGS[keyword] : shortened(keyword)
}

/** All flags that may store a keyword: where longer ones are taken, mail may have the whole one since earlier. */
export function flagsFromKeyword(keyword: string): string[] {
  const flag = flagFromKeyword(keyword)
  if (flag === undefined) return []
  return shortened(keyword) === keyword ? [flag] : [flag, keyword]
}

function shortened(keyword: string): string {
  const [, name, uuid] = OWN_TAG.exec(keyword) ?? []
  if (!uuid || keyword.length <= LONGEST_FLAG) return keyword
  const number = BigInt(`0x${uuid.replaceAll('-', '')}`)
  return `${name}~${number.toString(36).padStart(25, '0')}`
}

function lengthened(flag: string): string {
  const [, name, digits = ''] = SHORTENED_TAG.exec(flag) ?? []
  if (!name) return flag
  const number = Array.from(digits).reduce((sum, digit) => sum * 36n + BigInt(Number.parseInt(digit, 36)), 0n)
  const uuid = number.toString(16).padStart(32, '0')
  return `tavro-${name}-${uuid.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')}`
}

/** Whether a folder keeps a keyword. A server that names no permanent flags keeps all. */
export function canStore(keyword: string, permanentFlags: ReadonlySet<string> | undefined): boolean {
  const flag = flagFromKeyword(keyword)
  if (!flag || !permanentFlags) return flag !== undefined
  const permanent = Array.from(permanentFlags, (each) => each.toLowerCase())
  return permanent.includes(flag.toLowerCase()) || (!flag.startsWith('\\') && permanent.includes('\\*'))
}
