/*
 * Converts one text with withMailLineEnds and streams it through MailForm, whose size and hash
 * must match the converted text.
 */
import { hash } from 'node:crypto'
import { Readable } from 'node:stream'
import { expect, test } from 'vitest'
import { MailForm, withMailLineEnds } from './line-ends.ts'

test('a file is foretold as the message that it becomes, wherever its pieces end', async () => {
  const pieces = ['a\r', '\n', '\nb', '\n\r', 'c\r\n\n'].map((piece) => Buffer.from(piece))
  const mail = 'a\r\n\r\nb\r\n\rc\r\n\r\n'
  expect(String(await withMailLineEnds(Buffer.concat(pieces)))).toBe(mail)
  const form = new MailForm()
  expect(await Array.fromAsync(form.watch(Readable.from(pieces)))).toEqual(pieces)
  // Three of the 11 bytes are LFs without a CR, so the expected size is 14.
  expect(form.end()).toEqual({ size: mail.length, sha256: hash('sha256', mail) })
})
