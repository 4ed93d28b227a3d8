/*
 * Maps the GET requests for contacts to the functions that read them. Each handler builds a
 * ContactsJmap for the requested account, turns the query string into typed arguments and returns
 * the result of the function. Hardly anything is validated here: missing or malformed values are
 * passed on in a form that the reading functions have to check themselves.
 */
import { get, type Route, type SignedInExchange } from '../http/route.ts'
import { ContactsJmap } from './cards/contacts-jmap.ts'
import { listCategories, listContacts } from './lists/contact-list.ts'
import { listBirthdays } from './people/contact-birthdays.ts'
import { ContactGroups } from './people/contact-groups.ts'
import { readPhoto } from './people/contact-photos.ts'
import { findContactByAddress, readContact, readContactDetail } from './people/read-contact.ts'
import { findRelatedEvents } from './people/related-events.ts'
import { findRelatedMail } from './people/related-mail.ts'

export const contactReadingRoutes: Route[] = [
  get('api/contacts', [], (exchange) => {
    const { query } = exchange
    // The flags are true only for the exact text 'true', so '1' counts as false. Without a sort
    // parameter, the list is sorted by 'updated'.
    return listContacts(contactsOf(exchange), {
      ...continuation(query),
      query: parameter(query, 'query'),
      bookId: parameter(query, 'bookId'),
      subscribedOnly: query.get('subscribedOnly') === 'true',
      kind: parameter(query, 'kind'),
      sort: query.get('sort') || 'updated',
      category: parameter(query, 'category'),
      uncategorized: query.get('uncategorized') === 'true',
      viewId: query.get('viewId') || undefined,
    })
  }),
  get('api/contact', [], (exchange) => {
    const { query } = exchange
    return readContact(contactsOf(exchange), parameter(query, 'id'), parameter(query, 'uid'))
  }),
  get('api/contact-by-address', [], async (exchange) => ({
    contact: await findContactByAddress(contactsOf(exchange), parameter(exchange.query, 'address')),
  })),
  get('api/contact-detail', [], (exchange) => readContactDetail(contactsOf(exchange), parameter(exchange.query, 'id'))),
  get('api/contact-categories', [], (exchange) => {
    const { query } = exchange
    return listCategories(contactsOf(exchange), { ...continuation(query), bookId: parameter(query, 'bookId') })
  }),
  get('api/contact-birthdays', [], (exchange) => listBirthdays(contactsOf(exchange), continuation(exchange.query))),
  get('api/contact-photo', [], (exchange) => {
    const { query } = exchange
    const metadataOnly = query.get('metadataOnly') === 'true'
    return readPhoto(contactsOf(exchange), parameter(query, 'id'), {
      photoId: query.get('photoId') ?? undefined,
      metadataOnly,
    })
  }),
  get('api/contact-related-mail', [], (exchange) => {
    const { query } = exchange
    return findRelatedMail(contactsOf(exchange), parameter(query, 'id'), parameter(query, 'mailAccountId'), {
      ...continuation(query),
      contactState: query.get('contactState') || undefined,
    })
  }),
  get('api/contact-related-events', [], (exchange) => {
    const { query } = exchange
    // The range has no default, unlike the time zone, which falls back to UTC. Both continuation
    // states come from the previous page and are undefined on the first one.
    return findRelatedEvents(contactsOf(exchange), parameter(query, 'id'), parameter(query, 'calendarAccountId'), {
      ...continuation(query),
      after: parameter(query, 'after'),
      before: parameter(query, 'before'),
      timeZone: query.get('timeZone') || 'UTC',
      contactState: query.get('contactState') || undefined,
    })
  }),
  get('api/address-books', [], async (exchange) => ({ items: await contactsOf(exchange).books() })),
  get('api/group-members', [], (exchange) => {
    // Members are continued with state, and the queryState that continuation also returns is not
    // used here.
    const { position, state } = continuation(exchange.query)
    return new ContactGroups(contactsOf(exchange)).members(parameter(exchange.query, 'id'), position, state)
  }),
  get('api/group-recipients', [], (exchange) =>
    new ContactGroups(contactsOf(exchange)).recipients(parameter(exchange.query, 'id')),
  ),
]

function contactsOf({ connection, query }: SignedInExchange): ContactsJmap {
  // If the request names no account, null is passed on and the choice is left to ContactsJmap.
  return new ContactsJmap(connection, query.get('accountId'))
}

/**
 * Gives a string for missing parameters too, so the reading functions don't have to handle null.
 */
function parameter(query: URLSearchParams, name: string): string {
  return query.get(name) ?? ''
}

/** The parameters with which the page continues a list. */
function continuation(query: URLSearchParams) {
  // A missing position becomes 0. Text such as 'abc' becomes NaN and '0.5' stays a fraction, so
  // the called function has to test for a whole number, as findRelatedMail does.
  return {
    position: Number(query.get('position') || 0),
    queryState: query.get('queryState') || undefined,
    state: query.get('state') || undefined,
  }
}
