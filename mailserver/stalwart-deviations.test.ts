/*
 * Each test delivers raw messages to a running mail server, reads them back over JMAP as the user
 * Ann, and pins a result that a client might not expect. The server is started anew for every
 * test, so ids, fault switches and an advanced clock don't carry over from one to the next.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { JsonObject } from '../shared/lib/json.ts'
import { type MailServer, startMailServer } from './server.ts'
import { TestClient } from './test-client.ts'

/** Stalwart's deviations from what the standards let clients expect. */

const login = 'ann@example.org'
const HOUR = 3_600_000

let server: MailServer
let ann: TestClient

beforeEach(async () => {
  server = await startMailServer({ accounts: [{ login, password: 'secret', displayName: 'Ann' }] })
  ann = new TestClient(server, login, 'secret')
})
afterEach(() => server.close())

/**
 * Takes the message line by line. The first empty string ends the headers.
 */
const deliver = (...lines: string[]) => server.deliver(login, lines.join('\r\n'))
const query = (args: JsonObject) => ann.call<{ ids: string[]; queryState: string }>('Email/query', args)
const newestFirst = { sort: [{ property: 'receivedAt', isAscending: false }] }

test.each([
  ['invoice pay', 'one word in the subject, one in the text', 0],
  ['invoice for', 'both words in one field', 1],
  ['invoice AND pay', 'each word in a separate condition', 1],
  ['invoi', 'the beginning of a word', 0],
  ['"invoice march"', 'a phrase whose words are apart', 0],
  ['"for march"', 'an exact phrase', 1],
  ['&', 'a special character', 0],
  ['boat.png', 'a file name', 0],
])('a search for %s (%s) has %i results', async (words, _, count) => {
  // "Invoice", "for" and "March" are in the subject, "pay" only in the text part. The file name
  // appears only in the headers of the attachment.
  deliver(
    'Subject: Invoice for March',
    'Content-Type: multipart/mixed; boundary=x',
    '',
    '--x',
    '',
    'Please pay & smile',
    '--x',
    'Content-Type: image/png; name=boat.png',
    'Content-Disposition: attachment',
    '',
    'x',
    '--x--',
  )
  // "invoice AND pay" becomes two conditions that may match in different fields, so it finds the
  // message. "invoice pay" stays one condition, and no single field has both words.
  const filter = { operator: 'AND', conditions: words.split(' AND ').map((text) => ({ text })) }
  expect((await query({ filter })).ids).toHaveLength(count)
})

test('sorted lists miss a new message for a while, and the state does not change when they include it', async () => {
  server.faults.switches.indexLag = HOUR
  const { id } = deliver('Subject: New', '', 'x')
  const early = await query(newestFirst)
  // The lag affects only the sorted query. The unsorted one finds the message at once.
  expect([early.ids, (await query({})).ids]).toEqual([[], [id]])
  server.faults.switches.indexLag = 0
  // The list has grown from no ids to one, yet the state equals the earlier one. A client that
  // compares only states would miss the message.
  expect(await query(newestFirst)).toMatchObject({ ids: [id], queryState: early.queryState })
})

test('a text with an invalid "=" is empty, and its file does not exist', async () => {
  // The "=" before the quote in `id="a"` is not followed by two hexadecimal digits, which makes
  // the encoding invalid. The sequences =C3=BC are valid.
  const { id } = deliver(
    'Content-Type: text/html',
    'Content-Transfer-Encoding: quoted-printable',
    '',
    '<p id="a">=C3=BC',
  )
  type GetResponse = { list: [{ htmlBody: [{ size: number; blobId: string }]; bodyValues: JsonObject }] }
  const { list } = await ann.call<GetResponse>('Email/get', { ids: [id], fetchHTMLBodyValues: true })
  const [{ size, blobId }] = list[0].htmlBody
  const file = await ann.fetch(`/jmap/download/${ann.accountId}/${blobId}/text`)
  // The size is still positive, so it doesn't reveal that the value is empty and the download
  // fails.
  expect([size > 0, list[0].bodyValues, file.status]).toMatchObject([true, { 0: { value: '' } }, 404])
})

test('the reported size of a text differs from that of its file', async () => {
  const { id } = deliver(
    'Content-Type: text/csv; charset=iso-8859-1',
    'Content-Disposition: attachment; filename=list.csv',
    'Content-Transfer-Encoding: quoted-printable',
    '',
    'Stra=DFe',
  )
  const { list } = await ann.call<{ list: [{ attachments: [{ size: number; blobId: string }] }] }>('Email/get', {
    ids: [id],
  })
  const [{ size, blobId }] = list[0].attachments
  const file = await ann.fetch(`/jmap/download/${ann.accountId}/${blobId}/list.csv`)
  // `Stra=DFe` decodes to 6 bytes in ISO-8859-1. The reported 7 is its length in UTF-8, where "ß"
  // takes two bytes.
  expect([size, (await file.arrayBuffer()).byteLength]).toEqual([7, 6])
})

test('uploads count until the full hour, even if they are already part of a message', async () => {
  const upload = () => ann.fetch(`/jmap/upload/${ann.accountId}/`, { method: 'POST', body: Buffer.alloc(26_000_000) })
  const { blobId } = await (await upload()).json()
  const attachments = [{ blobId, type: 'video/mp4', disposition: 'attachment' }]
  await ann.call('Email/set', { create: { film: { mailboxIds: { d: true }, attachments } } })
  // The first 26,000,000 bytes are already in a message, but this upload is refused as if they
  // were still waiting.
  const rejected = await upload()
  expect(rejected.status).toBe(429)
  // The header is in seconds, the clock in milliseconds. Advancing the clock replaces the real
  // wait.
  server.clock.advance(Number(rejected.headers.get('retry-after')) * 1000)
  expect((await upload()).status).toBe(200)
})

test('more than 500 messages of a thread cannot be read with a reference to their ids', async () => {
  // The common reference puts all 501 messages into one thread, so the thread id of the first
  // stands for all of them.
  const [first] = Array.from({ length: 501 }, () => deliver('Subject: Long', 'References: <1@x>', '', 'x'))
  const { accountId } = ann
  const [, [name, error]] = (await ann.request(
    ['Thread/get', { accountId, ids: [first!.threadId] }, 't'],
    ['Email/get', { accountId, '#ids': { resultOf: 't', name: 'Thread/get', path: '/list/*/emailIds' } }, 'e'],
  )) as [unknown, [string, JsonObject]]
  // Thread/get hands over 501 ids, one too many. The error replaces the response of Email/get
  // alone, not that of the whole request.
  expect([name, error.type]).toEqual(['error', 'requestTooLarge'])
})
