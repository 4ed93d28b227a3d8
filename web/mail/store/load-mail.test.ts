/*
 * Checks how the mail list stays correct while a simulated server changes underneath it. A test
 * opens a mailbox on a `TestServer`, changes that server's messages or folders, and usually
 * advances the test clock so that polling notices. Functions in `beforeResponse` throw to imitate
 * being offline, or return a pending promise to hold a response back, and `requests` records what
 * was asked for. `mail()` and `ids()` are called anew for each check, because they give the state
 * at that moment.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { TestServer } from '../../api/test-server.ts'
import { flushPromises } from '../../lib/test-clock.ts'
import { currentScope } from '../../workspace/account.ts'
import { writeQuickReplyDraft } from '../quick-replies.ts'
import { openMailbox } from './test-mail-store.ts'

test('every conversation is listed once, even if mail arrives or is deleted while scrolling', async () => {
  const server = new TestServer(1200)
  const { clock, mail, ids, loadAll } = await openMailbox(server)
  // The first page is already loaded, so three more pages of 50 rows make 200.
  for (let page = 1; page < 4; page++) await mail().loadMore()
  expect(ids()).toHaveLength(200)

  // m2000 joins the conversation of m150, so it must replace that row at the top instead of adding
  // a second one.
  server.arrive(2000, 't150')
  server.remove('m170')
  await clock.advance(10_000)
  expect(ids()[0]).toBe('m2000')
  expect(ids()).not.toContain('m150')

  server.arrive(2001)
  await clock.advance(10_000)
  await loadAll()
  expect(ids()).toEqual(server.conversations().map(({ id }) => id))
  // Removing m170 takes one conversation away and m2001 adds one, while m2000 belongs to an
  // existing one: 1200 - 1 + 1 = 1200.
  expect(mail().total).toBe(1200)
})

test.each([
  ['new mail', (server: TestServer) => server.arrive(500)],
  ['mail deleted at the top', (server: TestServer) => server.remove('m3')],
])('after %s, polling keeps the loaded rows and the next page continues below them', async (_, change) => {
  const server = new TestServer(300)
  const { clock, mail, ids, loadAll } = await openMailbox(server)
  await mail().loadMore()
  await flushPromises()
  // Row 60 is on the second page. `toContain` compares by identity, so the check after polling
  // fails if the row was replaced by an equal copy.
  const loadedRow = mail().rows[60]
  change(server)
  await clock.advance(10_000)
  expect(mail().rows).toContain(loadedRow)
  // Empties the log, so that the next check proves that one page is enough to continue and nothing
  // above it is fetched again.
  server.requests.length = 0
  await mail().loadMore()
  expect(server.requests).toEqual(['page', 'conversations'])
  await loadAll()
  expect(ids()).toEqual(server.conversations().map(({ id }) => id))
})

test('a fully loaded list stays complete when mail arrives, and is corrected when mail is deleted', async () => {
  const server = new TestServer(120)
  const { clock, mail, ids, loadAll } = await openMailbox(server)
  await loadAll()
  server.arrive(500)
  await clock.advance(10_000)
  // There is no `loadAll` before this check: polling alone has to add the new row to the 120
  // loaded ones.
  expect([mail().hasMore, ids().length]).toEqual([false, 121])
  server.remove('m110')
  await clock.advance(10_000)
  await loadAll()
  expect(ids()).toEqual(server.conversations().map(({ id }) => id))
})

test('a list is only reloaded after something has changed', async () => {
  const server = new TestServer(3)
  const { clock, mail, ids } = await openMailbox(server)
  const pages = () => server.requests.filter((request) => request === 'page').length
  await clock.advance(30_000)
  expect(pages()).toBe(1)
  server.arrive(9)
  // Leaves the inbox before a poll can notice m9. Its rows are therefore out of date on return,
  // which accounts for the third page request.
  mail().changeFolder('archive')
  await clock.advance(30_000)
  expect(pages()).toBe(2)
  mail().changeFolder('inbox')
  await clock.advance(1)
  expect([pages(), ids()[0]]).toEqual([3, 'm9'])
})

test('mail that arrives before the first successful state request is not missed', async () => {
  const server = new TestServer(3)
  server.beforeResponse.mailState = () => {
    throw new Error('Offline.')
  }
  const { clock, ids } = await openMailbox(server)
  // The first state that the store receives already includes m9, so comparing it with a later one
  // would reveal nothing.
  server.arrive(9)
  server.beforeResponse = {}
  await clock.advance(10_000)
  expect(ids()).toEqual(['m9', 'm1', 'm2', 'm3'])
})

test('an app started offline shows the error, and the mail as soon as it is online', async () => {
  const server = new TestServer(3)
  server.beforeResponse.mailboxes = () => {
    throw new Error('Offline.')
  }
  const { clock, mail, ids } = await openMailbox(server)
  await clock.advance(20_000)
  // Loading the folders is retried in the background, but `loading` must be false so that the
  // error is shown. The list itself is not opened until the folders have loaded.
  expect(mail()).toMatchObject({ error: 'Offline.', loading: false, rows: [] })
  server.beforeResponse = {}
  await clock.advance(30_000)
  expect(mail().error).toBe('')
  expect(ids()).toEqual(['m1', 'm2', 'm3'])
})

test('a folder that failed to load is loaded as soon as the mail server responds', async () => {
  const server = new TestServer(3)
  const { clock, mail, ids } = await openMailbox(server)
  server.change((messages) => messages.map((one) => ({ ...one, mailboxIds: { archive: true } })))
  const fail = () => {
    throw new Error('Offline.')
  }
  server.beforeResponse = { page: fail, mailState: fail }
  mail().changeFolder('archive')
  await clock.advance(20_000)
  expect(mail()).toMatchObject({ error: 'Offline.', loading: false })
  server.beforeResponse = {}
  await clock.advance(10_000)
  // `openList` selects a row once the list has a position, so m1 being selected shows that it kept
  // waiting after the first page had failed.
  expect([mail().error, mail().selected, ids()]).toEqual(['', 'm1', ['m1', 'm2', 'm3']])
})

test('mail that the server lists only after it has reported the change is not missed', async () => {
  const server = new TestServer(3)
  const { clock, ids } = await openMailbox(server)
  const before = server.messages
  server.arrive(9)
  const { messages } = server
  // Puts the earlier messages back, so the first poll finds a list without m9. This relies on
  // `arrive` replacing the array rather than adding to it.
  server.messages = before
  await clock.advance(10_000)
  server.messages = messages
  await clock.advance(10_000)
  expect(ids()).toEqual(['m9', 'm1', 'm2', 'm3'])
})

test('a late response for a folder that is no longer open is ignored', async () => {
  const server = new TestServer(60, true)
  const { mail, ids } = await openMailbox(server)
  const slow = Promise.withResolvers<void>()
  server.beforeResponse.page = () => slow.promise
  const more = mail().loadMore()
  // Replaced only after `loadMore` has started, so that the old request stays held while the
  // archive's page gets its response at once.
  server.beforeResponse.page = () => {}
  mail().changeFolder('archive')
  await flushPromises()
  slow.resolve()
  await more
  expect([ids(), mail().loadingMore, mail().hasMore]).toEqual([[], false, false])
})

test('a list requested before a change was saved does not undo the change', async () => {
  const server = new TestServer(5, true)
  const { clock, mail, ids } = await openMailbox(server)
  server.arrive(9)
  const stale = server.messages
  const slow = Promise.withResolvers<void>()
  server.beforeResponse.page = () => slow.promise
  // Not awaited yet, because the poll's page request is held until `slow` is resolved.
  const polled = clock.advance(10_000)
  await flushPromises()
  await mail().moveToRole('archive', 'm3')
  expect(ids()).toEqual(['m1', 'm2', 'm4', 'm5'])
  // The held response now still has m3 in the inbox, as if it had been read before the move. The
  // list must take m9 from it without bringing m3 back.
  server.messages = stale
  slow.resolve()
  await polled
  expect(ids()).toEqual(['m9', 'm1', 'm2', 'm4', 'm5'])
})

test('typing in the search field sends one request after the last key', async () => {
  const server = new TestServer(3)
  const { clock, mail } = await openMailbox(server)
  server.requests.length = 0
  for (const text of ['a', 'ab', 'abc']) {
    mail().setQuery(text)
    await clock.advance(100)
  }
  // 300 ms have passed since the first key, so a delay of 250 ms that did not restart with each
  // key would already have sent a request.
  expect(server.requests).toEqual([])
  // 100 ms after the last key plus these 150 ms make up the 250 ms delay.
  await clock.advance(150)
  expect(server.requests).toEqual(['page', 'message'])
})

test.each([
  ['another device deletes its folder', false],
  ['its folder is no longer shared, but contains others that are', true],
])('a message stays open while the user is replying to it, even if %s', async (_, isListed) => {
  const server = new TestServer(3)
  server.change(([first, ...others]) => [{ ...first!, mailboxIds: { archive: true } }, ...others])
  const { clock, workspace, mail } = await openMailbox(server)
  mail().changeFolder('archive')
  await flushPromises()
  mail().select('m1')
  await clock.advance(1)
  vi.stubGlobal('window', new EventTarget())
  // Registered right after the stub, so that the global is restored even if a later check fails.
  onTestFinished(() => void vi.unstubAllGlobals())
  const scope = currentScope(workspace.account.state.source)
  const [key, message] = ['reply', mail().message!]
  writeQuickReplyDraft(key, { scope, viewScope: scope, message, body: 'Thanks' })
  const archive = server.folders.find(({ id }) => id === 'archive')!
  // A folder that is listed but not readable has to be treated like a missing one, so the store
  // must keep its own earlier copy of it.
  const unreadable = { ...archive, myRights: { ...archive.myRights, mayReadItems: false } }
  server.folders = [...server.folders.filter((folder) => folder !== archive), ...(isListed ? [unreadable] : [])]
  server.remove('m1')
  await clock.advance(20_000)
  expect(mail()).toMatchObject({ folder: 'archive', message: { id: 'm1' } })
  // An empty body ends the reply, so nothing holds the folder open any longer and the next refresh
  // may fall back to the inbox.
  writeQuickReplyDraft(key, { scope, viewScope: scope, message, body: '' })
  server.arrive(100)
  await clock.advance(20_000)
  expect(mail().folder).toBe('inbox')
})
