/*
 * Connects the HTTP paths of the contact and address-book editors to the code that does the work.
 * Each handler builds its object anew from the connection and an account id, which reads take from
 * the query and writes from the body, so no state stays here between requests.
 */
import { body, csrf, largeBody, originCheck } from '../http/guards.ts'
import { get, post, type Route } from '../http/route.ts'
import { AddressBookActions } from './books/address-book-actions.ts'
import { addressBookSharing } from './books/address-book-sharing.ts'
import { ContactActions } from './editing/contact-actions.ts'

/**
 * Shared by the posts for contacts and for address books, so a new message here changes both.
 */
const editingGuard = csrf('Reconnect before organizing mail.')
/** Requests contain the new photo of the contact. */
const MAX_CONTACT_BYTES = 2_097_152

/**
 * Differs from `editingGuard` only in its message.
 */
const sharingGuard = csrf('Reconnect before changing address-book access.')

/**
 * Even opening the contact editor runs `checkWritable`, because the constructor of
 * `ContactActions` calls it. A missing id becomes an empty string there, which still goes through
 * the `isId` check. Actions are passed on as they came: `save` validates the form itself before
 * its first request.
 */
export const contactEditingRoutes: Route[] = [
  get('api/contact-editor', [], ({ connection, query }) =>
    new ContactActions(connection, query.get('accountId')).editor(query.get('id') ?? ''),
  ),
  post('api/contact-action', [originCheck, editingGuard, ...largeBody(MAX_CONTACT_BYTES)], ({ connection, body }) =>
    new ContactActions(connection, body.accountId).save(body.action),
  ),
  get('api/address-book-manager', [], ({ connection, query }) =>
    new AddressBookActions(connection, query.get('accountId')).manager(),
  ),
  post('api/address-book-action', [originCheck, editingGuard, body()], ({ connection, body }) =>
    new AddressBookActions(connection, body.accountId).manage(body.action),
  ),
  get('api/address-book-sharing', [], ({ connection, query }) =>
    addressBookSharing(connection, query.get('accountId')).detail(query.get('id')),
  ),
  get('api/address-book-people', [], ({ connection, query }) =>
    addressBookSharing(connection, query.get('accountId')).search(query.get('id'), query.get('query')),
  ),
  post('api/address-book-share', [originCheck, sharingGuard, body()], ({ connection, body }) =>
    addressBookSharing(connection, body.accountId).save(body.action),
  ),
]
