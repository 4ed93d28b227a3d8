/*
 * Checks that ids and the places they stand for convert into each other without loss, and that
 * malformed ids give undefined instead of an error. Most tests build an id and parse it back,
 * while the table feeds in damaged message ids. The rest pin the limits on parts and paths, and
 * what an account id depends on.
 */
import { expect, test } from 'vitest'
import {
  accountId,
  emailId,
  isSupportedPath,
  mailboxId,
  mailboxPath,
  nativeThreadId,
  parseBlobId,
  parseEmailId,
  parseThreadId,
  partBlobId,
  threadId,
  uploadBlobId,
} from './ids.ts'

const place = { path: 'Projekte/Grün & Co.', uidValidity: 1798086438, uid: 4_294_967_295 }

test('parses ids back to places', () => {
  expect(mailboxPath(mailboxId(place.path))).toBe(place.path)
  expect(parseEmailId(emailId(place))).toEqual(place)
  expect(parseThreadId(threadId(place))).toEqual({ kind: 'single', ...place })
  // The key stays text, as a number of 19 digits is beyond the safe integers and would lose its
  // last digits.
  expect(parseThreadId(nativeThreadId('[Gmail]/All Mail', '1266894439832287888'))).toEqual({
    kind: 'native',
    path: '[Gmail]/All Mail',
    key: '1266894439832287888',
  })
  expect(parseBlobId(partBlobId(place, '1.2.3'))).toEqual({ kind: 'part', part: '1.2.3', ...place })
  expect(parseBlobId(uploadBlobId('0123456789abcdef'.repeat(2)))).toMatchObject({ kind: 'upload' })
})

const path = Buffer.from('INBOX').toString('base64url')

// Each place may have just one id, so whatever decodes but would be encoded differently is
// refused: "0a" parses to 10, which is written "a". Twelve times "z" exceeds the safe integers.
test.each([
  ['an unknown kind', `x${path}.1.1`],
  ['padding', `e${Buffer.from('INBO').toString('base64')}.1.1`],
  ['invalid UTF-8', `e${Buffer.from([0xff, 0xfe]).toString('base64url')}.1.1`],
  ['a leading zero', `e${path}.1.0a`],
  ['an upper-case digit', `e${path}.1.A`],
  ['the number 0', `e${path}.1.0`],
  ['a number that is too large', `e${path}.1.zzzzzzzzzzzz`],
  ['a fourth segment', `e${path}.1.1.1`],
  ['a missing segment', `e${path}.1`],
  ['no path', 'e.1.1'],
  ['a number instead of text', 7],
])('rejects a message id with %s', (_, id) => {
  expect(parseEmailId(id)).toBeUndefined()
})

test('limits a part to 20 levels, and a path to 600 bytes', () => {
  // This makes 21 numbers, one level too many.
  expect(parseBlobId(partBlobId(place, '1.'.repeat(20) + 1))).toBeUndefined()
  expect(parseBlobId(partBlobId(place, '12345'))).toBeUndefined()
  // "ü" takes two bytes in UTF-8, so 300 of them are exactly 600 bytes.
  expect(isSupportedPath('ü'.repeat(300))).toBe(true)
  expect(isSupportedPath(`${'ü'.repeat(300)}x`)).toBe(false)
})

test('the account id ignores upper and lower case, and depends on the provider', () => {
  expect(accountId('one', 'Ada@Tavro.test')).toBe(accountId('one', 'ada@tavro.test'))
  expect(accountId('one', 'ada@tavro.test')).not.toBe(accountId('two', 'ada@tavro.test'))
})
