/*
 * Derives the data that ties a message to its conversation from the raw source: a base subject and
 * the distinct message ids in its headers.
 */
import { asMessageIds, asText, last } from '../../server/mime/headers.ts'
import { messageHeaders } from '../../server/mime/parse.ts'
import type { Threading } from '../seed.ts'

export function threadingOf(source: Buffer): Threading {
  const headers = messageHeaders(source)
  const ids = ['Message-ID', 'In-Reply-To', 'References'].flatMap((name) => asMessageIds(last(headers, name) ?? ''))
  return {
    subject: baseSubject(asText(last(headers, 'Subject') ?? '')),
    messageIds: [...new Set(ids.filter((id) => id !== null))],
  }
}

/** Removes the prefixes and suffixes of replies and forwarded messages. */
export function baseSubject(subject: string): string {
  // Each call strips at most one prefix, so the function repeats until nothing changes: "Re: Fwd:
  // Hi" becomes "Fwd: Hi", then "Hi".
  const stripped = subject
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/\s*\(fwd\)$/i, '')
    .replace(/^(?:\[[^\]]*\]\s*)*(?:re|aw|sv|antw|fwd?|wg|tr|rv)(?:\[\d+\])?\s*:\s*/i, '')
  return stripped === subject ? subject : baseSubject(stripped)
}
