/*
 * Feeds the same bytes to toCrlf as a whole and to CrlfDigest in pieces, and expects both to agree
 * on one converted text.
 */
import { hash } from 'node:crypto'
import { Readable } from 'node:stream'
import { expect, test } from 'vitest'
import { CrlfDigest, toCrlf } from './crlf.ts'

test('converts and hashes line breaks that are split between chunks', async () => {
  // The second chunk is a lone LF whose CR ended the first, so it must not gain another.
  const chunks = ['a\r', '\n', '\nb', '\n\r', 'c\r\n\n'].map((chunk) => Buffer.from(chunk))
  const converted = 'a\r\n\r\nb\r\n\rc\r\n\r\n'
  expect(String(await toCrlf(Buffer.concat(chunks)))).toBe(converted)
  const digest = new CrlfDigest()
  expect(await Array.fromAsync(digest.observe(Readable.from(chunks)))).toEqual(chunks)
  expect(digest.result()).toEqual({ size: converted.length, sha256: hash('sha256', converted) })
})
