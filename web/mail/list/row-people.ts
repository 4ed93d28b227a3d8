import type { MailMessage } from '../../api/message.ts'
import type { MailFolder } from '../../api/source.ts'
import { membershipsOf } from '../store/rights.ts'

const OWN_MAIL = new Set<string | null | undefined>(['sent', 'drafts', 'scheduled'])

/** Whom a message of the user's own goes to; nothing for mail that came, where the sender says more. */
export function recipientsReader(folders: readonly MailFolder[]): (message: MailMessage) => string | undefined {
  const roles = new Map(folders.map(({ id, role }) => [id, role]))
  return (message) => {
    const held = membershipsOf(message).map((id) => roles.get(id))
    if (!held.some((role) => OWN_MAIL.has(role)) || held.includes('inbox')) return undefined
    const names = message.recipients.map((recipient) => recipient.replace(/ <[^<>]*>$/, ''))
    return names.length ? `To: ${names.join(', ')}` : 'No recipient'
  }
}
