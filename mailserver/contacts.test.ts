/*
 * Tests contacts through JMAP calls to a mail server that is started for each test, with the two
 * users Ann and Bob. Most tests create cards, change them and read them back, because what the
 * server returns differs from what was sent in ways that clients have to cope with. Others cover
 * the rights in a shared address book and the parsing of an uploaded vCard. The helpers shorten
 * responses to what the tests compare.
 */
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import type { JsonObject } from '../shared/lib/json.ts'
import { type MailServer, startMailServer } from './server.ts'
import { TestClient } from './test-client.ts'

let server: MailServer
let ann: TestClient
let bob: TestClient

// A new server for each test lets them reuse uids such as `u` and count on predictable address
// book ids.
beforeEach(async () => {
  const accounts = ['ann', 'bob'].map((name) => ({ login: `${name}@x.org`, password: 'secret', displayName: name }))
  server = await startMailServer({ accounts })
  ann = new TestClient(server, 'ann@x.org', 'secret')
  bob = new TestClient(server, 'bob@x.org', 'secret')
})
// Returns the result of closing, so that Vitest waits if it is a promise.
afterEach(() => server.close())

/**
 * The tests count on `a` being the id of the address book that an account has from the start.
 */
const inBook = { addressBookIds: { a: true } }

/**
 * Creates cards under keys chosen by the test and returns the new ids and the failures by the same
 * keys. Bob passes Ann's `accountId` to write to her account.
 */
async function create(client: TestClient, cards: Record<string, JsonObject>, accountId = client.accountId) {
  type SetResponse = { created?: Record<string, { id: string }>; notCreated?: Record<string, JsonObject> }
  const response = await client.call<SetResponse>('ContactCard/set', { accountId, create: cards })
  // Leaves out the description of an error, so tests don't depend on its wording. A duplicate uid
  // is reduced to `invalidProperties` and `['uid']`.
  const failed = Object.entries(response.notCreated ?? {}).map(([key, { type, properties }]) => [
    key,
    [type, properties],
  ])
  return { ids: response.created ?? {}, failed: Object.fromEntries(failed) }
}

/**
 * The assertion hides a missing card: for an unknown id, the result would be undefined.
 */
async function read(client: TestClient, id: string, properties?: string[]): Promise<JsonObject> {
  const { list } = await client.call<{ list: JsonObject[] }>('ContactCard/get', { ids: [id], properties })
  return list[0]!
}

describe('a card', () => {
  test('is returned as it was sent, except for what a vCard cannot represent', async () => {
    // Inside a note, a vendor property survives. The same property directly on a card is rejected,
    // as `vendor` shows below.
    const notes = { n1: { note: 'x', 'example.org:color': 'green' } }
    // All four cards are in one request, which shows that a rejected card doesn't prevent the
    // others from being created. `twin` fails because `kept` takes the uid first.
    const { ids, failed } = await create(ann, {
      kept: {
        ...inBook,
        uid: 'u1',
        created: '2024-05-01T10:00:00.25Z',
        name: { components: [{ kind: 'given', value: 'Zoë' }], isOrdered: false, defaultSeparator: '' },
        notes,
        onlineServices: { s1: { user: '@zo' } },
        vCard: { properties: [['X-Shoe', {}, 'text', '39']] },
      },
      vendor: { ...inBook, uid: 'u2', 'example.org:color': 'green' },
      twin: { ...inBook, uid: 'u1' },
      homeless: { uid: 'u3', addressBookIds: {} },
    })
    expect(failed).toEqual({
      vendor: ['invalidProperties', ['example.org:color']],
      twin: ['invalidProperties', ['uid']],
      homeless: ['invalidProperties', ['addressBookIds']],
    })
    const { id } = ids.kept!
    // The comparison is exact, so it also proves what is missing: `onlineServices`, the separator
    // and, unless requested, `vCard`. The creation time loses its fraction, the name counts as
    // ordered, and `full` is derived from the components.
    expect(await read(ann, id)).toEqual({
      ...inBook,
      id,
      uid: 'u1',
      created: '2024-05-01T10:00:00Z',
      name: { components: [{ kind: 'given', value: 'Zoë' }], isOrdered: true, full: 'Zoë' },
      notes,
    })
    // The name of the property comes back in lower case, and its type `text` as `unknown`.
    expect(await read(ann, id, ['vCard'])).toMatchObject({ vCard: { properties: [['x-shoe', {}, 'unknown', '39']] } })
  })

  test('can be patched at any depth, but only within existing members', async () => {
    const { ids } = await create(ann, { c: { ...inBook, uid: 'u', emails: { e: { address: 'a@x.org' } } } })
    const { id } = ids.c!
    const patch = (changes: JsonObject) => ann.call('ContactCard/set', { update: { [id]: changes } })
    expect(await patch({ 'emails/e/address': 'b@x.org' })).toHaveProperty('updated')
    // The card has no `phones`, so the path has no parent in which a number could be set.
    expect(await patch({ 'phones/p/number': '1' })).toHaveProperty('notUpdated')
    // The `id` is returned although it wasn't requested. The absence of `phones` shows that the
    // failed patch left nothing behind.
    expect(await read(ann, id, ['emails', 'phones'])).toEqual({ id, emails: { e: { address: 'b@x.org' } } })
  })

  describe('with labels that a phone has set', () => {
    /** Returns a card with phone numbers and the labels that a phone has set. */
    function labeled(labels: string[]) {
      // Ids count from 1 and groups from 0: the third label belongs to `k3` and `item2`.
      const groups = labels.map((_, index) => ({ id: `k${index + 1}`, parameters: { group: `item${index}` } }))
      // The shared group is what ties a label to its number in a vCard, so both properties name
      // it.
      const convertedProperties = groups.flatMap(({ id, parameters }) => [
        [`phones/${id}/number`, { parameters }],
        [`phones/${id}/label`, { name: 'x-ablabel', parameters }],
      ])
      // Each number equals its original id, so a result such as `k3 Cabin` reveals whether a
      // number still has its own label.
      const phones = Object.fromEntries(groups.map(({ id }, index) => [id, { number: id, label: labels[index] }]))
      return { ...inBook, phones, vCard: { convertedProperties: Object.fromEntries(convertedProperties) } }
    }
    const describePhones = (phones: unknown) =>
      Object.values(phones as Record<string, JsonObject>).map(({ number, label }) => `${number} ${label}`)

    test('loses several numbers when all others are written without one, and keeps an empty property when only that one is removed', async () => {
      const card = labeled(['Boat', 'Shed', 'Cabin'])
      // The cards need different uids, because an account rejects a second card with the same one.
      const { ids } = await create(ann, { whole: { ...card, uid: 'u' }, single: { ...card, uid: 'v' } })
      const [whole, single] = [ids.whole!.id, ids.single!.id]
      const { k1: _, ...rest } = card.phones
      // Both updates are meant to remove only `k1`: the first writes the remaining numbers as a
      // whole, the second deletes one member by its path.
      await ann.call('ContactCard/set', { update: { [whole]: { phones: rest }, [single]: { 'phones/k1': null } } })
      // `k2` is gone too, although it was written.
      expect(describePhones((await read(ann, whole)).phones)).toEqual(['k3 Cabin'])
      expect(describePhones((await read(ann, single)).phones)).toEqual(['k2 Shed', 'k3 Cabin'])
      const { vCard } = await read(ann, single, ['vCard'])
      // The label of the removed number stays behind as a property without a value, still in the
      // group `item0`.
      expect(vCard).toMatchObject({ properties: [['x-ablabel', { group: 'item0' }, 'unknown', []]] })
    })

    test('mixes up nine numbers after two changes of anything else, unless the numbers are written as well', async () => {
      const labels = Array.from({ length: 9 }, (_, index) => `Label ${index + 1}`)
      const card = labeled(labels)
      const { ids } = await create(ann, { kept: { ...card, uid: 'u' }, mixed: { ...card, uid: 'v' } })
      // Both cards get the same kind of note. Only what is passed as `more` differs, so the phones
      // must be the cause of different results.
      const change = (name: string, more: JsonObject) =>
        ann.call('ContactCard/set', { update: { [ids[name]!.id]: { notes: { n: { note: name } }, ...more } } })
      for (const _ of [1, 2]) {
        await change('mixed', {})
        await change('kept', { phones: card.phones })
      }
      // Sorting makes the order of the numbers irrelevant. The expected list is already sorted,
      // since `k1` to `k9` have one digit each; `k10` would come before `k2`.
      const getPhones = async (name: string) => describePhones((await read(ann, ids[name]!.id)).phones).sort()
      expect(await getPhones('kept')).toEqual(describePhones(card.phones))
      // Checks only that entries got lost, not which ones.
      expect((await getPhones('mixed')).length).toBeLessThan(9)
    })
  })

  test('has its address split in three if the time zone and the coordinates were separate properties', async () => {
    // Marks both members as coming from separate GEO and TZ properties instead of the address
    // itself.
    const convertedProperties = { 'addresses/k1/coordinates': { name: 'geo' }, 'addresses/k1/timeZone': { name: 'tz' } }
    const street = { components: [{ kind: 'name', value: 'Lake 5' }] }
    const addresses = { k1: { ...street, coordinates: '50.9;6.9', timeZone: 'Etc/GMT-1' } }
    const { ids } = await create(ann, { c: { ...inBook, uid: 'u', addresses, vCard: { convertedProperties } } })
    // Each part becomes an address of its own. The original id stays with the time zone, not with
    // the street.
    const split = {
      k1: { timeZone: 'Etc/GMT-1' },
      k2: { coordinates: '50.9;6.9' },
      'k1-3': { ...street, isOrdered: true },
    }
    expect((await read(ann, ids.c!.id)).addresses).toEqual(split)
  })
})

test('a shared address book gives access only to itself, with the granted rights', async () => {
  // The new address book gets the id `b`, which the rest of this test uses.
  await ann.call('AddressBook/set', { create: { club: { name: 'Club' } } })
  const both = { addressBookIds: { a: true, b: true } }
  const { ids } = await create(ann, { hidden: inBook, open: { addressBookIds: { b: true } }, both })
  // Replaces all of Bob's rights to the book, so each later call has to repeat those he already
  // has.
  const share = (rights: JsonObject) =>
    ann.call('AddressBook/set', { update: { b: { [`shareWith/${bob.accountId}`]: rights } } })
  const { accountId } = ann
  const findCards = () => bob.call('ContactCard/query', { accountId })
  // Without any shared address book, Bob can't even query the account.
  expect(await findCards()).toMatchObject({ type: 'forbidden' })

  await share({ mayRead: true })
  // The list has to match completely, so `hidden`, which is only in Ann's own book, must not
  // appear.
  expect(await findCards()).toMatchObject({ ids: [ids.open!.id, ids.both!.id] })
  const added = { uid: 'b', addressBookIds: { b: true } }
  expect((await create(bob, { added }, accountId)).failed).toHaveProperty('added')

  await share({ mayRead: true, mayWrite: true })
  expect((await create(bob, { added }, accountId)).failed).toEqual({})
  // `both` is also in the book `a`, which isn't shared. Write access to only one of its books
  // isn't enough to change it, while `open` is updated in the same request.
  const update = { [ids.both!.id]: { language: 'de' }, [ids.open!.id]: { language: 'de' } }
  expect(await bob.call('ContactCard/set', { accountId, update })).toMatchObject({
    updated: { [ids.open!.id]: null },
    notUpdated: { [ids.both!.id]: { type: 'forbidden' } },
  })
  const destroy = [ids.open!.id]
  const remove = () => bob.call('ContactCard/set', { accountId, destroy })
  // The right to write doesn't include deleting.
  expect(await remove()).toMatchObject({ notDestroyed: { [destroy[0]!]: { type: 'forbidden' } } })
  await share({ mayRead: true, mayWrite: true, mayDelete: true })
  expect(await remove()).toMatchObject({ destroyed: destroy })
  await bob.call('AddressBook/set', { accountId, update: { b: { name: "Ann's" } } })
  const nameFor = async (client: TestClient) =>
    (await client.call<{ list: JsonObject[] }>('AddressBook/get', { accountId, ids: ['b'] })).list[0]!.name
  // A sharee's new name for the book applies only to the sharee.
  expect([await nameFor(ann), await nameFor(bob)]).toEqual(['Club', "Ann's"])
})

test('reads vCards of old programs', async () => {
  // Covers several old notations: parameters without names, Latin-1 in quoted-printable, where
  // `=DF` is ß and `=FC` is ü, and a final `=` that continues the line, so `J=FCr=` and `gen` give
  // Jürgen. In the folded note, only the first space is removed, which joins `t` and `wo`. The
  // photo's Base64 data ends at the empty line.
  const lines = [
    'BEGIN:VCARD',
    'VERSION:2.1',
    'N;ENCODING=QUOTED-PRINTABLE;CHARSET=ISO-8859-1:Wei=DF;J=FCr=',
    'gen',
    'FN:J. W.',
    'TEL;HOME;CELL:1',
    'item1.EMAIL;type=pref:j@x.org',
    'item1.X-ABLabel:Boat',
    'BDAY:--0401',
    'X-SHOE:39',
    'NOTE:one\\, t',
    ' wo\\nthree',
    'PHOTO;PNG;BASE64:',
    '  iVBO',
    '  Rw0K',
    '',
    'END:VCARD',
    'BEGIN:VCARD',
    'END:VCARD',
  ]
  const upload = async (body: string) => {
    const response = await ann.fetch(`/jmap/upload/${ann.accountId}/`, { method: 'POST', body })
    return (await response.json()).blobId as string
  }
  // The second upload isn't a vCard, and must be reported without affecting the first.
  const [card, text] = [await upload(lines.join('\r\n')), await upload('hello')]
  type ParseResponse = { parsed: Record<string, JsonObject>; notParsable: string[] }
  const response = await ann.call<ParseResponse>('ContactCard/parse', { blobIds: [card, text] })
  expect(response.notParsable).toEqual([text])
  // The empty second card in the file leaves no trace. HOME and CELL become a context and a
  // feature, and the grouped X-ABLabel becomes the label of the email address. PNG isn't used as
  // the media type of the photo, but kept as a parameter. What has no counterpart, such as the old
  // version number, ends up in `properties`.
  expect(response.parsed[card]).toEqual({
    '@type': 'Card',
    version: '1.0',
    name: {
      components: [
        { kind: 'surname', value: 'Weiß' },
        { kind: 'given', value: 'Jürgen' },
      ],
      full: 'J. W.',
    },
    phones: { k1: { number: '1', contexts: { private: true }, features: { mobile: true } } },
    emails: { k1: { address: 'j@x.org', contexts: { pref: true }, label: 'Boat' } },
    anniversaries: { k1: { kind: 'birth', date: { '@type': 'PartialDate', month: 4, day: 1 } } },
    notes: { k1: { note: 'one, two\nthree' } },
    media: { k1: { kind: 'photo', uri: 'data:;base64,iVBORw0K' } },
    vCard: {
      convertedProperties: {
        'emails/k1/address': { parameters: { group: 'item1' } },
        'emails/k1/label': { name: 'x-ablabel', parameters: { group: 'item1' } },
        'media/k1/uri': { parameters: { png: '' } },
      },
      properties: [
        ['version', {}, 'unknown', '2.1'],
        ['x-shoe', {}, 'unknown', '39'],
      ],
    },
  })
})
