/*
 * Reads single contacts, by id or by email address, as a summary or with details. Reads by id
 * share readCard, which checks the id, requests just the given properties and fails if the card is
 * absent. The address search instead returns null if nothing fits, because an unknown address is a
 * normal result there.
 */
import type { ContactCardDetail, ContactSummary } from '../../../shared/contacts/contacts.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { usableAddress } from '../../../shared/mail/mail-address.ts'
import { objectsIn, shortText } from '../../jmap/responses.ts'
import { isId } from '../../jmap/ids.ts'
import { Failure } from '../../lib/failure.ts'
import { contactDetails } from '../cards/card-details.ts'
import { entriesOf } from '../cards/card-rows.ts'
import { contactSummary, SUMMARY_PROPERTIES } from '../cards/contact-summary.ts'
import type { ContactsJmap } from '../cards/contacts-jmap.ts'
import { listFilter } from '../lists/contact-list.ts'

const DETAIL_PROPERTIES = ['id', 'titles', 'notes', 'keywords', 'organizations', 'anniversaries', 'name', 'addresses']

/** One contact; with a uid only while it still is the one that had it. */
export async function contact(contacts: ContactsJmap, id: string, uid?: string): Promise<ContactSummary> {
  const card = contactSummary(await readCard(contacts, id, SUMMARY_PROPERTIES))
  // Guards against an id that now leads to a contact with another uid. An empty or missing uid
  // skips the check.
  if (uid && uid !== card.uid)
    throw new Failure(409, 'CONTACT_CHANGED', 'This contact has changed. Refresh the birthday before opening it.')
  return card
}

/** Whose address this is: the newest such contact of the subscribed address books. */
export async function contactByAddress(contacts: ContactsJmap, address: string): Promise<ContactSummary | null> {
  if (!usableAddress(address)) return null
  const books = await listFilter(contacts, '', true)
  // Without a filter for the address books, no search is sent.
  if (!books) return null
  const page = await contacts.page({
    // The mail server looks for the words in an address, in any order.
    filter: { operator: 'AND', conditions: [books, { email: address }] },
    sort: [{ property: 'updated', isAscending: false }],
    place: { position: 0 },
    limit: contacts.connection.session.batchSize,
    properties: SUMMARY_PROPERTIES,
  })
  // The server's match is loose, so the full address is compared again, ignoring case. Cards are
  // requested newest first, which makes the first hit the latest changed one.
  const wanted = address.toLowerCase()
  const isWanted = ({ emails }: ContactSummary) => emails.some((email) => email.address.toLowerCase() === wanted)
  return page.cards.map(contactSummary).find(isWanted) ?? null
}

export async function contactDetail(contacts: ContactsJmap, id: string): Promise<ContactCardDetail> {
  const card = await readCard(contacts, id, DETAIL_PROPERTIES)
  // The organizations are set after the spread below, so this list with ids replaces any that
  // contactDetails returns.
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
  const answer = await contacts.call('ContactCard/get', { ids: [id], properties })
  // The id is compared even though only one was requested, so an answer without that card ends as
  // not found.
  const card = objectsIn(answer, 'Contact details could not load.').find((each) => each.id === id)
  if (!card) throw contactGone()
  return card
}
