import type { RefusedRecipient } from './drafts.ts'

const MOST_NAMED = 5

/** Who was not reached and why, in words for the user: "ben@pond.test (no such user) and 2 others". */
export function refusedRecipientsText(refused: readonly RefusedRecipient[]): string {
  const named = refused
    .slice(0, MOST_NAMED)
    .map(({ email, reason }) => (reason ? `${email} (${reason.replace(/\.$/, '')})` : email))
  const left = refused.length - named.length
  return new Intl.ListFormat('en').format(left ? [...named, `${left} ${left === 1 ? 'other' : 'others'}`] : named)
}
