/*
 * Checks what Email/get returns for messages in a simulated mailbox, and how their files, previews
 * and uploads are read. Most tests deliver messages with `accountWith` and then call its `get`,
 * which asks for exactly those messages. Where the number of commands matters, the recorded calls
 * are cleared first and compared afterwards. Some tests replace `mailbox.fetch` to imitate a
 * server that returns incomplete data or loses a message halfway. The last tests calculate file
 * sizes from base64 and map Gmail labels to folders.
 */
import { globSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { emailId, mailboxId, parseBlobId, uploadBlobId } from '../ids.ts'
import { testAccount } from '../testing.ts'
import { openBlob, readBlob, storeUpload } from './blobs.ts'
import { sizeFromEnd } from './part-contents.ts'

/**
 * The pattern repeats every 251 bytes, which is no multiple of the 57 bytes in a base64 line. A
 * piece that is missing or in the wrong place therefore changes the content.
 */
const film = Buffer.from(Array.from({ length: 1_500_000 }, (_, index) => index % 251))

/** A file as mail programs send it. */
function base64(bytes: Buffer, width = 76): string {
  // The last line may be shorter than `width`, and it ends with a line break as well.
  return bytes.toString('base64').replace(new RegExp(`.{1,${width}}`, 'g'), '$&\r\n')
}

/**
 * The parts are numbered by their position: 1.1 is the plain text, 1.2 the HTML, 2 the film and 3
 * the XML file. The HTML starts with 3000 characters of styles, so its visible text comes late.
 */
const MESSAGE = [
  'Subject: =?utf-8?q?Gr=C3=BC=C3=9Fe?=',
  'From: Ada <ada@tavro.test>',
  'Content-Type: multipart/mixed; boundary=b',
  '',
  '--b',
  'Content-Type: multipart/alternative; boundary=a',
  '',
  '--a',
  'Content-Type: text/plain; charset=utf-8',
  'Content-Transfer-Encoding: quoted-printable',
  '',
  'h=C3=A9llo w=C3=B6rld',
  '--a',
  'Content-Type: text/html',
  '',
  `<style>${'a{}'.repeat(1000)}</style><p>Hello</p>`,
  '--a--',
  '--b',
  'Content-Type: video/mp4; name="film.mp4"',
  'Content-Disposition: attachment',
  'Content-Transfer-Encoding: base64',
  '',
  base64(film),
  '--b',
  'Content-Type: application/xml',
  'Content-Disposition: attachment; filename="plan.xml"',
  'Content-Transfer-Encoding: quoted-printable',
  '',
  '<a b=3D"1"/>',
  '--b--',
  '',
].join('\r\n')

/**
 * Creates an account with the given messages in INBOX, where they get the UIDs 1, 2 and so on.
 * Projects stays empty, as a folder to move messages to.
 */
async function accountWith(...messages: string[]) {
  const test = testAccount({ INBOX: {}, Projects: {} })
  const ids = messages.map((source) => {
    const uid = test.mailbox.deliver('INBOX', source, ['\\Seen', '$Label1'], new Date('2026-03-01T10:00:00Z'))
    return emailId({ path: 'INBOX', uidValidity: 1000, uid })
  })
  // `args` comes last, so a test can replace the ids as well.
  const get = async (args: JsonObject) =>
    (await test.run('Email/get', { ids, ...args })) as { list: JsonObject[]; notFound: string[] }
  return { ...test, ids, get }
}

test('opens a message without listing the folders, but reports new mail immediately', async () => {
  const { mailbox, run, advanceTime, get } = await accountWith(MESSAGE)
  const { state } = await run('Email/get', { ids: [] })
  mailbox.deliver('INBOX', MESSAGE)
  advanceTime(10_000)
  // Only the commands of the next request should count.
  mailbox.calls.length = 0
  expect((await get({ properties: ['subject'] })).list).toHaveLength(1)
  expect(mailbox.calls).toEqual(['fetch'])
  // An empty list of ids asks for nothing but the state. That is answered from recent folders, not
  // from cached ones, so the message delivered above changes it.
  expect((await run('Email/get', { ids: [] })).state).not.toBe(state)
})

test('reads messages although the folder of another one has just been deleted', async () => {
  const { mailbox, run, advanceTime, ids } = await accountWith(MESSAGE)
  const other = { path: 'Projects', uidValidity: 1001, uid: mailbox.deliver('Projects', MESSAGE) }
  // Makes the folders known while Projects still exists. The request below then starts from a list
  // that is out of date.
  await run('Mailbox/get')
  advanceTime(10_000)
  await mailbox.deleteFolder(other.path)
  expect(await run('Email/get', { ids: [...ids, emailId(other)], properties: ['subject'] })).toMatchObject({
    list: [{ id: ids[0] }],
    notFound: [emailId(other)],
  })
})

test('returns the parameters of a type, such as "format=flowed"', async () => {
  const source = 'MIME-Version: 1.0\r\nContent-Type: text/plain; format=flowed\r\n\r\nA \r\nb\r\n'
  const { get } = await accountWith(source)
  const { list } = await get({ properties: ['textBody'], bodyProperties: ['header:Content-Type'] })
  // The value is not a copy of the source, which has no quotes around "flowed".
  expect(list).toMatchObject([{ textBody: [{ 'header:Content-Type': 'text/plain; format="flowed"' }] }])
})

test('returns the texts of a message and the sizes of its attachments', async () => {
  const { get, ids, newRequest } = await accountWith(MESSAGE)
  const properties = ['subject', 'keywords', 'mailboxIds', 'receivedAt', 'preview', 'hasAttachment', 'attachments']
  // The limit counts bytes, not characters. "héllo w" has 8 bytes, and the "ö" after it needs 2,
  // which would make 10. So the text ends before it instead of in the middle of a character.
  const args = { fetchAllBodyValues: true, maxBodyValueBytes: 9, bodyProperties: ['partId', 'blobId', 'size', 'name'] }
  const { list } = await get({ properties: [...properties, 'bodyValues', 'textBody'], ...args })
  // Sizes are those of the decoded contents: "héllo wörld" has 11 characters and 13 bytes, and the
  // XML file has 10 bytes without its quoted-printable encoding. The preview isn't subject to the
  // limit of 9 bytes.
  expect(list).toEqual([
    {
      id: ids[0],
      subject: 'Grüße',
      keywords: { $seen: true, $label1: true },
      mailboxIds: { [mailboxId('INBOX')]: true },
      receivedAt: '2026-03-01T10:00:00Z',
      preview: 'héllo wörld',
      hasAttachment: true,
      textBody: [{ partId: '1.1', blobId: expect.any(String), size: 13, name: null }],
      attachments: [
        { partId: '2', blobId: expect.any(String), size: film.length, name: 'film.mp4' },
        { partId: '3', blobId: expect.any(String), size: 10, name: 'plan.xml' },
      ],
      bodyValues: {
        '1.1': { value: 'héllo w', isTruncated: true, isEncodingProblem: false },
        '1.2': { value: '<style>a{', isTruncated: true, isEncodingProblem: false },
      },
    },
  ])
  const [file] = list[0]!.attachments as { blobId: string }[]
  expect(film.equals((await readBlob(newRequest(), file!.blobId, film.length))!)).toBe(true)
  // The limit is inclusive: the exact size is accepted above, and one byte less is refused.
  await expect(readBlob(newRequest(), file!.blobId, film.length - 1)).rejects.toMatchObject({ type: 'tooLarge' })
})

test('a text that is meant to be slow takes less than a second', async () => {
  // Each U+FFFD takes 3 bytes in UTF-8, so the text has 270,000 + 40,000 bytes. The limit of
  // 100,000 isn't divisible by 3 and falls inside one of these characters.
  const { get } = await accountWith(
    `Content-Type: text/plain; charset=utf-8\r\n\r\n${'\ufffd'.repeat(90_000)}${'a'.repeat(40_000)}`,
  )
  const before = performance.now()
  const args = { fetchTextBodyValues: true, maxBodyValueBytes: 100_000 }
  const { list } = await get({ properties: ['bodyValues', 'preview'], ...args })
  expect(list[0]).toMatchObject({ bodyValues: { 1: { isTruncated: true } } })
  expect(performance.now() - before).toBeLessThan(1000)
})

test('reads previews only once, and more of a message only if it starts with styles', async () => {
  const styled = `Content-Type: text/html\r\n\r\n<style>${'a{}'.repeat(1000)}</style>Hello`
  // The second message has more than 3000 characters of styles before its text. The third one has
  // no text at all, so its preview is empty.
  const { get, mailbox } = await accountWith('\r\nOne', styled, 'Content-Type: image/png\r\n\r\nx')
  const previews = async () => (await get({ properties: ['preview'] })).list.map(({ preview }) => preview)
  expect(await previews()).toEqual(['One', 'Hello', ''])
  mailbox.calls.length = 0
  expect(await previews()).toEqual(['One', 'Hello', ''])
  // One fetch remains, since every request has to check that the messages still exist. The texts
  // aren't read again.
  expect(mailbox.calls).toEqual(['fetch'])
})

test('finds messages by their ids after the folder was renamed, and never others', async () => {
  const { run, ids, mailbox } = await accountWith('Subject: one\r\n\r\n')
  // Same folder and UID as the existing message, but another uidValidity. The UID then means a
  // different message, which must not be returned.
  const other = emailId({ path: 'INBOX', uidValidity: 999, uid: 1 })
  const gone = emailId({ path: 'INBOX', uidValidity: 1000, uid: 9 })
  // The repeated id gives only one result. What isn't an id at all is reported like a message that
  // is gone.
  expect(await run('Email/get', { ids: [ids[0], other, gone, 'x', ids[0]], properties: ['id'] })).toMatchObject({
    list: [{ id: ids[0] }],
    notFound: [other, gone, 'x'],
  })
  const uid = mailbox.deliver('Projects', 'Subject: two\r\n\r\n')
  // This id contains the old path, and must still lead to the message when the folder is called
  // Plans.
  const moved = emailId({ path: 'Projects', uidValidity: 1001, uid })
  await run('Mailbox/set', { update: { [mailboxId('Projects')]: { name: 'Plans' } } })
  expect(await run('Email/get', { ids: [moved], properties: ['subject', 'mailboxIds'] })).toMatchObject({
    list: [{ id: moved, subject: 'two', mailboxIds: { [mailboxId('Plans')]: true } }],
  })
  await expect(run('Email/get', { ids, properties: ['header:Subject:asFoo'] })).rejects.toMatchObject({
    type: 'invalidArguments',
  })
})

test('a moved message keeps the ids of its files and its conversation, so that it can be forwarded', async () => {
  const { run, get, ids, newRequest } = await accountWith(MESSAGE)
  const properties = ['blobId', 'threadId', 'attachments']
  const before = await get({ properties })
  const [email] = before.list as { threadId: string; attachments: { blobId: string }[] }[]
  await run('Email/set', { update: { [ids[0]!]: { mailboxIds: { [mailboxId('Projects')]: true } } } })
  // The request still uses the old id. File and conversation ids are derived from the place in
  // that id, not from the new folder, so nothing may differ.
  expect((await get({ properties })).list).toEqual(before.list)
  expect(await readBlob(newRequest(), email!.attachments[1]!.blobId, 20)).toEqual(Buffer.from('<a b="1"/>'))
  // The conversation also has to return the message under its original id.
  expect(await run('Thread/get', { ids: [email!.threadId] })).toMatchObject({ list: [{ emailIds: ids }] })
})

// The first three rows replace the structure. "as it is" keeps it, but takes away the contents of
// the parts. In each case, the message can only be read from its complete source.
test.each([
  ['nothing', undefined],
  ['one empty text', { type: 'multipart/mixed', childNodes: [{ type: 'text/plain', size: 0 }] }],
  ['no parts', { type: 'multipart/mixed', size: 19 }],
  ['nothing but a part', 'as it is'],
] as const)('reads the whole message if the server returns %s of its structure', async (_, structure) => {
  const { get, mailbox, newRequest } = await accountWith(MESSAGE)
  // The original method is kept and called with `mailbox` as `this`, since the property is
  // replaced in the next line.
  const { fetch } = mailbox
  mailbox.fetch = async (...args) => {
    const messages = await fetch.apply(mailbox, args)
    return messages.map(({ bodyStructure, ...message }) => {
      return structure === 'as it is'
        ? { ...message, bodyStructure, parts: new Map() }
        : { ...message, bodyStructure: structure as typeof bodyStructure }
    })
  }
  const { list } = await get({ properties: ['bodyValues', 'attachments'], fetchTextBodyValues: true })
  // The part ids are the same as with a proper structure, so clients don't notice the difference.
  expect(list[0]).toMatchObject({
    bodyValues: { '1.1': { value: 'héllo wörld' } },
    attachments: [{ size: film.length }, {}],
  })
  const [, plan] = list[0]!.attachments as { blobId: string }[]
  expect(String(await readBlob(newRequest(), plan!.blobId, 100))).toBe('<a b="1"/>')
})

test('reports a message that is deleted while it is read as missing, not as empty', async () => {
  const { get, mailbox } = await accountWith(MESSAGE)
  const fetch = mailbox.fetch.bind(mailbox)
  // The first fetch finds the message, but the one for its parts returns nothing, as if it had
  // been deleted in between.
  mailbox.fetch = async (path, uids, request) => (request.parts ? [] : fetch(path, uids, request))
  const { list, notFound } = await get({ properties: ['bodyValues'], fetchTextBodyValues: true })
  expect([list, notFound]).toEqual([[], [expect.any(String)]])
})

test('keeps an upload for two hours, and parses it as a message', async () => {
  const { account, run, newRequest, advanceTime } = await accountWith()
  const upload = async (text: string) => {
    const { blobId } = await storeUpload(account, new Response(text).body!, 'message/rfc822')
    return blobId as string
  }
  // The last id has the right form, but no upload belongs to it. It must be reported as not found,
  // while "no message" exists and can't be parsed.
  const [message, other, gone] = [await upload(MESSAGE), await upload('no message'), uploadBlobId('0'.repeat(32))]
  const args = { blobIds: [message, other, gone], properties: ['subject', 'size', 'preview', 'textBody'] }
  expect(await run('Email/parse', args)).toEqual({
    parsed: { [message]: { subject: 'Grüße', size: Buffer.byteLength(MESSAGE), preview: 'héllo wörld' } },
    notParsable: [other],
    notFound: [gone],
  })
  advanceTime(7_200_000)
  // The id is still well-formed after 7,200,000 ms, which is two hours. Only the content is gone.
  expect(parseBlobId(message)).toBeDefined()
  expect(await openBlob(newRequest(), message)).toBeUndefined()
  // This is one byte more than 26 MiB (26 × 1,048,576 = 27,262,976).
  await expect(upload('x'.repeat(27_262_977))).rejects.toMatchObject({ kind: 'limit' })
})

test('reports an upload as missing when the temporary directory was deleted', async () => {
  const { account, newRequest } = await accountWith()
  const { blobId } = await storeUpload(account, [film], 'video/mp4')
  // The process id in the pattern spares the folders of other test processes that run at the same
  // time.
  for (const folder of globSync(join(tmpdir(), `tavro-mail-${process.pid}-*`))) rmSync(folder, { recursive: true })
  expect(await openBlob(newRequest(), blobId)).toBeUndefined()
})

test('calculates the size of a base64 file from its end, if possible', () => {
  // 200 sizes in a row cover every padding and every length of the last line, as a line of 76
  // characters holds 57 bytes.
  for (let size = 1700; size < 1900; size++) {
    for (const width of [76, 60, 72]) {
      const encoded = Buffer.from(base64(film.subarray(0, size), width))
      const start = encoded.length - 1000
      expect(sizeFromEnd(encoded.subarray(start), { start, maxLength: 2000 })).toBe(size)
    }
  }
  // 1000 bytes become 1336 characters in 18 lines, so the first file ends at 1372. The end from
  // 1700 on doesn't show the padding in the middle. But 1372 is no multiple of 78, the length of a
  // full line with its break, so the later lines are out of step.
  const joined = Buffer.from(base64(film.subarray(0, 1000)) + base64(film.subarray(0, 1000)))
  expect(sizeFromEnd(joined.subarray(1700), { start: 1700, maxLength: 2000 })).toBeUndefined()
  // 4000 characters without a line break. The last 1000 don't show how long the lines are, so no
  // size can be derived.
  const oneLine = Buffer.from(film.subarray(0, 3000).toString('base64'))
  expect(sizeFromEnd(oneLine.subarray(3000), { start: 3000, maxLength: 2000 })).toBeUndefined()
})

// A message in All is shown in the folders of its labels. All itself remains if "\\Important" is
// the only label. "Hidden" has no folder here and is left out. In Trash, labels don't count.
test.each([
  ['All', '\\Sent,\\Important,Work/Boat,Hidden', ['Sent', 'Work/Boat', 'Kept']],
  ['All', '', ['All']],
  ['All', '\\Important', ['All', 'Kept']],
  ['INBOX', 'Work/Boat', ['INBOX', 'Work/Boat']],
  ['Trash', 'Work/Boat', ['Trash']],
])('a message in %s with the labels "%s" at Gmail is in %j', async (path, labels, expected) => {
  const { mailbox, run } = testAccount({
    INBOX: {},
    All: { specialUse: '\\All' },
    Sent: { specialUse: '\\Sent' },
    Kept: { specialUse: '\\Important' },
    Trash: { specialUse: '\\Trash' },
    'Work/Boat': {},
  })
  mailbox.capabilities.add('X-GM-EXT-1')
  const uid = mailbox.deliver(path, `X-Labels: ${labels}\r\n\r\nHello\r\n`)
  const ids = [emailId({ path, uidValidity: mailbox.folders.get(path)!.uidValidity, uid })]
  const { list } = (await run('Email/get', { ids, properties: ['mailboxIds', 'allMailboxIds'] })) as {
    list: JsonObject[]
  }
  const [{ mailboxIds, allMailboxIds }] = list as [JsonObject]
  // The order is compared, too, not only the set of folders.
  expect(Object.keys(allMailboxIds as JsonObject)).toEqual(expected.map(mailboxId))
  // `mailboxIds` names just the folder from which the message was read, whatever its labels are.
  expect(mailboxIds).toEqual({ [mailboxId(path)]: true })
})
