import type { SenderIdentity, WritingOptions } from '../../shared/mail/mail.ts'
import { identityAllows } from '../../shared/mail/mail-address.ts'
import type { MailMessage } from '../api/message.ts'

interface OwnMail {
  sentMailbox?: WritingOptions['sentMailbox']
  identities: Pick<SenderIdentity, 'name' | 'email' | 'isGroup'>[]
}

/**
 * Whether the user has sent a message, also if it is from an earlier address that is no longer one of the senders. Mail
 * exported from Gmail has sent messages in the same folders as received ones. There, the user's name identifies them,
 * unless the message was sent to the user, such as a note from work.
 */
export function isSentMessage(
  { mailboxIds, from, addresses }: Pick<MailMessage, 'mailboxIds' | 'from' | 'addresses'>,
  { sentMailbox, identities }: OwnMail,
): boolean {
  if (sentMailbox && mailboxIds[sentMailbox.id]) return true
  const hasOwnName = identities.some(({ name, isGroup }) => !isGroup && name === from)
  const isOwn = (address: string) =>
    identities.some(({ email }) => identityAllows({ email: email.toLowerCase() }, address.toLowerCase()))
  return hasOwnName && ![...addresses.to, ...addresses.cc].some(isOwn)
}
