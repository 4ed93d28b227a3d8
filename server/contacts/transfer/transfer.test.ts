/*
 * Checks the import and export of contacts against a mail server that runs inside the test
 * process. An import passes through `prepare`, `preview` and `import`, where each step takes what
 * the one before returned; the tests then look directly into the store of the mail server or count
 * the requests it has seen. Failures and concurrent changes are simulated with `mail.faults`. The
 * server, the connection and the stored cards are shared by the whole run, so a new test needs
 * uids that no other test uses.
 */
import { afterAll, beforeEach, describe, expect, test } from 'vitest'
import { manyPeople } from '../../../mailserver/samples/contacts/many-people.ts'
import { startMailServer } from '../../../mailserver/server.ts'
import { toStoredCard } from '../../../mailserver/store/stored-card.ts'
import { anna } from '../../../mailserver/test-people.ts'
import { parseVcard } from '../../../mailserver/vcard/parse-vcard.ts'
import type { ContactPreviewItem } from '../../../shared/contacts/contact-files.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { connectionFor } from '../../jmap/testing.ts'
import { ContactsJmap } from '../cards/contacts-jmap.ts'
import { person } from '../testing.ts'
import { exportPage } from './contact-export.ts'
import { prepareContactFile } from './contact-file.ts'
import { ContactImport } from './contact-import.ts'
import { contactVCard } from './contact-vcard.ts'

/**
 * A second user with the same data except for the login. He acts as the guest to whom Anna shares
 * address books.
 */
const ben = { ...anna, login: 'ben@tavro.test' }
const mail = await startMailServer({ accounts: [anna, ben], rateLimits: false })
/**
 * `stored` is Anna's data inside the mail server. Tests use it to arrange and check cards without
 * going through the code under test.
 */
const { contacts: stored, id: accountId } = mail.account(anna.login)
const connection = await connectionFor(mail, anna)
const files = new ContactImport(connection, accountId)
const contacts = new ContactsJmap(connection, accountId)
// This resets the faults but not the stored cards. A card that one test imports is still there for
// the tests after it.
beforeEach(() => mail.faults.clear())
afterAll(() => mail.close())

const content = (id: string) => stored.cards.get(id)!.content
/**
 * A vCard 3.0 with the peculiarities of phones. The prefixes `item1` and `item2` tie a label to
 * the phone number or organization of the same group, BDAY uses the year 1604 to say that there is
 * none, and NOTE continues on a line that starts with a space. The empty last element gives the
 * text a final line break, so that several cards can be joined with `join('')`.
 */
const phoneCard = (uid: string) =>
  [
    'BEGIN:VCARD',
    'VERSION:3.0',
    `UID:${uid}`,
    "N:O'Hara;Zoë 🐸;;;",
    "FN:Zoë 🐸 O'Hara",
    'item1.TEL;type=CELL:+49 170 1',
    'item1.X-ABLabel:Boat\\, old',
    'item2.ORG:Pond Ltd',
    'item2.X-ABLabel:Second job',
    'BDAY;X-APPLE-OMIT-YEAR=1604:1604-04-01',
    'ADR;TYPE=HOME:;;Seestr. 1\\, Hof;Köln;;50667;Germany',
    'TZ:+0100',
    'X-SHOE;X-FOOT=left:39',
    'PHOTO;ENCODING=b;TYPE=PNG:iVBORw0KGgo=',
    'NOTE:first\\nsecond line that is long enough to be folded by any p',
    ' rogram',
    'END:VCARD',
    '',
  ].join('\r\n')

/**
 * Runs the first two steps of an import for the address book `a`. It sets `replaces` on all
 * records because the preview of a text whose contact already exists would otherwise come without
 * a `card`, which `action` needs.
 */
async function previewFile(text: string): Promise<(ContactPreviewItem & { error?: undefined })[]> {
  const { records } = await files.prepare('vcard', text)
  const { items } = await files.preview(
    records.map((record) => ({ ...record, replaces: true })),
    'a',
  )
  return items.map((item) => {
    // Throwing here shows the reason in the test output and leaves items without an `error`, which
    // is the type that `action` accepts.
    if (item.error !== undefined) throw new Error(item.error)
    return item
  })
}
/**
 * Builds the request for the third step, by default to create the contact in `a`. Tests override
 * single fields by spreading the result. Calling it twice with the same item gives the same
 * `operationId`, so the second import counts as a repetition of the first.
 */
const action = ({ card, operationId }: ContactPreviewItem & { error?: undefined }) => ({
  bookId: 'a',
  operationId,
  mode: 'create',
  card,
})

const VALID_VCARD = 'BEGIN:VCARD\r\nVERSION:2.1\r\nFN:A\r\nEND:VCARD\r\n'
// Each row has a text and the errors it must cause. The same valid vCard follows every text, so a
// row also shows where reading resumes. In the row with `VERSION:4.0` and no END, the BEGIN of the
// valid vCard is the nested boundary, and yet that vCard must be read in full. In the last row,
// the 524,288 characters of the note alone are 512 KiB, so the lines around them exceed the limit.
test.each([
  ['\uFEFFbegin:vcard\rversion:4.0\rFN:A\rend:vcard\r\r', []],
  [VALID_VCARD.replaceAll('\r', '\r\r'), []],
  ['BEGIN:VCARD\nFN:A\nEND:VCARD', []],
  ['BEGIN:VCARD\nVERSION:5.0\nEND:VCARD', ['Import supports vCard 2.1, 3.0 and 4.0 in UTF-8.']],
  ['Name,Email\nA,a@x.org', ['Unexpected text outside a vCard.']],
  ['BEGIN:VCARD\nVERSION:4.0', ['A nested vCard boundary is invalid.']],
  ['END:VCARD', ['A vCard ends without a matching start.']],
  [`BEGIN:VCARD\nVERSION:4.0\nNOTE:${'x'.repeat(524_288)}\nEND:VCARD`, ['A contact exceeds the 512 KiB import limit.']],
])("the text %.40j doesn't affect the contact after it", (text, errors) => {
  const { records } = prepareContactFile('vcard', `${text}\n${VALID_VCARD}`)
  // A record has either an `error` or its content. Records without an error add nothing to the
  // list, so `[]` means that the text was accepted or gave no record.
  expect(records.flatMap((record) => ('error' in record ? record.error : []))).toEqual(errors)
  expect(records.at(-1)).toEqual({ content: VALID_VCARD })
})

test('all contacts are read from files that were joined without a line break', () => {
  // `trim` removes the last line break, so the text contains `END:VCARDBEGIN:VCARD` on one line.
  // Both records must come out with their own line break at the end.
  const { records } = prepareContactFile('vcard', VALID_VCARD.trim() + VALID_VCARD)
  expect(records).toEqual([{ content: VALID_VCARD }, { content: VALID_VCARD }])
})

test('a file without contacts is rejected, and an incomplete contact is reported', () => {
  // Without any vCard the whole call throws, whereas a vCard that has started but not ended
  // becomes a record with an error, so that other contacts of the file could still be imported.
  expect(() => prepareContactFile('vcard', '\n')).toThrow('This file has no contacts.')
  expect(prepareContactFile('vcard', 'BEGIN:VCARD')).toEqual({ records: [{ error: 'The last vCard is incomplete.' }] })
})

describe('an import', () => {
  test("can be repeated after a lost response, and the file isn't uploaded again", async () => {
    const text = phoneCard('phone-1')
    const [item] = await previewFile(text)
    expect(item).toMatchObject({ name: "Zoë 🐸 O'Hara", existing: null, assignedUid: false })
    // The mail server stores the card but its response gets lost. The import can't know whether
    // the card exists, so it reports an uncertain result instead of a failure.
    mail.faults.add({ at: 'ContactCard/set', effect: 'apply-then-drop' })
    await expect(files.import(action(item!))).rejects.toMatchObject({ status: 409, code: 'IMPORT_UNCERTAIN' })
    // The same `operationId` is sent again. The import recognizes the card it has already created
    // and returns its id with `unchanged`, and the store still has one card with this uid.
    const { id, unchanged } = await files.import(action(item!))
    expect(unchanged).toBe(true)
    expect(stored.cards.all().filter((card) => card.content.uid === 'phone-1')).toHaveLength(1)

    const uploads = () => mail.seen.filter(({ at }) => at === 'upload').length
    const before = uploads()
    const [again] = await previewFile(text)
    // The count stays the same because the text was uploaded for the first preview and is not sent
    // to the mail server again.
    expect(uploads()).toBe(before)
    expect(again?.existing).toMatchObject({ id, name: "Zoë 🐸 O'Hara" })
    // This comes from a new preview, so it isn't a repetition of the first import. Creating a uid
    // that the address book already has is a conflict and adds no second card.
    await expect(files.import(action(again!))).rejects.toMatchObject({ code: 'IMPORT_CONFLICT' })
  })

  test('replaces a contact completely, and keeps it in its address books', async () => {
    const club = stored.addBook({ name: 'Club', description: null, sortOrder: 0, isSubscribed: true })
    // The old card has a nickname that the file lacks and is in two address books, while the
    // action names `a` alone. The replacement must drop the nickname but keep both address books.
    const old = stored.addCard(['a', club.id], person('phone-2', { nicknames: { n: { name: 'Zo' } } }))
    const [item] = await previewFile(phoneCard('phone-2'))
    await files.import({ ...action(item!), mode: 'replace', existing: item!.existing! })
    expect(content(old.id)).toMatchObject({
      phones: { k1: { number: '+49 170 1', label: 'Boat, old' } },
      organizations: { k1: { name: 'Pond Ltd', label: 'Second job' } },
    })
    expect(content(old.id)).not.toHaveProperty('nicknames')
    // The mail server remembers here that the label came from an X-ABLabel line, and the
    // replacement must not lose it.
    expect(content(old.id)).toMatchObject({
      vCard: { convertedProperties: { 'phones/k1/label': { name: 'x-ablabel' } } },
    })
    expect([...old.addressBookIds].sort()).toEqual(['a', club.id])
    // With a new `operationId` this is no repetition, and `existing` still describes the card from
    // before the first replacement. The import must notice that the card has changed since the
    // preview.
    const retry = { ...action(item!), operationId: crypto.randomUUID(), mode: 'replace', existing: item!.existing! }
    await expect(files.import(retry)).rejects.toMatchObject({ code: 'IMPORT_CONFLICT' })
  })

  test("doesn't reveal contacts in address books that are not shared", async () => {
    const rights = { mayRead: true, mayWrite: true, mayDelete: false, mayShare: false }
    // Ben may read this address book but not `a`. The secret card is in `a`, and its id equals the
    // id of the shared book, which makes the mail server hand it out to Ben.
    const shared = stored.addBook({ name: 'Shared', description: null, sortOrder: 0, isSubscribed: true })
    shared.shareWith.set(mail.account(ben.login).id, rights)
    // Mail servers grant access to a card if its id is the same as that of an address book that the user may read.
    const content = toStoredCard({ ...person('Secret'), uid: 'secret' })
    stored.cards.add({ id: shared.id, addressBookIds: new Set(['a']), content })
    const guest = new ContactImport(await connectionFor(mail, ben), accountId)
    const { records } = await guest.prepare('vcard', phoneCard('secret'))
    // Both users preview the same records for the same address book. Anna learns that the uid
    // exists elsewhere, but for Ben the item must not say so, because it would tell him about a
    // contact in a book he can't see.
    expect((await guest.preview(records, shared.id)).items).toEqual([expect.not.objectContaining({ elsewhere: true })])
    expect((await files.preview(records, shared.id)).items).toMatchObject([{ elsewhere: true }])
  })

  // Dates with hyphens are not the standard form of a full date in vCard 4.0, but programs write
  // them. All parts must survive: `1984-1-2` also gives day 2, and `--01-02` gives a month and day
  // without a year.
  test.each([
    ['4.0', 'BDAY:1984-01-02', { year: 1984, month: 1, day: 2 }],
    ['4.0', 'BDAY:1984-1-2', { year: 1984, month: 1, day: 2 }],
    ['4.0', 'item1.BDAY;VALUE=date-and-or-time:1984-01-02T10:11:12Z', { utc: '1984-01-02T10:11:12Z' }],
    ['3.0', 'BDAY:--01-02', { month: 1, day: 2 }],
    ['3.0', 'BDAY:1984-01-02', { year: 1984, month: 1, day: 2 }],
  ])('of a vCard %s reads the complete date from %s', async (version, line, date) => {
    // Both the property name and the parameter name contain a space. They are stored as
    // `x-google-talk` and `my-type`, with the invalid character replaced by a hyphen.
    const lines = [`VERSION:${version}`, 'FN:Ann', line, 'X-GOOGLE TALK;MY TYPE=x:ann@x.org']
    const [item] = await previewFile(['BEGIN:VCARD', ...lines, 'END:VCARD', ''].join('\r\n'))
    expect(item!.card).toMatchObject({ anniversaries: { k1: { date } } })
    // Invalid names of properties don't prevent the import.
    const { id } = await files.import(action(item!))
    expect(content(id).vCard).toMatchObject({
      properties: expect.arrayContaining([['x-google-talk', { 'my-type': 'x' }, 'unknown', 'ann@x.org']]),
    })
  })

  test('keeps an Apple group if the file also contains its members in the standard form', async () => {
    const row = (name: string, value: string) => [`x-addressbookserver-${name}`, {}, 'unknown', value]
    // Apple's own properties describe the group here, and the card has neither `kind` nor
    // `members`.
    const vCard = { properties: [row('kind', 'group'), row('member', 'urn:uuid:a')] }
    const { id } = stored.addCard(['a'], { uid: 'choir', name: { full: 'Choir' }, vCard })
    // Each line is written twice, for example as `KIND:group` and as
    // `X-ADDRESSBOOKSERVER-KIND:group`.
    const lines = ['KIND:group', 'MEMBER:urn:uuid:b'].flatMap((line) => [line, `X-ADDRESSBOOKSERVER-${line}`])
    const text = ['BEGIN:VCARD', 'VERSION:4.0', 'UID:choir', 'FN:Choir', ...lines, 'END:VCARD', ''].join('\r\n')
    const [item] = await previewFile(text)
    await files.import({ ...action(item!), mode: 'replace', existing: item!.existing! })
    const { kind, members, vCard: now } = content(id)!
    // The standard form must not appear in the stored card. The Apple rows carry the group on, now
    // with the member `b` from the file instead of `a`.
    expect([kind, members]).toEqual([undefined, undefined])
    const rows = [row('kind', 'group'), row('member', 'urn:uuid:b')]
    expect(now).toMatchObject({ properties: expect.arrayContaining(rows) })
  })

  test("can be repeated without duplicates if the file contains no uid, and doesn't upload the photo", async () => {
    const photo = Buffer.alloc(6000, 'photo').toString('base64')
    // Folds the base64 text as a vCard does, with a line break and a space after every 74
    // characters. The 6000 bytes of the photo are 8000 characters, so they span many lines, and
    // the preview must still return them in one piece.
    const lines = (bytes: string) => bytes.replace(/.{74}/g, '$&\r\n ')
    const text = (bytes: string) =>
      phoneCard('').replace('UID:\r\n', '').replace('iVBORw0KGgo=', lines(bytes)).replace('VERSION:3.0', 'VERSION:2.1')
    const [item] = await previewFile(text(photo))
    expect(item).toMatchObject({
      assignedUid: true,
      card: { media: { k1: { uri: `data:image/png;base64,${photo}` } } },
    })
    await files.import(action(item!))
    const uploads = () => mail.seen.filter(({ at }) => at === 'upload').length
    const before = uploads()
    // Only the first 24 characters of the photo stay the same; the rest is in lower case and thus
    // stands for other bytes of the same length. The file must still lead to the contact that was
    // imported before, without an upload.
    const [again] = await previewFile(text(photo.slice(0, 24) + photo.slice(24).toLowerCase()))
    expect([again?.existing?.name, uploads() - before]).toEqual(["Zoë 🐸 O'Hara", 0])
    // This text states the uid that the import had assigned. Its records lack `replaces`, so the
    // preview returns the existing contact and leaves `card` undefined, which again needs no
    // upload.
    const changed = (await files.prepare('vcard', phoneCard('').replace('UID:', `UID:${item!.uid}`))).records
    expect((await files.preview(changed, 'a')).items).toMatchObject([{ card: undefined, existing: again!.existing }])
    expect(uploads()).toBe(before)
  })

  // Ten contacts normally share one upload. If `Email/parse` fails, that upload was in vain and
  // each contact needs its own, which makes 1 + 10 = 11.
  test.each([
    [1, 'that parses messages', []],
    [11, "that doesn't", [{ at: 'Email/parse', effect: 'status', status: 500 }] as const],
  ])('needs %d uploads for ten contacts at a mail server %s', async (expected, _, faults) => {
    mail.faults.add(...faults)
    const uploads = () => mail.seen.filter(({ at }) => at === 'upload').length
    const before = uploads()
    // The uid includes the expected number, so that the second row doesn't find the contacts of
    // the first one already known to the import.
    const uids = Array.from({ length: 10 }, (_, index) => `of ten ${expected} ${index}`)
    const items = await previewFile(uids.map(phoneCard).join(''))
    expect(items.map(({ card }) => card?.uid)).toEqual(uids)
    expect(items[9]?.card?.phones).toEqual({ k1: expect.objectContaining({ number: '+49 170 1' }) })
    expect(uploads() - before).toBe(expected)
  })

  test('continues while another program changes other contacts', async () => {
    let calls = 0
    // Adds another card on two of three calls: for 1 and 2 the remainder is not zero, for 3 it is,
    // and `&&` skips the change. The state of the contacts thus moves on during the import,
    // although the imported cards are not touched.
    mail.faults.meanwhile = () => ++calls % 3 && stored.addCard(['a'], person(`Busy ${calls}`))
    const old = stored.addCard(['a'], person('busy-old'))
    const [added, replaced] = await previewFile(phoneCard('busy-new') + phoneCard('busy-old'))
    await files.import(action(added!))
    await files.import({ ...action(replaced!), mode: 'replace', existing: replaced!.existing! })
    expect(stored.cards.all().filter(({ content }) => content.uid === 'busy-new')).toHaveLength(1)
    expect(content(old.id)).toHaveProperty('phones')
  })

  test('replaces the contact in the selected address book', async () => {
    const books = ['a', stored.addBook({ name: 'Copies', description: null, sortOrder: 0, isSubscribed: true }).id]
    // Two cards have the same uid, one in each address book. The uid alone is therefore not enough
    // to find the card to replace.
    const copies = books.map((id) => stored.addCard([id], person('copied')).id)
    const records = [{ card: { '@type': 'Card', version: '1.0', uid: 'copied', name: { full: 'New' } } }]
    for (const [index, bookId] of books.entries()) {
      const { items } = await files.preview(records, bookId)
      const item = items[0] as ContactPreviewItem & { error?: undefined }
      expect(item.existing?.id).toBe(copies[index])
      const replacement = { ...action(item), bookId, mode: 'replace', existing: item.existing! }
      // `toEqual` also proves that the result has no `leftOut` or `unchanged` with a value.
      expect(await files.import(replacement)).toEqual({ id: copies[index] })
      expect(content(copies[index]!)).toMatchObject({ name: { full: 'New' } })
    }
    const { id: third } = stored.addBook({ name: 'Third', description: null, sortOrder: 0, isSubscribed: true })
    const { items } = await files.preview(records, third)
    // In a book without a copy nothing can be replaced, but the preview says that the contact
    // exists elsewhere. The import then adds a third card that belongs to this book alone.
    expect(items).toMatchObject([{ existing: null, elsewhere: true }])
    const { id } = await files.import({
      ...action(items[0] as (typeof items)[0] & { error?: undefined }),
      bookId: third,
    })
    // The first value tells whether the import reused one of the two older cards; the remaining
    // ones are the address books of the new card.
    expect([copies.includes(id), ...stored.cards.get(id)!.addressBookIds]).toEqual([false, third])
  })

  test('is rejected for read-only address books', async () => {
    const club = stored.addBook({ name: 'Shared', description: null, sortOrder: 0, isSubscribed: true })
    const rights = { mayRead: true, mayWrite: false, mayDelete: false, mayShare: false }
    club.shareWith.set(mail.account(ben.login).id, rights)
    const guest = new ContactImport(await connectionFor(mail, ben), accountId)
    const [item] = await previewFile(phoneCard('guest'))
    const importAction = { ...action(item!), bookId: club.id }
    await expect(guest.import(importAction)).rejects.toMatchObject({ code: 'IMPORT_PERMISSION' })
    // The same action succeeds as soon as Ben may write, so the refused attempt must leave nothing
    // behind that blocks it.
    club.shareWith.set(mail.account(ben.login).id, { ...rights, mayWrite: true })
    await expect(guest.import(importAction)).resolves.toMatchObject({ id: expect.any(String) })
  })

  test('leaves out non-standard properties and reports them', async () => {
    const card = { '@type': 'Card', version: '1.0', name: { full: 'Vera' }, 'example.org:color': 'green' }
    const { records } = await files.prepare('json', JSON.stringify(card))
    const { items } = await files.preview(records, 'a')
    const item = items[0] as ContactPreviewItem & { error?: undefined }
    expect(item.assignedUid).toBe(true)
    const { id, leftOut } = await files.import(action(item))
    // The property is missing from the stored card, and the result of the import names it so that
    // the user can be told.
    expect(leftOut).toEqual(['example.org:color'])
    expect(content(id)).toMatchObject({ name: { full: 'Vera' } })
  })

  // `=C3` is the first of two bytes of a character in UTF-8. Where it ends a value, the second
  // byte is missing and the fragment must be dropped, not shown as a replacement character. In
  // ORG, a `=` at the end of a line only continues the value, so `M=C3=BC` and `=C3=9F=C3` give
  // `Müß`.
  test('keeps names that an old phone has truncated in the middle of a character', async () => {
    const encoded = (name: string, value: string) => `${name};CHARSET=UTF-8;ENCODING=QUOTED-PRINTABLE:${value}`
    const lines = [
      encoded('N', 'M=C3=BCller=C3;J=C3=B6rg;;;'),
      encoded('FN', 'J=C3=B6rg M=C3=BCller'),
      encoded('ORG', 'B=C3=A4cker=\r\nei M=C3=BC=\r\n=C3=9F=C3'),
    ]
    const [item] = await previewFile(`BEGIN:VCARD\r\nVERSION:2.1\r\n${lines.join('\r\n')}\r\nEND:VCARD\r\n`)
    expect(item?.card).toMatchObject({
      name: { components: [{ value: 'Müller' }, { value: 'Jörg' }] },
      organizations: { k1: { name: 'Bäckerei Müß' } },
    })
  })

  // `X-Glo` and `X-School` are the person's own words, written as parameters without a value. They
  // become labels without the `X-`, whereas CELL and PREF are standard and must not.
  test("keeps people's own labels of phone numbers from Android", async () => {
    const lines = ['FN:Ada', 'TEL;CELL;PREF:0803', 'TEL;X-Glo:0905', 'EMAIL;X-School;PREF:ada@school.example']
    const [item] = await previewFile(`BEGIN:VCARD\r\nVERSION:2.1\r\n${lines.join('\r\n')}\r\nEND:VCARD\r\n`)
    const { phones, emails } = item!.card!
    expect(Object.values(phones as object)).toMatchObject([{ number: '0803' }, { number: '0905', label: 'Glo' }])
    expect(emails).toMatchObject({ k1: { address: 'ada@school.example', label: 'School' } })
  })

  test.each(['TEL;X-Glo:0905', 'item1.TEL:0905\r\nitem1.X-ABLabel:Glo'])(
    'keeps the order of the phone numbers of a contact with many details and %j',
    async (labeled) => {
      // The labeled number is in the middle, and both ways to write the label must leave it there.
      // `Object.values` returns the phones in the order in which they were inserted, so comparing
      // with a list checks the order as well as the number of phones.
      const lines = ['FN:Ada', 'TEL;CELL:0803', labeled, 'TEL;WORK;FAX:0777', ...Array(16).fill('NOTE:Pond')]
      const [item] = await previewFile(`BEGIN:VCARD\r\nVERSION:2.1\r\n${lines.join('\r\n')}\r\nEND:VCARD\r\n`)
      const phones = [{ number: '0803' }, { number: '0905', label: 'Glo' }, { number: '0777' }]
      expect(Object.values(item!.card!.phones as object)).toMatchObject(phones)
    },
  )

  // Each row is a list of lines, which the rest parameter collects again. The first row has two
  // dates, and the label alone tells them apart: `Moved` must not count as a wedding.
  test.each([
    [
      'item1.X-ABDATE:2001-02-03',
      'item1.X-ABLabel:Moved',
      'item2.X-ABDATE:2019-06-22',
      'item2.X-ABLabel:_$!<Anniversary>!$_',
    ],
    ['X-MS-ANNIVERSARY:20190622'],
    ['X-KADDRESSBOOK-X-Anniversary:2019-06-22'],
  ])('shows the wedding anniversary that Google, Outlook or KDE has exported: %j', async (...lines) => {
    // The lookahead matches the position before END:VCARD without consuming it, so the lines are
    // inserted there. The `$!` and `$_` in Apple's label are no replacement patterns of JavaScript
    // and are inserted as they are.
    const [item] = await previewFile(phoneCard('wed').replace(/(?=END:VCARD)/, `${lines.join('\r\n')}\r\n`))
    const dates = Object.values(item!.card!.anniversaries as object).filter(({ kind }) => kind === 'wedding')
    expect(dates).toMatchObject([{ date: { year: 2019, month: 6, day: 22 } }])
  })

  test('keeps that a wedding anniversary has no year, as phones would otherwise show the year 1604', async () => {
    const lines = ['item1.X-ABDATE;X-APPLE-OMIT-YEAR=1604:1604-06-22', 'item1.X-ABLabel:_$!<Anniversary>!$_']
    const [item] = await previewFile(phoneCard('day').replace(/(?=END:VCARD)/, `${lines.join('\r\n')}\r\n`))
    expect(JSON.stringify(item!.card!.vCard)).toMatch(/"anniversaries\/\w+\/date":{"parameters":{"x-apple-omit-year"/)
  })

  test('converts the vertical tabs of texts from Word and the line breaks of Outlook', async () => {
    // The vertical tab becomes a line break, and the form feed with the control character after it
    // becomes a single one. `\\\\b` is `\\b` in the file, an escaped backslash, so the note must
    // contain `\b`.
    const [item] = await previewFile(phoneCard('word').replace('NOTE:first', 'NOTE:One\vtwo\f\u0001three \\\\b'))
    expect(item?.card).toMatchObject({ notes: { k1: { note: expect.stringContaining('One\ntwo\nthree \\b\n') } } })
    // The same cleaning applies to JSContact: `\r\n` becomes one line break, while the
    // noncharacter and the half of a surrogate pair at the end are removed.
    const card = { '@type': 'Card', version: '1.0', uid: 'js', notes: { n: { note: 'One\vtwo\r\nthree\uffff\ud83d' } } }
    const { items } = await files.preview([{ card }], 'a')
    expect(items).toMatchObject([{ card: { notes: { n: { note: 'One\ntwo\nthree' } } } }])
  })

  test('keeps the city if another program has folded the line within the component positions', async () => {
    // JSCOMPS lists the positions of the components in the value, counted from 0. Unfolded it is
    // `;11;3;5`: position 11 is `Way`, 3 is `Bonn` and 5 is `53111`. The fold is right before the
    // 3, so leaving its space in would endanger the city.
    const address = 'ADR;JSCOMPS=";11;\r\n 3;5":;;Way;Bonn;;53111;;;;;;Way;;;;;;'
    const [item] = await previewFile(phoneCard('broken').replace(/ADR.*/, address))
    const components = ['Way', 'Bonn', '53111'].map((value) => ({ value }))
    expect(item?.card).toMatchObject({ addresses: { k1: { components } } })
  })

  // An ADR has seven fields, and Google appends the whole address as an eighth. In the first row
  // the usual fields are filled, so the eighth must not replace or extend the street. In the
  // second row they are all empty, and the eighth is all there is, so it becomes the name of the
  // street.
  test.each([
    [
      'Pier 1\\; B;Boone;NC;28607;USA;Pier 1\\; B\\nBoone\\, N\r\n C',
      { name: 'Pier 1; B', locality: 'Boone', region: 'NC', postcode: '28607', country: 'USA' },
    ],
    [';;;;;Pier 1\\nBoone', { name: 'Pier 1\nBoone' }],
  ])('keeps the street if Google has added the whole address: %j', async (fields, expected) => {
    const [item] = await previewFile(phoneCard('google').replace(/ADR.*/, `item3.ADR;TYPE=HOME:;;${fields}`))
    const { k1: address } = item!.card!.addresses as Record<string, { components: { kind: string; value: string }[] }>
    expect(Object.fromEntries(address!.components.map(({ kind, value }) => [kind, value]))).toEqual(expected)
  })

  // Both texts stay below 512 KiB but are hard on regular expressions. The first is valid base64
  // up to its very last character. In the second, JavaScript takes each U+2028 for the end of a
  // line, which gives 60,000 places that look like the start of a property.
  test.each([
    ['an invalid photo', 'iVBORw0KGgo=', `${'a'.repeat(500_000)}!`],
    ['a text with Unicode line separators', 'END:', `NOTE:${'\u2028UID;'.repeat(60_000)}\r\nEND:`],
  ])('reads %s quickly', async (_, usual, slow) => {
    const text = phoneCard('slow').replace(usual, slow)
    const start = performance.now()
    await files.preview([{ content: text }], 'a')
    // The limit is generous for slow machines; it is meant to catch a running time that grows much
    // faster than the text.
    expect(performance.now() - start).toBeLessThan(5000)
  })

  test('treats a property name that looks like a path as a name', async () => {
    stored.addCard(['a'], person('path'))
    // In an update of JMAP, a key with a slash addresses a nested value. Sent as it is,
    // `name/full` would overwrite the name `Pia` with `x`, so the import leaves it out and reports
    // it.
    const card = { '@type': 'Card', version: '1.0', uid: 'path', name: { full: 'Pia' }, 'name/full': 'x' }
    const { items } = await files.preview([{ card }], 'a')
    const item = items[0] as ContactPreviewItem & { error?: undefined }
    const { id, leftOut } = await files.import({ ...action(item), mode: 'replace', existing: item.existing! })
    expect(leftOut).toEqual(['name/full'])
    expect(content(id)).toMatchObject({ name: { full: 'Pia' } })
  })

  test('reports an invalid contact and continues, but stops at the rate limit of the mail server', async () => {
    const { records } = await files.prepare('json', '[{"@type":"Card"},{"@type":"Card","version":"1.0"}]')
    const { items } = await files.preview(records, 'a')
    expect(items.map(({ error }) => error !== undefined)).toEqual([true, false])
    // A rate limit concerns the whole file, not one contact. The preview is therefore rejected
    // with a time to retry after, instead of marking contacts as invalid.
    mail.faults.add({ at: 'upload', effect: 'status', status: 429 })
    const busy = { status: 429, code: 'RATE_LIMITED', retryAfter: expect.any(Number) }
    const three = [{ content: phoneCard('phone-3') }, { content: phoneCard('a\tb') }, { content: phoneCard('phone-4') }]
    await expect(files.preview(three, 'a')).rejects.toMatchObject(busy)
    // Now the upload succeeds and the limit is hit one step later, when the mail server is asked
    // to parse it.
    mail.faults.add({ at: 'ContactCard/parse', effect: 'status', status: 429 })
    await expect(files.preview(three, 'a')).rejects.toMatchObject(busy)
    // Counted after the failed attempts. The next preview must use what the second one has
    // uploaded, and it reports just the contact with a tab in its uid.
    const uploads = mail.seen.filter(({ at }) => at === 'upload').length
    expect((await files.preview(three, 'a')).items.map(({ error }) => error !== undefined)).toEqual([
      false,
      true,
      false,
    ])
    expect(mail.seen.filter(({ at }) => at === 'upload')).toHaveLength(uploads)
  })
})

describe('an export', () => {
  /** Reads an exported file as an import does, without the `convertedProperties`. */
  const reimport = (text: string): JsonObject => {
    // `convertedProperties` are dropped because they describe how the file was written. The
    // remaining properties are those that the parser couldn't map to JSContact, reduced to name
    // and value; the version is in every vCard and says nothing about the contact.
    const { vCard, ...card } = parseVcard(Buffer.from(text))!
    const { properties } = vCard as { properties: unknown[][] }
    return {
      ...card,
      rows: properties.filter(([name]) => name !== 'version').map(([name, , , value]) => [name, value]),
    }
  }

  test('contains everything, so that an import gives the same contact', () => {
    // The values are chosen for what gets lost easily: an id with a slash, quotes in a label, a
    // literal `\n` next to a real line break, a 29 February without a year and a month without a
    // day.
    const rich = {
      uid: 'rich',
      name: {
        full: 'Li Wei',
        components: [
          { kind: 'surname', value: 'Li', phonetic: 'lǐ' },
          { kind: 'separator', value: '' },
          { kind: 'given', value: 'Wei' },
        ],
        isOrdered: true,
        defaultSeparator: ' ',
      },
      emails: { 'a/b': { address: 'li@x.org', label: 'Zürich; "new"', pref: 1, contexts: { work: true } } },
      notes: { n1: { note: 'a\\nb\n,;:', author: { name: 'Bo' }, created: '2024-01-02T03:04:05Z' } },
      titles: { t1: { kind: 'role', name: 'Baker', organizationId: 'o2' } },
      organizations: { o1: { name: 'Pond, Ltd', units: [{ name: 'A;B' }] }, o2: { name: 'Reed' } },
      anniversaries: {
        b: { kind: 'birth', date: { '@type': 'PartialDate', month: 2, day: 29 }, place: { full: 'Köln' } },
        y: { kind: 'wedding', date: { '@type': 'PartialDate', year: 1999, month: 5 } },
      },
      addresses: { a1: { components: [{ kind: 'name', value: 'Lake\nRoad' }], full: 'Lake\nRoad', isOrdered: true } },
      relatedTo: { 'urn:uuid:1': { relation: { friend: true } } },
      keywords: { 'with space': true },
      localizations: { de: { 'titles/t1/name': 'Bäcker' } },
      links: { l1: { uri: 'https://x.org/?a=1,2;3', kind: 'contact' } },
    }
    const people = [...manyPeople(200, new Date('2026-01-01T00:00:00Z'))].map(toStoredCard)
    // An empty `rows` proves that no property came back as unknown, and `toEqual` that nothing
    // else was lost or added.
    for (const { vCard: _, ...card } of [{ '@type': 'Card', version: '1.0', ...rich }, ...people] as JsonObject[])
      expect(reimport(contactVCard(card))).toEqual({ ...card, rows: [] })
  })

  test('keeps vCard groups, and writes messengers as phones do', () => {
    const address = { components: [{ kind: 'name', value: 'Lake 5' }] }
    // The addresses already belong to `item1` and `item2`. The label `Cabin` must join the group
    // of its address, and `Boat` needs a group that is still free, which is `item3`. A phone
    // without a label gets no group.
    const text = contactVCard({
      uid: 'phone',
      addresses: { k1: address, k2: { ...address, label: 'Cabin' } },
      phones: { k1: { number: '1', label: 'Boat' }, k2: { number: 'tel:+1-2;ext=3' } },
      onlineServices: { k1: { uri: 'skype:una' } },
      vCard: {
        properties: [
          ['x-abadr', { group: 'item1' }, 'unknown', 'de'],
          ['x-abadr', { group: 'item2' }, 'unknown', 'us'],
        ],
        convertedProperties: {
          'addresses/k1/components': { parameters: { group: 'item1' } },
          'addresses/k2/components': { parameters: { group: 'item2' } },
          'onlineServices/k1/uri': { name: 'impp', parameters: { 'x-service-type': 'Skype' } },
        },
      },
    })
    // Ignores the case and removes the parameters that help to restore a card, so that the
    // comparison covers what phones read.
    const lines = text.split('\r\n').map((line) => line.toLowerCase().replace(/;(prop-id|jscomps)=("[^"]*"|\w+)/g, ''))
    expect(lines).toEqual(
      expect.arrayContaining([
        ...[expect.stringMatching(/^item1\.adr:/), 'item1.x-abadr:de'],
        ...[expect.stringMatching(/^item2\.adr:/), 'item2.x-abadr:us', 'item2.x-ablabel:cabin'],
        ...['item3.tel:1', 'item3.x-ablabel:boat', 'tel;value=uri:tel:+1-2;ext=3'],
        ...['impp;x-service-type=skype:skype:una'],
      ]),
    )
  })

  test('is a single vCard, whatever properties a card contains', () => {
    // Line breaks in a group, parameter, value or name could start a new line with a boundary.
    // `x.end` needs none, as a parser takes `x` for a group and reads an END. The last two rows
    // would contradict the version of the file and carry over the marker of an earlier import.
    const properties = [
      ['x-note', { group: 'a\r\nEND:VCARD', 'x-p': 'b"\r\nBEGIN:VCARD' }, 'uri', 'c\r\nEND:VCARD\nBEGIN:VCARD'],
      ['x.end', {}, 'text', 'VCARD'],
      ['x-a\r\nEND', {}, 'text', 'VCARD'],
      ['version', {}, 'text', '2.1'],
      ['X-Tavro-Import-Operation', {}, 'text', 'mine'],
    ]
    const text = contactVCard({ uid: 'u\r\nEND:VCARD', name: { full: 'A' }, vCard: { properties } })
    // Looks at all lines that start with a boundary or a version, with or without a group before
    // END. Exactly one of each may remain.
    expect(text.match(/^(BEGIN|END|VERSION|.*\.END).*$/gim)).toEqual(['BEGIN:VCARD', 'VERSION:4.0', 'END:VCARD'])
    expect(text).not.toMatch(/operation/i)
  })

  test('decodes the text of addresses', async () => {
    const keywords = { full: true }
    // In vCard parameters, `^'` stands for a quotation mark and `^n` for a line break. The stored
    // card still has these codes, and the export must resolve them.
    const { id } = stored.addCard(['a'], person('Villa', { addresses: { a: { full: "^'Villa^'^nBonn" } }, keywords }))
    const { text } = await exportPage(contacts, { format: 'json', id })
    expect(JSON.parse(text)).toMatchObject([{ addresses: { a: { full: '"Villa"\nBonn' } }, keywords }])
  })

  test('contains every contact once while another program changes contacts', async () => {
    // A page has at most ten contacts, so twelve need two pages. The second request passes on the
    // states and position of the first, and may even ask for another format.
    const ids = Array.from({ length: 12 }, (_, index) => stored.addCard(['a'], person(`Export ${index}`)).id)
    const first = await exportPage(contacts, { format: 'json', ids })
    expect([first.count, first.nextPosition]).toEqual([10, 10])
    const { queryState, state, nextPosition: position } = first
    const next = { format: 'vcard', ids, queryState, state, position }
    const last = await exportPage(contacts, next)
    expect([last.text.match(/BEGIN:VCARD/g)?.length, last.nextPosition]).toEqual([2, null])
    // The request that has just succeeded is sent again, but one of its contacts is gone. The
    // export must report the change instead of returning a page with a gap.
    stored.cards.remove(ids[11]!)
    await expect(exportPage(contacts, next)).rejects.toMatchObject({ status: 409, code: 'EXPORT_CHANGED' })

    const before = stored.cards.all()
    // Adds a contact and marks an existing one as updated at each call, so the list grows and
    // changes while it is being read.
    mail.faults.meanwhile = () => {
      stored.addCard(['a'], person('New'))
      stored.cards.recordUpdate(before[20]!.id)
    }
    const texts: string[] = []
    let place: object = {}
    for (;;) {
      const { text, ...page } = await exportPage(contacts, { format: 'json', ...place })
      texts.push(...JSON.parse(text).map(({ uid }: JsonObject) => uid))
      // The second condition ends the loop if the export keeps returning pages, because the number
      // of contacts rises with the requests.
      if (page.nextPosition === null || texts.length > 3 * before.length) break
      place = { queryState: page.queryState, state: page.state, position: page.nextPosition }
    }
    mail.faults.meanwhile = undefined
    const uids = before.map(({ content }) => String(content.uid))
    // Contacts that were added meanwhile may be in the export or not, so they are filtered out.
    // Comparing sorted lists fails both for a missing contact and for one that was exported twice.
    expect(texts.filter((uid) => uids.includes(uid)).sort()).toEqual(uids.sort())

    await expect(exportPage(contacts, { format: 'json', bookId: 'gone' })).rejects.toMatchObject({ code: 'BOOK_GONE' })
  })

  test("leaves out a contact that can't be exported, and reports its name", async () => {
    // An array nested 40 levels deep, which is what keeps this one contact from being exported.
    const deep = JSON.parse(`${'['.repeat(40)}${']'.repeat(40)}`)
    const ids = [person('Ann'), person('Deep', { notes: { n: { note: 'All', deep } } }), person('Zoe')].map(
      (card) => stored.addCard(['a'], card).id,
    )
    const page = await exportPage(contacts, { format: 'vcard', ids })
    // `count` covers the exported contacts and not the one left out, which is reported by its
    // name. The contacts before and after it must both be in the file.
    expect(page).toMatchObject({ count: 2, leftOut: ['Deep'], nextPosition: null })
    expect(page.text.match(/^FN:.*$/gm)).toEqual(['FN:Ann', 'FN:Zoe'])
  })
})
