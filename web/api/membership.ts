/*
 * Computes the new folder ids from an action, without changing the message.
 */
import type { MembershipAction } from '../../shared/mail/organizing.ts'
import type { MailMessage } from './message.ts'

/** Returns the folders of a message after a change. */
export function membershipAfter({ mailboxIds }: Pick<MailMessage, 'mailboxIds'>, action: MembershipAction): string[] {
  if (action.kind === 'restore') return action.targetIds
  const removedId = action.kind === 'remove' ? action.targetId : action.kind === 'move' ? action.sourceId : undefined
  const remainingIds = Object.keys(mailboxIds).filter((id) => id !== removedId)
  // The set keeps a target that is already there from appearing twice: moving from a to b in [a,
  // b] gives [b].
  return action.kind === 'remove' ? remainingIds : [...new Set([...remainingIds, action.targetId])]
}
