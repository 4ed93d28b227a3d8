/*
 * Builds small mailboxes and ZIP archives in memory, runs them through the import readers and
 * compares what comes back. `read` passes mailbox text to `readMboxMessages` and opens each
 * message it lists, while `zip` and `index` produce backup archives for `readZipMessages`. The
 * last group before the ZIP tests checks how a file is recognized as a mailbox. The calls share
 * one signal that is never aborted, so cancelling isn't covered here.
 */
import { buffer } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { zipStream } from '../../../server/http/zip-stream.ts'
import { type MboxFormat, readMboxMessages } from './mbox-messages.ts'
import { isMbox } from './message-files.ts'
import { readZipMessages } from './zip-messages.ts'

const { signal } = new AbortController()
const separator = 'From ann@tavro.test Fri Feb 27 09:30:00 2026\r\n'

async function read(text: string, format: MboxFormat, name = 'archive.mbox') {
  const file = new File([text], name)
  const { messages } = await readMboxMessages(file, 10_000_000, { format, signal, onProgress: () => {} })
  const texts = await Promise.all(messages.map(async (message) => (await message.open(signal)).text()))
  // The listed size has to be the size in bytes of what `open` returns, after quotes and trailing
  // blank lines have been removed. A Blob counts UTF-8 bytes, where the length of a string would
  // count UTF-16 units.
  expect(texts.map((each) => new Blob([each]).size)).toEqual(messages.map(({ size }) => size))
  return texts
}

/**
 * The body has a line quoted once, a line quoted twice, and a line that starts with "From " but is
 * no separator. The formats differ on the second: mboxrd removes one ">" from it, mboxo leaves it
 * alone.
 */
const quoted = 'A: b\r\n\r\n>From x\r\n>>From y\r\nFrom the boat\r\n'

test.each<[MboxFormat, string]>([
  ['mboxrd', 'A: b\r\n\r\nFrom x\r\n>From y\r\nFrom the boat\r\n'],
  ['mboxo', 'A: b\r\n\r\nFrom x\r\n>>From y\r\nFrom the boat\r\n'],
])('%s restores quoted lines and ends a message at the next separator', async (format, expected) => {
  // The byte order mark must not hide the first separator. Two blank lines precede the second one,
  // and only one of them is dropped, hence the extra line break after `expected`. The last message
  // ends without a line break and must not gain one.
  const second = 'A: c\n\nlast'
  expect(await read(`\ufeff${separator}${quoted}\r\n\r\n${separator}${second}`, format)).toEqual([
    `${expected}\r\n`,
    second,
  ])
})

test.each<[MboxFormat, string]>([
  ['mboxcl', 'A: b\r\n\r\nFrom x\r\n>>From y\r\nFrom the boat\r\n'],
  ['mboxcl2', quoted],
])('%s uses the length of each message', async (format, expected) => {
  // The first 6 characters are the header line `A: b` with its line break. The body then starts
  // with the blank line that ends the headers, which Content-Length doesn't count: 36 - 2 = 34.
  // The expected texts lack the Content-Length header, so the reader has to remove it.
  const [head, body] = [quoted.slice(0, 6), quoted.slice(6)]
  const message = `${separator}${head}Content-Length: ${body.length - 2}\r\n${body}\r\n`
  expect(await read(message + message, format)).toEqual([expected, expected])
})

const separators = [
  'From ',
  'From - Fri Feb 27 09:30:00 2026',
  'From ann@tavro.test  Fri Feb 27 09:30:00 2026',
  'From "Ann Example" Fri Feb 27 09:30:00 2026',
  'From 1858031@xxx Fri Feb 27 09:30:00 +0000 2026',
]
// Runs once for each separator and once with all of them mixed in one file. The bare "From "
// inside the message follows a line of text and precedes one that is no header, so it must not
// split the message. The third message has headers but no body.
test.each([...separators.map((each) => [each]), separators])('separates messages by "%s"', async (...lines) => {
  const message = 'A: b\n\nDear Ann,\nFrom \nBen\n'
  const texts = lines.flatMap((line) => [message, message, 'A: empty\n\n'].map((each) => `${line}\n${each}\n`))
  const messages = lines.flatMap(() => [message, message, 'A: empty\n\n'])
  expect(await read(texts.join(''), 'mboxrd')).toEqual(messages)
})

test('reads the mailboxes of Thunderbird without a second separator, and without deleted messages', async () => {
  const message = (status: string) => `X-Mozilla-Status: ${status}\nA: b\n\nx\n`
  const exported = `From - Fri Feb 27 09:30:00 2026\n>From - Fri Feb 27 09:30:00 2026\n${message('0001')}\n`
  // Both messages have the 8 set in their status, and the first is dropped even though a second
  // status line says 0001. The message in `other` has status 0009 too, but is kept because its
  // separator names a sender.
  const deleted = `From \nX-Mozilla-Status: 0009\n${message('0001')}\nFrom - Fri Feb 27 09:30:00 2026\n${message('0008')}\n`
  const other = `${separator}${message('0009')}`
  expect(await read(exported + deleted + other, 'mboxrd')).toEqual([message('0001'), message('0009')])
})

test('keeps broken headers after the first one', async () => {
  const message = 'A: b\n.\nSubject : x\n\ny\n'
  expect(await read(separator + message, 'mboxrd')).toEqual([message])
  // A separator among the headers is not tolerated like the broken lines above, since the first
  // message would have no end to its headers.
  await expect(read(`${separator}A: b\n${separator}${message}`, 'mboxrd')).rejects.toThrow('malformed')
})

test.each([
  ['no separator', 'Hello\n', 'mboxrd', 'invalid MBOX separator'],
  ['no header', `${separator}\r\n`, 'mboxrd', 'no recognizable headers'],
  ['a broken header', `${separator}A b\r\n\r\n`, 'mboxrd', 'malformed'],
  ['an end in the headers', `${separator}A: b\r\n`, 'mboxrd', 'incomplete'],
  ['no length', `${separator}${quoted}`, 'mboxcl', 'requires one valid Content-Length'],
  ['a length too long', `${separator}Content-Length: 99\n\nx`, 'mboxcl2', 'extends beyond'],
  ['a length too short', `${separator}Content-Length: 1\n\nxyz\n`, 'mboxcl2', 'does not lead'],
] as const)('rejects a mailbox with %s', async (_, text, format, message) => {
  await expect(read(text, format)).rejects.toThrow(message)
})

test('finds lines and messages that span several chunks of the file', async () => {
  // Each line has 100 bytes, so a message has about 3 MB, below the 10,000,000 that `read` passes.
  // The quoted line comes at the very end, so unquoting has to work that far into the file.
  const body = `${'x'.repeat(99)}\n`.repeat(30_000)
  const message = `${separator}A: b\n\n${body}>From z\n\n`
  const texts = await read(message.repeat(3), 'mboxrd')
  expect(texts.map((text) => text === `A: b\n\n${body}From z\n`)).toEqual([true, true, true])
})

// The extension wins over the content: an .eml file starting with "From " is no mailbox, and an
// empty .MBX file is one.
test.each([
  ['notes.txt', 'From a', true],
  ['message.eml', 'From a', false],
  ['box.MBX', '', true],
  ['photo.png', 'PNG', false],
])('%s starting with "%s" is a mailbox: %s', async (name, text, expected) => {
  expect(await isMbox(new File([text], name), signal)).toBe(expected)
})

async function zip(files: Record<string, string>): Promise<File> {
  const entries = Object.entries(files).map(([name, text]) => ({ name, size: Buffer.byteLength(text), text }))
  // Content is requested by the position of the entry, so each entry carries its text along.
  async function* content(index: number) {
    yield Buffer.from(entries[index]!.text)
  }
  return new File([await buffer(zipStream(entries, content))], 'old.zip')
}

/**
 * The size of 5 fits both "hello" and "hullo", so an altered message passes the size check and
 * only the checksum can reveal it. The only folder is "a", which makes a message in "b" invalid.
 */
function index(sha256: string, mailboxIds = ['a'], entry = 'x.eml') {
  const message = { entry, size: 5, sha256, mailboxIds, keywords: [], receivedAt: '2026-02-27T09:30:00Z' }
  const mailboxes = [{ id: 'a', name: 'A', parentId: null, role: null, sortOrder: 0 }]
  const head = {
    format: 'tavro-mail-backup',
    version: 1,
    createdAt: '2026-02-27T09:30:00Z',
    scope: { kind: 'account' },
  }
  return JSON.stringify({ ...head, mailboxes, messages: [message] })
}

test('checks the messages of a backup against its index, and never opens one that was changed', async () => {
  const scan = async (files: Record<string, string>) => readZipMessages(await zip(files), 1000, signal)
  const hello = '2cf24dba5fb0a30e26e83b2ac5b9e29e1b161e5c1fa7425e73043362938b9824'
  const intact = await scan({ 'x.eml': 'hello', 'tavro-manifest.json': index(hello) })
  expect(await (await intact.messages[0]!.open(signal)).text()).toBe('hello')
  const altered = await scan({ 'x.eml': 'hullo', 'tavro-manifest.json': index(hello) })
  await expect(altered.messages[0]!.open(signal)).rejects.toThrow('does not match the backup checksum')
  await expect(scan({ 'y.eml': 'hello', 'tavro-manifest.json': index(hello) })).rejects.toThrow('A message is missing')
  await expect(scan({ 'x.eml': 'hello', 'tavro-manifest.json': index(hello, ['b']) })).rejects.toThrow('missing or dup')
  await expect(scan({ 'a.txt': 'x' })).rejects.toThrow('contains no .eml messages')
  await expect(scan({ 'Takeout/All mail.mbox': 'From x' })).rejects.toThrow('choose the .mbox file')
  // The same file name is allowed in two folders because paths are compared. With 1001 bytes, the
  // second message is one over the limit: it is still listed, but with an issue.
  const plain = await scan({ 'a/x.eml': 'one', 'b/x.eml': 'x'.repeat(1001), 'c.txt': 'x' })
  expect(plain.messages.map(({ name, location }) => [name, location])).toEqual([
    ['x.eml', 'old.zip / a/x.eml'],
    ['x.eml', 'old.zip / b/x.eml'],
  ])
  expect([plain.ignored, plain.messages[1]!.issue]).toEqual([1, expect.stringContaining('exceeds')])
})

test('recognizes a backup that was unpacked and compressed again on a Mac', async () => {
  const hello = '2cf24dba5fb0a30e26e83b2ac5b9e29e1b161e5c1fa7425e73043362938b9824'
  // The archive has the accent decomposed and the index has it composed, so the two match only
  // after normalization. If `._Café.eml` counted as a message, there would be two messages for one
  // index entry and the backup would be refused.
  const files = {
    [`Backup/${'Café.eml'.normalize('NFD')}`]: 'hello',
    'Backup/tavro-manifest.json': index(hello, ['a'], 'Café.eml'.normalize('NFC')),
    '__MACOSX/Backup/._Café.eml': 'attributes',
    '__MACOSX/Backup/._tavro-manifest.json': 'attributes',
  }
  const { messages, backup } = await readZipMessages(await zip(files), 1000, signal)
  expect(messages.map((message) => message.backup?.message.mailboxIds)).toEqual([['a']])
  expect(backup).toBeDefined()
})
