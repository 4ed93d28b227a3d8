import PostalMime from 'postal-mime'
import { expect, test } from 'vitest'
import { fileEntity, fold, headerText, multipart, render, textEntity } from './write.ts'
import { writeHeader } from './write-headers.ts'

const thai = 'ก'.repeat(4_000)

/** Another program's parser: our own could share the writer's faults. */
const read = (headers: string[], entity = textEntity('text/plain', '')) =>
  PostalMime.parse(Buffer.from(render({ headers: [...headers, ...entity.headers], body: entity.body }), 'latin1'))

test.each([
  ['plain words', 'utf-8'],
  ['long words '.repeat(30).trim(), 'utf-8'],
  ['Grüße 😀 aus Köln, '.repeat(20).trim(), 'utf-8'],
  ['Grüße aus Köln, '.repeat(20).trim(), 'iso-8859-1'],
  ['日本語のメール と ascii '.repeat(9).trim(), 'iso-2022-jp'],
  ['what =?utf-8?Q?looks?= like one', 'utf-8'],
  [thai, 'utf-8'],
])('the subject %.20j comes back whole in %s, in short lines', async (subject, charset) => {
  const header = fold(`Subject: ${headerText(subject, charset)}`)
  expect(header).not.toMatch(/[^\r\n]{86}|[^ -~\r\n]/)
  expect((await read([header])).subject).toBe(subject)
})

test('addresses come back with the names that they have', async () => {
  const to = [
    { name: 'Doe, "Jo" (Sales)', email: 'jo@example.org' },
    { name: 'Jürgen, Ä', email: 'j@example.org' },
    { name: null, email: 'plain@example.org' },
  ]
  const email = await read([writeHeader('To', 'asAddresses', to)!])
  expect(email.to).toEqual(to.map(({ name, email }) => ({ name: name ?? '', address: email })))
})

test('a letter comes back with its texts and files', async () => {
  const text = 'Grüße = \n.\nlong '.repeat(40)
  const content = Buffer.from(Array.from({ length: 1_000 }, (_, index) => index % 256))
  const letter = multipart('alternative', [textEntity('text/plain', text), textEntity('text/html', '<p>ä</p>')], 'a')
  const names = ['Bild ü.png', 'a "b".png', `${'日本語'.repeat(80)}.png`]
  const files = names.map((name) => fileEntity({ name, type: 'image/png', content }))
  const email = await read([], multipart('mixed', [letter, ...files], 'm'))
  expect(email.text?.replaceAll('\r\n', '\n').trimEnd()).toBe(text.trimEnd())
  expect(email.html?.trim()).toBe('<p>ä</p>')
  expect(email.attachments.map(({ filename }) => filename)).toEqual(names)
  expect(email.attachments.every((file) => content.equals(Buffer.from(file.content as ArrayBuffer)))).toBe(true)
})
