/*
 * Checks how mail on an IMAP server is read through Tavro's HTTP API, from lists and searches to
 * downloads, notifications and exports. The suite runs once for each entry of imapServers, and its
 * tests share one provider, one Tavro server, one signed-in client and one counting proxy.
 * Requests go from the client to Tavro and through the proxy to the provider, while new accounts
 * and changes by other programs reach the provider directly. The expected totals come from the 130
 * generated messages, and a later test deletes one of them, so the order of the tests matters.
 */
import { createHash } from 'node:crypto'
import { connect, createServer } from 'node:net'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import type { SeedMessage } from '../mailserver/seed.ts'
import type { MailCalendarPreview } from '../shared/calendar/calendar-mail.ts'
import type { Mailbox, MessagePage, MessageRecord } from '../shared/mail/mail.ts'
import { imapServers } from './backend.ts'
import { freePorts } from './daemon.ts'
import { ImapClient } from './imap.ts'
import { Client, startTavro, type Tavro } from './tavro.ts'
import { exportMail } from './transfer.ts'

const login = 'ada@tavro.test'
/**
 * The pattern is reproducible, so the expected hash can be computed here. The largest square is
 * about 4 × 10^14, below 2^53, so the remainder is exact, and values under 251 fit into a byte.
 */
const video = Buffer.from(Array.from({ length: 20_000_000 }, (_, index) => (index * index) % 251))
const sha256 = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex')

/**
 * The base64 text is cut into lines of 76 characters, whose line breaks a decoder ignores. The
 * video's 20,000,000 bytes take 26,666,668 characters, so the attachment size that a test expects
 * is the decoded one.
 */
const MESSAGE_WITH_VIDEO = [
  'From: Ben <ben@shop.example>',
  'Subject: The film',
  'MIME-Version: 1.0',
  'Content-Type: multipart/mixed; boundary=b',
  '',
  '--b',
  '',
  'Look at this!',
  '--b',
  'Content-Type: video/mp4; name="film.mp4"',
  'Content-Disposition: attachment',
  'Content-Transfer-Encoding: base64',
  '',
  video.toString('base64').replace(/.{1,76}/g, '$&\r\n'),
  '--b--',
  '',
].join('\r\n')

/**
 * The multiples of 10 go to Projects, 13 messages, which leaves 117 in the inbox. The multiples of
 * 4 are unread, 33 in all; 7 of them (0, 20, 40 and so on to 120) lie in Projects, which leaves 26
 * unread in the inbox. Each message is one minute younger than the one before, so 129 is the
 * newest. Changing a divisor changes the totals expected below.
 */
const messages = Array.from({ length: 130 }, (_, index): SeedMessage => {
  const hasVideo = index === 100
  return {
    mailboxes: [index % 10 ? 'INBOX' : 'Projects'],
    keywords: index % 4 ? ['$seen'] : [],
    receivedAt: new Date(Date.UTC(2026, 0, 1, 0, index)),
    source: Buffer.from(
      hasVideo ? MESSAGE_WITH_VIDEO : `From: Ben <ben@shop.example>\r\nSubject: Letter ${index}\r\n\r\nText\r\n`,
    ),
  }
})

describe.each(imapServers)('mail at $name', ({ start, isInstalled }) => {
  // Returns before the hooks are registered, so no server is started, and leaves one skipped test
  // in the suite.
  if (!isInstalled) return test.skip('is not installed')
  let provider: Awaited<ReturnType<typeof start>>
  let proxy: Awaited<ReturnType<typeof startCountingProxy>>
  let tavro: Tavro
  let client: Client
  let accountId: string

  beforeAll(async () => {
    provider = await start()
    await provider.addAccount({
      login,
      displayName: 'Ada',
      password: 'any',
      mailboxes: [{ path: 'Projects' }],
      messages,
    })
    proxy = await startCountingProxy(provider.imapPort)
    // Tavro gets the proxy's port, so its IMAP traffic is counted. The ImapClient in the tests
    // connects to provider.imapPort and stays out of the count.
    const imap = { host: '127.0.0.1', port: proxy.port, security: 'none' }
    tavro = await startTavro([{ id: 'mail', kind: 'imap', password: true, allowLoopbackHttp: true, imap }])
    client = new Client(tavro.url)
    accountId = (await client.signIn(login, 'any')).primaryAccountId!
  }, 60_000)
  afterAll(async () => {
    await tavro?.close()
    proxy?.close()
    await provider?.close()
  })

  // Adds the shared client's account and turns a status other than 200 into an error with the
  // response body, so that a refused request doesn't surface later as a missing field.
  const get = async <T>(path: string, query: Record<string, string> = {}) => {
    const { status, body } = await client.get<T>(path, { accountId, ...query })
    if (status !== 200) throw new Error(`${path} returned ${JSON.stringify(body)}`)
    return body
  }
  const list = (query: Record<string, string> = {}) => get<MessagePage>('api/messages', query)
  const folder = async (name: string) =>
    (await get<{ items: Mailbox[] }>('api/mailboxes')).items.find((each) => each.name === name)!.id
  const subjects = ({ items }: MessagePage) => items.map(({ subject }) => subject)

  test('lists folders and searches page by page, the newest first', async () => {
    const mailboxId = await folder('Inbox')
    const first = await list({ mailboxId, collapse: 'true' })
    expect(first).toMatchObject({ total: 117, nextPosition: 50 })
    expect(subjects(first).slice(0, 3)).toEqual(['Letter 129', 'Letter 128', 'Letter 127'])
    expect(first.items[0]).toMatchObject({ from: [{ name: 'Ben' }], preview: 'Text', keywords: { $seen: true } })
    const { queryState } = first
    // The page at position 100 holds the last 17 of 117 messages, so no next position follows. It
    // ends with Letter 1 because Letter 0 is in Projects.
    const last = await list({ mailboxId, position: '100', queryState, collapse: 'true' })
    expect(last).toMatchObject({ nextPosition: null })
    expect(subjects(last).at(-1)).toBe('Letter 1')

    // The quotation marks keep the words together: Letter 112 contains a 12, but not "letter 12".
    // Without a mailboxId the search covers Projects too, where Letter 120 is.
    expect(subjects(await list({ query: '"letter 12"' }))).toEqual(
      [129, 128, 127, 126, 125, 124, 123, 122, 121, 120, 12].map((number) => `Letter ${number}`),
    )
    expect(await list({ filter: 'unread', mailboxId })).toMatchObject({ total: 26 })
    expect(subjects(await list({ filter: 'attachments' }))).toEqual(['The film'])
  })

  test('opens a message without downloading its video, which can be downloaded separately', async () => {
    const { id } = (await list({ query: 'film' })).items[0]!
    // Starts the count after the search, so that the limit applies to opening the message.
    proxy.bytes = 0
    const message = await get<MessageRecord>('api/message', { id })
    expect(proxy.bytes).toBeLessThan(20_000)
    expect(Object.values(message.bodyValues ?? {})).toMatchObject([{ value: 'Look at this!' }])
    expect(message.attachments).toMatchObject([{ name: 'film.mp4', size: video.length }])

    const partId = message.attachments![0]!.partId!
    const { revision } = await get<{ revision: string }>('api/mail-download-check', { id, partId })
    const download = async (headers: Record<string, string> = {}) => {
      const query = new URLSearchParams({ accountId, id, partId, revision })
      const cookie = Array.from(client.cookies, (pair) => pair.join('=')).join('; ')
      const response = await fetch(`${tavro.url}api/mail-download?${query}`, { headers: { cookie, ...headers } })
      return Buffer.from(await response.arrayBuffer())
    }
    expect(sha256(await download())).toBe(sha256(video))
    // 19,999,990 is not a multiple of 3, so the range begins inside a group of four base64
    // characters and must still yield exactly the last 10 bytes.
    expect(await download({ range: 'bytes=19999990-' })).toEqual(video.subarray(-10))
  })

  test('shows what other programs deliver, flag and delete in the open folder', async () => {
    const mailboxId = await folder('Inbox')
    const other = await ImapClient.connect(provider.imapPort, login, 'any')
    const state = async () => (await get<{ state: string }>('api/mail-state')).state
    // Reads the state before the work starts: if it were read afterwards, a change that was
    // noticed quickly would already be in the baseline, and the poll would wait in vain. The list
    // is fetched once the state differs.
    const changed = async (work: () => Promise<void>) => {
      const before = await state()
      await work()
      await expect.poll(state, { timeout: 10_000, interval: 500 }).not.toBe(before)
      return list({ mailboxId })
    }
    const { state: position } = await get<{ state: string }>('api/mail-notifications')
    // A deletion must not hide new mail.
    await other.remove('INBOX', 'Letter 99')
    const source = Buffer.from('From: Cleo <cleo@tavro.test>\r\nSubject: Brand new\r\n\r\n')
    expect(subjects(await changed(() => other.append('INBOX', [{ source }])))[0]).toBe('Brand new')
    expect(await get('api/mail-notifications', { state: position })).toMatchObject({
      reset: false,
      items: [{ sender: 'Cleo', subject: 'Brand new' }],
    })
    const { items } = await changed(() => other.addFlag('INBOX', 'Brand new', '\\Seen'))
    expect(items[0]).toMatchObject({ keywords: { $seen: true } })
    expect(subjects(await changed(() => other.remove('INBOX', 'Brand new')))[0]).toBe('Letter 129')
    await other.close()
  }, 60_000)

  test('searches many folders with few round trips', async () => {
    const many = Array.from({ length: 40 }, (_, index) => `Folder ${index}`)
    const messages = many.map((path, index) => ({
      mailboxes: [path],
      receivedAt: new Date(Date.UTC(2026, 0, 1, index)),
      source: Buffer.from(`Subject: ${path}\r\n\r\n`),
    }))
    const cleo = { login: 'cleo@tavro.test', displayName: 'Cleo', password: 'any' }
    await provider.addAccount({ ...cleo, mailboxes: many.map((path) => ({ path })), messages })
    const { primaryAccountId } = await client.signIn(cleo.login, cleo.password)
    // Set to zero after the sign-in, so that the limit applies to the search. One packet for each
    // of the 40 folders would already reach 40, so some packets have to serve several folders.
    proxy.requests = 0
    const { body } = await client.get<MessagePage>('api/messages', { accountId: primaryAccountId!, query: 'folder' })
    expect(subjects(body)).toEqual(many.toReversed())
    expect(proxy.requests).toBeLessThan(40)
    // Returns the shared client to Ada, whose accountId the helpers above send.
    await client.signIn(login, 'any')
  }, 60_000)

  test('shows the text of a message without the header MIME-Version', async () => {
    // Declares HTML in base64 but no MIME-Version. Taken for plain text, the body would show its
    // base64 characters. The preview must be decoded and free of tags, while the body value keeps
    // them.
    const type = 'Content-Type: text/html; charset=utf-8\r\nContent-Transfer-Encoding: base64'
    const text = Buffer.from('<p>Your order, Zoë</p>').toString('base64')
    const source = Buffer.from(`From: shop@tavro.test\r\nSubject: Order\r\n${type}\r\n\r\n${text}\r\n`)
    const dora = { login: 'dora@tavro.test', displayName: 'Dora', password: 'any' }
    await provider.addAccount({ ...dora, messages: [{ mailboxes: ['INBOX'], receivedAt: new Date(), source }] })
    const shopper = new Client(tavro.url)
    const { primaryAccountId } = await shopper.signIn(dora.login, dora.password)
    const account = { accountId: primaryAccountId! }
    const [message] = (await shopper.get<MessagePage>('api/messages', account)).body.items
    expect(message?.preview).toBe('Your order, Zoë')
    const { body } = await shopper.get<MessageRecord>('api/message', { ...account, id: message!.id })
    expect(Object.values(body.bodyValues ?? {})).toMatchObject([{ value: '<p>Your order, Zoë</p>' }])
  })

  test('shows when a meeting is that somebody invites to', async () => {
    const event = [
      'BEGIN:VEVENT',
      'UID:roof',
      'DTSTAMP:20270101T000000Z',
      'DTSTART;TZID=Europe/Berlin:20270312T103000',
      'DURATION:PT1H',
      'SUMMARY:Roof',
      'LOCATION:Attic',
      'ORGANIZER;CN=Ben:mailto:ben@shop.example',
      'ATTENDEE;CN=Eva:mailto:eva@tavro.test',
      'END:VEVENT',
    ]
    const calendar = ['BEGIN:VCALENDAR', 'VERSION:2.0', 'METHOD:REQUEST', ...event, 'END:VCALENDAR', '']
    const headers = ['From: ben@shop.example', 'MIME-Version: 1.0', 'Content-Type: text/calendar; method=REQUEST', '']
    const source = Buffer.from([...headers, ...calendar].join('\r\n'))
    const eva = { login: 'eva@tavro.test', displayName: 'Eva', password: 'any' }
    await provider.addAccount({ ...eva, messages: [{ mailboxes: ['INBOX'], receivedAt: new Date(), source }] })
    const guest = new Client(tavro.url)
    const { primaryAccountId } = await guest.signIn(eva.login, eva.password)
    const account = { accountId: primaryAccountId! }
    const [message] = (await guest.get<MessagePage>('api/messages', account)).body.items
    const { body } = await guest.get<MailCalendarPreview>('api/calendar-mail', { ...account, id: message!.id })
    expect(body.items).toMatchObject([
      {
        method: 'request',
        organizer: 'mailto:ben@shop.example',
        event: { title: 'Roof', start: '2027-03-12T10:30:00', timeZone: 'Europe/Berlin' },
        locations: ['Attic'],
        canAdd: false,
      },
    ])
  })

  test('keeps the type of an attachment whose name has spaces but no quotation marks', async () => {
    const lines = ['Subject: Order', 'MIME-Version: 1.0', 'Content-Type: multipart/mixed; boundary=b', '', '--b', '']
    // A file name with a space is normally quoted. A parser that stops at the space would get
    // "Invoice" and lose the ending .pdf.
    const file = ['--b', 'Content-Type: application/pdf', 'Content-Disposition: attachment; filename=Invoice 12.pdf']
    const source = Buffer.from([...lines, 'Thanks', ...file, '', '%PDF', '--b--', ''].join('\r\n'))
    const emil = { login: 'emil@tavro.test', displayName: 'Emil', password: 'any' }
    await provider.addAccount({ ...emil, messages: [{ mailboxes: ['INBOX'], receivedAt: new Date(), source }] })
    const shopper = new Client(tavro.url)
    const account = { accountId: (await shopper.signIn(emil.login, emil.password)).primaryAccountId! }
    const [message] = (await shopper.get<MessagePage>('api/messages', account)).body.items
    const { body } = await shopper.get<MessageRecord>('api/message', { ...account, id: message!.id })
    // Courier leaves out the spaces.
    expect(body.attachments).toMatchObject([{ name: expect.stringMatching(/^Invoice ?12\.pdf$/) }])
  })

  test('exports every message of every folder', async () => {
    const many = Array.from({ length: 130 }, (_, index) => `Folder ${index}`)
    // Folder 7 gets 120 messages and the other 129 folders get one each, 249 in all. The minutes
    // wrap at 60 to stay within the folder's hour, so messages 0 and 60 share a date, but the
    // number in the subject keeps every source different.
    const messages = many.flatMap((path, index) =>
      Array.from({ length: index === 7 ? 120 : 1 }, (_, number) => ({
        mailboxes: [path],
        receivedAt: new Date(Date.UTC(2026, 0, 1, index, number % 60)),
        source: Buffer.from(`Subject: ${path}, ${number}\r\n\r\n`),
      })),
    )
    const collector = { login: 'ben@tavro.test', displayName: 'Ben', password: 'any' }
    await provider.addAccount({ ...collector, mailboxes: many.map((path) => ({ path })), messages })
    const ben = new Client(tavro.url)
    const { primaryAccountId } = await ben.signIn(collector.login, collector.password)
    const { files } = await exportMail(ben, primaryAccountId!, { scope: { kind: 'account' } })
    // Sorting makes the comparison independent of the export order, while a missing, repeated or
    // altered message still changes the list.
    const hashes = (sources: Iterable<Buffer>) => Array.from(sources, sha256).sort()
    expect(hashes(files.values())).toEqual(hashes(messages.map(({ source }) => source)))
  }, 60_000)
})

/** Starts a proxy to a local port, which counts the client's packets and the bytes that come back. */
async function startCountingProxy(target: number) {
  const [port] = (await freePorts(1)) as [number]
  // Mentions server before its declaration, which works because close runs later. Closing a server
  // in Node stops new connections but doesn't cut existing ones, so afterAll closes Tavro, which
  // holds them, first.
  const proxy = { port, requests: 0, bytes: 0, close: () => void server.close() }
  const server = createServer((socket) => {
    const upstream = connect(target, '127.0.0.1')
    // Counts chunks as they arrive and not commands, so commands that arrive together count once.
    socket.on('data', () => proxy.requests++)
    upstream.on('data', ({ length }) => {
      proxy.bytes += length
    })
    socket.pipe(upstream).pipe(socket)
    // An error event without a listener would end the process, so errors are swallowed here. The
    // close that follows takes the other side down as well, so that no half of a connection stays
    // open.
    for (const [one, other] of [
      [socket, upstream],
      [upstream, socket],
    ] as const)
      one.on('error', () => {}).on('close', () => other.destroy())
  })
  await new Promise<void>((resolve) => server.listen(port, '127.0.0.1', resolve))
  return proxy
}
