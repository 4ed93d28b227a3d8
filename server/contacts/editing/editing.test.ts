/*
 * Tests saving contacts from the editor through ContactActions against a test mail server whose
 * store can be read directly. A typical test puts a card into that store, opens it as a view,
 * saves the view with some changed fields and then reads the stored card. The server and its cards
 * are shared by the whole file, so writes are counted from an earlier count and not from zero. The
 * groups cover repeated requests after a lost response, and edits that must keep, convert or
 * refuse data.
 */
import { afterAll, beforeEach, describe, expect, test } from 'vitest'
import { startMailServer } from '../../../mailserver/server.ts'
import { anna } from '../../../mailserver/test-people.ts'
import { parseVcard } from '../../../mailserver/vcard/parse-vcard.ts'
import type { ContactEditorView } from '../../../shared/contacts/contacts.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { connectionFor, withChanges } from '../../jmap/testing.ts'
import { emails, group, person } from '../testing.ts'
import { ContactActions } from './contact-actions.ts'

/**
 * The second account is needed only for the test of shared books. With rate limits, the many quick
 * requests of these tests could be refused.
 */
const mail = await startMailServer({ accounts: [anna, { ...anna, login: 'ben@tavro.test' }], rateLimits: false })
const connection = await connectionFor(mail, anna)
const { contacts, id: accountId } = mail.account(anna.login)
const actions = new ContactActions(connection, accountId)
// Clearing keeps a fault that one test has left over from hitting the next one.
beforeEach(() => {
  mail.faults.clear()
  mail.faults.switches.shuffleMembers = true
})
afterAll(() => mail.close())

/**
 * This counts over the whole file, so a test has to compare it with a count taken before its own
 * save.
 */
const writes = () => mail.seen.filter(({ at }) => at === 'ContactCard/set').length
/**
 * Reads the store directly, not through the editor, so hidden properties can be checked as well.
 */
const content = (id: string) => contacts.cards.get(id)!.content
const png = `data:image/png;base64,${Buffer.from('89504e470d0a1a0a00', 'hex').toString('base64')}`

/** Adds a card to the mail server and opens it in the editor. */
async function openCard(card: JsonObject): Promise<ContactEditorView> {
  // The copy keeps the server from sharing objects with the test, which would let a change to the
  // stored card alter the expected value too.
  const { id } = contacts.addCard(['a'], structuredClone(card))
  return actions.editor(id)
}
/**
 * Sends the view back whole, with its id and revision. Later keys win, so a field in more replaces
 * the one of the view.
 */
const save = (view: ContactEditorView, more: JsonObject) => actions.save({ kind: 'save', ...view, ...more })

/**
 * A null sourceIndex marks a component that has no stored counterpart.
 */
function component(kind: string, value: string) {
  return { key: kind, sourceIndex: null, kind, value }
}

/** The request for a new contact. */
function newContact(more: JsonObject = {}) {
  // Some values are chosen because they may be stored differently: the components are not ordered,
  // the role names no organization although there is just one, and the time has half a second.
  // These are differences that matchesRequest ignores.
  return {
    kind: 'save',
    uid: `urn:uuid:${crypto.randomUUID()}`,
    name: ' Ann Reed ',
    addressBookIds: ['a'],
    structuredName: {
      components: [component('given', 'Ann'), component('surname', 'Reed')],
      ordered: false,
      separator: ' ',
    },
    emails: [{ id: 'e1', address: 'ann@x.org', label: 'Home' }],
    phones: [],
    organizations: [{ id: 'o1', name: 'Pond Ltd' }],
    titles: [{ id: 't1', name: 'Gardener', kind: 'role', organizationId: '' }],
    anniversaries: [
      { id: 'w', kind: 'wedding', dateType: 'timestamp', year: '', month: '', day: '', utc: '2010-06-01T00:00:00.5Z' },
    ],
    addresses: [
      { id: 'a1', full: '5 Lake St.', countryCode: '', contexts: [], components: [], ordered: false, separator: ' ' },
    ],
    photoChange: { id: 'p1', uri: png },
    ...more,
  }
}

describe('after a lost response', () => {
  test('the same request returns the new contact, and only one exists', async () => {
    // The request is built once, since a second call would create another uid and thus another
    // contact.
    const action = newContact()
    // The server stores the card, but its answer is lost, so the client can't know the outcome.
    mail.faults.add({ at: 'ContactCard/set', effect: 'apply-then-drop' })
    await expect(actions.save(action)).rejects.toMatchObject({ status: 409, code: 'CONTACT_UNCERTAIN' })
    const { id, unchanged } = await actions.save(action)
    expect(unchanged).toBe(true)
    expect(contacts.cards.all().filter((card) => card.content.uid === action.uid)).toHaveLength(1)
    expect(content(id)).toMatchObject({
      name: { full: 'Ann Reed', components: [{ kind: 'given', value: 'Ann' }, { kind: 'surname' }] },
      media: { p1: { kind: 'photo', uri: png } },
      updated: expect.stringMatching(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\dZ$/),
    })
    // The uid exists by now, and with another name the request no longer describes the stored
    // card.
    await expect(actions.save({ ...action, name: 'Ann Other' })).rejects.toMatchObject({ code: 'CONTACT_CHANGED' })
  })

  test('the same request returns the changed contact, and other changes are not overwritten', async () => {
    // Phones store empty components.
    const components = ['Lake Road', ''].map((value) => ({ kind: 'name', value }))
    const view = await openCard(person('Bo Lund', { ...emails('bo@x.org'), addresses: { k1: { components } } }))
    // The surname keeps sourceIndex 1 while it moves to the first place. On the second attempt the
    // stored name has one component left, so this index no longer fits, and the result has to be
    // recognized without applying the edit again.
    const [, surname] = view.structuredName.components
    const shorter = { structuredName: { ...view.structuredName, components: [surname] }, name: 'Lund' }
    mail.faults.add({ at: 'ContactCard/set', effect: 'apply-then-drop' })
    await expect(save(view, shorter)).rejects.toMatchObject({ code: 'CONTACT_UNCERTAIN' })
    expect(await save(view, shorter)).toEqual({ id: view.id, unchanged: true })
    const before = writes()
    // The view still has the revision from before the first save, so a different change is refused
    // instead of overwriting the newer card.
    await expect(save(view, { name: 'Bob' })).rejects.toMatchObject({ status: 409, code: 'CONTACT_CHANGED' })
    expect(writes()).toBe(before)
  })

  test('the same request succeeds for a new member of an Apple group, whose uid is stored in another form', async () => {
    // The card is a group only through this vCard property, not through a kind of its own.
    const properties = [['x-addressbookserver-kind', {}, 'unknown', 'group']]
    const { id, revision } = await openCard({ uid: 'band', name: { full: 'Band' }, vCard: { properties } })
    mail.faults.add({ at: 'ContactCard/set', effect: 'apply-then-drop' })
    const add = (...members: string[]) => actions.save({ kind: 'members', id, revision, members })
    await expect(add('ann')).rejects.toMatchObject({ code: 'CONTACT_UNCERTAIN' })
    expect(await add('ann')).toEqual({ id, unchanged: true })
    await expect(add('ben')).rejects.toMatchObject({ code: 'CONTACT_CHANGED' })
  })

  test('the same deletion succeeds', async () => {
    const { id, revision } = await openCard(person('Cid'))
    mail.faults.add({ at: 'ContactCard/set', effect: 'apply-then-drop' })
    // Both calls send the same old revision. The card is already gone at the second one, which
    // counts as success.
    const remove = () => actions.save({ kind: 'delete', id, revision })
    await expect(remove()).rejects.toMatchObject({ code: 'CONTACT_UNCERTAIN' })
    expect(await remove()).toEqual({ id, unchanged: true })
  })
})

describe('an edit', () => {
  test('without changes writes nothing', async () => {
    // The text 'broken' would be refused as typed input, but passes because it equals the stored
    // address.
    const view = await openCard(person('Dia', { ...emails('dia@x.org', 'broken'), kind: undefined }))
    const before = writes()
    expect(await save(view, {})).toEqual({ id: view.id, unchanged: true })
    expect(writes()).toBe(before)
  })

  test("keeps what the editor doesn't support: contexts, labels of phones, an address with very many components", async () => {
    // One more component than an edited address may have. It passes because an unchanged structure
    // is returned before the limit is checked.
    const lines = Array.from({ length: 51 }, (_, line) => ({ kind: 'name', value: `Line ${line}` }))
    // These entries hold how values were written in the vCard, such as the group that joins a
    // number with its label, which the card's own properties don't tell.
    const convertedProperties = {
      'phones/k1/number': { parameters: { group: 'item1' } },
      'phones/k1/label': { name: 'x-ablabel', parameters: { group: 'item1' } },
      'emails/k1/address': { parameters: { group: 'item2' } },
      'emails/k1/label': { name: 'x-ablabel', parameters: { group: 'item2' } },
      'anniversaries/k1/date': { parameters: { 'x-apple-omit-year': '1604' } },
    }
    const view = await openCard(
      person('Eve', {
        phones: { k1: { number: '1', label: 'Boat' }, k2: { number: '2', contexts: { work: true } } },
        emails: { k1: { address: 'eve@x.org', label: 'Club' } },
        addresses: { k1: { components: lines } },
        anniversaries: { k1: { kind: 'birth', date: { '@type': 'PartialDate', year: 1604, month: 4, day: 1 } } },
        vCard: { convertedProperties, properties: [['x-shoe', {}, 'unknown', '39']] },
      }),
    )
    // The year 1604 is marked as omitted, so the editor shows none, but the stored date must still
    // have it after the save.
    expect(view.anniversaries).toMatchObject([{ year: '', month: '4', day: '1' }])
    // Only k2 gets a new number. Its empty label is sent back unchanged, which leaves its contexts
    // alone.
    const phones = view.phones.map((phone) => (phone.id === 'k2' ? { ...phone, number: '3' } : phone))
    await save(view, { phones })
    expect(content(view.id)).toMatchObject({
      phones: { k1: { number: '1', label: 'Boat' }, k2: { number: '3', contexts: { work: true } } },
      emails: { k1: { label: 'Club' } },
      addresses: { k1: { components: lines } },
      anniversaries: { k1: { date: { year: 1604 } } },
    })
    expect(content(view.id).vCard).toMatchObject({ properties: [['x-shoe', {}, 'unknown', '39']], convertedProperties })
  })

  test('keeps the coordinates and time zone of an address that were separate vCard properties', async () => {
    const address = { components: [{ kind: 'name', value: 'Lake 5' }], coordinates: '50.9;6.9', timeZone: 'Etc/GMT-1' }
    const convertedProperties = { 'addresses/k1/coordinates': { name: 'geo' }, 'addresses/k1/timeZone': { name: 'tz' } }
    const view = await openCard(person('Una', { addresses: { k1: address }, vCard: { convertedProperties } }))
    // The note makes the card differ, so that it is really written. Without it the save would
    // change nothing and the test would prove nothing. Other tests below do the same.
    await save(view, { notes: [{ id: 'n', note: 'x' }] })
    expect(content(view.id).addresses).toMatchObject({ k1: address })
  })

  test('keeps stored values that would be invalid input: a department without a company, a long label, an empty category', async () => {
    const organizations = { k1: { units: [{ name: 'Sales' }] } }
    const phones = { k1: { number: '1', label: 'x'.repeat(101) } }
    const view = await openCard(person('Una Blank', { organizations, phones, keywords: { '': true } }))
    expect(view).toMatchObject({ organizations: [{ id: 'k1', name: '' }], categories: [] })
    await save(view, { notes: [{ id: 'n', note: 'x' }] })
    expect(content(view.id)).toMatchObject({ organizations, phones })
    const current = await actions.editor(view.id)
    // The same empty name is accepted for the stored k1 but refused for a new id.
    await expect(save(current, { organizations: [{ id: 'new', name: '' }] })).rejects.toMatchObject({ status: 400 })
  })

  // The columns are a description, the stored properties, the typed label and the expected
  // properties. A known use is expected as contexts and features rather than as a label. 'Work' on
  // a mobile phone replaces mobile but keeps voice, an empty label changes nothing, and 'Other'
  // removes the features.
  test.each([
    ['new', {}, 'Mobile', { features: { mobile: true } }],
    ['new', {}, 'home fax', { contexts: { private: true }, features: { fax: true } }],
    [
      'a mobile',
      { features: { mobile: true, voice: true } },
      'Work',
      { contexts: { work: true }, features: { voice: true } },
    ],
    ['a mobile', { features: { mobile: true } }, '', { features: { mobile: true } }],
    ['a mobile', { features: { mobile: true } }, 'Boat', { features: { mobile: true }, label: 'Boat' }],
    ['a mobile', { features: { mobile: true } }, 'Other', { label: 'Other' }],
    ['one with a label', { label: 'Boat' }, 'Pager', { features: { pager: true } }],
  ])(
    'changes the use of a phone number (%s) from %j to %j in a form that other programs support',
    async (was, before, label, after) => {
      const view = await openCard(person(`Una ${was} ${label}`, { phones: { k1: { number: '1', ...before } } }))
      const change = { phones: [{ id: 'k1', number: '1', label }] }
      await save(view, change)
      expect(content(view.id).phones).toEqual({ k1: { number: '1', ...after } })
      // The view is outdated here, but the card already has the requested values.
      expect(await save(view, change)).toMatchObject({ unchanged: true })
    },
  )

  test('stores custom labels as phones do, and photos in a version that stays readable at Stalwart', async () => {
    const phones = [{ id: 'p', number: '1', label: 'Boat' }]
    const [wedding] = newContact().anniversaries
    const birthday = { ...wedding!, id: 'b', kind: 'birth', dateType: 'partial', month: '4', day: '1', utc: '' }
    const anniversaries = [birthday, { ...birthday, id: 'w', kind: 'wedding' }]
    const { id } = await actions.save(newContact({ phones, anniversaries }))
    expect((await actions.editor(id)).anniversaries).toEqual(anniversaries)
    const parameters = { group: expect.any(String) }
    expect(content(id)).toMatchObject({
      emails: { e1: { contexts: { private: true } } },
      phones: { p: { number: '1', label: 'Boat' } },
      vCard: {
        properties: [['version', {}, 'unknown', '3.0']],
        convertedProperties: {
          'phones/p/label': { name: 'x-ablabel', parameters },
          'anniversaries/b/date': { parameters: { 'x-apple-omit-year': '1604' } },
          'anniversaries/w/date': { parameters: { 'x-apple-omit-year': '1604' } },
        },
      },
    })
    const jpeg = `data:image/jpeg;base64,${Buffer.from('ffd8ffe000', 'hex').toString('base64')}`
    const scanned = { media: { k1: { kind: 'photo', uri: png } } }
    // This type describes the old PNG and would be wrong for the JPEG that replaces it.
    const convertedProperties = { 'media/k1/uri': { parameters: { type: 'PNG' } } }
    const view = await openCard(person('Una Seen', { ...scanned, vCard: { convertedProperties } }))
    await save(view, { photoChange: { id: 'k1', uri: jpeg } })
    expect(content(view.id).vCard).not.toHaveProperty(['convertedProperties', 'media/k1/uri'])
  })

  test('stores a group with a photo in a version in which KDE supports groups', async () => {
    const { id } = await actions.save(newContact({ contactKind: 'group', members: ['urn:uuid:una'] }))
    expect(content(id)).toMatchObject({ kind: 'group', media: { p1: { kind: 'photo' } } })
    expect(content(id).vCard ?? {}).not.toHaveProperty('properties')
  })

  test('replaces labels from earlier versions by contexts and features', async () => {
    const phones = { k1: { number: '1', label: 'Mobile' }, k2: { number: '2', label: 'Boat' } }
    const { id, revision, ...fields } = await openCard(person('Una Earlier', { phones }))
    expect(fields).toMatchObject({ phones: [{ label: 'Mobile' }, { label: 'Boat' }] })
    // Changing only the categories is enough to convert 'Mobile', while 'Boat' names no known use
    // and stays a label.
    await actions.save({ kind: 'categories', id, revision, categories: ['Pond'] })
    expect(content(id).phones).toEqual({ k1: { number: '1', features: { mobile: true } }, k2: phones.k2 })
  })

  test('removes copies that other programs keep of a changed name or address, but not those of other addresses', async () => {
    const address = (value: string, context: string) => ({
      components: [{ kind: 'name', value }],
      contexts: { [context]: true },
    })
    // The first two lines repeat the name and the private address, the third the work address.
    // Only the last may remain once the name and the private address have changed.
    const lines = [
      ['x-evolution-file-as', {}, 'unknown', 'Old, Una'],
      ['label', { type: 'HOME' }, 'unknown', 'Lake 5'],
      ['label', { type: 'WORK' }, 'unknown', 'Hill 7'],
    ]
    const addresses = { k1: address('Lake 5', 'private'), k2: address('Hill 7', 'work') }
    const view = await openCard(person('Una Old', { addresses, vCard: { properties: lines } }))
    // A save that touches neither name nor address has to leave the three lines in place.
    await save(view, { notes: [{ id: 'n', note: 'x' }] })
    const next = await actions.editor(view.id)
    expect(new Set((content(view.id).vCard as JsonObject).properties as unknown[])).toEqual(new Set(lines))
    const [home, work] = next.addresses
    const moved = { ...home!, components: [{ ...home!.components[0]!, value: 'Lake 6' }] }
    await save(next, { name: 'Una New', addresses: [moved, work] })
    expect(content(view.id).vCard).toEqual({ properties: [lines[2]] })
  })

  test('changes and removes wedding anniversaries also where iPhones and GNOME read them', async () => {
    const copy = (date: string) => ['x-abdate', { group: date }, 'unknown', date]
    const wedding = (day: number, year = 2019) => ({
      kind: 'wedding',
      date: { '@type': 'PartialDate', year, month: 6, day },
    })
    const ofGnome = ['x-evolution-anniversary', {}, 'unknown', '2019-06-22']
    // The date 2001-02-03 matches none of the anniversaries below and has to survive.
    const vCard = { properties: [...['2001-02-03', '2019-06-22', '1604-06-22', '2019-06-23'].map(copy), ofGnome] }
    const anniversaries = { k1: wedding(22), k2: wedding(22, 1604), k3: wedding(23) }
    const view = await openCard(person('Una Wed', { anniversaries, vCard }))
    await save(view, { anniversaries: view.anniversaries.slice(0, 2).map((entry) => ({ ...entry, month: '7' })) })
    const { properties } = content(view.id).vCard as { properties: unknown[][] }
    const dates = properties.map(([, , , date]) => date).sort()
    // The first two anniversaries move from June to July and the third is dropped. So 2019-06-22
    // changes both in its x-abdate line and in GNOME's line, 1604-06-22 changes once, and
    // 2019-06-23 disappears.
    expect(dates).toEqual(['1604-07-22', '2001-02-03', '2019-07-22', '2019-07-22'])
  })

  test("shows Apple's labels in a readable form and stores them unchanged", async () => {
    const phones = { k1: { number: '1', label: '_$!<Mobile>!$_' }, k2: { number: '2', features: { fax: true } } }
    const view = await openCard(person('Una Apple', { phones }))
    // k2 has no label, so its use is shown from its features.
    expect(view).toMatchObject({ phones: [{ label: 'Mobile' }, { label: '' }], uses: { phones: { k2: 'Fax' } } })
    await save(view, { notes: [{ id: 'n', note: 'x' }] })
    expect(content(view.id)).toMatchObject({ phones })
  })

  const city = [
    { kind: 'locality', value: 'Boone' },
    { kind: 'postcode', value: '28607' },
  ]
  const floor = { kind: 'floor', value: '2' }
  // A line that only repeats the postcode and city is cut, whether it comes last or first. 'Pier
  // 1, Boone' stays whole because its line contains more than that. 'Room 5', and a room next to a
  // floor, remain rooms.
  test.each([
    ['Pier 1\nBoone Tower\nBoone, 28607', city, 'name', 'Pier 1\nBoone Tower'],
    ['28607 Boone\nPier 1', city, 'name', 'Pier 1'],
    ['Pier 1, Boone', city, 'name', 'Pier 1, Boone'],
    ['Pier 1\nBoone', [], 'name', 'Pier 1\nBoone'],
    ['Room 5', city, 'room', 'Room 5'],
    ['Room 5\nleft', [...city, floor], 'room', 'Room 5\nleft'],
  ])('makes a street of a whole address that was stored as a room: %j', async (room, others, kind, value) => {
    const addresses = { k1: { components: [...others, { kind: 'room', value: room }] } }
    const view = await openCard(person(room.replaceAll('\n', ' '), { addresses }))
    mail.faults.add({ at: 'ContactCard/set', effect: 'apply-then-drop' })
    const request = { notes: [{ id: 'n', note: 'x' }] }
    // The first save loses its response and fails, so the same request is sent again. This proves
    // that the converted address is recognized as the result of a request with the old view.
    await save(view, request).catch(() => save(view, request))
    const stored = { kind, value }
    // A street goes in front of the other components, while a room stays at the end.
    const components = kind === 'name' ? [stored, ...others] : [...others, stored]
    expect(content(view.id)).toMatchObject({ addresses: { k1: { components } } })
  })

  test('decodes and encodes line breaks and quotation marks in addresses', async () => {
    // In vCard parameters ^n stands for a line break and ^' for a quotation mark, so the stored
    // text is the encoded form.
    const view = await openCard(person('Una Bird', { addresses: { k1: { full: 'Lake 5^nBonn' } } }))
    expect(view.addresses).toMatchObject([{ full: 'Lake 5\nBonn' }])
    await save(view, { addresses: [{ ...view.addresses[0], full: '"Villa"' }] })
    expect(content(view.id)).toMatchObject({ addresses: { k1: { full: "^'Villa^'" } } })
    expect((await actions.editor(view.id)).addresses).toMatchObject([{ full: '"Villa"' }])
  })

  test('keeps the labels of phones during many other changes', async () => {
    const indexes = Array.from({ length: 9 }, (_, index) => index)
    const labeled = indexes.flatMap((place) => [
      `item${place}.TEL:${place}`,
      `item${place}.X-ABLabel:Phone ${place}`,
      `mail${place}.EMAIL:${place}@x.org`,
      `mail${place}.X-ABLabel:Mail ${place}`,
    ])
    const address = ['home.ADR:;;Lake 5;Köln;;50667;Germany', 'home.X-ABLabel:Cabin']
    // These entries aren't edited below, and their labels must be intact after the last turn.
    const others = ['ORG:Pond Ltd', 'TITLE:Gardener', 'NICKNAME:Uni', 'ANNIVERSARY:20100601'].flatMap((line, place) => [
      `own${place}.${line}`,
      `own${place}.X-ABLabel:Own ${place}`,
    ])
    const lines = ['UID:phone', 'FN:Una', ...address, ...others, ...labeled]
    const vcard = ['BEGIN:VCARD', 'VERSION:3.0', ...lines, 'END:VCARD', ''].join('\r\n')
    let view = await openCard(parseVcard(Buffer.from(vcard))!)
    // Phones are changed in even turns and emails in odd ones, and turn % 5 picks the kind of
    // change. Both lists get each change six times, so they never run empty: phones vary between 8
    // and 9 rows, emails between 9 and 10.
    for (let turn = 0; turn < 60; turn++) {
      const name = turn % 2 === 0 ? 'phones' : 'emails'
      const member = turn % 2 === 0 ? 'number' : 'address'
      const rows = structuredClone(view[name]) as unknown as JsonObject[]
      const place = (turn * 7) % rows.length
      // Among the turns that set a label, 12, 27, 42 and 57 are divisible by 3 and clear it
      // instead. The last function does nothing, so that only the note changes.
      const change = [
        () => rows.splice(place, 1),
        () => rows.push({ id: `new${turn}`, [member]: `new${turn}@x.org`, label: `Added ${turn}` }),
        () => Object.assign(rows[place]!, { label: turn % 3 === 0 ? '' : `Label ${turn}` }),
        () => Object.assign(rows[place]!, { [member]: `other${turn}@x.org` }),
        () => {},
      ][turn % 5]!
      change()
      await save(view, { [name]: rows, notes: [{ id: 'n', note: `Turn ${turn}` }] })
      // Ids are left out of the comparison, which looks at values and labels in sorted order.
      const lines = (all: JsonObject[]) => all.map((row) => `${row[member]} ${row.label ?? ''}`).sort()
      const after = await actions.editor(view.id)
      expect(lines(after[name] as unknown as JsonObject[])).toEqual(lines(rows))
      // The next turn needs the new revision, or its save would be refused.
      view = after
    }
    expect(content(view.id)).toMatchObject({
      addresses: { k1: { label: 'Cabin' } },
      organizations: { k1: { name: 'Pond Ltd', label: 'Own 0' } },
      titles: { k1: { name: 'Gardener', label: 'Own 1' } },
      nicknames: { k1: { name: 'Uni', label: 'Own 2' } },
      anniversaries: { k1: { label: 'Own 3' } },
      vCard: {
        properties: [['version', {}, 'unknown', '3.0']],
        convertedProperties: {
          'addresses/k1/label': { name: 'x-ablabel', parameters: { group: 'home' } },
          'organizations/k1/label': { name: 'x-ablabel', parameters: { group: 'own0' } },
        },
      },
    })
    // Labels that were added in the editor are written as phones read them, too.
    const { convertedProperties } = content(view.id).vCard as { convertedProperties: object }
    const added = view.phones.filter(({ id, label }) => id.startsWith('new') && label !== '')
    // Without this check the loop below could pass by having nothing to test.
    expect(added.length).toBeGreaterThan(0)
    for (const { id } of added) expect(convertedProperties).toHaveProperty([`phones/${id}/label`])
  })

  test('keeps a label that several entries share on each of them, and gives a new label only to its entry', async () => {
    const inOneGroup = (group: string) => [`${group}.TEL:${group}`, `${group}.EMAIL:${group}@x.org`]
    // The group plain has no label, and the label of named applies to both its phone and its
    // email.
    const lines = ['UID:club', 'FN:Club', ...inOneGroup('plain'), ...inOneGroup('named'), 'named.X-ABLabel:Office']
    const view = await openCard(parseVcard(Buffer.from(['BEGIN:VCARD', ...lines, 'END:VCARD', ''].join('\r\n')))!)
    const phones = view.phones.map((phone) => ({ ...phone, label: phone.label || 'Boat' }))
    await save(view, { phones })
    const after = await actions.editor(view.id)
    // Without the label, the second value of a row is its number or address.
    const labels = [...after.phones, ...after.emails].map(({ label, ...entry }) => [Object.values(entry)[1], label])
    expect(Object.fromEntries(labels)).toEqual({
      ...{ plain: 'Boat', named: 'Office' },
      ...{ 'plain@x.org': '', 'named@x.org': 'Office' },
    })
  })

  test('gives a new phone number its own label, not the one of a deleted number', async () => {
    // Both labels belong to groups that have no entry left. The new label has to take a free
    // group, label3, and a comparison of group names must ignore case to see that label2 is taken.
    const left = ['label1.X-ABLABEL:Boat', 'LABEL2.X-ABLABEL:Pier']
    const view = await openCard(
      parseVcard(Buffer.from(['BEGIN:VCARD', 'UID:left', ...left, 'END:VCARD'].join('\r\n')))!,
    )
    await save(view, { name: 'Una', phones: [{ id: 'p', number: '1', label: 'School' }] })
    expect((await actions.editor(view.id)).phones).toMatchObject([{ label: 'School' }])
    const convertedProperties = { 'phones/p/label': { parameters: { group: 'label3' } } }
    expect(content(view.id).vCard).toMatchObject({ convertedProperties })
  })

  test('keeps the displayed name if another program has stored two', async () => {
    // A second display name beside the one in the name property.
    const properties = [['fn', {}, 'unknown', 'Old Name']]
    const view = await openCard({ uid: 'twice', name: { full: 'New Name' }, vCard: { properties } })
    await save(view, { notes: [{ id: 'n', note: 'x' }] })
    const after = await actions.editor(view.id)
    expect(after.name).toBe(view.name)
    await save(after, { name: 'Third Name' })
    expect((await actions.editor(view.id)).name).toBe('Third Name')
    // The other name is kept, but under x-fn, where it no longer competes with the displayed one.
    expect(content(view.id).vCard).toMatchObject({ properties: [['x-fn', {}, 'unknown', expect.any(String)]] })
  })

  test('loses no phone number when another program adds one without an id', async () => {
    const read = (...lines: string[]) =>
      parseVcard(Buffer.from(['BEGIN:VCARD', 'UID:ids', 'FN:Una', ...lines, 'END:VCARD', ''].join('\r\n')))!
    const view = await openCard(read('TEL;PROP-ID=k1:1', 'TEL;PROP-ID=k3:3', 'TEL:4'))
    await save(view, { notes: [{ id: 'n', note: 'x' }] })
    // Acts as the other program: it writes the stored phones with their ids, leaves out number 1
    // and adds number 5 without an id. If the parser gave 5 an id that is already used, one number
    // would replace the other.
    const kept = Object.entries(content(view.id).phones as Record<string, { number: string }>)
    const lines = kept.map(([id, { number }]) => `TEL;PROP-ID=${id}:${number}`).filter((line) => !line.endsWith(':1'))
    const phones = Object.values(read(...lines, 'TEL:5').phones as object)
    expect(phones.map(({ number }) => number)).toEqual(['3', '4', '5'])
  })

  test('chooses ids of addresses so that their component positions are not folded, except for translated addresses', async () => {
    const components = ['number', 'name', 'locality', 'postcode', 'country'].map((kind) => ({ kind, value: '5' }))
    // Texts of 0 to 109 characters shift the component positions to different places in a line.
    // The Cyrillic letter takes two bytes in UTF-8, which makes characters and bytes count
    // differently.
    const texts = ['x', 'ж'].flatMap((character) =>
      Array.from({ length: 110 }, (_, length) => character.repeat(length)),
    )
    const addresses: Record<string, JsonObject & { full: string }> = {}
    const contexts = { private: true, work: true }
    for (const text of texts) addresses[crypto.randomUUID()] = { full: text && ` ${text}`, components, contexts }
    const storeAddresses = async (more: JsonObject) => {
      const { id, revision } = await openCard(person(`Una ${Object.keys(more)}`, { addresses, ...more }))
      // Saving only the categories is enough to have the ids of the addresses chosen anew.
      await actions.save({ kind: 'categories', id, revision, categories: ['Pond'] })
      return content(id).addresses as typeof addresses
    }
    const places = '";10;11;3;5;6"'
    for (const [id, { full }] of Object.entries(await storeAddresses({}))) {
      const line = `ADR;${full && `LABEL="${full}";`}TYPE=HOME,WORK;PROP-ID=${id};JSCOMPS=${places}:`
      // A folded line has 75 characters at first and then 74, because the space that starts a
      // continuation counts too. The positions must be found whole in one piece.
      expect(line.match(/^.{75}|.{1,74}/g)).toContainEqual(expect.stringContaining(places))
      // Thunderbird doesn't quote spaces.
      const bytes = Buffer.from(line.replace(`"${full}"`, full)).toString('latin1')
      expect(bytes.match(/.{1,75}/g)).toContainEqual(expect.stringContaining(places))
    }
    // The path of a translation contains the id of its address, so the ids have to stay as they
    // were here.
    const localizations = { ja: { [`addresses/${Object.keys(addresses)[9]}/full`]: '湖' } }
    expect(await storeAddresses({ localizations })).toMatchObject(addresses)
  })

  test('moves and removes translations together with the translated values', async () => {
    // The id a/1 contains a slash, which the path of its translation writes as a~11.
    const view = await openCard(
      person('Finn Moe', {
        addresses: { 'a/1': { full: 'Lake 1' } },
        notes: { n1: { note: 'x' }, n2: { note: 'y' } },
        localizations: {
          ja: {
            'name/components/0/value': 'フィン',
            'name/components/1/value': 'モー',
            'addresses/a~11/full': '湖1',
            'notes/n1/note': 'えっくす',
            'notes/n2/note': 'わい',
          },
        },
      }),
    )
    const [given, surname] = view.structuredName.components
    // The name parts trade places, so their translations swap indexes. The address and the first
    // note are removed, and their translations go with them.
    await save(view, {
      structuredName: { ...view.structuredName, components: [surname, given] },
      addresses: [],
      notes: view.notes.slice(1),
    })
    expect(content(view.id).localizations).toEqual({
      ja: { 'name/components/1/value': 'フィン', 'name/components/0/value': 'モー', 'notes/n2/note': 'わい' },
    })
  })

  test("stores the members of an Apple group where Apple's programs look for them", async () => {
    const row = (name: string, value: string) => [`x-addressbookserver-${name}`, {}, 'unknown', value]
    const rows = [row('kind', 'group'), row('member', 'urn:uuid:a'), row('member', 'urn:uuid:b')]
    const view = await openCard({ uid: 'choir', name: { full: 'Choir' }, vCard: { properties: rows } })
    expect(view).toMatchObject({ contactKind: 'group', members: ['urn:uuid:a', 'urn:uuid:b'] })
    await save(view, { members: ['urn:uuid:b', 'c'] })
    const { members, vCard } = content(view.id)
    // The members are expected only in the vCard properties, as a second list could contradict
    // them.
    expect(members).toBeUndefined()
    const { properties } = vCard as { properties: unknown[] }
    expect(new Set(properties)).toEqual(
      new Set([row('kind', 'group'), row('member', 'urn:uuid:b'), row('member', 'urn:uuid:c')]),
    )
    expect((await actions.editor(view.id)).members).toEqual(['urn:uuid:b', 'urn:uuid:c'])
  })

  test('changes only the categories or members if nothing else is requested', async () => {
    const { id, revision } = await openCard({ ...group('Team', ['x']), language: 'de' })
    await actions.save({ kind: 'categories', id, revision, categories: ['a', 'A'] })
    // The first save has changed the revision, so the second one needs the current one.
    const { revision: next } = await actions.editor(id)
    await actions.save({ kind: 'members', id, revision: next, members: ['y', 'x'] })
    expect(content(id)).toMatchObject({ keywords: { a: true, A: true }, members: { x: true, y: true }, language: 'de' })
  })

  test('stores an address without a comma or invisible marks around it', async () => {
    // The address stands between two invisible marks of text direction and is followed by an
    // ideographic comma.
    const emails = [{ id: 'e1', address: '\u202aann@x.org\u202c、', label: '' }]
    const { id } = await actions.save(newContact({ emails }))
    expect(content(id)).toMatchObject({ emails: { e1: { address: 'ann@x.org' } } })
  })

  // Each row replaces some fields of a valid view and names the expected code. The separator row
  // fails because its separator has index 1 of two components, and the title row because no
  // organization o is in the form or on the card.
  test.each([
    ['a name of spaces', { name: ' ' }, 'INVALID_CONTACT'],
    ['no address book', { addressBookIds: [] }, 'INVALID_CONTACT'],
    ['an address without "@"', { emails: [{ id: 'e', address: 'x', label: '' }] }, 'INVALID_CONTACT'],
    ['two rows with the same id', { phones: Array(2).fill({ id: 'p', number: '1', label: '' }) }, 'INVALID_CONTACT'],
    ['another kind', { contactKind: 'group' }, 'INVALID_CONTACT_KIND'],
    ['an invalid photo', { photoChange: { id: 'p', uri: png.replace('png', 'gif') } }, 'INVALID_CONTACT_PHOTO'],
    [
      'a title at a missing company',
      { titles: [{ id: 't', name: 'x', kind: 'title', organizationId: 'o' }] },
      'INVALID_CONTACT_DETAILS',
    ],
    [
      'a separator at the end',
      {
        structuredName: {
          components: [component('given', 'x'), component('separator', '-')],
          ordered: true,
          separator: ' ',
        },
      },
      'INVALID_CONTACT_DETAILS',
    ],
    ['a missing address book', { name: 'New', addressBookIds: ['zz'] }, 'CONTACT_PERMISSION'],
    ['an old revision', { name: 'New', revision: '0'.repeat(64) }, 'CONTACT_CHANGED'],
  ])('rejects %s without a write', async (_, change, code) => {
    const view = await openCard(person('Guy'))
    const before = writes()
    await expect(save(view, change)).rejects.toMatchObject({ code })
    expect(writes()).toBe(before)
  })

  test("explains why a contact can't be added next to its copy, or deleted without the right to do so", async () => {
    const club = contacts.addBook({ name: 'Club', description: null, sortOrder: 0, isSubscribed: true })
    contacts.addCard([club.id], person('Hal'))
    const view = await openCard(person('Hal'))
    // The club book already has the same contact, so the card can't be in both books.
    const both = save(view, { addressBookIds: ['a', club.id] })
    await expect(both).rejects.toMatchObject({ code: 'CONTACT_REJECTED', message: expect.stringContaining('Merge') })

    const { id: benId } = mail.account('ben@tavro.test')
    // Writing is allowed but deleting isn't, so the refusal below can only concern the deletion.
    club.shareWith.set(benId, { mayRead: true, mayWrite: true, mayDelete: false, mayShare: false })
    const shared = contacts.addCard([club.id], person('Ida'))
    // Connects with the second login but works on the account of the first.
    const ben = new ContactActions(await connectionFor(mail, { ...anna, login: 'ben@tavro.test' }), accountId)
    const { revision } = await ben.editor(shared.id)
    const refusal = { code: 'CONTACT_REJECTED', message: expect.stringContaining('Ask its owner for the permission') }
    await expect(ben.save({ kind: 'delete', id: shared.id, revision })).rejects.toMatchObject(refusal)
  })

  test('is rejected for unsupported kinds of cards, and if changes are disabled', async () => {
    // The failure comes from opening the card, since nothing is saved here.
    await expect(openCard({ uid: 'l', kind: 'location' })).rejects.toMatchObject({ code: 'CONTACT_KIND' })
    const off = withChanges(connection, { settings: { mailActions: false } })
    expect(() => new ContactActions(off, accountId)).toThrow(expect.objectContaining({ code: 'CONTACTS_READ_ONLY' }))
  })
})
