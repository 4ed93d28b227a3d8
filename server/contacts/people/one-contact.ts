import type { ContactCardDetail, ContactSummary } from '../../../shared/contacts.ts'
import type { JsonObject } from '../../../shared/json.ts'
import { foundObjects } from '../../jmap/answers.ts'
import { Failure } from '../../jmap/failure.ts'
import { isId } from '../../jmap/ids.ts'
import { contactDetails } from '../cards/card-details.ts'
import { entriesOf } from '../cards/card-rows.ts'
import { contactSummary, SUMMARY_PROPERTIES, shortText } from '../cards/contact-summary.ts'
import type { ContactsJmap } from '../cards/contacts-jmap.ts'

const DETAIL_PROPERTIES = ['id', 'titles', 'notes', 'keywords', 'organizations', 'anniversaries', 'name', 'addresses']

/** One contact; with a uid only while it still is the one that had it. */
export async function contact(contacts: ContactsJmap, id: string, uid?: string): Promise<ContactSummary> {
  const card = contactSummary(await readCard(contacts, id, SUMMARY_PROPERTIES))
  if (uid && uid !== card.uid)
    throw new Failure(409, 'CONTACT_CHANGED', 'This contact has changed. Refresh the birthday before opening it.')
  return card
}

export async function contactDetail(contacts: ContactsJmap, id: string): Promise<ContactCardDetail> {
  const card = await readCard(contacts, id, DETAIL_PROPERTIES)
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
  const card = foundObjects(answer, 'Contact details could not load.').find((each) => each.id === id)
  if (!card) throw contactGone()
  return card
}
