/*
 * Checks how mail is written by parsing the result again and comparing it with the input.
 * Subjects, addresses and file names are tested with text that needs folding, quoting or encoding,
 * and the last test sends texts and files through a nested multipart. Some rules are lost once a
 * message is parsed, such as line lengths and the place of line breaks, so these are checked on
 * the written header itself.
 */
import PostalMime from 'postal-mime'
import { expect, test } from 'vitest'
import { fileEntity, fold, headerText, multipart, render, textEntity } from './write.ts'
import { writeHeader } from './write-headers.ts'

/**
 * Each character has 3 bytes in UTF-8, and an encoded word holds 39 bytes, so this becomes 308
 * words of at most 13 characters.
 */
const thai = 'ก'.repeat(4_000)

/** Uses another parser, since our own could have the same faults as the writer. */
const read = (headers: string[], entity = textEntity('text/plain', '')) =>
  PostalMime.parse(Buffer.from(render({ headers: [...headers, ...entity.headers], body: entity.body }), 'latin1'))

// Two of the plain ASCII subjects must be encoded as well: one contains "=?", and the other has
// 998 characters without a space where it could be folded.
test.each([
  ['plain words', 'utf-8'],
  ['long words '.repeat(30).trim(), 'utf-8'],
  ['Grüße 😀 aus Köln, '.repeat(20).trim(), 'utf-8'],
  ['Grüße aus Köln, '.repeat(20).trim(), 'iso-8859-1'],
  ['日本語のメール と ascii '.repeat(9).trim(), 'iso-2022-jp'],
  ['what =?utf-8?Q?looks?= like one', 'utf-8'],
  [`two  blanks ${'now  and then '.repeat(20)}end`, 'utf-8'],
  ['x'.repeat(998), 'utf-8'],
  [thai, 'utf-8'],
])('writes the subject %.20j in %s, in short lines', async (subject, charset) => {
  const header = fold(`Subject: ${headerText(subject, charset)}`)
  // Excludes lines of more than 78 characters, anything but printable ASCII, and spaces at the end
  // of a line.
  expect(header).not.toMatch(/[^\r\n]{79}|[^ -~\r\n]| \r/)
  expect((await read([header])).subject).toBe(subject)
})

test('writes addresses with their names, without splitting any', async () => {
  // Covers names that need quotes, escapes or encoding, and a quoted one that is longer than a
  // line but must not be folded.
  const names = [
    'Doe, "Jo" (Sales)',
    'Jürgen, Ä',
    null,
    'a =?b',
    ' with blanks ',
    `Sales, ${'far away '.repeat(12)}x`,
    thai,
  ]
  const to = names.map((name, index) => ({ name, email: `${index}@example.org` }))
  const header = writeHeader('To', 'asAddresses', to)!
  const email = await read([header])
  // Trims the expected names, so this does not show whether outer blanks were written; the last
  // check does.
  expect(email.to).toEqual(to.map(({ name, email }) => ({ name: name?.trim() ?? '', address: email })))
  // Some mail programs keep a line break within quotes.
  expect(header.split('\r\n').filter((line) => line.replace(/\\./g, '').split('"').length % 2 === 0)).toEqual([])
  expect(header).toContain(' 2@example.org,')
  expect(header).toContain('" with blanks "')
})

test('writes the name of a file on one line, or in sections that can be decoded separately', () => {
  const names = [
    `Minutes of ${'the meeting '.repeat(9)}.pdf`,
    '会議の議事録 報告書 最終版 二〇二六年.pdf',
    `${'😀é'.repeat(30)}\ud800`,
  ]
  const read = names.map((name) => {
    const [, disposition = ''] = fileEntity({ name, type: 'a/b', content: '' }).headers
    // Each piece has to extend to the end of its line, with or without quotes.
    const pieces = [...disposition.matchAll(/name(?:\*\d+\*)?=("?)(.*?)\1;?(?:\r\n|$)/g)].map(
      ([, , piece = '']) => piece,
    )
    // Decoding piece by piece throws if a section ends within the bytes of a character.
    return pieces.map((piece) => decodeURIComponent(piece.replace("utf-8''", ''))).join('')
  })
  // The lone surrogate cannot be encoded and arrives as U+FFFD.
  expect(read).toEqual(names.map((name) => name.toWellFormed()))
})

test('mail programs without RFC 2231 find the name of a file in its type', async () => {
  const name = `${'Rechnung für Müller & Söhne, '.repeat(9)}.pdf`
  const { headers, body } = fileEntity({ name, type: 'application/pdf', content: 'x' })
  expect(headers[0]).toMatch(/^Content-Type: application\/pdf;\r\n name="=\?utf-8\?B\?/)
  // Passes on only the Content-Type, so the name cannot come from the Content-Disposition.
  expect((await read([], { headers: [headers[0]!], body })).attachments[0]?.filename).toBe(name)
})

test('writes a message with texts and files', async () => {
  // Has an equals sign, a space before a line break and a line with a single dot. 4 of 20 bytes
  // are beyond ASCII, which is below a quarter and thus selects quoted-printable.
  const text = 'Grüße = \n.\nlong '.repeat(40)
  // Contains every byte value, so damage by a text conversion would show.
  const content = Buffer.from(Array.from({ length: 1_000 }, (_, index) => index % 256))
  const texts = multipart('alternative', [textEntity('text/plain', text), textEntity('text/html', '<p>ä</p>')], 'a')
  const names = ['Bild ü.png', 'a "b".png', `${'日本語'.repeat(80)}.png`]
  const files = names.map((name) => fileEntity({ name, type: 'image/png', content }))
  const email = await read([], multipart('mixed', [texts, ...files], 'm'))
  expect(email.text?.replaceAll('\r\n', '\n').trimEnd()).toBe(text.trimEnd())
  expect(email.html?.trim()).toBe('<p>ä</p>')
  expect(email.attachments.map(({ filename }) => filename)).toEqual(names)
  expect(email.attachments.every((file) => content.equals(Buffer.from(file.content as ArrayBuffer)))).toBe(true)
})
