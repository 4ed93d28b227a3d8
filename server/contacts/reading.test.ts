/*
 * Runs the functions that read contacts against a test mail server, which is started once with one
 * account for each key of the seed data. A test connects to an account by name, calls the
 * functions and compares their pages. Some tests also write directly to the stored data, to act as
 * another program that changes contacts in the meantime. The server lives until the last test, so
 * a change remains for later tests unless it is undone: 'old', for example, holds one group until
 * a test adds a second. Wrapped fetchers and the server's faults imitate late, rejected or slow
 * answers.
 */
import { afterAll, describe, expect, test } from 'vitest'
import type { SeedAddressBook } from '../../mailserver/seed.ts'
import { startMailServer } from '../../mailserver/server.ts'
import type { ContactPage } from '../../shared/contacts/contacts.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { JmapConnection } from '../jmap/connection.ts'
import type { Fetcher } from '../jmap/protocol.ts'
import { connectionFor, withChanges } from '../jmap/testing.ts'
import { contactSnapshot } from './cards/contact-snapshot.ts'
import { contactSummary } from './cards/contact-summary.ts'
import { ContactsJmap } from './cards/contacts-jmap.ts'
import { listCategories, listContacts } from './lists/contact-list.ts'
import { type ContactListOptions, defaultListOptions } from './lists/list-options.ts'
import { listBirthdays } from './people/contact-birthdays.ts'
import { ContactGroups } from './people/contact-groups.ts'
import { readPhoto } from './people/contact-photos.ts'
import { findContactByAddress, readContact } from './people/read-contact.ts'
import { findRelatedEvents } from './people/related-events.ts'
import { findRelatedMail } from './people/related-mail.ts'
import { emails, group, person } from './testing.ts'
import { exportPage } from './transfer/contact-export.ts'

/**
 * The card has this uid as it stands, while the group 'Of phone' refers to it with the prefix
 * 'urn:uuid:'. The two forms have to be treated as the same contact.
 */
const PHONE_UID = '11111111-1111-4111-8111-111111111111'
/**
 * Contains just the six signature bytes of a GIF, which is enough to recognize the format by its
 * content.
 */
const gif = `data:image/gif;base64,${Buffer.from('GIF89a').toString('base64')}`
/**
 * The first request for a list sorted by name scans 5000 contacts, so 5020 leave 20 for a second
 * request. As all have the same date, sorting by 'updated' cannot tell them apart.
 */
const many = Array.from({ length: 5020 }, (_, index) => person(`Guest ${index}`, { updated: '2020-01-01T00:00:00Z' }))
/**
 * Tests rely on the order here, because the server assigns ids by it: the first card or address
 * book of an account is 'a', the second 'b'. In 'groups', Inner and Outer contain each other,
 * 'gone' has no card, and Twice and Same have a copy in a second address book. In 'friend', the
 * photo 'near' declares another type than its content has, and 'old' declares none.
 */
const accounts: Record<string, SeedAddressBook[]> = {
  few: [
    {
      cards: [
        person('Zoë Ångström', { updated: '2024-03-01T00:00:00Z', ...emails('zoe@x.org') }),
        person('Bo 10', { updated: '2024-02-01T00:00:00Z', keywords: { Boat: true } }),
        person('Bo 2', { updated: '2024-01-01T00:00:00Z', keywords: { Boat: true, 'no\tname': true } }),
      ],
    },
    {
      name: 'Club',
      cards: [
        person('Ann Reed', {
          updated: '2024-04-01T00:00:00Z',
          organizations: { o: { name: 'Praxis Seestraße' } },
          phones: { p: { number: '+49 (151) 1-1' } },
        }),
      ],
    },
  ],
  many: [{ cards: many }],
  old: [
    {
      cards: [
        group('Club', []),
        person('Kai', { updated: '2024-01-01T00:00:00Z', organizations: { o: { name: 'Guest house' } } }),
        ...many.slice(0, 300),
      ],
    },
  ],
  busy: [{ cards: many.slice(0, 120) }],
  groups: [
    {
      cards: [
        person('Twice', emails('broken', 'twice@x.org')),
        person('Same', emails('TWICE@x.org')),
        person('Silent'),
        person(PHONE_UID, emails('phone@x.org')),
        group('Of phone', [`urn:uuid:${PHONE_UID}`]),
        group('Inner', ['Twice', 'urn:uuid:Outer', 'Silent']),
        group('Outer', ['Inner', 'Same', 'gone']),
      ],
    },
    { name: 'Copies', cards: [person('Twice', emails('twice@x.org')), person('Same', emails('twice@x.org'))] },
  ],
  friend: [
    {
      cards: [
        person('Ida', {
          ...emails('Ida@X.org', 'broken'),
          media: {
            far: { kind: 'photo', uri: 'https://pictures.example/ida.jpg' },
            logo: { kind: 'logo', uri: gif },
            near: { kind: 'photo', uri: gif.replace('image/gif', 'image/jpg'), label: ' Ida ' },
            old: { kind: 'photo', uri: gif.replace('image/gif', '') },
            wrong: { kind: 'photo', uri: 'data:image/png;base64,PHN2Zy8+' },
          },
        }),
        person('Mute'),
      ],
    },
  ],
  births: [
    {
      cards: [
        person('Phone', { anniversaries: { b: { kind: 'birth', date: { year: 1604, month: 4, day: 1 } } } }),
        person('Night', {
          anniversaries: { b: { kind: 'birth', date: { '@type': 'Timestamp', utc: '1990-03-01T23:30:00Z' } } },
        }),
        person('Vague', { anniversaries: { b: { kind: 'birth', date: { year: 1970 } }, w: { kind: 'wedding' } } }),
        { ...group('Band', []), anniversaries: { b: { kind: 'birth', date: { year: 1970 } } } },
      ],
    },
  ],
}
/**
 * The address gets an upper-case 'MAILTO:' prefix, so a match requires that the prefix is removed
 * regardless of case. Fields in more come last and replace the defaults.
 */
const meeting = (title: string, address: string, more: JsonObject = {}) => ({
  '@type': 'Event',
  uid: title,
  title,
  start: '2031-03-04T10:00:00',
  duration: 'PT1H',
  timeZone: 'UTC',
  participants: { p: { name: 'Ida', calendarAddress: `MAILTO:${address}` } },
  ...more,
})
/**
 * Only the first should be related to Ida. The second has her address but is cancelled, and the
 * third has her name with a different domain.
 */
const events = [
  meeting('With Ida', 'IDA@x.org'),
  meeting('Cancelled', 'ida@x.org', { status: 'cancelled' }),
  meeting('With another Ida', 'ida@y.org'),
]
/**
 * Only 'friend' gets a calendar with events, so the test of related events has to use that
 * account.
 */
const mail = await startMailServer({
  rateLimits: false,
  accounts: Object.entries(accounts).map(([name, addressBooks]) => ({
    login: `${name}@tavro.test`,
    password: 'tavro',
    displayName: name,
    addressBooks,
    calendars: name === 'friend' ? [{ name: 'Mine', events }] : [],
  })),
})
afterAll(() => mail.close())

/**
 * Opens a new connection on each call. Tests that need two independent clients of one account call
 * it twice, and those that continue a view keep the returned object.
 */
async function contactsOf(name: string): Promise<ContactsJmap> {
  const connection = await connectionFor(mail, { login: `${name}@tavro.test`, password: 'tavro' })
  return new ContactsJmap(connection, mail.account(`${name}@tavro.test`).id)
}
/**
 * Gives access to the data inside the server, past the JMAP interface, so that tests can change it
 * without the client under test knowing.
 */
const stored = (name: string) => mail.account(`${name}@tavro.test`).contacts
/**
 * Asks again with the viewId of the last answer until the view is complete. Without the viewId, a
 * repeated request wouldn't refer to the view that is being built.
 */
async function loadPage(contacts: ContactsJmap, options: Partial<ContactListOptions>): Promise<ContactPage> {
  const page = await listContacts(contacts, { ...defaultListOptions, ...options })
  return page.building ? loadPage(contacts, { ...options, viewId: page.viewId }) : page
}

const names = ({ items }: ContactPage) => items.map(({ name }) => name)
const refresh = { status: 409, code: 'REFRESH_REQUIRED' }

describe('the contact list', () => {
  test('shows contacts in subscribed address books, the newest first, and notices new subscriptions', async () => {
    const { connection, accountId } = await contactsOf('few')
    const session = { ...connection.session, legacyCalendarAlerts: false }
    // With this flag off in the session, the list leaves out the unsubscribed address book. The
    // next test keeps the session of the connection and expects the same book to be shown.
    const contacts = new ContactsJmap(withChanges(connection, { session }), accountId)
    const view = stored('few').books.get('b')!.views.values().next().value!
    view.isSubscribed = false
    const first = await listContacts(contacts, defaultListOptions)
    expect(names(first)).toEqual(['Zoë Ångström', 'Bo 10', 'Bo 2'])
    view.isSubscribed = true
    const { queryState, state } = first
    // The states were issued while 'Club' was unsubscribed. Its contact Ann Reed is the newest and
    // would move the others down by one, so position 1 would show Zoë a second time. The list has
    // to be refreshed instead.
    await expect(
      listContacts(contacts, { ...defaultListOptions, queryState, state, position: 1 }),
    ).rejects.toMatchObject(refresh)
    expect(names(await listContacts(contacts, defaultListOptions))).toEqual([
      'Ann Reed',
      'Zoë Ångström',
      'Bo 10',
      'Bo 2',
    ])
    expect(names(await listContacts(contacts, { ...defaultListOptions, bookId: 'b' }))).toEqual(['Ann Reed'])
  })

  test('shows an address book that a phone has created, although it is not subscribed at Stalwart', async () => {
    const view = stored('few').books.get('b')!.views.values().next().value!
    view.isSubscribed = false
    expect(names(await listContacts(await contactsOf('few'), defaultListOptions))).toContain('Ann Reed')
    // Later tests expect Ann Reed in this account, so the subscription is restored.
    view.isSubscribed = true
  })

  test('shows shared address books, which are never subscribed', async () => {
    const rights = { mayRead: true, mayWrite: false, mayDelete: false, mayShare: false }
    // Shares only the address book 'b' of 'few' with 'friend', so of the four contacts in the
    // account just Ann Reed may appear.
    stored('few').books.get('b')!.shareWith.set(mail.account('friend@tavro.test').id, rights)
    const { connection } = await contactsOf('friend')
    const shared = new ContactsJmap(connection, mail.account('few@tavro.test').id)
    expect(names(await listContacts(shared, defaultListOptions))).toEqual(['Ann Reed'])
    // Without a filter, the total includes a contact outside the shared address book.
    expect((await shared.readPage({ filter: {}, start: { position: 0 }, limit: 9, properties: ['id'] })).total).toBe(2)
    expect(await exportPage(shared, { format: 'vcard' })).toMatchObject({
      count: 1,
      text: expect.stringContaining('Ann Reed'),
    })
  })

  test('waits until the index of the mail server contains a new contact', async () => {
    const contacts = await contactsOf('few')
    const { server, session, authorization } = contacts.connection
    let isLate = true
    const withLateIndex = new JmapConnection(server, session, authorization, async (url, init) => {
      const response = await (await fetch(url, init)).json()
      // The second result in the batch has its total lowered by one, on the first request only. A
      // client that accepted this answer would show 2 contacts, and one that asks again gets the
      // right 3. The first request must therefore contain at least two calls, or this line has
      // nothing to change.
      const sorted = response.methodResponses[1]?.[1]
      if (isLate) Object.assign(sorted, { total: sorted.total - 1 })
      isLate = false
      return Response.json(response)
    })
    const page = await listContacts(new ContactsJmap(withLateIndex, contacts.accountId), {
      ...defaultListOptions,
      bookId: 'a',
    })
    // The first value shows that the altered answer was really delivered.
    expect([isLate, page.total]).toEqual([false, 3])
  })

  test('shows complete contacts if the mail server rejects requests for the vCard', async () => {
    const { connection, accountId } = await contactsOf('few')
    let rejections = 0
    const fetcher: Fetcher = async (url, init) => {
      const response = await (await fetch(url, init)).json()
      const { methodCalls } = JSON.parse(String(init.body))
      // Results stand in the order of the calls here, so the index of a call that asks for the
      // vCard also finds the result to replace. The call id is kept, because the client assigns
      // answers by it.
      for (const [index, [, { properties }, callId]] of methodCalls.entries()) {
        if (!properties?.includes('vCard')) continue
        response.methodResponses[index] = ['error', { type: 'invalidArguments' }, callId]
        rejections++
      }
      return Response.json(response)
    }
    const session = { ...connection.session }
    const strict = new ContactsJmap(withChanges(connection, { session, fetcher }), accountId)
    const { items } = await listContacts(strict, { ...defaultListOptions, bookId: 'b' })
    const first = rejections
    expect(items.map(({ name }) => name)).toEqual(['Ann Reed'])
    expect((await contactSnapshot(strict, [items[0]!.id])).list).toMatchObject([{ name: { full: 'Ann Reed' } }])
    // The snapshot uses the same ContactsJmap as the list. The count must not rise, so the client
    // has to remember the rejection and not ask for the vCard again.
    expect(rejections).toBe(first)
  })

  // Names sort by number, so 'Bo 2' precedes 'Bo 10', and Å sorts as A, so with descending
  // surnames Reed comes before Ångström. Searches ignore case, accents and the order of words.
  // 'STRASSE' finds 'Seestraße', and '+4915111' finds '+49 (151) 1-1' because only the digits
  // count. Without a sort option the newest comes first, which puts 'Bo 10' ahead of 'Bo 2'.
  test.each([
    [{ sort: 'name' }, ['Ann Reed', 'Bo 2', 'Bo 10', 'Zoë Ångström']],
    [{ sort: 'surname-desc' }, ['Ann Reed', 'Zoë Ångström', 'Bo 10', 'Bo 2']],
    [{ query: ' angstrom ZOE@ ' }, ['Zoë Ångström']],
    [{ query: 'STRASSE +4915111' }, ['Ann Reed']],
    [{ query: 'bo', category: 'Boat' }, ['Bo 10', 'Bo 2']],
    [{ category: 'Boat' }, ['Bo 10', 'Bo 2']],
    [{ uncategorized: true }, ['Ann Reed', 'Zoë Ångström']],
    [{ kind: 'group' }, []],
  ])('with the options %j shows %j', async (options, expected) => {
    expect(names(await loadPage(await contactsOf('few'), options))).toEqual(expected)
  })

  test('shows groups that were not changed for long, and the best matches of a search first', async () => {
    const contacts = await contactsOf('old')
    expect(names(await loadPage(contacts, { kind: 'group' }))).toEqual(['Club'])
    // Kai also matches, through the organization 'Guest house', and has a newer date than the
    // guests. Sorted by date, Kai would be first, so a guest in this place shows that a match in
    // the name ranks higher.
    expect(names(await loadPage(contacts, { query: 'guest' }))[0]).toMatch(/^Guest/)
  })

  test('immediately shows a new group, also for simultaneous requests', async () => {
    const contacts = await contactsOf('old')
    // Loads the groups once before the new one is added, so that an outdated earlier result would
    // show up as a total of 1.
    await loadPage(contacts, { kind: 'group' })
    const { server, session, authorization } = contacts.connection
    const another = new ContactsJmap(new JmapConnection(server, session, authorization, fetch), contacts.accountId)
    stored('old').addCard(['a'], group('New', []))
    // The delay keeps the first request open while the second client asks, so the two overlap.
    // Each has to count Club and New.
    mail.faults.add({ at: 'ContactCard/get', effect: 'delay', milliseconds: 100 })
    const pages = await Promise.all([contacts, another].map((each) => loadPage(each, { kind: 'group' })))
    expect(pages.map(({ total }) => total)).toEqual([2, 2])
  })

  test('labels email addresses and phone numbers by their use', async () => {
    // The feature mobile takes precedence over voice, and a context is put before the feature, as
    // in 'Home Fax'. A label on the card replaces the context, so 'd' is 'Boat' and not 'Work'.
    // The wrapping of the label of 'c' is removed and its words are separated. For 'e', the 'tel:'
    // prefix doesn't belong to the number.
    const phones = {
      a: { number: '1', features: { mobile: true, voice: true } },
      b: { number: '2', contexts: { private: true }, features: { fax: true } },
      c: { number: '3', label: '_$!<AssistantPhone>!$_' },
      d: { number: '4', label: 'Boat', contexts: { work: true } },
      e: { number: 'tel:+1-5' },
    }
    const { emails, phones: summaries } = contactSummary({
      phones,
      emails: { e: { address: 'a@x', contexts: { work: true } } },
    })
    expect(summaries.map(({ label }) => label)).toEqual(['Mobile', 'Home Fax', 'Assistant Phone', 'Boat', ''])
    expect(summaries.at(-1)?.number).toBe('+1-5')
    expect(emails).toMatchObject([{ label: 'Work' }])
  })

  // Each case breaks one rule: two options that exclude each other, an unknown kind, an unknown
  // sort, a query of 501 characters, a position that isn't a whole number, and a malformed viewId.
  test.each([
    { category: 'Boat', uncategorized: true },
    { kind: 'org' },
    { sort: 'age' },
    { query: 'x'.repeat(501) },
    { position: 0.5 },
    { viewId: 'mine' },
  ])('rejects the options %j', async (options) => {
    const failure = { status: 400, code: 'INVALID_QUERY' }
    await expect(listContacts(await contactsOf('few'), { ...defaultListOptions, ...options })).rejects.toMatchObject(
      failure,
    )
  })

  test('is loaded over several requests to sort it by name, and searched without loading it again', async () => {
    const contacts = await contactsOf('many')
    const sorted = { ...defaultListOptions, sort: 'name' }
    const building = await listContacts(contacts, sorted)
    // While the view is being built there are no items, and nextPosition stays 0, because the
    // caller has to repeat the first page and not go on to the next.
    expect(building).toMatchObject({ items: [], building: true, scanned: 5000, sourceTotal: 5020, nextPosition: 0 })
    const { viewId, queryState, state } = building
    const ready = await listContacts(contacts, { ...sorted, viewId, queryState, state })
    expect(names(ready).slice(0, 3)).toEqual(['Guest 0', 'Guest 1', 'Guest 2'])
    // A page has 25 contacts, so position 25 starts with Guest 25 and leads to 50.
    const next = await listContacts(contacts, { ...sorted, viewId, queryState, state, position: 25 })
    expect([names(next)[0], next.total, next.nextPosition]).toEqual(['Guest 25', 5020, 50])

    // Counts the ids that clients have asked for in ContactCard/get. The difference before and
    // after a search shows how many contacts were read again.
    const read = () =>
      mail.seen.flatMap(({ at, args }) => (at === 'ContactCard/get' ? ((args?.ids ?? []) as string[]) : []))
    const before = read().length
    expect(names(await listContacts(contacts, { ...defaultListOptions, query: 'guest 501' }))).toContain('Guest 5019')
    // A new load would read more than 5000 ids, so a difference below 25 shows that the search
    // used the contacts already in memory.
    expect(read().length - before).toBeLessThan(25)

    // A new connection to the same account can't use the viewId, so a view belongs to the client
    // that built it.
    const someoneElse = await contactsOf('many')
    const expired = { status: 409, code: 'CONTACT_VIEW_EXPIRED' }
    await expect(listContacts(someoneElse, { ...sorted, viewId })).rejects.toMatchObject(expired)
    stored('many').addCard(['a'], person('New'))
    // The view is a fixed snapshot. Although 'New' was just added, the total remains 5020 and
    // position 50 still shows Guest 50, so no contact is skipped or repeated while paging.
    const later = await listContacts(contacts, { ...sorted, viewId, queryState, state, position: 50 })
    expect([names(later)[0], later.total]).toEqual(['Guest 50', 5020])

    // Only changes are read again.
    const { cards } = stored('many')
    // One contact is removed and another is rewritten, in addition to the one added above. The
    // source total is 5020 + 1 - 1 = 5020, so the total alone couldn't reveal the changes; the
    // search results have to.
    const [first, second] = cards.all()
    cards.remove(first!.id)
    second!.content = person('Newer')
    cards.recordUpdate(second!.id)
    const searchResult = await listContacts(contacts, { ...defaultListOptions, query: 'new' })
    expect([names(searchResult).toSorted(), searchResult.building, searchResult.sourceTotal]).toEqual([
      ['New', 'Newer'],
      false,
      5020,
    ])
    // In these seeds the uid is also the name, so the uid of the removed contact can be searched
    // for and compared with the names found.
    const removedUid = String(first!.content.uid)
    expect(names(await listContacts(contacts, { ...defaultListOptions, query: removedUid }))).not.toContain(removedUid)
  })

  test.each(['updated', 'name'])(
    'sorted by %s shows every contact once while another program changes contacts',
    async (sort) => {
      const contacts = await contactsOf('busy')
      const shared = stored('busy')
      // Only these 120 contacts exist during the whole run, so only they must appear without
      // exception. Those that come and go in the meantime may be missing, but must not appear
      // twice.
      const before = shared.cards.all().map(({ content }) => String(content.uid))
      let writes = 0
      // Each call adds a contact, and every third call first removes one that was added earlier.
      // After 21 calls, 21 have been added and 7 removed, so 14 remain and positions on the server
      // keep moving.
      mail.faults.meanwhile = () => {
        writes++
        const others = shared.cards.all().filter(({ content }) => !before.includes(String(content.uid)))
        if (writes % 3 === 0 && others[0]) shared.cards.remove(others[0].id)
        shared.addCard(['a'], person(`Zz ${crypto.randomUUID()}`))
      }
      const seen: string[] = []
      let place: Partial<ContactListOptions> = { position: 0 }
      // The limit of 100 ends the test if the list never reports its end.
      for (let pages = 0; pages < 100; pages++) {
        const { items, nextPosition, building, queryState, viewId } = await listContacts(contacts, {
          ...defaultListOptions,
          sort,
          ...place,
        })
        seen.push(...items.map(({ uid }) => uid))
        if (nextPosition === null) break
        // While the view is being built, the first page has to be requested again, so position 0
        // replaces the next position.
        place = { position: nextPosition, queryState, viewId, ...(building && { position: 0 }) }
      }
      // Must be reset before the test ends, or the requests of later tests would change contacts
      // too.
      mail.faults.meanwhile = undefined
      // Without enough writes during the paging, the checks below would pass even for a list that
      // can't cope with changes.
      expect(writes).toBeGreaterThan(20)
      // An equal size means no uid was seen twice, and the next check finds original contacts that
      // were skipped.
      expect(new Set(seen).size).toBe(seen.length)
      expect(before.filter((uid) => !seen.includes(uid))).toEqual([])
    },
  )

  test('starts a search with the results of the mail server while contacts are loading', async () => {
    const contacts = await contactsOf('many')
    // The account has more contacts than one request loads, so the first answer is still building.
    // It already shows the match that the server found, and the finished view must agree with it.
    const search = { ...defaultListOptions, query: 'guest 4999', sort: 'closest' }
    const { viewId, building, items } = await listContacts(contacts, search)
    expect([building, items.map(({ name }) => name)]).toEqual([true, ['Guest 4999']])
    expect(names(await loadPage(contacts, { ...search, viewId }))).toEqual(['Guest 4999'])
  })

  test('suggests only valid categories', async () => {
    const page = await listCategories(await contactsOf('few'), { ...defaultListOptions, bookId: '' })
    // Two contacts carry 'Boat', but it is listed once. The keyword with a tab in it is not a
    // valid category and is left out.
    expect(page).toMatchObject({ items: ['Boat'], nextPosition: null })
  })
})

test('a contact opens only if it still has the same uid', async () => {
  const contacts = await contactsOf('few')
  // The id 'a' exists in both of the first two calls, and just the expected uid differs. That
  // gives CONTACT_CHANGED, whereas an unknown id gives CONTACT_GONE.
  expect(await readContact(contacts, 'a', 'Zoë Ångström')).toMatchObject({ familyName: 'Ångström' })
  await expect(readContact(contacts, 'a', 'Bo 2')).rejects.toMatchObject({ code: 'CONTACT_CHANGED' })
  await expect(readContact(contacts, 'gone')).rejects.toMatchObject({ code: 'CONTACT_GONE' })
})

test('a contact is found by email address without reading the whole address book', async () => {
  const contacts = await contactsOf('friend')
  // The server's log also holds the requests of earlier tests, so only entries from here on are
  // examined.
  const before = mail.seen.length
  expect(await findContactByAddress(contacts, 'ida@x.org')).toMatchObject({ name: 'Ida' })
  const read = mail.seen.slice(before).filter(({ at }) => at === 'ContactCard/query')
  expect(read.every(({ args }) => JSON.stringify(args).includes('ida@x.org'))).toBe(true)
  // The same words, but a different address.
  expect(await findContactByAddress(contacts, 'x@ida.org')).toBeNull()
})

describe('a group', () => {
  // Twice and Same exist in two address books, and this returns the first card with the uid. For
  // groups, the uid is unique here.
  const idOf = (uid: string) =>
    stored('groups')
      .cards.all()
      .find(({ content }) => content.uid === uid)!.id

  test('lists its members with all copies of their cards', async () => {
    const groups = new ContactGroups(await contactsOf('groups'))
    const { items, total } = await groups.members(idOf('Outer'), 0, undefined)
    // Same has one card in each address book and is still one member. A uid without a card stays
    // in the list with no contacts, so the total of 3 agrees with the group's own list.
    expect(items.map(({ uid, contacts }) => [uid, contacts.length])).toEqual([
      ['Inner', 1],
      ['Same', 2],
      ['gone', 0],
    ])
    expect(total).toBe(3)
  })

  test('of a phone lists its members, although it writes their uids in another form', async () => {
    const groups = new ContactGroups(await contactsOf('groups'))
    const { items } = await groups.members(idOf('Of phone'), 0, undefined)
    // The member keeps the uid as the group writes it, and the contact found for it has the bare
    // form.
    expect(items).toMatchObject([{ uid: `urn:uuid:${PHONE_UID}`, contacts: [{ uid: PHONE_UID }] }])
    expect((await groups.recipients(idOf('Of phone'))).recipients).toMatchObject([{ email: 'phone@x.org' }])
  })

  test('has each recipient once, including members of groups in it', async () => {
    const groups = new ContactGroups(await contactsOf('groups'))
    // Outer leads to Inner, Same and 'gone'. Inner adds Twice and Silent and points back to Outer,
    // which sets circular instead of recursing forever. 'gone' is the unresolved one and Silent
    // the one without email. The addresses of Twice, Same and their copies differ only in case, so
    // one recipient remains, under the name of Same, which is a direct member of Outer.
    expect(await groups.recipients(idOf('Outer'))).toEqual({
      recipients: [{ name: 'Same', email: 'TWICE@x.org' }],
      unresolved: 1,
      withoutEmail: 1,
      circular: true,
      unavailableAccounts: [],
    })
    // Twice exists, but it is a person and not a group.
    await expect(groups.recipients(idOf('Twice'))).rejects.toMatchObject({ code: 'GROUP_GONE' })
  })
})

test('birthdays have a year only if somebody entered one', async () => {
  const { items, incomplete, scanned } = await listBirthdays(await contactsOf('births'), defaultListOptions)
  const days = items.map(({ name, year, month, day }) => [name, year, month, day])
  // The year 1604 counts as not entered and becomes null. The timestamp at 23:30 UTC stays on
  // March 1, so no local time zone may move it to the next day.
  expect(days.toSorted()).toEqual([
    ['Night', 1990, 3, 1],
    ['Phone', null, 4, 1],
  ])
  // Vague and Band both have a birth date with just a year, but Band is a group and doesn't count
  // as incomplete. All four cards count as scanned.
  expect([incomplete, scanned]).toEqual([1, 4])
})

test('photos on other websites are never loaded', async () => {
  const contacts = await contactsOf('friend')
  const first = await readPhoto(contacts, 'a', { photoId: undefined, metadataOnly: false })
  // The logo is not a photo, so 4 of the 5 media count. 'near' is selected because it is the first
  // photo that isn't external, and its type is corrected from image/jpg to image/gif by its
  // content.
  expect(first).toMatchObject({
    count: 4,
    externalBlocked: true,
    selectedId: 'near',
    selectedExternal: false,
    uri: gif,
  })
  // The label on the card is trimmed. Photos without one are numbered by their place among the
  // photos, so after 'Ida' in second place comes 'Photo 3'.
  expect(first.photos.map(({ label, remote }) => [label, remote])).toEqual([
    ['Photo 1', true],
    ['Ida', false],
    ['Photo 3', false],
    ['Photo 4', false],
  ])
  const show = (photoId: string) => readPhoto(contacts, 'a', { photoId, metadataOnly: false })
  // An external photo can be selected but comes without a uri, so the browser has nothing to load.
  // 'old' gets the missing type from its content, and 'wrong' fails although it declares a type.
  expect(await show('far')).not.toHaveProperty('uri')
  expect(await show('old')).toMatchObject({ uri: gif })
  await expect(show('wrong')).rejects.toThrow('This photo format is unavailable.')
  await expect(show('logo')).rejects.toMatchObject({ code: 'CONTACT_PHOTO_GONE' })
  await expect(show('')).rejects.toMatchObject({ code: 'INVALID_CONTACT_PHOTO' })
})

test("related mail is from or to the contact, and doesn't only mention the name", async () => {
  const login = 'friend@tavro.test'
  // Builds a minimal message with a blank line between headers and body, and delivers it to the
  // mailbox of 'friend', whatever its To header says.
  const deliver = (from: string, to: string, subject: string) =>
    mail.deliver(login, `From: ${from}\r\nTo: ${to}\r\nSubject: ${subject}\r\n\r\nHello\r\n`)
  deliver('Ida <ida@x.org>', login, 'From her')
  // Her address is only the display name here. A server that searches names too returns this
  // message, and the exact comparison of addresses has to remove it.
  deliver('"ida@x.org" <other@x.org>', login, 'Named like her')
  deliver(login, 'IDA@x.org', 'To her')
  const contacts = await contactsOf('friend')
  const start = { position: 0, queryState: undefined, contactState: undefined }
  const page = await findRelatedMail(contacts, 'a', contacts.accountId, start)
  expect(page.items.map(({ subject }) => subject).sort()).toEqual(['From her', 'To her'])
  expect(page.nextPosition).toBeNull()

  const { queryState, contactState } = page
  // Position 50 lies after the end, as only a few messages exist. That must give an empty last
  // page and not an error, even if the server reports another position.
  const later = { position: 50, queryState: queryState!, contactState }
  expect(await findRelatedMail(contacts, 'a', contacts.accountId, later)).toMatchObject({
    items: [],
    nextPosition: null,
  })
  const changed = { status: 409, code: 'CONTACT_MAIL_CHANGED' }
  // 'b' is Mute, a contact without addresses. The contactState belongs to Ida, and it is compared
  // before the missing addresses are considered, so a later page fails while the first page below
  // is simply empty.
  await expect(findRelatedMail(contacts, 'b', contacts.accountId, later)).rejects.toMatchObject(changed)
  expect(await findRelatedMail(contacts, 'b', contacts.accountId, start)).toMatchObject({ items: [], queryState: null })
})

test('related events are those with the contact as a participant, except canceled ones', async () => {
  const contacts = await contactsOf('friend')
  const day = { after: '2031-03-03T00:00:00', before: '2031-03-05T00:00:00', timeZone: 'UTC', position: 0 }
  const start = { ...day, queryState: undefined, contactState: undefined }
  const page = await findRelatedEvents(contacts, 'a', contacts.accountId, start)
  expect(page.items.map(({ title }) => title)).toEqual(['With Ida'])
  const { queryState, contactState } = page
  // Both states are sent, so the request is valid in form. Only the end of the range moved by a
  // day, which changes the derived contactState and leads to the 409.
  const later = { ...day, before: '2031-03-06T00:00:00', position: 1, queryState, contactState }
  await expect(findRelatedEvents(contacts, 'a', contacts.accountId, later)).rejects.toMatchObject({
    status: 409,
    code: 'CONTACT_EVENTS_CHANGED',
  })
})
