/*
 * Decides what a user may see and do in an account's folders. Owners pass every check; for others
 * the folder's shareWith entry decides, and without one every right is false.
 */
import { type Account, MAILBOX_RIGHTS, type Mailbox, type MailboxRight, type MailboxRights } from './account.ts'
import type { Message } from './messages.ts'
import { allRights } from './sharing.ts'

export function rightsOf(account: Account, mailbox: Mailbox, user: Account): MailboxRights {
  return account === user
    ? allRights(MAILBOX_RIGHTS)
    : (mailbox.shareWith.get(user.id) ?? allRights(MAILBOX_RIGHTS, false))
}

export function hasRight(account: Account, mailbox: Mailbox, user: Account, right: MailboxRight): boolean {
  return rightsOf(account, mailbox, user)[right]
}

/** Returns the folders that a user can see: all of their own, and those that others share with them. */
export function visibleMailboxes(account: Account, user: Account): Mailbox[] {
  // An entry is enough here, whatever rights it grants.
  return account.mailboxes.all().filter((mailbox) => account === user || mailbox.shareWith.has(user.id))
}

export function canReadMessage(account: Account, message: Message, user: Account): boolean {
  if (account === user) return true
  // One readable folder suffices. For other users, a mailbox id without a folder would throw here.
  return [...message.mailboxIds].some((id) => hasRight(account, account.mailboxes.get(id)!, user, 'mayReadItems'))
}
