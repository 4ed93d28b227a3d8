/*
 * Tests how the app server reads mail, through its HTTP API and without a browser. Accounts are
 * seeded once, and tests deliver further messages as raw source, then ask the API how it lists,
 * decodes, searches or downloads them. The mail servers and app servers are shared within their
 * groups, and so are the signed-in clients, so messages from one test remain for the next. Tests
 * that depend on a total, such as the 600 messages of Ada, have to run before a test that adds to
 * it. Faults in the mail server and the clock offset imitate slow or broken servers. The last
 * group repeats the basics with Cyrus if it is available.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { afterAll, afterEach, beforeAll, describe, expect, onTestFinished, test } from 'vitest'
import { encodeTnef } from '../mailserver/samples/tnef.ts'
import type { SeedAccount, SeedMessage } from '../mailserver/seed.ts'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import type { ConversationPage, Mailbox, MessagePage, MessageRecord } from '../shared/mail/mail.ts'
import { messageFiles } from '../shared/mail/mail-body-files.ts'
import type { MailNotificationBatch } from '../shared/mail/notifications.ts'
import { type Cyrus, startCyrus, testsCyrus } from './cyrus.ts'
import { Client, startTavro, type Tavro, testServer } from './tavro.ts'

const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
/**
 * One message for several tests: it has a verified sender, an unsubscribe link, two inline
 * pictures, an invitation and an attachment. The first picture is declared as `image/jpg` but
 * returned as PNG, and the second is refused in spite of its declared type.
 */
const MULTIPART_MESSAGE = [
  'Delivered-To: ben@tavro.test',
  'From: Ada <ada@shop.example>',
  'Subject: Plans/spring',
  'Message-ID: <rich@shop.example>',
  'Authentication-Results: mx.tavro.test; dmarc=pass header.from=shop.example',
  'List-Unsubscribe: <https://shop.example/off>',
  'List-Unsubscribe-Post: List-Unsubscribe=One-Click',
  'Content-Type: multipart/mixed; boundary=b',
  '',
  '--b',
  'Content-Type: text/html',
  '',
  '<img src="cid:dot@shop"> <img src="cid:fake@shop">',
  // In a download address, this file name would lead to another path.
  ...[
    '--b',
    'Content-Type: image/jpg; name=".."',
    'Content-ID: <dot@shop>',
    'Content-Transfer-Encoding: base64',
    '',
    PIXEL,
  ],
  '--b',
  'Content-Type: image/gif',
  'Content-ID: <fake@shop>',
  'Content-Transfer-Encoding: base64',
  '',
  'PHN2Zy8+',
  '--b',
  'Content-Type: text/calendar',
  '',
  'BEGIN:VCALENDAR',
  '--b',
  'Content-Type: text/plain; name="a (1).txt"',
  'Content-Disposition: attachment',
  '',
  '0123456789'.repeat(10),
  '--b--',
  '',
].join('\r\n')

/**
 * `more` holds further header lines. Each must end with CRLF, because the blank line that ends the
 * headers follows directly.
 */
const createMessage = (subject: string, more = '') =>
  `From: Ada <ada@shop.example>\r\nSubject: ${subject}\r\n${more}\r\nHello\r\n`

const tnef = encodeTnef([{ name: 'Plan.txt', type: 'text/plain', content: 'Two rooms' }], new Date())
/**
 * The attachment is the whole message here. It isn't a part of a multipart message, and there is
 * no text beside it.
 */
const OUTLOOK_MESSAGE = [
  'From: Ada <ada@shop.example>',
  'Subject: Floor plan',
  'Content-Type: application/ms-tnef; name="winmail.dat"',
  'Content-Disposition: attachment',
  'Content-Transfer-Encoding: base64',
  '',
  tnef.toString('base64'),
  '',
].join('\r\n')

/** This account has a single conversation with more messages than are read for a page. */
const ada: SeedAccount = {
  login: 'ada@tavro.test',
  password: 'secret',
  displayName: 'Ada',
  messages: Array.from({ length: 600 }, (_, index): SeedMessage => {
    // Each message refers to the first one, `m0`, which joins them all into one conversation.
    const id = `Message-ID: <m${index}@list.example>\r\nReferences: <m0@list.example>\r\n`
    return {
      mailboxes: [index % 2 ? 'Inbox' : 'List'],
      receivedAt: new Date(Date.UTC(2026, 0, 1, 0, index)),
      source: Buffer.from(createMessage('Re: List', id)),
    }
  }),
}

const ben: SeedAccount = { login: 'ben@tavro.test', password: 'secret', displayName: 'Ben' }
/**
 * The numbers are padded to four digits so that sorting by name equals sorting by number: "Folder
 * 0010" comes after "Folder 0009".
 */
const cleo: SeedAccount = {
  login: 'cleo@tavro.test',
  password: 'secret',
  displayName: 'Cleo',
  mailboxes: Array.from({ length: 2500 }, (_, index) => ({ path: `Folder ${String(index).padStart(4, '0')}` })),
}

/** Spaces divide Japanese words where Stalwart's index does. */
const subjects = [
  'Re: Minutes of March',
  '[Ticket 12] Printer',
  '会議 のお知らせ',
  'İzmir',
  'Isparta',
  'Re: [Order 7]',
  'Piaţa',
  'YILDIZ BİLGİ',
  'Flight to 東京',
  '契 約書 の件',
  '新年 会 のお知らせ',
  'GARCÍA, NUÑEZ, MÜLLER E NICCOLÒ: ELEIÇÕES',
  'Echéance de Jérôme et Jean-François, vœux',
  'Ključ ima Đorđević, racun stize',
  'Whangārei',
]
/**
 * There is one message for each subject, so the tests can name the expected result by its index in
 * `subjects`.
 */
const dora: SeedAccount = {
  login: 'dora@tavro.test',
  password: 'secret',
  displayName: 'Dora',
  messages: subjects.map((subject) => ({
    mailboxes: ['Inbox'],
    receivedAt: new Date(),
    source: Buffer.from(createMessage(subject)),
  })),
}

let mail: MailServer
let tavro: Tavro
let clockOffset = 0
const unsubscribeHosts: string[] = []

beforeAll(async () => {
  // The tests send far more requests than a user would, so the mail server's rate limits are off.
  // Its limit on simultaneous requests is a separate matter, which has its own test.
  mail = await startMailServer({ accounts: [ada, ben, cleo, dora], rateLimits: false })
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)], {
    // The offset is read at each call, so a test can let time pass for the running server.
    now: () => Date.now() + clockOffset,
    unsubscribeTransport: {
      // Records the host and resolves it to a private address, so a test can see that a lookup
      // took place and that the request was then refused.
      lookup: async (name) => {
        unsubscribeHosts.push(name)
        return [{ address: '10.0.0.1', family: 4 }]
      },
    },
  })
})
afterAll(async () => {
  await tavro.close()
  await mail.close()
})
// Clears faults even after a failed test, so they can't affect the tests that follow.
afterEach(() => mail.faults.clear())

/** Each user signs in only once, since the number of sign-ins per minute is limited. */
const readers = new Map<string, ReturnType<typeof createReader>>()

function signIn(account: SeedAccount) {
  // The map stores the promise and not its result. A second call that comes before the first
  // sign-in has finished therefore waits for the same one.
  const existing = readers.get(account.login) ?? createReader(account)
  readers.set(account.login, existing)
  return existing
}

async function createReader({ login, password }: SeedAccount, url = tavro.url) {
  const client = new Client(url)
  const { primaryAccountId: accountId } = await client.signIn(login, password)
  // Adds the account to the query and puts the HTTP status beside the fields of the reply. Error
  // replies are returned like others, so tests compare `status` and `code` instead of catching
  // exceptions.
  const read = async <T>(path: string, query: Record<string, string> = {}) => {
    const reply = await client.get<T>(path, { accountId, ...query })
    return { ...reply.body, status: reply.status }
  }
  return { client, accountId, read }
}

test('lists 2,500 folders in order, including one that is created in the meantime', async () => {
  const { read } = await signIn(cleo)
  const { items } = await read<{ items: Mailbox[] }>('api/mailboxes')
  const names = items.map(({ name }) => name)
  // These are the 2,500 seeded folders and five that the account has anyway.
  expect(names).toHaveLength(2505)
  expect(names).toEqual(names.toSorted())

  mail.seen.length = 0
  const loading = read<{ items: Mailbox[] }>('api/mailboxes')
  // Waits until four requests have reached the mail server, so the new folder appears while the
  // list is being read. The loop gives way to the event loop each time, because the servers need
  // it to make progress.
  while (mail.seen.length < 4) await nextTurn()
  mail.account(cleo.login).mailboxAt('A new one')
  // The new folder must neither be missed nor shift the others so that one is lost or listed
  // twice: 2,505 and one make 2,506.
  expect((await loading).items).toHaveLength(2506)
})

describe("searches that Stalwart's index answers only in another form", () => {
  // Each row has the text that a user types and the index of the subject that it must find.
  // Prefixes for replies, brackets and quotation marks don't count, so `[Fwd: Minutes]` finds
  // subject 0. Accents and variants of letters don't count either: "djordjevic" finds "Đorđević".
  // "契約書" finds subject 9 although that has a space after the first character. A prefix alone, as
  // in the last row, finds nothing.
  test.each([
    ['Re: Minutes of March', 0],
    ['"AW: Re[2]: Minutes"', 0],
    ['[Fwd: Minutes]', 0],
    ['“İLT: Minutes of March”', 0],
    ['[Ticket 12] Printer', 1],
    ['会議', 2],
    ['izmir', 3],
    ['ısparta', 4],
    ['AW: [Order 7]', 5],
    ['piața', 6],
    ['yıldız bilgi', 7],
    ['東京', 8],
    ['契約書', 9],
    ['新年会', 10],
    ['garcia Núñez muller niccolo eleicoes', 11],
    ['échéance jean-francois, jerome voeux', 12],
    ['kljuc djordjevic račun', 13],
    ['whangarei', 14],
    ['Re:', undefined],
  ])('finds %s', async (text, index) => {
    const { read } = await signIn(dora)
    const found = index === undefined ? [] : [subjects[index]]
    const search = async (fields: Record<string, string>) =>
      (await read<MessagePage>('api/messages', fields)).items.map(({ subject }) => subject)
    // The plain search field and the search form take different paths into the API, but both must
    // find the same messages. The comparison is exact, so a further match would fail it.
    expect(await search({ query: text })).toEqual(found)
    expect(await search({ search: JSON.stringify({ subject: text }) })).toEqual(found)
  })
})

describe('lists', () => {
  test('groups the messages of a folder by conversation, and limits how many of them are read', async () => {
    const { client, accountId, read } = await signIn(ada)
    const { items: folders } = await read<{ items: Mailbox[] }>('api/mailboxes')
    const inbox = folders.find(({ role }) => role === 'inbox')!
    const page = await read<MessagePage>('api/messages', { mailboxId: inbox.id, collapse: 'true' })
    // The 600 messages form one conversation, so the folder has a single row and no next page.
    expect(page).toMatchObject({ grouped: true, total: 1, nextPosition: null })
    const [row] = page.items
    // The size counts the whole conversation, including the half that lies in the folder "List".
    // The flag says that `threadMembers` holds just a part of it.
    expect(row).toMatchObject({ threadSize: 600, threadMembersIncomplete: true })
    const members = row!.threadMembers!
    // Messages of the conversation that lie in another folder must not be among the members of
    // this row.
    expect(members.every(({ mailboxIds }) => mailboxIds[inbox.id])).toBe(true)
    expect(members.map(({ receivedAt }) => receivedAt)).toEqual(
      members
        .map(({ receivedAt }) => receivedAt)
        .toSorted()
        .reverse(),
    )

    // With `rowsFirst` the server returns the rows without their conversations, so a page can show
    // them sooner. A second request then adds what is missing.
    const first = { mailboxId: inbox.id, collapse: 'true', rowsFirst: 'true' }
    const { items: rows } = await read<MessagePage>('api/messages', first)
    expect(rows).toMatchObject([{ id: row!.id }])
    expect(rows[0]).not.toHaveProperty('threadSize')
    const rest = await client.post('api/conversations', { accountId, mailboxId: inbox.id, rows })
    // Both requests together must give exactly what the single request returned above.
    expect(rest.body).toEqual({ items: page.items })
    // The server doesn't look up the conversation of a row. A row that has just an ID, without the
    // fields from the first reply, is rejected.
    const nothing = await client.post('api/conversations', { accountId, mailboxId: inbox.id, rows: [{ id: row!.id }] })
    expect(nothing.body).toMatchObject({ code: 'INVALID_THREAD' })

    // A search lists single messages even if `collapse` is set. The total is 600, although just
    // 300 of the seeded messages are in the inbox.
    const search = await read<MessagePage>('api/messages', { mailboxId: inbox.id, collapse: 'true', query: 'hello' })
    expect(search).toMatchObject({ total: 600, nextPosition: 50 })
    expect(search.grouped).toBeUndefined()
  })

  test('continues a list at the same position after new messages, or requires a refresh', async () => {
    const { read } = await signIn(ada)
    const { items, queryState } = await read<MessagePage>('api/messages')
    const { threadId: id } = items[0]!
    const thread = await read<ConversationPage>('api/conversation', { id })
    expect(thread).toMatchObject({ total: 600, nextPosition: 25 })
    expect(thread.items.map((message) => message.id)).toEqual(items.slice(0, 25).map((message) => message.id))
    // The state tells the server which version of the conversation the position belongs to.
    // Without it, a position beyond the start can't be trusted and is refused.
    const next = { position: '25', id, state: thread.state }
    expect(await read('api/conversation', next)).toMatchObject({ status: 200, nextPosition: 50 })
    expect(await read('api/conversation', { position: '25', id })).toMatchObject({ code: 'REFRESH_REQUIRED' })

    mail.deliver(ada.login, createMessage('Re: List', 'References: <m0@list.example>\r\n'))
    // The new message is first in the conversation and moves the others down by one. The page
    // therefore starts at 26 instead of 25 and ends 25 messages later, at 51, so no message is
    // repeated.
    expect(await read('api/conversation', next)).toMatchObject({ status: 200, total: 601, nextPosition: 51 })
    const second = { position: '50', queryState }
    // The list of messages doesn't adjust positions as a conversation does. An old state at
    // position 50 requires a refresh, while position 0 is accepted because it starts afresh.
    expect(await read('api/messages', second)).toMatchObject({ status: 409, code: 'REFRESH_REQUIRED' })
    expect(await read('api/messages', { ...second, position: '0' })).toMatchObject({ status: 200, total: 601 })
  })

  // "toString" is a name that each JavaScript object inherits, so a careless lookup in a table of
  // filters would find it. The third query has a number where a boolean is expected.
  test.each([
    [{ position: 'x' }, 'Invalid message query.'],
    [{ filter: 'toString' }, 'Invalid message query.'],
    [{ search: '{"unread":1}' }, 'Invalid search filter.'],
  ])('rejects the query %j', async (query, message) => {
    const { read } = await signIn(ben)
    expect(await read('api/messages', query)).toMatchObject({ status: 400, code: 'INVALID_QUERY', message })
  })
})

describe('messages', () => {
  async function openMultipartMessage() {
    // Each call delivers a new copy, so tests that use this helper don't depend on each other.
    const { id } = mail.deliver(ben.login, MULTIPART_MESSAGE)
    const { client, read, accountId } = await signIn(ben)
    const message = await read<MessageRecord>('api/message', { id })
    // Finds a part by its file name or its Content-ID, since the inline pictures are easiest to
    // name by the latter. It throws if there is no such part.
    const part = (name: string) =>
      messageFiles(message).find((each) => each.name === name || each.cid === name)!.partId!
    // Returns the complete reply with its headers, which `read` leaves out, and lets a test send
    // headers such as `range`.
    const file = (path: string, query: object, headers = {}) =>
      client.request<string>(`${path}?${new URLSearchParams({ accountId, id, ...query })}`, { headers })
    return { id, client, read, accountId, message, part, file }
  }

  test('returns the information from the headers, not the headers themselves', async () => {
    const { message, read, id, part, client, accountId } = await openMultipartMessage()
    expect(message).toMatchObject({
      subject: 'Plans/spring',
      authentication: { verdict: 'verified', fromDomain: 'shop.example' },
      unsubscribe: { oneClick: true, host: 'shop.example' },
      wasDelivered: true,
      calendarParts: [{ partId: part('Invitation.ics'), name: 'Calendar invitation' }],
    })
    // No raw header and no body structure may remain in the reply. Fields that begin with
    // `header:X-Tavro` are the exception.
    expect(Object.keys(message).filter((name) => /^header:(?!X-Tavro)|bodyStructure/.test(name))).toEqual([])

    const dot = await read('api/inline-image', { id, partId: part('dot@shop') })
    // The type comes from the content of the file: the message declares `image/jpg`, but the
    // address says PNG.
    expect(dot).toEqual({ status: 200, cid: 'dot@shop', dataUrl: `data:image/png;base64,${PIXEL}` })
    expect(await read('api/inline-image', { id, partId: part('fake@shop') })).toMatchObject({ code: 'INVALID_IMAGE' })
    // A text attachment isn't refused as a broken picture. It gets a different code because it
    // isn't a picture at all.
    expect(await read('api/inline-image', { id, partId: part('a (1).txt') })).toMatchObject({
      code: 'IMAGE_UNAVAILABLE',
    })

    const rejected = await client.post('api/unsubscribe', { accountId, id })
    // The lookup returns a private address, so the server blocks the request before it is sent.
    // The list must hold exactly one host, which also rules out a second lookup.
    expect([rejected.body.code, unsubscribeHosts]).toEqual(['UNSUBSCRIBE_BLOCKED', ['shop.example']])
  })

  test('does not verify a sender because of text in an address', async () => {
    // Once decoded, this name contains a semicolon and `dmarc=pass`, which look like a further
    // result in the header. The server has to find the end of the address before it decodes
    // anything.
    const address = '=?utf-8?q?x=40shop.example=3B_dmarc=3Dpass=3B?=@evil.example'
    const header = `Authentication-Results: mx.tavro.test; spf=pass smtp.mailfrom=${address}\r\n`
    const { id } = mail.deliver(ben.login, createMessage('Your account', header))
    const { read } = await signIn(ben)
    expect(await read('api/message', { id })).toMatchObject({
      authentication: { verdict: 'unverified', checks: [{ method: 'spf', domain: 'evil.example' }] },
    })
  })

  // Each row has a description, the source from its type onwards, the expected text and whether
  // the character set was a problem. In the second row, the "=" in `id="a"` isn't valid in
  // quoted-printable and must stay, while `=C3=A9` becomes "é".
  test.each([
    ['of an unusual type', 'Content-Type: text/enriched\r\n\r\n<bold>Hé</bold>', '<bold>Hé</bold>', false],
    [
      'with a "=" that the mail server decodes incorrectly',
      'Content-Type: text/html; charset=utf-8\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\n<p id="a">H=C3=A9',
      '<p id="a">Hé',
      false,
    ],
    ['in a truncated message', 'Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nHé', 'Hé', false],
    ['in a multipart message without parts', 'Content-Type: multipart/mixed; boundary=b\r\n\r\nHé', 'Hé', false],
    ['with an unknown character set', 'Content-Type: text/enriched; charset=klingon\r\n\r\nH', 'H', true],
  ])('shows a text %s if there is no other', async (_, source, value, isEncodingProblem) => {
    const { id } = mail.deliver(ben.login, `Subject: Odd\r\n${source}`)
    const { read } = await signIn(ben)
    const message = await read<MessageRecord>('api/message', { id })
    const [{ partId = '' } = {}] = message.textBody
    // The text must appear as the body and not as an attachment, which would leave the message
    // looking empty.
    expect(message).toMatchObject({ attachments: [], bodyValues: { [partId!]: { value, isEncodingProblem } } })
  })

  // In the first row, the charset is a formal name of ASCII, but the bytes C3 B6 are "ö" in UTF-8.
  // In the second, E9 alone isn't valid UTF-8 and is read as the Western European "é". In the
  // third, B3 is "ł" in the charset that the HTML names.
  test.each([
    ['from cron', 'text/plain; charset=ANSI_X3.4-1968', 'Gr=C3=B6=C3=9Fe', 'Größe'],
    ['without a charset', 'text/plain', 'caf=E9', 'café'],
    ['with a charset in its HTML', 'text/html', '<meta charset=3Diso-8859-2>=B3', '<meta charset=iso-8859-2>ł'],
  ])('decodes a text %s', async (_, type, text, value) => {
    const source = `Content-Type: ${type}\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\n${text}`
    const { id } = mail.deliver(ben.login, source)
    const { read } = await signIn(ben)
    const { bodyValues } = await read<MessageRecord>('api/message', { id })
    // The message has a single text, and a charset that the server has worked out itself isn't
    // reported as a problem.
    expect(Object.values(bodyValues!)).toMatchObject([{ value, isEncodingProblem: false }])
  })

  test('shows subjects and names that a web shop has not written in UTF-8', async () => {
    const source = 'From: M\xfcllers Rad <shop@tavro.test>\r\nSubject: Gr\xf6\xdfe\r\n\r\nx'
    // `latin1` writes one byte for each character, so "ü" becomes FC. A string would not do,
    // because the test needs bytes that aren't valid UTF-8.
    const { id } = mail.deliver(ben.login, Buffer.from(source, 'latin1'))
    const { read } = await signIn(ben)
    const headers = { subject: 'Größe', from: [{ name: 'Müllers Rad', email: 'shop@tavro.test' }] }
    expect(await read('api/message', { id })).toMatchObject(headers)
    const { items } = await read<MessagePage>('api/messages')
    // The list and the open message must agree, since users see the subject in both.
    expect(items.find((item) => item.id === id)).toMatchObject(headers)
  })

  test('shows the name of a file from Exchange', async () => {
    // The name is split into two encoded words on separate header lines, and they stand inside
    // quotation marks. Together they give "Größe.pdf", without the space between them.
    const name = 'name=\r\n\t"=?iso-8859-1?Q?Gr=F6=DFe?=\r\n =?iso-8859-1?Q?.pdf?="'
    // The same text serves twice: after `file` it becomes the `filename` parameter.
    const file = `Content-Type: application/pdf; ${name}\r\nContent-Disposition: attachment; file${name}; size=1\r\n\r\nx`
    const source = `Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nHello\r\n--b\r\n${file}\r\n--b--`
    const { id } = mail.deliver(ben.login, source)
    const { read } = await signIn(ben)
    expect((await read<MessageRecord>('api/message', { id })).attachments).toMatchObject([{ name: 'Größe.pdf' }])
  })

  test('downloads a message and its files completely or not at all', async () => {
    const { file, part } = await openMultipartMessage()
    const original = await file('api/message-original', {})
    // The source must come back unchanged, including its line breaks.
    expect(original.body).toBe(MULTIPART_MESSAGE)
    // The name comes from the subject "Plans/spring". The slash can't be part of a file name and
    // becomes an underscore. Clients that don't know `filename*` get the plain name "Attachment".
    expect(original.headers.get('content-disposition')).toBe(
      `attachment; filename="Attachment"; filename*=UTF-8''Plans_spring.eml`,
    )
    const attachment = await file('api/attachment', { partId: part('a (1).txt') })
    expect(attachment.body).toBe('0123456789'.repeat(10))
    // The brackets are encoded as well, although `encodeURIComponent` would leave them as they
    // are. They aren't allowed in this form of the parameter.
    expect(attachment.headers.get('content-disposition')).toContain(`filename*=UTF-8''a%20%281%29.txt`)

    // The mail server sends one byte less than the attachment has. The client must get an error
    // then, and not a file that looks complete.
    mail.faults.add({ at: 'download', effect: 'resize', by: -1 })
    const short = await file('api/attachment', { partId: part('a (1).txt') })
    expect([short.status, short.body]).toMatchObject([502, { code: 'INCOMPLETE_ATTACHMENT' }])
  })

  test('lists and downloads the files in an Outlook attachment', async () => {
    const { client, accountId, read } = await signIn(ben)
    // Moves the mail server to a later second, so the new message is certain to be the first in
    // the list.
    mail.clock.advance(1000)
    mail.deliver(ben.login, OUTLOOK_MESSAGE)
    const { id } = (await read<MessagePage>('api/messages')).items[0]!
    const { partId } = messageFiles(await read<MessageRecord>('api/message', { id }))[0]!
    const query = { id, partId: partId! }
    // The size is that of the file inside the container: "Two rooms" has nine characters.
    expect(await read('api/tnef', query)).toEqual({
      status: 200,
      files: [{ index: 0, name: 'Plan.txt', mediaType: 'text/plain', size: 9 }],
    })
    const file = await client.get('api/tnef-file', { accountId, ...query, index: '0' })
    // The download has a neutral type although the list says `text/plain`, so the browser saves
    // the file and doesn't interpret it.
    expect([file.body, file.headers.get('content-type')]).toEqual(['Two rooms', 'application/octet-stream'])
    expect(await read('api/tnef-file', { ...query, index: '1' })).toMatchObject({ code: 'ATTACHMENT_UNAVAILABLE' })
    // An index of 1 is well-formed, but there is no such file. An index of 1000 is refused as
    // invalid before the files matter.
    expect(await read('api/tnef-file', { ...query, index: '1000' })).toMatchObject({ code: 'INVALID_ID' })
  })

  test('decodes an attachment itself if the mail server cannot', async () => {
    const { client, accountId, read } = await signIn(ben)
    const type =
      'text/csv; name=list.csv\r\nContent-Disposition: attachment\r\nContent-Transfer-Encoding: quoted-printable'
    // The first "=" is not followed by two hexadecimal digits, so a strict decoder fails on it. It
    // has to stay, while `=C3=BC` becomes "ü".
    const { id } = mail.deliver(ben.login, `Subject: List\r\nContent-Type: ${type}\r\n\r\nx=y;=C3=BC`)
    const { partId } = messageFiles(await read<MessageRecord>('api/message', { id }))[0]!
    const query = { id, partId: partId! }
    // The check comes first because it returns the revision, which the download must repeat.
    const { revision } = await read<{ revision: string }>('api/mail-download-check', query)
    const file = await client.get('api/mail-download', { accountId, ...query, revision })
    expect([file.status, file.body]).toEqual([200, 'x=y;ü'])
  })

  test('resumes a broken download, unless the file has changed', async () => {
    const { read, id, file, part } = await openMultipartMessage()
    const partId = part('a (1).txt')
    const info = await read<{ revision: string }>('api/mail-download-check', { id, partId })
    const { revision } = info
    // The size is 100 because the attachment repeats ten digits ten times. That also makes each
    // position easy to verify: byte 15 is a "5".
    expect(info).toEqual({ status: 200, name: 'a (1).txt', size: 100, revision })
    const download = (headers: object) => file('api/mail-download', { partId, revision }, headers)

    // Both ends of a range are included, so 15 to 24 are ten bytes, from "5" to "4". `if-range`
    // names the current revision, so the server may send just this part.
    const middle = await download({ range: 'bytes=15-24', 'if-range': `"${revision}"` })
    expect([middle.status, middle.body]).toEqual([206, '5678901234'])
    expect(Object.fromEntries(middle.headers)).toMatchObject({
      'content-range': 'bytes 15-24/100',
      'content-length': '10',
      etag: `"${revision}"`,
      'content-security-policy': "sandbox; default-src 'none'",
    })
    // The client's first half comes from another revision. Joining the two would damage the file,
    // so the server ignores the range and sends all 100 bytes with status 200.
    const old = await download({ range: 'bytes=15-24', 'if-range': '"older"' })
    expect([old.status, old.body.length]).toEqual([200, 100])
    // The last byte has the position 99, so a range from 100 on contains nothing. The reply states
    // the true size.
    const beyond = await download({ range: 'bytes=100-' })
    expect([beyond.status, beyond.headers.get('content-range')]).toEqual([416, 'bytes */100'])
    // Without a part the request is about the whole message, which the revision of the attachment
    // doesn't fit.
    expect(await read('api/mail-download', { id, revision })).toMatchObject({ status: 409, code: 'DOWNLOAD_CHANGED' })

    // The fault affects one download. The first attempt fails because half of the file is missing,
    // and the second succeeds, so the failure leaves nothing behind.
    mail.faults.add({ at: 'download', effect: 'resize', by: -50 })
    expect((await download({})).status).toBe(502)
    expect((await download({})).status).toBe(200)
  })
})

test('reports new mail once to each client', async () => {
  const { read } = await signIn(ben)
  // Without a state there is nothing to compare with, so the first reply just gives a starting
  // point. It must not report old messages as new.
  const start = await read<MailNotificationBatch>('api/mail-notifications')
  expect(start).toMatchObject({ reset: true, items: [] })
  // The server lists messages from the same second in the wrong order.
  mail.clock.advance(1000)
  mail.deliver(ben.login, createMessage('Lunch?'))
  mail.deliver(ben.login, createMessage('Cheap watches'), 'Junk Mail')
  const news = await read<MailNotificationBatch>('api/mail-notifications', { state: start.state })
  // The message in the junk folder is left out, although it arrived at the same time.
  expect(news).toMatchObject({ reset: false, hasMore: false, items: [{ sender: 'Ada', subject: 'Lunch?' }] })
  // The state from the last reply covers the message already, so the next request doesn't report
  // it again.
  expect(await read('api/mail-notifications', { state: news.state })).toMatchObject({ items: [] })
  // The second state has a format that this mail server never returns.
  for (const state of ['szz', '17'])
    expect(await read('api/mail-notifications', { state })).toMatchObject({ status: 200, reset: true })
  expect(await read('api/push/latest')).toMatchObject({ count: 2, item: { subject: 'Lunch?' } })
})

test('changes the state of an account for new folders, and for mail that a busy server lists late', async () => {
  const { read } = await signIn(ben)
  const state = async () => (await read<{ state: string }>('api/mail-state')).state
  /** Checks that the state changes only once, since the page reloads its list each time. */
  const readStableState = async () => {
    // Asks twice in a row without a change in between. A state that differs would make the page
    // reload for nothing.
    const stableState = await state()
    expect(await state()).toBe(stableState)
    return stableState
  }
  const before = await readStableState()
  mail.account(ben.login).mailboxAt('Made elsewhere')
  const stateWithFolder = await readStableState()
  expect(stateWithFolder).not.toBe(before)
  // Ten minutes pass for the app server, so a folder must also be noticed after a long time
  // without requests.
  clockOffset = 600_000
  mail.account(ben.login).mailboxAt('Made after a pause')
  expect(await readStableState()).not.toBe(stateWithFolder)

  // For an hour after its arrival, the mail server leaves a new message out of its lists, although
  // its own state has changed already.
  mail.faults.switches.indexLag = 3_600_000
  onTestFinished(() => mail.faults.clear())
  mail.deliver(ben.login, createMessage('Late'))
  // This state is read while the message is still missing from the lists, so a page that loads now
  // doesn't show it.
  const previousState = await readStableState()
  mail.faults.switches.indexLag = 0
  // Nothing new has been delivered, but the message can be listed now. The state has to change
  // once more, or the page would not show the message until the next change.
  expect(await state()).not.toBe(previousState)
})

test('sends twenty simultaneous requests to a server that accepts only four', async () => {
  const { read } = await signIn(ada)
  const { items } = await read<MessagePage>('api/messages')
  // The requests start together, and the app server has to hold back those that the mail server
  // would refuse. None of them may fail because of the limit.
  const replies = await Promise.all(items.slice(0, 20).map(({ id }) => read('api/message', { id })))
  expect(replies.map(({ status }) => status)).toEqual(Array(20).fill(200))
})

describe.runIf(testsCyrus)('with Cyrus', () => {
  let cyrus: Cyrus
  let reading: Tavro

  beforeAll(async () => {
    cyrus = await startCyrus()
    // The message is part of the account from the start, so the tests in this group don't have to
    // deliver anything.
    const message = { mailboxes: ['Inbox'], receivedAt: new Date(), source: Buffer.from(MULTIPART_MESSAGE) }
    const mailboxes = Array.from({ length: 60 }, (_, index) => ({ path: `Folder ${index}` }))
    await cyrus.addAccount({ ...ben, mailboxes, messages: [message] })
    // This group needs an app server of its own, because the shared one is connected to the other
    // mail server.
    reading = await startTavro([testServer(cyrus.jmapUrl)])
  }, 60_000)
  afterAll(async () => {
    // The servers are undefined if the setup failed, for instance because Cyrus didn't start in
    // time.
    await reading?.close()
    await cyrus?.close()
  })

  test('reads a message, and resumes the download of an attachment', async () => {
    // Calls `createReader` directly, since `signIn` remembers clients by login and would return
    // Ben's client for the other server.
    const { client, accountId, read } = await createReader(ben, reading.url)
    // The account has the 60 seeded folders and six others.
    expect((await read<{ items: Mailbox[] }>('api/mailboxes')).items).toHaveLength(66)
    const { id } = (await read<MessagePage>('api/messages')).items[0]!
    const message = await read<MessageRecord>('api/message', { id })
    expect(message).toMatchObject({ authentication: { verdict: 'verified' }, calendarParts: [{}] })
    const { partId } = messageFiles(message).find(({ name }) => name === 'a (1).txt')!
    const query = { id, partId: partId! }
    const { revision } = await read<{ revision: string }>('api/mail-download-check', query)
    const url = `api/mail-download?${new URLSearchParams({ accountId, ...query, revision })}`
    const rest = await client.request(url, { headers: { range: 'bytes=95-' } })
    // The attachment has 100 bytes, so a range that starts at 95 and is open at the end returns
    // the last five.
    expect([rest.status, rest.body]).toEqual([206, '56789'])
    const image = messageFiles(message).find(({ cid }) => cid === 'dot@shop')!
    expect(await read('api/inline-image', { id, partId: image.partId! })).toMatchObject({ status: 200 })
  })

  test('finds messages with attachments that somebody else has sent', async () => {
    const { read } = await createReader(ben, reading.url)
    // The quick filter and the search form are separate ways to ask for attachments, so both are
    // checked. The message was seeded and not sent through the app, so the server has to recognise
    // its attachment by itself.
    expect((await read<MessagePage>('api/messages', { filter: 'attachments' })).items).toHaveLength(1)
    expect((await read<MessagePage>('api/messages', { search: '{"attachments":true}' })).items).toHaveLength(1)
  })
})
