/*
 * Describes address books to the general access-list code and checks the account before handing
 * out an `AccessLists` for it.
 */
import { AccessLists, type Shareable } from '../../jmap/access-lists.ts'
import { CONTACTS } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { ContactsJmap } from '../cards/contacts-jmap.ts'

/**
 * `code` begins the codes of failures, as in `BOOK_SHARING_PERMISSION`.
 */
const addressBook: Shareable = {
  type: 'AddressBook',
  using: [CONTACTS],
  properties: [],
  rights: ['mayRead', 'mayWrite', 'mayShare', 'mayDelete'],
  readRight: 'mayRead',
  strict: true,
  code: 'BOOK',
  name: 'address book',
  title: 'Address-book',
}

/** Reads and changes who has access to the address books of an account. */
export function addressBookSharing(connection: JmapConnection, accountId: unknown): AccessLists {
  const contacts = new ContactsJmap(connection, accountId)
  // Comes before the access lists are made, which then take the account id from `contacts` rather
  // than the unchecked argument.
  contacts.checkWritable()
  return new AccessLists(connection, contacts.accountId, addressBook)
}
