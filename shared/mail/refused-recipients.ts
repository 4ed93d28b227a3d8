import type { RefusedRecipient } from './drafts.ts'

const MAX_NAMED = 5

/** Lists rejected recipients for the user, for example "ben@pond.test (no such user) and 2 others". */
export function describeRefusedRecipients(refused: readonly RefusedRecipient[]): string {
  const items = refused
    .slice(0, MAX_NAMED)
    .map(({ email, reason }) => (reason ? `${email} (${reason.replace(/\.$/, '')})` : email))
  const others = refused.length - items.length
  return new Intl.ListFormat('en').format(others ? [...items, `${others} ${others === 1 ? 'other' : 'others'}`] : items)
}
