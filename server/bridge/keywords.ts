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

/** The keywords that a message's flags stand for. What belongs to the server itself is none. */
export function keywordsFromFlags(flags: Iterable<string>): Record<string, true> {
  const keywords = Array.from(flags, (flag) => {
    const lower = flag.toLowerCase()
    return lower.startsWith('\\') ? SYSTEM_KEYWORDS[lower] : ATOM.test(lower) ? lower : undefined
  })
  return Object.fromEntries(keywords.flatMap((keyword) => (keyword ? [[keyword, true as const]] : [])))
}

/** The flag that stores a keyword; nothing for one that IMAP cannot write. */
export function flagFromKeyword(keyword: string): string | undefined {
  if (!ATOM.test(keyword) || keyword !== keyword.toLowerCase()) return undefined
  return Object.hasOwn(FLAGS, keyword) ? FLAGS[keyword] : keyword
}

/** Whether a folder keeps a keyword. A server that names no permanent flags keeps all. */
export function canStore(keyword: string, permanentFlags: ReadonlySet<string> | undefined): boolean {
  const flag = flagFromKeyword(keyword)
  if (!flag || !permanentFlags) return flag !== undefined
  const permanent = Array.from(permanentFlags, (each) => each.toLowerCase())
  return permanent.includes(flag.toLowerCase()) || (!flag.startsWith('\\') && permanent.includes('\\*'))
}
