import { trueKeys } from '../../../shared/lib/json.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'

const MAX_KEYWORDS = 1000

/** By keyword in lower case, the spellings with capital letters that were found in messages. */
const knownSpellings = perSignIn(() => new ExpiringCache<Set<string>>({ maxSize: MAX_KEYWORDS }))

/**
 * In JMAP, keywords are in lower case (RFC 8621, section 4.1.1), but some mail servers return them as they were
 * written.
 */
export function normalizeKeywords(keywords: unknown): Record<string, boolean> {
  return Object.fromEntries(trueKeys(keywords).map((keyword) => [keyword.toLowerCase(), true]))
}

export function withNormalizedKeywords<Email extends { keywords: Record<string, boolean> }>(
  { session }: JmapConnection,
  email: Email,
): Email {
  for (const spelling of trueKeys(email.keywords)) {
    const keyword = spelling.toLowerCase()
    if (keyword !== spelling)
      knownSpellings(session).set(keyword, new Set(knownSpellings(session).get(keyword)).add(spelling))
  }
  return { ...email, keywords: normalizeKeywords(email.keywords) }
}

/** Returns the spellings to search for, since some mail servers treat them as different keywords. */
export function spellingsOf({ server, session }: JmapConnection, keyword: string): string[] {
  if (server.kind === 'imap') return [keyword]
  const capitalized = keyword.replace(/[a-z]/, (letter) => letter.toUpperCase())
  return [...new Set([keyword, capitalized, keyword.toUpperCase(), ...(knownSpellings(session).get(keyword) ?? [])])]
}
