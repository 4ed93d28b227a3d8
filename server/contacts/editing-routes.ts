import { body, csrf, largeBody, originCheck } from '../http/guards.ts'
import { get, post, type Route } from '../http/route.ts'
import { AddressBookActions } from './books/address-book-actions.ts'
import { addressBookSharing } from './books/address-book-sharing.ts'
import { ContactActions } from './editing/contact-actions.ts'

const editingGuard = csrf('Reconnect before organizing mail.')
/** Requests contain the new photo of the contact. */
const MAX_CONTACT_BYTES = 2_097_152

const sharingGuard = csrf('Reconnect before changing address-book access.')

export const contactEditingRoutes: Route[] = [
  get('api/contact-editor', [], ({ mailServer, query }) =>
    new ContactActions(mailServer, query.get('accountId')).editor(query.get('id') ?? ''),
  ),
  post('api/contact-action', [originCheck, editingGuard, ...largeBody(MAX_CONTACT_BYTES)], ({ mailServer, body }) =>
    new ContactActions(mailServer, body.accountId).save(body.action),
  ),
  get('api/address-book-manager', [], ({ mailServer, query }) =>
    new AddressBookActions(mailServer, query.get('accountId')).manager(),
  ),
  post('api/address-book-action', [originCheck, editingGuard, body()], ({ mailServer, body }) =>
    new AddressBookActions(mailServer, body.accountId).manage(body.action),
  ),
  get('api/address-book-sharing', [], ({ mailServer, query }) =>
    addressBookSharing(mailServer, query.get('accountId')).detail(query.get('id')),
  ),
  get('api/address-book-people', [], ({ mailServer, query }) =>
    addressBookSharing(mailServer, query.get('accountId')).search(query.get('id'), query.get('query')),
  ),
  post('api/address-book-share', [originCheck, sharingGuard, body()], ({ mailServer, body }) =>
    addressBookSharing(mailServer, body.accountId).save(body.action),
  ),
]
