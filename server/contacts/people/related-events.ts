/*
 * Reads a contact, collects its email addresses and lets the event listing keep the events in
 * which one of them belongs to a participant. Each page carries a contactState derived from the
 * contact and the requested range. A request for a later page has to send that value back, so
 * pages of different contacts or ranges cannot be joined.
 */
import type { EventRange } from '../../../shared/calendar/calendar.ts'
import type { RelatedEventsPage } from '../../../shared/contacts/contacts.ts'
import { isObject, isWholeNumber, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { listEvents } from '../../calendar/events/event-range.ts'
import { CalendarsJmap } from '../../calendar/reading/calendars.ts'
import { Failure } from '../../lib/failure.ts'
import { revisionOf } from '../../lib/revision.ts'
import type { ContactsJmap } from '../cards/contacts-jmap.ts'
import { readContact } from './read-contact.ts'
import { contactAddresses } from './related-mail.ts'

const MAX_POSITION = 10_000_000

interface RelatedRange extends EventRange {
  contactState: string | undefined
}

/** Lists the events in a range of days in which a contact participates. */
export async function findRelatedEvents(
  contacts: ContactsJmap,
  id: string,
  calendarAccountId: string,
  { contactState, ...range }: RelatedRange,
): Promise<RelatedEventsPage> {
  const calendars = new CalendarsJmap(contacts.connection, calendarAccountId)
  const { after, before, timeZone, position = 0, queryState } = range
  // A first page may come without states, but position 25, for example, needs both queryState and
  // contactState.
  const isValid = isWholeNumber(position, 0, MAX_POSITION) && (position === 0 || (queryState && contactState))
  if (!isValid) throw new Failure(400, 'INVALID_CONTACT_EVENTS', 'Refresh related events before continuing.')

  const person = await readContact(contacts, id)
  const addresses = contactAddresses(person)
  const query = [calendarAccountId, addresses, after, before, timeZone]
  // The sorted addresses are part of this value, so a changed address ends the paging, while
  // reordered ones don't.
  const currentState = revisionOf([contacts.accountId, id, person.uid, ...query])
  if (position > 0 && contactState !== currentState)
    throw new Failure(409, 'CONTACT_EVENTS_CHANGED', 'The contact or date range changed. Refresh related events.')
  const includesContact = (event: JsonObject) =>
    participantAddresses(event).some((address) => addresses.includes(address))
  // A contact without usable addresses matches no event, which gives a page without items instead
  // of an error.
  const { tasks: _, ...page } = await listEvents(
    calendars,
    range,
    (event) => event['@type'] !== 'Task' && event.status !== 'cancelled' && includesContact(event),
  )
  return { ...page, contactState: currentState }
}

function participantAddresses({ participants }: JsonObject): string[] {
  return Object.values(objectOf(participants))
    .filter(isObject)
    .flatMap(({ email, calendarAddress, sendTo }) => [
      email,
      calendarAddress,
      isObject(sendTo) ? sendTo.imip : undefined,
    ])
    .filter((address) => typeof address === 'string')
    .map((address) => address.replace(/^mailto:/i, '').toLowerCase())
}
