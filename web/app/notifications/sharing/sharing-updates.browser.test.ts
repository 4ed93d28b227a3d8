import { afterEach, expect, test, vi } from 'vitest'
import type { PublicSession } from '../../../../shared/accounts/session.ts'
import {
  announceSharingUpdates,
  sharingChangeLabel,
  sharingRightLabel,
  watchSharingUpdates,
} from './sharing-updates.ts'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const session = {
  connectionId: 'c',
  connectionVersion: 'v',
  sharingAccounts: ['own', 'other'].map((id) => ({ id, name: id, readOnly: false })),
} as PublicSession

/** A real one would need real time to be read. */
function reply(status: number, body: object): Response {
  const headers = { 'content-type': 'application/json' }
  return Object.assign(new Response(null, { status, headers }), { json: async () => body })
}

test('each account is asked every minute, but one that tells nothing only after a list of it has loaded', async () => {
  vi.useFakeTimers()
  const asked: (string | null)[] = []
  vi.spyOn(window, 'fetch').mockImplementation(async (url) => {
    const accountId = new URL(String(url)).searchParams.get('accountId')
    asked.push(accountId)
    return accountId === 'other'
      ? reply(403, { code: 'SHARE_NOTICES_UNAVAILABLE' })
      : reply(200, { available: asked.length > 2 })
  })
  const told = vi.fn()
  const onRefused = vi.fn()
  const end = watchSharingUpdates(session, { onState: told, onNews() {}, onRefused })
  await vi.advanceTimersByTimeAsync(59_000)
  expect(asked).toEqual(['own', 'other'])
  expect(onRefused.mock.calls).toEqual([['other']])
  expect(told).toHaveBeenLastCalledWith(false)
  await vi.advanceTimersByTimeAsync(1000)
  expect(asked).toEqual(['own', 'other', 'own'])
  expect(told).toHaveBeenLastCalledWith(true)
  window.dispatchEvent(new Event('focus'))
  expect(asked).toHaveLength(3)

  announceSharingUpdates({ ...session, connectionVersion: 'older' }, 'own', false)
  expect(told).toHaveBeenLastCalledWith(true)
  announceSharingUpdates(session, 'own', false)
  expect(told).toHaveBeenLastCalledWith(false)
  announceSharingUpdates(session, 'other', true)
  expect(told).toHaveBeenLastCalledWith(true)
  await vi.advanceTimersByTimeAsync(5000)
  expect(asked.slice(3)).toEqual(['own', 'other'])
  end()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(asked).toHaveLength(5)
})

test('an update that has not been there before is told, also beside others that wait', async () => {
  vi.useFakeTimers()
  const newest = ['a', 'a', 'b', undefined, 'b']
  vi.spyOn(window, 'fetch').mockImplementation(async () => {
    const [id] = newest.splice(0, 1)
    return reply(200, { available: id !== undefined, newest: id })
  })
  const onNews = vi.fn()
  const end = watchSharingUpdates(
    { ...session, sharingAccounts: session.sharingAccounts.slice(1) },
    { onState() {}, onNews, onRefused() {} },
  )
  const counts: number[] = []
  while (newest.length > 0) {
    await vi.advanceTimersByTimeAsync(counts.length === 0 ? 0 : 60_000)
    counts.push(onNews.mock.calls.length)
  }
  end()
  expect(counts).toEqual([1, 1, 2, 2, 3])
})

test.each([
  [{ mayReadItems: true }, {}, 'Access removed'],
  [null, { mayRename: true }, 'Access granted'],
  [{ mayRename: true }, { mayRename: false, mayDelete: true }, 'Access changed'],
])('rights of %j that become %j are told as "%s"', (oldRights, newRights, label) => {
  expect(sharingChangeLabel({ oldRights, newRights } as Parameters<typeof sharingChangeLabel>[0])).toBe(label)
})

test('a right that nobody named is told by its words', () => {
  expect(['mayFreeBusy', 'maySubmit', 'constructor'].map(sharingRightLabel)).toEqual([
    'Free Busy',
    'Send mail',
    'constructor',
  ])
})
