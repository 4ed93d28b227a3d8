import { body, csrf, largeBody, originCheck } from '../http/guards.ts'
import { type Route, read, write } from '../http/route.ts'
import { AddressBookActions } from './books/address-book-actions.ts'
import { addressBookSharing } from './books/address-book-sharing.ts'
import { ContactActions } from './editing/contact-actions.ts'

const connected = csrf('Reconnect before organizing mail.')
/** A contact travels with its new picture. */
const CONTACT_LIMIT = 2_097_152

const sharing = csrf('Reconnect before changing address-book access.')

export const contactEditingRoutes: Route[] = [
  read('api/contact-editor', [], ({ mailServer, query }) =>
    new ContactActions(mailServer, query.get('accountId')).editor(query.get('id') ?? ''),
  ),
  write('api/contact-action', [originCheck, connected, ...largeBody(CONTACT_LIMIT)], ({ mailServer, body }) =>
    new ContactActions(mailServer, body.accountId).save(body.action),
  ),
  read('api/address-book-manager', [], ({ mailServer, query }) =>
    new AddressBookActions(mailServer, query.get('accountId')).manager(),
  ),
  write('api/address-book-action', [originCheck, connected, body()], ({ mailServer, body }) =>
    new AddressBookActions(mailServer, body.accountId).manage(body.action),
  ),
  read('api/address-book-sharing', [], ({ mailServer, query }) =>
    addressBookSharing(mailServer, query.get('accountId')).detail(query.get('id')),
  ),
  read('api/address-book-people', [], ({ mailServer, query }) =>
    addressBookSharing(mailServer, query.get('accountId')).search(query.get('id'), query.get('query')),
  ),
  write('api/address-book-share', [originCheck, sharing, body()], ({ mailServer, body }) =>
    addressBookSharing(mailServer, body.accountId).save(body.action),
  ),
]
