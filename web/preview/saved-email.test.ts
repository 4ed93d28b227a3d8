/*
 * Tests the parser with small messages written as source text, covering nested messages,
 * structural limits, heavy headers and file size. The helpers build the MIME structure around a
 * fixed boundary, `b`.
 */
import { expect, test } from 'vitest'
import { parseSavedEmail } from './saved-email.ts'

/**
 * Messages use CRLF line endings, so the sources can be written with plain newlines.
 */
const bytes = (text: string) => new TextEncoder().encode(text.replace(/\n/g, '\r\n')).buffer

const part = (headers: string, content: string) => `--b\n${headers}\n\n${content}\n`

test('parses a message and its attachments, but not the message inside it', async () => {
  const inner = 'Subject: Inside\n\nSecret'
  // The outer message has no subject, so "Inside" would appear as its subject if the inner headers
  // leaked. The U+202E in the file name reverses the text after it and must become an underscore.
  const source =
    'From: Bo Lind <bo@example.org>\nTo: Friends: ann@example.org, cy@example.org;\nMIME-Version: 1.0\nContent-Type: multipart/mixed; boundary=b\n\n' +
    part('Content-Type: text/plain', 'Hello') +
    part(
      'Content-Type: image/png\nContent-Disposition: attachment; filename="a\u202egpj.png"\nContent-ID: <a@x>\nContent-Transfer-Encoding: base64',
      'AAEC',
    ) +
    part('Content-Type: application/x-thing\nContent-Disposition: attachment', 'x') +
    part('Content-Type: message/rfc822', inner) +
    '--b--\n'
  const email = await parseSavedEmail(bytes(source))
  // Unnamed attachments are numbered by their position among all attachments, so the first of them
  // is number 2.
  expect(email).toMatchObject({
    subject: '(No subject)',
    from: 'Bo Lind <bo@example.org>',
    to: 'Friends: ann@example.org, cy@example.org',
    html: '',
    attachments: [
      { name: 'a_gpj.png', type: 'image/png', content: 'AAEC', cid: 'a@x' },
      { name: 'Attachment 2', cid: '' },
      { name: 'Attachment 3', type: 'message/rfc822' },
    ],
  })
  expect(email.text.trim()).toBe('Hello')
})

const parts = (count: number) =>
  `Subject: a\nContent-Type: multipart/mixed; boundary=b\n\n${part('Content-Type: text/plain', 'x').repeat(count)}--b--\n`

// 201 parts are one more than allowed. The 3,000 header lines take 97 bytes each, about 291,000 in
// total, which exceeds the limit of 262,144.
test.each([
  ['a file that is not a message', 'Just a text\n\nwithout headers', 'No message headers'],
  ['too many parts', parts(201), /part/i],
  ['endless headers', `Subject: a\n${`X-A: ${'a'.repeat(90)}\n`.repeat(3_000)}\n`, /header/i],
])('rejects %s', async (_, source, reason) => {
  await expect(parseSavedEmail(bytes(source))).rejects.toThrow(reason)
})

test('sanitizes headers that would block the browser', async () => {
  // One letter with 5,000 combining accents.
  const heavy = `a${'\u0301'.repeat(5_000)}`
  const { subject, to } = await parseSavedEmail(bytes(`To: ${heavy}@example.org\nSubject: ${heavy}\n\nHi`))
  expect([subject.length, to.length < 100]).toEqual([21, true])
})

test('rejects a file of more than 32 MiB without parsing it', async () => {
  // One byte over the limit. The size error shows that the check comes before the one for headers.
  await expect(parseSavedEmail(new ArrayBuffer(33_554_433))).rejects.toThrow('Message exceeds preview limit')
})
