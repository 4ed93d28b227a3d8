import type { RefusedRecipient } from './drafts.ts'

const MAX_REASONS = 5

/**
 * Lists rejected recipients for the user, for example "ben@pond.test (no such user) and ada@pond.test". It has to be
 * complete, since nothing else shows who doesn't receive a message.
 */
export function describeRefusedRecipients(refused: readonly RefusedRecipient[]): string {
  const items = refused.map(({ email, reason }, index) =>
    reason && index < MAX_REASONS ? `${email} (${reason.replace(/\.$/, '')})` : email,
  )
  return new Intl.ListFormat('en').format(items)
}
