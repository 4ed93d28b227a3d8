/*
 * Builds messages from Email objects with blobs in memory and a fixed time, then examines the
 * resulting bytes. Valid messages are read by an independent parser, hostile text is searched for
 * header fields that it might have smuggled in, and a table of small changes to one valid message
 * covers the refusals.
 */
import PostalMime from 'postal-mime'
import { expect, test } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { headerProperty } from '../../mime/header-properties.ts'
import { messageHeaders } from '../../mime/parse.ts'
import { buildMessage } from './build-message.ts'

/**
 * Months count from zero, so 2 is March, as in the date expected below.
 */
const now = Date.UTC(2026, 2, 1, 8, 5)
/**
 * At 3,000,000 bytes, the film needs four batches of at most 933,888 bytes. The pattern repeats
 * after 253 bytes, which doesn't divide the batch size, so swapped batches would be noticed.
 */
const film = Buffer.from(Array.from({ length: 3_000_000 }, (_, index) => (index * 7) % 253))
const blobs: Record<string, Buffer> = {
  film,
  note: Buffer.from('Grüße', 'latin1'),
  mail: Buffer.from('Subject: x\r\n\r\nHi'),
}
/**
 * An id without an entry yields undefined, which stands for a blob that no longer exists.
 */
const build = (email: JsonObject) => buildMessage(email, async (id) => blobs[id], now)

/**
 * The values are chosen to be awkward: a name with quotes and a comma, a subject of 185 characters
 * that has to be encoded and folded, and a text with an equals sign, a lone dot and a final space
 * but no final line break.
 */
const MESSAGE = {
  from: [{ name: 'Ada', email: 'ada@tavro.test' }],
  to: [{ name: 'Jürgen "Jo", Köln', email: 'jo@example.org' }, { email: 'plain@example.org' }],
  bcc: [{ name: null, email: 'secret@example.org' }],
  subject: `Grüße ${'aus dem Garten '.repeat(12)}`.trim(),
  inReplyTo: ['first@example.org'],
  textBody: [{ partId: 'text' }],
  htmlBody: [{ partId: 'html' }],
  bodyValues: { text: { value: 'Hello = \n.\nend ' }, html: { value: '<p>ä</p>\n' } },
}

/** Parsed with another program, since our own parser may have the same bugs as the writer. */
test('another program can parse the complete message', async () => {
  // The film has a name but no disposition, so it also covers the default, which is an attachment.
  const attachments = [
    { blobId: 'film', type: 'video/mp4', name: `Fröhlicher Film ${'ü'.repeat(90)}.mp4` },
    { blobId: 'note', type: 'text/plain', charset: 'iso-8859-1', name: 'note 1.txt', disposition: 'attachment' },
    { blobId: 'mail', type: 'message/rfc822', disposition: 'attachment' },
  ]
  const source = await build({
    ...MESSAGE,
    attachments,
    'header:X-Tavro-Draft-Id:asText': 'abc',
    'header:X-Note': ' hello',
  })
  const lines = source.toString('latin1').split('\r\n')
  expect(Math.max(...lines.map(({ length }) => length))).toBeLessThan(200)
  // After splitting at CRLF, any CR or LF still present would be a bare one, which mail doesn't
  // allow.
  expect(lines.join('')).not.toMatch(/[\r\n]/)
  const email = await PostalMime.parse(source)
  expect(email).toMatchObject({
    from: { name: 'Ada', address: 'ada@tavro.test' },
    to: [{ name: 'Jürgen "Jo", Köln', address: 'jo@example.org' }, { address: 'plain@example.org' }],
    bcc: [{ address: 'secret@example.org' }],
    subject: MESSAGE.subject,
    date: '2026-03-01T08:05:00.000Z',
    inReplyTo: '<first@example.org>',
    messageId: expect.stringMatching(/^<[\da-f-]{36}@tavro\.test>$/),
    html: '<p>ä</p>\n',
  })
  expect(email.text).toBe('Hello = \n.\nend ')
  expect(email.headers).toEqual(
    expect.arrayContaining([
      expect.objectContaining({ key: 'x-tavro-draft-id', value: 'abc' }),
      expect.objectContaining({ key: 'x-note', value: 'hello' }),
    ]),
  )
  const [file, note] = email.attachments
  expect([file?.filename, note?.filename]).toEqual([attachments[0]!.name, 'note 1.txt'])
  // Compares the bytes, since a mistake where two base64 batches meet would leave the name and
  // headers intact.
  expect(film.equals(Buffer.from(file?.content as ArrayBuffer))).toBe(true)
})

test('keeps inline images in their place', async () => {
  const image = { blobId: 'film', type: 'image/png', cid: 'dot@tavro', disposition: 'inline', name: 'dot.png' }
  const related = { type: 'multipart/related', subParts: [{ partId: 'html', type: 'text/html' }, image] }
  const text = { type: 'multipart/alternative', subParts: [{ partId: 'text', type: 'text/plain' }, related] }
  // The two body lists must be taken out, because buildMessage refuses them next to a
  // bodyStructure.
  const { textBody, htmlBody, ...rest } = MESSAGE
  const email = await PostalMime.parse(await build({ ...rest, bodyStructure: text }))
  expect(email.attachments).toMatchObject([{ contentId: '<dot@tavro>', related: true, disposition: 'inline' }])
})

test('writes an empty message, and never turns text into another header field', async () => {
  // The source has to end right after the blank line that closes the headers: an empty body gets
  // no soft line break.
  expect(String(await build({}))).toMatch(/\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\n$/)
  const source = await build({
    subject: 'One\r\nBcc: a@b.test',
    to: [{ name: 'Two\nBcc: a@b.test', email: 'c@d.test' }],
    attachments: [{ blobId: 'note', name: 'x\r\nBcc: a@b.test' }],
  })
  expect(headerProperty(messageHeaders(source), 'header:Bcc:all')).toEqual([])
  // The check above reads only the headers of the message. This one looks at the start of each
  // line, and so also covers the attachment's name in the headers of its part.
  expect(String(source)).not.toMatch(/^Bcc/m)
})

/**
 * Merged into MESSAGE, this leaves the body lists in place, which is the conflict that its case
 * needs.
 */
const part = (more: object) => ({ bodyStructure: { type: 'text/plain', partId: 'text', ...more } })
/**
 * Puts the leaf at exactly the given depth: nested(2) is a multipart in a multipart with one text
 * part.
 */
const nested = (depth: number): object => (depth > 0 ? { subParts: [nested(depth - 1)] } : { partId: 'text' })

// Each case overrides properties of the valid MESSAGE, so only the change can cause the refusal.
// Those that test a bodyStructure set the lists to undefined, or the conflict between the two
// would be reported first.
test.each<[string, JsonObject]>([
  ['Invalid sentAt', { sentAt: 'yesterday' }],
  ['Invalid address list', { to: 'a@b.test' }],
  ['Invalid address', { to: [{ email: 'a@b.test>,<c@d.test' }] }],
  ['Invalid subject', { subject: 1 }],
  ['Invalid message identifiers', { references: ['a b'] }],
  ['Unsupported header property header:Subject:asText', { 'header:Subject:asText': 'x' }],
  ['Unsupported header property header:X-Note:asText:all', { 'header:X-Note:asText:all': ['x'] }],
  ['Invalid header text', { 'header:X-Note:asText': 'x'.repeat(16_385) }],
  ['Invalid raw header', { 'header:X-Note': ' x\nBcc: a@b.test' }],
  ['Invalid raw header', { 'header:X-Note': ' x\r\n \r\nBcc: a@b.test' }],
  ['Unsupported header form asDate', { 'header:X-Note:asDate': '2026-01-01T00:00:00Z' }],
  ['Use bodyStructure or the body lists, not both', part({})],
  ['Only one text and one HTML body are supported', { htmlBody: [{ partId: 'html' }, { partId: 'html' }] }],
  ['Invalid body structure', { textBody: undefined, htmlBody: undefined, bodyStructure: nested(21) }],
  ['Invalid media type', { textBody: [{ partId: 'text', type: 'x\r\nBcc: a' }] }],
  ['A multipart needs parts', { textBody: undefined, htmlBody: undefined, bodyStructure: { subParts: [] } }],
  [
    'A body value is missing or unusable',
    { bodyValues: { text: { value: 'x', isTruncated: true }, html: { value: '' } } },
  ],
  ['An attachment is unavailable', { attachments: [{ blobId: 'gone' }] }],
  ['A body part needs a partId or blobId', { attachments: [{}] }],
  ['Invalid part name', { attachments: [{ blobId: 'note', name: 'x'.repeat(1025) }] }],
  ['Invalid disposition', { attachments: [{ blobId: 'note', disposition: 'a; b' }] }],
  ['Invalid content id', { attachments: [{ blobId: 'note', cid: 'a>\r\nb' }] }],
])('refuses with "%s"', async (description, changes) => {
  await expect(build({ ...MESSAGE, ...changes })).rejects.toMatchObject({
    details: { type: 'invalidProperties', description },
  })
})
