import { trueKeys } from '../../../shared/lib/json.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'

const MOST_NOTED = 1000

/** Keywords with capitals that were read, by their small letters. */
const noted = perSignIn(() => new ExpiringCache<Set<string>>({ maxSize: MOST_NOTED }))

/** Small letters are the one form of keywords (RFC 8621, section 4.1.1); some mail servers tell them as they were written. */
export function plainKeywords(keywords: unknown): Record<string, boolean> {
  return Object.fromEntries(trueKeys(keywords).map((keyword) => [keyword.toLowerCase(), true]))
}

export function withPlainKeywords<Email extends { keywords: Record<string, boolean> }>(
  { session }: JmapConnection,
  email: Email,
): Email {
  for (const written of trueKeys(email.keywords)) {
    const keyword = written.toLowerCase()
    if (keyword !== written) noted(session).set(keyword, new Set(noted(session).get(keyword)).add(written))
  }
  return { ...email, keywords: plainKeywords(email.keywords) }
}

/** The ways in which a keyword may be written at a mail server that takes them for different ones. */
export function spellingsOf({ server, session }: JmapConnection, keyword: string): string[] {
  if (server.kind === 'imap') return [keyword]
  const capitalized = keyword.replace(/[a-z]/, (letter) => letter.toUpperCase())
  return [...new Set([keyword, capitalized, keyword.toUpperCase(), ...(noted(session).get(keyword) ?? [])])]
}
