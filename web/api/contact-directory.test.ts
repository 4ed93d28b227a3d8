/*
 * Tests the cached contact directory against a list that serves three pages and records the
 * positions asked for. Each test makes its own list object, and directories are kept per list
 * object, so the tests share no cached contacts.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { ContactPage } from '../../shared/contacts.ts'
import { forgetContactDirectory, loadContactDirectory } from './contact-directory.ts'
import type { ContactQuery } from './contacts-source.ts'
import { ApiError } from './request.ts'

afterEach(() => vi.useRealTimers())

/** Three pages of one contact each; what is put into `changes` is thrown once. */
function threePages() {
  const asked: (number | undefined)[] = []
  const changes: Error[] = []
  const list = async (_account: string, { position = 0 }: ContactQuery) => {
    asked.push(position)
    // The first page never fails and takes nothing from `changes`, so an error always hits a
    // directory that already has contacts.
    const change = position > 0 && changes.shift()
    if (change) throw change
    const nextPosition = position < 2 ? position + 1 : null
    return { items: [{ id: `c${position}` }], nextPosition, queryState: 's' } as ContactPage
  }
  return { contacts: { list }, asked, changes }
}

async function read(contacts: ReturnType<typeof threePages>['contacts'], stop = new AbortController(), pages = 99) {
  const reports: string[] = []
  await loadContactDirectory(
    contacts,
    'a',
    (items, complete) => {
      reports.push(`${items.map(({ id }) => id).join('')}${complete ? '.' : ''}`)
      // With `pages` at 1, the second report aborts, so reading stops after `c0`.
      if (reports.length > pages) stop.abort()
    },
    stop.signal,
  )
  return reports
}

test('the contacts are read once a minute, and a cancelled reading goes on where it was', async () => {
  vi.useFakeTimers()
  const { contacts, asked } = threePages()
  expect(await read(contacts, undefined, 1)).toEqual(['', 'c0'])
  expect(await read(contacts)).toEqual(['c0', 'c0c1', 'c0c1c2.'])
  expect(await read(contacts)).toEqual(['c0c1c2.'])
  expect(asked).toEqual([0, 1, 2])
  // 61 seconds exceed the 60 for which a directory stays fresh, so it starts over: one empty
  // report and three pages make 4.
  vi.setSystemTime(Date.now() + 61_000)
  expect(await read(contacts)).toHaveLength(4)
  forgetContactDirectory(contacts, 'a')
  expect(await read(contacts)).toHaveLength(4)
})

test('a list that changes meanwhile is read anew, once', async () => {
  const { contacts, changes } = threePages()
  const changed = new ApiError(409, 'REFRESH_REQUIRED', 'Contacts changed.')
  changes.push(changed)
  expect(await read(contacts)).toEqual(['', 'c0', '', 'c0', 'c0c1', 'c0c1c2.'])
  // Otherwise the complete directory would be reported from the cache without any request, and the
  // errors queued next would not be thrown.
  forgetContactDirectory(contacts, 'a')
  // The first error uses up the only restart, so the second reaches the caller.
  changes.push(changed, changed)
  await expect(read(contacts)).rejects.toBe(changed)
})
