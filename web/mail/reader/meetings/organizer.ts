import type { MailCalendarItem } from '../../../../shared/calendar/calendar-mail.ts'
import { emailOf } from '../../../lib/calendar-address.ts'

/** Sends the invitations of all iCloud users. Their own address is replaced with one that only receives replies. */
const ICLOUD_SENDER = 'noreply@email.apple.com'
const ICLOUD_ORGANIZER = /@imip\.me\.com$/i

export function isSentByOrganizer(sender: string, organizer: string): boolean {
  const address = emailOf(organizer).toLowerCase()
  const from = sender.toLowerCase()
  return from === address || (from === ICLOUD_SENDER && ICLOUD_ORGANIZER.test(address))
}

/** Returns the organizer's address, or the name if only iCloud can read the address. */
export function organizerLabel({
  organizer,
  participants,
}: Pick<MailCalendarItem, 'organizer' | 'participants'>): string {
  const address = emailOf(organizer)
  const name = ICLOUD_ORGANIZER.test(address) && participants.find((one) => one.address === organizer)?.name
  return name || address
}
