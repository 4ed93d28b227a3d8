/*
 * Checks the memory limit that linked sign-ins share.
 */
import { expect, test } from 'vitest'
import { linkSignIns } from '../../jmap/per-sign-in.ts'
import type { ContactsJmap } from '../cards/contacts-jmap.ts'
import { addView, getDirectory } from './contact-directories.ts'

test('a user who loads large address books with many sign-ins leaves memory for others', () => {
  // The promise never settles, so each directory stays in use and can't be removed to make room.
  const read = (session: object) => {
    const directory = getDirectory({ connection: { session }, accountId: 'a' } as ContactsJmap, {})
    Object.assign(directory, { bytes: 15_000_000, loading: new Promise(() => {}) })
    return () => addView(directory, 'by name')
  }
  // Two directories take 30,000,000 of the 33,554,432 bytes per user. The third makes it
  // 45,000,000.
  const [first, second, third] = [{}, {}, {}]
  linkSignIns([first!, second!, third!])
  expect(read(first!)).not.toThrow()
  expect(read(second!)).not.toThrow()
  expect(read(third!)).toThrow('Other contact lists are still loading.')
  // An unlinked sign-in has its own limit, and 60,000,000 bytes in all stay below 67,108,864.
  expect(read({})).not.toThrow()
})
