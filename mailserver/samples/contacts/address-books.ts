/*
 * Builds the address books of the sample accounts from JSContact cards. createCard derives a card
 * from a person of the sample mail, and groups refer to such cards by the uid that uidOf
 * calculates. The fixed cards are created once, when the module is loaded, and the same objects
 * are handed to every owner, so changing one in place would change it for all. Only the generated
 * crowd depends on the date given to addressBooks.
 */
import type { JsonObject } from '../../../shared/lib/json.ts'
import type { SeedAddressBook } from '../../seed.ts'
import * as people from '../people.ts'
import { manyPeople } from './many-people.ts'
import { portrait } from './portrait.ts'

const { mira, jonas, astrid, samira, tomasz, beatrix, yuki, helene, juergen, freya, pete, lotte } = people

/**
 * Any value that people.ts exports. Each of them therefore needs a name and an address, or the
 * functions below no longer compile.
 */
type Contact = (typeof people)[keyof typeof people]

/**
 * Cards and groups both get their uids here, so a group finds its members without looking at the
 * cards. A new address changes both sides together.
 */
const uidOf = ({ address }: Contact) => `card-of-${address}`

/** Creates the card of somebody who appears in the sample mail. */
function createCard(person: Contact, more: JsonObject = {}): JsonObject {
  // The first word is the given name and all others form the surname. A name of one word gets an
  // empty surname.
  const [given = '', ...surname] = person.name.split(' ')
  // `more` replaces whole properties and does not merge them. Samira's card from the old phone
  // passes its own emails and thus loses e1; it also passes a uid, which makes it a different card
  // from the one in her studio entry.
  return {
    '@type': 'Card',
    version: '1.0',
    uid: uidOf(person),
    kind: 'individual',
    created: '2021-03-14T09:26:53Z',
    name: {
      components: [
        { kind: 'given', value: given },
        { kind: 'surname', value: surname.join(' ') },
      ],
    },
    emails: { e1: { address: person.address } },
    ...more,
  }
}

/**
 * An unknown year is left out entirely, which makes the date a partial one, as for Tomasz on 9
 * September.
 */
const date = (month: number, day: number, year?: number) => ({
  '@type': 'PartialDate',
  month,
  day,
  ...(year === undefined ? {} : { year }),
})
/**
 * Uses the id b1, so a birth can be spread next to a wedding with the id w1.
 */
const birth = (month: number, day: number, year?: number) => ({ b1: { kind: 'birth', date: date(month, day, year) } })
/**
 * The media type has to match what portrait draws. `skin` must be from 0 to 4.
 */
const photo = (skin: number, variant: number) => ({
  m1: { kind: 'photo', mediaType: 'image/png', uri: portrait(skin, variant) },
})
/**
 * Samira's title points to the id o1 of this organization.
 */
const studio = { organizations: { o1: { name: 'Fernhill Landscape', units: [{ name: 'Studio' }] } } }
const home = {
  a1: {
    components: [
      { kind: 'name', value: 'Weaver’s Yard' },
      { kind: 'number', value: '14' },
      { kind: 'postcode', value: 'LA22 9BU' },
      { kind: 'locality', value: 'Ambleside' },
    ],
    countryCode: 'GB',
    contexts: { private: true },
  },
}

/**
 * Covers special dates: Astrid was born on 29 February, and Jonas has a wedding day besides his
 * birthday, the same day on which the yearly event in the family calendar begins.
 */
const family = [
  createCard(mira, { anniversaries: birth(5, 17, 1984), addresses: home, media: photo(0, 3) }),
  createCard(jonas, {
    anniversaries: { ...birth(11, 2, 1981), w1: { kind: 'wedding', date: date(8, 22, 2009) } },
    addresses: home,
    media: photo(1, 5),
    phones: { p1: { number: '+44 7700 900114', features: { mobile: true } } },
  }),
  createCard(astrid, { anniversaries: birth(2, 29, 1952), nicknames: { n1: { name: 'Mormor' } }, media: photo(0, 9) }),
]

/**
 * Nearly every card shows a property that the others lack. Yuki's name replaces the usual
 * components to put the surname first, and its localization is a patch whose key is the path
 * name/full.
 */
const others = [
  createCard(samira, {
    ...studio,
    titles: { t1: { name: 'Studio lead', organizationId: 'o1' } },
    phones: { p1: { number: '+44 7700 900201', features: { mobile: true } }, p2: { number: '+44 15394 32110' } },
    media: photo(1, 7),
  }),
  createCard(tomasz, { ...studio, titles: { t1: { name: 'Plant specialist' } }, anniversaries: birth(9, 9) }),
  createCard(beatrix, { ...studio, speakToAs: { pronouns: { p1: { pronouns: 'she/her' } } }, media: photo(4, 4) }),
  createCard(yuki, {
    name: { components: ['田中', '由紀'].map((value, place) => ({ kind: place ? 'given' : 'surname', value })) },
    localizations: { en: { 'name/full': 'Yuki Tanaka' } },
    language: 'ja',
  }),
  createCard(helene, {
    organizations: { o1: { name: 'Pépinière du Lac' } },
    links: { l1: { uri: 'https://pepiniere-du-lac.example' } },
  }),
  createCard(juergen, {
    organizations: { o1: { name: 'Natursteinwerk Weiß' } },
    vCard: { properties: [['x-customer', {}, 'text', '4711']] },
  }),
  createCard(freya, { phones: { p1: { number: '+44 7700 900733' } }, keywords: { Rowing: true }, media: photo(0, 0) }),
  createCard(pete, { keywords: { Rowing: true } }),
  createCard(lotte, {
    keywords: { Rowing: true },
    onlineServices: { s1: { service: 'Mastodon', user: '@lotte', uri: 'https://social.example/@lotte' } },
  }),
  createCard(people.ruben, {
    organizations: { o1: { name: 'Castellanos Homes' } },
    notes: { n1: { note: 'Landlord. Mondays to Thursdays.' } },
  }),
  createCard(people.ines),
  createCard(people.dmitri),
  createCard(people.noa),
  // Not everybody is a person, and not every person has a name.
  {
    uid: 'boat-house',
    kind: 'org',
    name: { full: 'Kestrel Boat House' },
    phones: { p1: { number: '+44 15394 33000' } },
  },
  { uid: 'nameless', emails: { e1: { address: 'lost.and.found@example.net' } } },
]

function group(uid: string, name: string, members: string[]): JsonObject {
  // Members are a set, written as an object with true for each uid, so a repeated member would
  // count once.
  const set = Object.fromEntries(members.map((member) => [member, true]))
  return { '@type': 'Card', version: '1.0', uid, kind: 'group', name: { full: name }, members: set }
}

/**
 * The family has to stay first, because addressBooks takes it by its index. The members of the
 * pond list have their cards in another address book than the group itself.
 */
const groups = [
  group('group-family', 'Family', [mira, jonas, astrid].map(uidOf)),
  group('group-studio', 'Studio', [samira, tomasz, beatrix].map(uidOf)),
  // One member's card no longer exists, but the group still refers to it.
  group('group-rowing', 'Rowing crew', [...[mira, freya, pete, lotte].map(uidOf), 'card-of-somebody-who-left']),
  group('group-pond', 'Pond list', [people.gwen, people.ravi, people.marta, people.otto, people.sunniva].map(uidOf)),
]

/** Duplicates of other contacts, with the spelling and the fields that an old phone uses. */
const fromPhone = [
  // The same card, copied by another program with its uid.
  createCard(freya),
  createCard(samira, {
    uid: 'phone-1',
    name: { full: 'Samira Haddad' },
    emails: { k1: { address: 'Samira@Fernhill.example', label: 'Studio' } },
    phones: { k1: { number: '07700 900201', label: 'Mobile (new)' } },
    anniversaries: birth(7, 30, 1604),
    vCard: {
      convertedProperties: {
        'anniversaries/b1/date': { parameters: { 'x-apple-omit-year': '1604' } },
        'phones/k1/label': { name: 'x-ablabel', parameters: { group: 'item1' } },
        'phones/k1/number': { parameters: { group: 'item1' } },
      },
    },
  }),
  createCard(pete, { uid: 'phone-2', name: { full: 'Abara, Pete' }, phones: { k1: { number: '+44 7700 900861' } } }),
  createCard(lotte, {
    uid: 'phone-3',
    emails: { k1: { address: 'lotte.v@example.com' } },
    phones: { k1: { number: '+31 6 12345678' } },
  }),
  createCard(people.ruben, { uid: 'phone-4', name: { full: 'Ruben (landlord)' } }),
  createCard(jonas, { uid: 'phone-5', name: { full: 'Jonas' }, phones: { k1: { number: '07700900114' } } }),
  createCard(people.ines, { uid: 'phone-6', notes: { k1: { note: 'Inês from the choir' } } }),
]

/**
 * The arrow function matters: map would pass the index to createCard as its second argument.
 */
const pond = [people.gwen, people.ravi, people.marta, people.otto, people.sunniva].map((person) => createCard(person))

/** Mira's contacts fill several pages. The others only have their family. */
export function addressBooks(owner: Contact, now: Date): SeedAddressBook[] {
  // The family group fits here because all three of its members are among these cards.
  if (owner !== mira) return [{ cards: [...family, groups[0]!] }]
  // The first book has 302 cards: 3 of the family, 15 others, 4 groups and 280 generated ones.
  // Freya's card is also in the old phone with the same uid, so a uid is unique only within a
  // book.
  return [
    { name: 'Contacts', cards: [...family, ...others, ...groups, ...manyPeople(280, now)] },
    { name: 'Garden pond list', cards: pond },
    { name: 'Old phone', cards: fromPhone },
  ]
}
