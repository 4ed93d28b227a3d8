import type { WritingOptions } from '../../shared/mail/mail.ts'
import type { MailMessage } from '../api/message.ts'

/** Whether the user has sent a message, also if it is from an earlier address that is no longer one of the senders. */
export function isSentMessage(
  { mailboxIds }: Pick<MailMessage, 'mailboxIds'>,
  options: Pick<WritingOptions, 'sentMailbox'> | undefined,
): boolean {
  const sentMailbox = options?.sentMailbox
  return Boolean(sentMailbox && mailboxIds[sentMailbox.id])
}
