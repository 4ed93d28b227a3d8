/*
 * Checks how the mail watcher hands over between tabs, how a new notification treats one that is
 * already visible, and which errors count as failures. The server is replaced by a mocked `fetch`,
 * and the handover goes through real browser storage, which is cleared after each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { readStoredObject, writeStored } from '../../lib/browser-storage.ts'
import { showMailNotification } from './mail-notice.ts'
import { readNotificationPrefs } from './preferences.ts'
import { watchNewMail } from './watch-new-mail.ts'

/**
 * Must match the key that the watcher builds from its scope, here "ada".
 */
const KEY = 'tavro:mail-watch:v1:ada'
afterEach(() => {
  vi.restoreAllMocks()
  writeStored(KEY, null)
})

// States are reused for five minutes. One minute after the last check, the request continues from
// "s1". After eight hours, the saved state is ignored and the request has no state parameter,
// which reads as null.
test.each([
  ['continues where the previous one stopped', 60_000, 's1'],
  ['ignores mail that arrived overnight', 8 * 3_600_000, null],
])('the next tab that watches for mail %s', async (_, ago, from) => {
  writeStored(KEY, JSON.stringify({ time: Date.now() - ago, states: { a: 's1' } }))
  const requestedStates: (string | null)[] = []
  vi.spyOn(window, 'fetch').mockImplementation(async (input) => {
    const url = new URL(input instanceof Request ? input.url : input, location.href)
    requestedStates.push(url.searchParams.get('state'))
    return Response.json({ state: 's2', reset: false, hasMore: false, items: [] })
  })
  const controller = new AbortController()
  const watching = watchNewMail({
    scope: 'ada',
    accounts: ['a'],
    connection: { connectionId: 'default', connectionVersion: 'v' },
    prefs: () => readNotificationPrefs('ada'),
    show: false,
    signal: controller.signal,
    report: () => {},
  })
  await vi.waitFor(() => expect(readStoredObject(KEY)).toMatchObject({ states: { a: 's2' } }))
  // Just one request, because the next check follows only after 30 seconds.
  expect(requestedStates).toEqual([from])
  controller.abort()
  await watching
  // Aborting removes the stored states, so a later tab doesn't report mail that arrived while
  // nobody was watching.
  expect(readStoredObject(KEY)).toEqual({})
})

test.each([
  ['silently replaces the notification of a push message', { isPushed: true }, true],
  ['announces more mail', { id: 'm1' }, false],
])('%s', async (_, data, silent) => {
  // Has just the two methods of a service worker registration that are needed here.
  const target = {
    getNotifications: async () => [{ data } as Notification],
    showNotification: vi.fn<ServiceWorkerRegistration['showNotification']>(async () => {}),
  }
  const items = [{ id: 'm2', sender: 'Ben', subject: 'Plan', receivedAt: null }]
  // Without its own sound, Tavro uses that of the system.
  vi.spyOn(window, 'fetch').mockResolvedValue(new Response(null, { status: 404 }))
  await showMailNotification(target, 'ada', 'a', items, { previews: true, sound: true })
  const [title, options] = target.showNotification.mock.calls[0]!
  // The title is the sender of the single new message.
  expect([title, options]).toMatchObject(['Ben', { silent }])
  expect(options).toEqual(
    silent ? expect.not.objectContaining({ renotify: true }) : expect.objectContaining({ renotify: true }),
  )
})

// The 403 for the shared account must not count as a failed check, or the status would announce a
// retry instead of the normal watch.
test('ignores accounts that only share files', async () => {
  vi.spyOn(window, 'fetch').mockImplementation(async (input) => {
    const isShared = String(input instanceof Request ? input.url : input).includes('accountId=shared')
    if (isShared) return Response.json({ code: 'PERMISSION_DENIED', message: 'No.' }, { status: 403 })
    return Response.json({ state: 's2', reset: false, hasMore: false, items: [] })
  })
  const off = new AbortController()
  const report = vi.fn()
  const watching = watchNewMail({
    scope: 'ada',
    accounts: ['a', 'shared'],
    connection: { connectionId: 'default', connectionVersion: 'v' },
    prefs: () => readNotificationPrefs('ada'),
    show: false,
    signal: off.signal,
    report,
  })
  await vi.waitFor(() => expect(report).toHaveBeenCalledWith('Watching for new inbox mail while Tavro is open.'))
  off.abort()
  await watching
})
