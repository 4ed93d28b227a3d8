import type { MailMessage } from '../../api/message.ts'
import type { MailFolder } from '../../api/source.ts'
import { membershipsOf } from '../store/rights.ts'

const OWN_MAIL_ROLES = new Set<string | null | undefined>(['sent', 'drafts', 'scheduled'])

/**
 * Returns a function that returns the recipients of a message that the user has written. For received mail it returns
 * undefined, as the sender is shown there.
 */
export function createRecipientsText(folders: readonly MailFolder[]): (message: MailMessage) => string | undefined {
  const roles = new Map(folders.map(({ id, role }) => [id, role]))
  return (message) => {
    const rolesOfMessage = membershipsOf(message).map((id) => roles.get(id))
    if (!rolesOfMessage.some((role) => OWN_MAIL_ROLES.has(role)) || rolesOfMessage.includes('inbox')) return undefined
    const names = message.recipients.map((recipient) => recipient.replace(/ <[^<>]*>$/, ''))
    if (names.length) return `To: ${names.join(', ')}`
    const { bcc } = message.addresses
    return bcc.length ? `Bcc: ${bcc.join(', ')}` : 'No recipient'
  }
}
