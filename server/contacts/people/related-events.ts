import type { EventRange } from '../../../shared/calendar/calendar.ts'
import type { RelatedEventsPage } from '../../../shared/contacts/contacts.ts'
import { type JsonObject, isObject, asObject, isWholeNumber } from '../../../shared/lib/json.ts'
import { listEvents } from '../../calendar/events/event-range.ts'
import { CalendarsJmap } from '../../calendar/reading/calendars.ts'
import { Failure } from '../../lib/failure.ts'
import { revisionOf } from '../../lib/revision.ts'
import type { ContactsJmap } from '../cards/contacts-jmap.ts'
import { contact } from './one-contact.ts'
import { contactAddresses } from './related-mail.ts'

const LONGEST_LIST = 10_000_000

interface RelatedRange extends EventRange {
  contactState: string | undefined
}

/** The events within some days in which a contact takes part. */
export async function relatedEvents(
  contacts: ContactsJmap,
  id: string,
  calendarAccountId: string,
  { contactState, ...range }: RelatedRange,
): Promise<RelatedEventsPage> {
  const calendars = new CalendarsJmap(contacts.connection, calendarAccountId)
  const { after, before, timeZone, position = 0, queryState } = range
  const isSound = isWholeNumber(position, 0, LONGEST_LIST) && (position === 0 || (queryState && contactState))
  if (!isSound) throw new Failure(400, 'INVALID_CONTACT_EVENTS', 'Refresh related events before continuing.')

  const person = await contact(contacts, id)
  const addresses = contactAddresses(person)
  const asked = [calendarAccountId, addresses, after, before, timeZone]
  const now = revisionOf([contacts.accountId, id, person.uid, ...asked])
  if (position > 0 && contactState !== now)
    throw new Failure(409, 'CONTACT_EVENTS_CHANGED', 'The contact or date range changed. Refresh related events.')
  const isWith = (event: JsonObject) => guestAddresses(event).some((address) => addresses.includes(address))
  const { tasks: _, ...page } = await listEvents(
    calendars,
    range,
    (event) => event['@type'] !== 'Task' && event.status !== 'cancelled' && isWith(event),
  )
  return { ...page, contactState: now }
}

function guestAddresses({ participants }: JsonObject): string[] {
  return Object.values(asObject(participants))
    .filter(isObject)
    .flatMap(({ email, calendarAddress, sendTo }) => [email, calendarAddress, isObject(sendTo) ? sendTo.imip : undefined])
    .filter((address) => typeof address === 'string')
    .map((address) => address.replace(/^mailto:/i, '').toLowerCase())
}
