import type { SenderIdentity, WritingOptions } from '../../shared/mail/mail.ts'
import { identityAllows } from '../../shared/mail/mail-address.ts'
import type { MailMessage } from '../api/message.ts'

interface OwnMail {
  sentMailbox?: WritingOptions['sentMailbox']
  identities: Pick<SenderIdentity, 'name' | 'email' | 'isGroup'>[]
}

export function isInSentFolder({ mailboxIds }: MailMessage, sentMailbox: OwnMail['sentMailbox']): boolean {
  return Boolean(sentMailbox && mailboxIds[sentMailbox.id])
}

/**
 * Whether the user has sent a message, also if it is from an earlier address that is no longer one of the senders. Mail
 * exported from Gmail has sent messages in the same folders as received ones. There, the user's name identifies them. A
 * received message with that name is from somebody else, or the user's own note from work.
 */
export function isSentMessage(message: MailMessage, { sentMailbox, identities }: OwnMail): boolean {
  const { from, addresses, wasDelivered } = message
  if (isInSentFolder(message, sentMailbox)) return true
  if (wasDelivered) return false
  const hasOwnName = identities.some(({ name, isGroup }) => !isGroup && name === from)
  const isOwn = (address: string) =>
    identities.some(({ email }) => identityAllows({ email: email.toLowerCase() }, address.toLowerCase()))
  return hasOwnName && ![...addresses.to, ...addresses.cc].some(isOwn)
}
