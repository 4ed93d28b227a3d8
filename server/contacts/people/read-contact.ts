/*
 * Looks up one contact, either by its id or by an email address. An id must name an existing card,
 * so a malformed one gives a 400 failure and a missing one a 404. A search by address answers null
 * when the address is unusable, there is no filter or no returned card has it. The failure
 * factories are exported so that the photo code reports the same cases alike.
 */
import type { ContactCardDetail, ContactSummary } from '../../../shared/contacts/contacts.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { isUsableAddress } from '../../../shared/mail/mail-address.ts'
import { isId } from '../../jmap/ids.ts'
import { objectsIn, shortText } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { contactDetails } from '../cards/card-details.ts'
import { entriesOf } from '../cards/card-entries.ts'
import { contactSummary, SUMMARY_PROPERTIES } from '../cards/contact-summary.ts'
import type { ContactsJmap } from '../cards/contacts-jmap.ts'
import { listFilter } from '../lists/contact-list.ts'

/**
 * Sent to the server as the list of wanted properties, so anything more that the detail view
 * should show must be added here first.
 */
const DETAIL_PROPERTIES = ['id', 'titles', 'notes', 'keywords', 'organizations', 'anniversaries', 'name', 'addresses']

/** Reads a contact. If a uid is specified, the contact must still have it. */
export async function readContact(contacts: ContactsJmap, id: string, uid?: string): Promise<ContactSummary> {
  const card = contactSummary(await readCard(contacts, id, SUMMARY_PROPERTIES))
  // A caller that kept a uid from an earlier list learns here that the id now leads to a different
  // contact.
  if (uid && uid !== card.uid)
    throw new Failure(409, 'CONTACT_CHANGED', 'This contact has changed. Refresh the birthday before opening it.')
  return card
}

/** Finds the most recently changed contact with an email address in the subscribed address books. */
export async function findContactByAddress(contacts: ContactsJmap, address: string): Promise<ContactSummary | null> {
  if (!isUsableAddress(address)) return null
  const filter = await listFilter(contacts, '', true)
  if (!filter) return null
  const page = await contacts.readPage({
    // Mail servers find all addresses that contain the same words, in any order.
    filter: { operator: 'AND', conditions: [filter, { email: address }] },
    sort: [{ property: 'updated', isAscending: false }],
    start: { position: 0 },
    limit: contacts.connection.session.batchSize,
    properties: SUMMARY_PROPERTIES,
  })
  // Searching by words can return cards that merely resemble the request. Comparing whole
  // addresses in lower case removes them, and the sort order makes the first remaining card the
  // newest.
  const lowerCaseAddress = address.toLowerCase()
  const hasAddress = ({ emails }: ContactSummary) =>
    emails.some((email) => email.address.toLowerCase() === lowerCaseAddress)
  return page.cards.map(contactSummary).find(hasAddress) ?? null
}

export async function readContactDetail(contacts: ContactsJmap, id: string): Promise<ContactCardDetail> {
  const card = await readCard(contacts, id, DETAIL_PROPERTIES)
  // Keeps the key of each organization as its id, and takes the place of a field with the same
  // name from contactDetails.
  const organizations = entriesOf(card.organizations).map(([key, { name }]) => ({ id: key, name: shortText(name) }))
  return { ...contactDetails(card), organizations }
}

export function invalidContact(): Failure {
  return new Failure(400, 'INVALID_CONTACT', 'Choose a contact.')
}

export function contactGone(): Failure {
  return new Failure(404, 'CONTACT_GONE', 'This contact is no longer available.')
}

async function readCard(contacts: ContactsJmap, id: string, properties: string[]): Promise<JsonObject> {
  if (!isId(id)) throw invalidContact()
  const response = await contacts.call('ContactCard/get', { ids: [id], properties })
  const card = objectsIn(response, 'Contact details could not load.').find((each) => each.id === id)
  if (!card) throw contactGone()
  return card
}
