import { type Route, get, type SignedInExchange } from '../http/route.ts'
import { ContactsJmap } from './cards/contacts-jmap.ts'
import { categoryPage, contactPage } from './lists/contact-list.ts'
import { birthdayPage } from './people/contact-birthdays.ts'
import { ContactGroups } from './people/contact-groups.ts'
import { contactPhoto } from './people/contact-photos.ts'
import { contact, contactByAddress, contactDetail } from './people/one-contact.ts'
import { relatedEvents } from './people/related-events.ts'
import { relatedMail } from './people/related-mail.ts'

export const contactReadingRoutes: Route[] = [
  get('api/contacts', [], (exchange) => {
    const { query } = exchange
    return contactPage(contacts(exchange), {
      ...place(query),
      query: given(query, 'query'),
      bookId: given(query, 'bookId'),
      subscribedOnly: query.get('subscribedOnly') === 'true',
      kind: given(query, 'kind'),
      sort: query.get('sort') || 'updated',
      category: given(query, 'category'),
      uncategorized: query.get('uncategorized') === 'true',
      viewId: query.get('viewId') || undefined,
    })
  }),
  get('api/contact', [], (exchange) => {
    const { query } = exchange
    return contact(contacts(exchange), given(query, 'id'), given(query, 'uid'))
  }),
  get('api/contact-by-address', [], async (exchange) => ({
    contact: await contactByAddress(contacts(exchange), given(exchange.query, 'address')),
  })),
  get('api/contact-detail', [], (exchange) => contactDetail(contacts(exchange), given(exchange.query, 'id'))),
  get('api/contact-categories', [], (exchange) => {
    const { query } = exchange
    return categoryPage(contacts(exchange), { ...place(query), bookId: given(query, 'bookId') })
  }),
  get('api/contact-birthdays', [], (exchange) => birthdayPage(contacts(exchange), place(exchange.query))),
  get('api/contact-photo', [], (exchange) => {
    const { query } = exchange
    const metadataOnly = query.get('metadataOnly') === 'true'
    return contactPhoto(contacts(exchange), given(query, 'id'), {
      photoId: query.get('photoId') ?? undefined,
      metadataOnly,
    })
  }),
  get('api/contact-related-mail', [], (exchange) => {
    const { query } = exchange
    return relatedMail(contacts(exchange), given(query, 'id'), given(query, 'mailAccountId'), {
      ...place(query),
      contactState: query.get('contactState') || undefined,
    })
  }),
  get('api/contact-related-events', [], (exchange) => {
    const { query } = exchange
    return relatedEvents(contacts(exchange), given(query, 'id'), given(query, 'calendarAccountId'), {
      ...place(query),
      after: given(query, 'after'),
      before: given(query, 'before'),
      timeZone: query.get('timeZone') || 'UTC',
      contactState: query.get('contactState') || undefined,
    })
  }),
  get('api/address-books', [], async (exchange) => ({ items: await contacts(exchange).books() })),
  get('api/group-members', [], (exchange) => {
    const { position, state } = place(exchange.query)
    return new ContactGroups(contacts(exchange)).members(given(exchange.query, 'id'), position, state)
  }),
  get('api/group-recipients', [], (exchange) =>
    new ContactGroups(contacts(exchange)).recipients(given(exchange.query, 'id')),
  ),
]

function contacts({ mailServer, query }: SignedInExchange): ContactsJmap {
  return new ContactsJmap(mailServer, query.get('accountId'))
}

function given(query: URLSearchParams, name: string): string {
  return query.get(name) ?? ''
}

/** Where a later page goes on, as the page before has told it. */
function place(query: URLSearchParams) {
  return {
    position: Number(query.get('position') || 0),
    queryState: query.get('queryState') || undefined,
    state: query.get('state') || undefined,
  }
}
