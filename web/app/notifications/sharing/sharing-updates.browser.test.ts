/*
 * Tests the watcher for sharing updates with a mocked `fetch` and fake timers, and the functions
 * that describe changes and rights. Each watcher test lets rounds of checks run by advancing the
 * time, then compares the requests or the calls to the watcher. The watcher is stopped at the end,
 * as its timer and listeners would otherwise outlive the test.
 */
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

/** Reading a real response would need real time, but the tests use fake timers. */
function mockResponse(status: number, body: object): Response {
  const headers = { 'content-type': 'application/json' }
  return Object.assign(new Response(null, { status, headers }), { json: async () => body })
}

test('checks each account every minute, but unavailable ones only after their list has been loaded', async () => {
  vi.useFakeTimers()
  const requestedAccounts: (string | null)[] = []
  vi.spyOn(window, 'fetch').mockImplementation(async (url) => {
    const accountId = new URL(String(url)).searchParams.get('accountId')
    requestedAccounts.push(accountId)
    // The account `other` is always rejected. `own` has updates from the third request on, which
    // is the second round.
    return accountId === 'other'
      ? mockResponse(403, { code: 'SHARE_NOTICES_UNAVAILABLE' })
      : mockResponse(200, { available: requestedAccounts.length > 2 })
  })
  const onState = vi.fn()
  const onUnavailable = vi.fn()
  const stop = watchSharingUpdates(session, { onState, onNewUpdate() {}, onUnavailable })
  await vi.advanceTimersByTimeAsync(59_000)
  expect(requestedAccounts).toEqual(['own', 'other'])
  expect(onUnavailable.mock.calls).toEqual([['other']])
  expect(onState).toHaveBeenLastCalledWith(false)
  await vi.advanceTimersByTimeAsync(1000)
  // The second round skips `other`, because its first request was rejected.
  expect(requestedAccounts).toEqual(['own', 'other', 'own'])
  expect(onState).toHaveBeenLastCalledWith(true)
  // A check has just run, so the focus event doesn't start another one within five seconds.
  window.dispatchEvent(new Event('focus'))
  expect(requestedAccounts).toHaveLength(3)

  // The version belongs to a different connection, so this is ignored and the state stays true.
  announceSharingUpdates({ ...session, connectionVersion: 'older' }, 'own', false)
  expect(onState).toHaveBeenLastCalledWith(true)
  announceSharingUpdates(session, 'own', false)
  expect(onState).toHaveBeenLastCalledWith(false)
  // A loaded list proves that `other` is accessible, so it is checked again in the next round.
  announceSharingUpdates(session, 'other', true)
  expect(onState).toHaveBeenLastCalledWith(true)
  await vi.advanceTimersByTimeAsync(5000)
  // Each announcement replaces the planned round with one in five seconds. Two announcements
  // therefore lead to a single round with two requests.
  expect(requestedAccounts.slice(3)).toEqual(['own', 'other'])
  stop()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(requestedAccounts).toHaveLength(5)
})

test('reports new updates, even if there are already others', async () => {
  vi.useFakeTimers()
  // The newest update in each round. When there is none, the remembered one is cleared, so the
  // last `b` counts as new again and the count rises from 2 to 3.
  const newest = ['a', 'a', 'b', undefined, 'b']
  vi.spyOn(window, 'fetch').mockImplementation(async () => {
    const [id] = newest.splice(0, 1)
    return mockResponse(200, { available: id !== undefined, newest: id })
  })
  const onNewUpdate = vi.fn()
  const end = watchSharingUpdates(
    { ...session, sharingAccounts: session.sharingAccounts.slice(1) },
    { onState() {}, onNewUpdate, onUnavailable() {} },
  )
  const counts: number[] = []
  while (newest.length > 0) {
    // The first check starts immediately, the others a minute apart.
    await vi.advanceTimersByTimeAsync(counts.length === 0 ? 0 : 60_000)
    counts.push(onNewUpdate.mock.calls.length)
  }
  end()
  expect(counts).toEqual([1, 1, 2, 2, 3])
})

test.each([
  ['', 403, 'SHARE_NOTICES_UNAVAILABLE'],
  [', also if another tab was faster', 400, 'INVALID_SHARE_NOTICE'],
])('reports once that the user has lost access to an account%s', async (_, status, code) => {
  vi.useFakeTimers()
  let hasAccess = true
  vi.spyOn(window, 'fetch').mockImplementation(async (url) => {
    const isOwn = new URL(String(url)).searchParams.get('accountId') === 'own'
    return isOwn || hasAccess ? mockResponse(200, { available: false }) : mockResponse(status, { code })
  })
  const onNewUpdate = vi.fn()
  const stop = watchSharingUpdates(session, { onState() {}, onNewUpdate, onUnavailable() {} })
  // Two successful rounds make the account known. Losing access is only reported for an account
  // that has answered before.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(onNewUpdate).not.toHaveBeenCalled()
  hasAccess = false
  // The first of these two rounds reports the loss, and the second no longer requests the account.
  await vi.advanceTimersByTimeAsync(120_000)
  stop()
  expect(onNewUpdate).toHaveBeenCalledOnce()
})

// Only rights that are true count, so an empty object is the same as no access, and a right set to
// false doesn't matter.
test.each([
  [{ mayReadItems: true }, {}, 'Access removed'],
  [null, { mayRename: true }, 'Access granted'],
  [{ mayRename: true }, { mayRename: false, mayDelete: true }, 'Access changed'],
])('describes a change of rights from %j to %j as "%s"', (oldRights, newRights, label) => {
  expect(sharingChangeLabel({ oldRights, newRights } as Parameters<typeof sharingChangeLabel>[0])).toBe(label)
})

test('labels unknown rights by splitting their names', () => {
  // `constructor` exists on every object, but it isn't an own key of the label table, so it is
  // returned unchanged.
  expect(['mayFreeBusy', 'maySubmit', 'constructor'].map(sharingRightLabel)).toEqual([
    'Free Busy',
    'Send mail',
    'constructor',
  ])
})
