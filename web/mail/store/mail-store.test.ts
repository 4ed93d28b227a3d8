/*
 * Drives a mail store through its controller, against a simulated server and a clock that moves
 * when a test advances it, and checks what the user would see next to what the server holds. A
 * typical test changes the server directly, as another device would, or holds or fails one kind of
 * request through `beforeResponse`, then lets promises settle or time pass and reads rows,
 * selection and notices. Order matters: hooks for the first load have to be set before the mailbox
 * is opened, and a change made on the server shows up after a poll, a reload or a failed request.
 * `server.requests` records the kinds of requests, so tests can also prove that nothing was
 * requested.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { MessageFilter } from '../../../shared/mail/mail.ts'
import type { MailMessage } from '../../api/message.ts'
import { MessageDisplayError } from '../../api/message-display-error.ts'
import { ApiError } from '../../api/request.ts'
import { TestServer } from '../../api/test-server.ts'
import { flushPromises, TestClock } from '../../lib/test-clock.ts'
import { currentScope } from '../../workspace/account.ts'
import { writeQuickReplyDraft } from '../quick-replies.ts'
import { threadHasUnread } from '../threads.ts'
import type { MailController } from './mail-controller.ts'
import { readSavedSearches } from './saved-searches.ts'
import { openMailStore } from './test-mail-store.ts'

/**
 * Opens a store on the server and lets the first load settle before a filter is set, so a filtered
 * list replaces one that was already loaded. The clock doesn't move here: timers such as polling
 * stay pending until the test advances it.
 */
async function openMailbox(server: TestServer, filter: MessageFilter = 'all') {
  const clock = new TestClock()
  const { workspace, store } = openMailStore(server.source(), clock)
  const { notices } = workspace
  await flushPromises()
  if (filter !== 'all') store.read().setFilter(filter)
  await flushPromises()
  return {
    clock,
    workspace,
    notices,
    // Runs whichever undo the notices offer at the time of the call. Without one it returns
    // undefined, and awaiting it does nothing, so tests have to check the result and not just that
    // it finished.
    undo: () => notices.state.undo?.run(),
    // A function instead of a value, because the controller has to be read again after each
    // change. A test that kept the result of one call could compare outdated rows.
    mail: () => store.read(),
    ids: () => store.read().rows.map(({ id }) => id),
    // Loads pages until the list reports its end. The limit of 100 pages turns a `hasMore` that
    // stays true into a failed assertion instead of a test that hangs.
    async loadAll() {
      for (let pages = 0; store.read().hasMore && pages < 100; pages++) await store.read().loadMore()
    },
  }
}

test('every conversation is listed once, even if mail arrives or is deleted while scrolling', async () => {
  const server = new TestServer(1200)
  const { clock, mail, ids, loadAll } = await openMailbox(server)
  // Pages hold 50 conversations: the first one was loaded on opening, and three more make the 200
  // rows expected below.
  for (let page = 1; page < 4; page++) await mail().loadMore()
  expect(ids()).toHaveLength(200)

  // Both changes hit rows that are already loaded. The new message joins the conversation of m150,
  // whose row moves to the top under the id m2000, while m170 disappears and shifts the rows after
  // it.
  server.arrive(2000, 't150')
  server.remove('m170')
  await clock.advance(10_000)
  expect(ids()[0]).toBe('m2000')
  expect(ids()).not.toContain('m150')

  server.arrive(2001)
  await clock.advance(10_000)
  await loadAll()
  expect(ids()).toEqual(server.conversations().map(({ id }) => id))
  // The count returns to its start: m2000 joined an existing conversation and adds none, removing
  // m170 leaves 1199, and m2001 starts a conversation of its own, which makes 1200.
  expect(mail().total).toBe(1200)
})

// The two changes shift the server's positions in opposite directions. With a next page requested
// by a plain offset, new mail would repeat a row and a deletion would skip one.
test.each([
  ['new mail', (server: TestServer) => server.arrive(500)],
  ['mail deleted at the top', (server: TestServer) => server.remove('m3')],
])('after %s, polling keeps the loaded rows and the next page continues below them', async (_, change) => {
  const server = new TestServer(300)
  const { clock, mail, ids, loadAll } = await openMailbox(server)
  await mail().loadMore()
  await flushPromises()
  // The index 60 lies on the second page, so a poll that reloads just the first 50 rows and drops
  // the others would lose it. `toContain` compares by identity, so the row object itself has to
  // survive the poll, not an equal copy.
  const loadedRow = mail().rows[60]
  change(server)
  await clock.advance(10_000)
  expect(mail().rows).toContain(loadedRow)
  // Emptied in place, since the server keeps adding to the same array. What follows shows that the
  // next page costs one list request and one for its conversations, without starting again from
  // the top.
  server.requests.length = 0
  await mail().loadMore()
  expect(server.requests).toEqual(['page', 'conversations'])
  await loadAll()
  expect(ids()).toEqual(server.conversations().map(({ id }) => id))
})

// With everything loaded there is no next page that could make up for a mistake. An arrival has to
// grow the list from 120 to 121 rows without `hasMore` turning true again, and a deletion deep in
// the list, at m110, has to be noticed as well.
test('a fully loaded list stays complete when mail arrives, and is corrected when mail is deleted', async () => {
  const server = new TestServer(120)
  const { clock, mail, ids, loadAll } = await openMailbox(server)
  await loadAll()
  server.arrive(500)
  await clock.advance(10_000)
  expect([mail().hasMore, ids().length]).toEqual([false, 121])
  server.remove('m110')
  await clock.advance(10_000)
  await loadAll()
  expect(ids()).toEqual(server.conversations().map(({ id }) => id))
})

// Counts list requests: one on opening, none during 30 seconds without changes, one for the
// archive, and a third on returning to the inbox, because m9 arrived after the inbox was loaded.
// Without that arrival being remembered per list, the inbox would show its old rows.
test('a list is only reloaded after something has changed', async () => {
  const server = new TestServer(3)
  const { clock, mail, ids } = await openMailbox(server)
  const pages = () => server.requests.filter((request) => request === 'page').length
  await clock.advance(30_000)
  expect(pages()).toBe(1)
  server.arrive(9)
  mail().changeFolder('archive')
  await clock.advance(30_000)
  expect(pages()).toBe(2)
  mail().changeFolder('inbox')
  await clock.advance(1)
  expect([pages(), ids()[0]]).toEqual([3, 'm9'])
})

// The list loads while the state request fails, so the store has rows but no state to compare
// with. If it took the first state it receives as the starting point for those rows, m9, which
// arrived in between, would stay hidden until the next change.
test('mail that arrives before the first successful state request is not missed', async () => {
  const server = new TestServer(3)
  server.beforeResponse.mailState = () => {
    throw new Error('Offline.')
  }
  const { clock, ids } = await openMailbox(server)
  server.arrive(9)
  server.beforeResponse = {}
  await clock.advance(10_000)
  expect(ids()).toEqual(['m9', 'm1', 'm2', 'm3'])
})

// Without folders there is nothing to list, so the failure has to end the loading state and show
// its error instead of waiting forever. After the hooks are removed, no method of the controller
// is called: the recovery has to come from the clock alone.
test('an app started offline shows the error, and the mail as soon as it is online', async () => {
  const server = new TestServer(3)
  server.beforeResponse.mailboxes = () => {
    throw new Error('Offline.')
  }
  const { clock, mail, ids } = await openMailbox(server)
  await clock.advance(20_000)
  expect(mail()).toMatchObject({ error: 'Offline.', loading: false, rows: [] })
  server.beforeResponse = {}
  await clock.advance(30_000)
  expect(mail().error).toBe('')
  expect(ids()).toEqual(['m1', 'm2', 'm3'])
})

test('a folder that failed to load is loaded as soon as the mail server responds', async () => {
  const server = new TestServer(3)
  const { clock, mail, ids } = await openMailbox(server)
  // The messages move to the archive before the requests start failing, so the expected rows can
  // only come from a list request that succeeds after the recovery, not from the inbox rows.
  server.change((messages) => messages.map((one) => ({ ...one, mailboxIds: { archive: true } })))
  const fail = () => {
    throw new Error('Offline.')
  }
  // Both the list and the state request fail, as with a server that is down. Reloading has to
  // follow from the server responding again, since the messages themselves don't change after this
  // point.
  server.beforeResponse = { page: fail, mailState: fail }
  mail().changeFolder('archive')
  await clock.advance(20_000)
  expect(mail()).toMatchObject({ error: 'Offline.', loading: false })
  server.beforeResponse = {}
  await clock.advance(10_000)
  expect([mail().error, mail().selected, ids()]).toEqual(['', 'm1', ['m1', 'm2', 'm3']])
})

// The open message keeps its place between its former neighbors. With m3 gone from m1 to m6, going
// forward has to reach m4 and going back m2, instead of starting again at the top.
test('navigation keeps its position when the open message is moved or deleted elsewhere', async () => {
  const server = new TestServer(6)
  const { clock, mail, ids } = await openMailbox(server)
  mail().select('m3')
  server.change((messages) =>
    messages.map((one) => (one.id === 'm3' ? { ...one, mailboxIds: { archive: true } } : one)),
  )
  await clock.advance(20_000)
  expect(ids()).not.toContain('m3')
  expect([mail().hasNeighbor(-1), mail().hasNeighbor(1)]).toEqual([true, true])
  mail().navigate(1)
  expect(mail().selected).toBe('m4')
  // This gives the conversation of the open m4 a new row at the top, m2000, so m4 has no row of
  // its own left. Going back still counts from the former place of m4, and as m3 has left too, it
  // leads to m2.
  server.arrive(2000, 't4')
  await clock.advance(20_000)
  expect(ids()[0]).toBe('m2000')
  mail().navigate(-1)
  expect(mail().selected).toBe('m2')
})

// Nothing is retried by hand between the error and the loaded message: `triggerReturn` has to be
// enough to load it again. This is the behavior for errors that may pass, in contrast to the next
// test.
test('a message that failed to load is loaded when the network is back', async () => {
  const server = new TestServer(3)
  const { clock, mail } = await openMailbox(server)
  server.beforeResponse.message = () => {
    throw new Error('Offline.')
  }
  mail().select('m2')
  await flushPromises()
  expect(mail().detailError).toBe('Offline.')
  server.beforeResponse = {}
  await clock.triggerReturn()
  expect(mail()).toMatchObject({ detailError: '', message: { id: 'm2' } })
})

test("a message that can't be displayed can be moved, and is only loaded again on request", async () => {
  const server = new TestServer(3)
  const { clock, mail, ids } = await openMailbox(server)
  // This error would come back on another attempt, so it must not be repeated automatically. The
  // hook is removed before `triggerReturn`, which means a request would succeed now: that
  // `message` is still undefined proves that none was used.
  server.beforeResponse.message = () => {
    throw new ApiError(502, 'RESPONSE_TOO_LARGE', 'Too large.')
  }
  mail().select('m2')
  await flushPromises()
  server.beforeResponse = {}
  await clock.triggerReturn()
  expect(mail()).toMatchObject({ detailUnshowable: true, message: undefined, selectedMessage: { id: 'm2' } })
  mail().retryDetail()
  await flushPromises()
  expect(mail()).toMatchObject({ detailUnshowable: false, message: { id: 'm2' } })

  server.beforeResponse.message = () => {
    throw new MessageDisplayError()
  }
  // The message has no loaded content when it is moved, so the move has to work with what the list
  // knows about it. Without an id, `moveToRole` applies to the selected message.
  mail().select('m3')
  await flushPromises()
  expect(mail().canRoleMove('trash')).toBe(true)
  await mail().moveToRole('trash')
  expect(ids()).not.toContain('m3')
})

// The server reports a new state while its list still lacks the message. A store that considers
// the change handled after one reload would miss m9, because no further change is reported by the
// time the list catches up.
test('mail that the server lists only after it has reported the change is not missed', async () => {
  const server = new TestServer(3)
  const { clock, ids } = await openMailbox(server)
  // Keeps the old messages so that they can be put back after the arrival. This relies on `arrive`
  // assigning a new array instead of changing this one.
  const before = server.messages
  server.arrive(9)
  const { messages } = server
  server.messages = before
  await clock.advance(10_000)
  server.messages = messages
  await clock.advance(10_000)
  expect(ids()).toEqual(['m9', 'm1', 'm2', 'm3'])
})

// Selecting m2 opens it and marks it as read after the clock moves. Switching the filter then
// selects m1 by itself: its content is loaded and shown, but it must stay unread even after a
// minute, since the user hasn't opened it.
test('the first message is selected but not opened, and stays unread', async () => {
  const server = new TestServer(3, true)
  const { clock, mail } = await openMailbox(server)
  mail().select('m2')
  await clock.advance(1)
  expect(server.requests.filter((request) => request === 'flag')).toHaveLength(1)
  mail().setFilter('unread')
  await clock.advance(60_000)
  expect(mail()).toMatchObject({ selected: 'm1', mailOpen: false, message: { id: 'm1', unread: true } })
  expect(server.messages.map(({ unread }) => unread)).toEqual([true, false, true])
})

// The server no longer lists m2 as unread once it has been opened, so the store has to keep its
// row in place through a poll, the next page and a star. Otherwise the message would vanish while
// it is being read.
test('a message opened in the unread list stays there until another one is selected', async () => {
  const server = new TestServer(80, true)
  const { clock, mail, ids } = await openMailbox(server, 'unread')
  mail().select('m2')
  await clock.advance(1)
  expect(server.requests.filter((request) => request === 'flag')).toHaveLength(1)
  expect(mail()).toMatchObject({ total: 79, message: { id: 'm2', unread: false } })

  server.arrive(500)
  await clock.advance(20_000)
  expect(ids().slice(0, 4)).toEqual(['m500', 'm1', 'm2', 'm3'])
  await mail().loadMore()
  // The 79 messages still unread, the new m500 and the retained m2 make 81. The total stays at 80,
  // because it counts what the filter matches and m2 no longer does. Counting distinct ids would
  // reveal a message that is skipped because the retained row shifts the next page.
  expect(new Set(ids()).size).toBe(81)
  expect(mail()).toMatchObject({ selected: 'm2', total: 80, message: { id: 'm2' } })

  await mail().setFlag('$flagged', true)
  expect(mail()).toMatchObject({ selected: 'm2', total: 80, message: { id: 'm2', star: true } })
  mail().navigate(1)
  // Selecting another message is what removes m2 from the list. The two flag requests are the ones
  // for reading and starring m2: the clock hasn't moved since m3 was selected, so m3 isn't marked
  // yet.
  expect(mail().selected).toBe('m3')
  expect(ids()).not.toContain('m2')
  expect(server.requests.filter((request) => request === 'flag')).toHaveLength(2)
})

// The filter alone would keep m2 out after the undo, as it has been read. Undo has to restore the
// list as it was before the deletion, including the row that was there just because it was open.
// Selecting m3 then ends that exception.
test('undo returns a message to the unread list that was read before it was deleted', async () => {
  const { clock, mail, ids, undo } = await openMailbox(new TestServer(3, true), 'unread')
  mail().select('m2')
  await clock.advance(1)
  await mail().moveToRole('trash')
  expect(ids()).toEqual(['m1', 'm3'])
  await undo()
  expect(ids()).toEqual(['m1', 'm2', 'm3'])
  mail().select('m3')
  expect(ids()).toEqual(['m1', 'm3'])
})

test('a message from another folder stays open when it is marked as read or starred', async () => {
  const server = new TestServer(3, true)
  // Moves m2 to the archive before the inbox is opened, so it is selected without having a row in
  // the list. Changing its flags must not be mistaken for the message leaving the list, which
  // would close it. Moving it to the trash does close it.
  server.change(([first, second, ...others]) => [first!, { ...second!, mailboxIds: { archive: true } }, ...others])
  const { clock, mail } = await openMailbox(server)
  mail().select('m2')
  await flushPromises()
  await clock.advance(1)
  expect(mail()).toMatchObject({ selected: 'm2', message: { id: 'm2', unread: false } })
  await mail().setFlag('$flagged', true)
  expect(mail()).toMatchObject({ selected: 'm2', message: { id: 'm2', star: true } })
  await mail().moveToRole('trash')
  expect(mail().selected).toBeNull()
})

test('a conversation opened in the unread list looks read', async () => {
  const server = new TestServer(4, true)
  // The new m9 shares a conversation with m3, so opening m9 has to mark both. The row of m9 stays
  // in the unread list because it is open, but `threadHasUnread`, which looks at the whole
  // conversation, no longer counts it.
  server.arrive(9, 't3')
  const { clock, mail } = await openMailbox(server, 'unread')
  mail().select('m9')
  await flushPromises()
  await clock.advance(1)
  await flushPromises()
  expect(server.messages.filter(({ unread }) => !unread).map(({ id }) => id)).toEqual(['m9', 'm3'])
  expect(
    mail()
      .rows.filter(threadHasUnread)
      .map(({ id }) => id),
  ).toEqual(['m1', 'm2', 'm4'])
})

test('archiving a message while it is being marked as read removes it from the list immediately, and both changes are saved', async () => {
  const server = new TestServer(3, true)
  const { clock, mail, ids } = await openMailbox(server)
  // Holds the flag request so that the move starts while marking is still unfinished.
  const marking = Promise.withResolvers<void>()
  server.beforeResponse.flag = () => marking.promise
  mail().select('m2')
  await clock.advance(1)
  // Not awaited: the next assertion runs before any promise can settle, so it proves that the row
  // leaves the list at once and doesn't wait for the held request. After the release, the server
  // has to show both changes, so neither may overwrite the other.
  const archived = mail().moveToRole('archive')
  expect([ids(), mail().selected]).toEqual([['m1', 'm3'], null])
  marking.resolve()
  await archived
  expect(server.messages[1]).toMatchObject({ unread: false, mailboxIds: { archive: true } })
  expect([ids(), mail().total]).toEqual([['m1', 'm3'], 2])
})

// The list matches on attachments, which a star doesn't touch. Updating the row after `setFlag`
// must therefore not remove it from the results.
test('a message found by its attachments stays in the list when it is starred', async () => {
  const { clock, mail, ids } = await openMailbox(new TestServer(2))
  mail().applySearch('', { attachments: true })
  await clock.advance(1000)
  await mail().setFlag('$flagged', true, 'm2')
  expect(ids()).toEqual(['m1', 'm2'])
})

// Replacing a tag takes two steps, and after the first one the message no longer matches the list
// of that tag. Its row has to stay while the dialog is open, or the second step would lose its
// target. After the dialog is closed, the row stays if the message is open and leaves if it isn't.
test.each([
  ['open', 'm2'],
  ['closed', undefined],
])(
  'the tag of a message that is %s can be replaced in its dialog, also in the list of that tag',
  async (_, selected) => {
    const server = new TestServer(2)
    const { clock, mail, ids } = await openMailbox(server)
    await mail().setTag('unpaid', true, 'm2')
    mail().applySearch('', { keyword: 'unpaid' })
    await clock.advance(1000)
    if (selected) mail().select(selected)
    await clock.advance(1)
    mail().editTags('m2')
    await mail().setTag('unpaid', false, 'm2')
    expect(ids()).toContain('m2')
    await mail().setTag('paid', true, 'm2')
    expect(server.messages[1]?.keywords).toEqual(expect.objectContaining({ paid: true }))
    expect(server.messages[1]?.keywords).not.toHaveProperty('unpaid')
    mail().editTags(false)
    expect(ids().includes('m2')).toBe(selected !== undefined)
  },
)

test('an open message shows changes made elsewhere, and stays unread if the user marks it so', async () => {
  const server = new TestServer(3)
  const { clock, mail } = await openMailbox(server)
  mail().select('m2')
  await clock.advance(1)
  // An open message is normally marked as read, so a choice made by the user has to win: a minute
  // of polling must not mark it again.
  await mail().setFlag('$seen', false)
  await clock.advance(60_000)
  expect(mail().message?.unread).toBe(true)

  // Goes directly to the server and bypasses the store, as another device would. The poll has to
  // bring the star into the store, since removing it afterwards starts from the value the store
  // believes to be current.
  await server.source().flag?.([{ id: 'm2', keyword: '$flagged', value: true, expectedValue: false }])
  await clock.advance(10_000)
  await mail().setFlag('$flagged', false, 'm2')
  expect(server.messages.map(({ star, unread }) => [star, unread])[1]).toEqual([false, true])
})

// No clock is moved here. The failed attempt to load m2 has to correct the list by itself, without
// waiting for the next poll.
test('the list is updated as soon as one of its messages turns out to be gone', async () => {
  const server = new TestServer(3)
  const { mail, ids } = await openMailbox(server)
  server.remove('m2')
  mail().select('m2')
  await flushPromises()
  expect(ids()).toEqual(['m1', 'm3'])
})

// The open folder is the inbox, so m2 leaves the list with the first move and comes back with the
// last one. It has to stay open throughout, and its folder has to follow each move, not just the
// first.
test('an open message shows its current folder when another device moves it several times', async () => {
  const server = new TestServer(3)
  const { clock, mail } = await openMailbox(server)
  mail().select('m2')
  await clock.advance(1)
  for (const folder of ['archive', 'trash', 'inbox']) {
    server.change((messages) =>
      messages.map((one) => (one.id === 'm2' ? { ...one, mailboxIds: { [folder]: true } } : one)),
    )
    await clock.advance(20_000)
    expect(mail().message?.mailboxIds).toEqual({ [folder]: true })
  }
})

// The id alone doesn't identify a message here: the subject and the date under m2 change, so it is
// a different one. The reader has to close instead of swapping the content under the user, and
// opening m2 again must not show content kept from before.
test('a message is closed if its id now belongs to another one, as after restoring a mail server from a backup', async () => {
  const server = new TestServer(3)
  const { clock, mail } = await openMailbox(server)
  mail().select('m2')
  await clock.advance(1)
  server.change((messages) =>
    messages.map((one) => (one.id === 'm2' ? { ...one, subject: 'New', receivedAt: '2031-01-01T00:00:00Z' } : one)),
  )
  await clock.advance(20_000)
  expect(mail()).toMatchObject({ selected: null, mailOpen: false })
  mail().select('m2')
  await flushPromises()
  expect(mail().message?.subject).toBe('New')
})

// The message requests add up: m1 needs one, and opening it prefetches nothing. Going forward
// loads m2 and, within a second, prefetches m3, which makes three.
test('the next message is prefetched, and shows changes made since', async () => {
  const server = new TestServer(6)
  const { clock, mail } = await openMailbox(server)
  const messageRequests = () => server.requests.filter((request) => request === 'message').length
  mail().select('m1')
  await clock.advance(1000)
  expect(messageRequests()).toBe(1)
  mail().navigate(1)
  await clock.advance(1000)
  expect([mail().message?.id, messageRequests()]).toEqual(['m2', 3])

  // The star is set after m3 was prefetched, so it has to reach the prefetched copy as well.
  await mail().setFlag('$flagged', true, 'm3')
  // This request never settles, so m3 can appear only if the prefetched copy is shown without
  // waiting for the server.
  server.beforeResponse.message = () => new Promise(() => {})
  mail().navigate(1)
  await flushPromises()
  expect(mail().message).toMatchObject({ id: 'm3', star: true })
  // Lets the prefetch of m4 fail. That failure must not be remembered as the result for m4: going
  // to it afterwards has to load it normally.
  server.beforeResponse.message = () => {
    throw new Error('Offline.')
  }
  await clock.advance(1000)
  server.beforeResponse = {}
  mail().navigate(1)
  await flushPromises()
  expect(mail().message?.id).toBe('m4')
})

test('prefetching is aborted when the account changes', async () => {
  const clock = new TestClock()
  const server = new TestServer(3).source()
  const signals: (AbortSignal | undefined)[] = []
  // Records the abort signal of each message request before passing it on. It calls the original
  // source, not the object with this wrapper, which would call itself endlessly.
  const message: typeof server.message = (id, signal) => {
    signals.push(signal)
    return server.message(id, signal)
  }
  const { workspace, store } = openMailStore({ ...server, message }, clock)
  await flushPromises()
  store.read().select('m1')
  store.read().navigate(1)
  await clock.advance(1000)
  store.read().deselect()
  // The requests are for m1, m2 and the prefetched m3. Closing the reader leaves the prefetch
  // running, as it is still useful in the same account, but the content must not arrive after a
  // switch to another account.
  expect(signals.map((signal) => signal?.aborted)).toEqual([true, true, false])
  workspace.account.set({ source: new TestServer(3).source() })
  expect(signals.at(-1)?.aborted).toBe(true)
})

// The held page would add the last 10 of 60 inbox messages. By the time it arrives, the empty
// archive is open, so its rows have to be dropped, and it must not leave `loadingMore` set for a
// list that has nothing to load.
test('a late response for a folder that is no longer open is ignored', async () => {
  const server = new TestServer(60, true)
  const { mail, ids } = await openMailbox(server)
  const slow = Promise.withResolvers<void>()
  server.beforeResponse.page = () => slow.promise
  const more = mail().loadMore()
  // Later list requests answer at once, so the archive finishes loading before the held page of
  // the inbox is released.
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
  // Contains the new m9, but also m3 still in the inbox. It is put back before the held request is
  // released, so the response looks as if the server had read its list before the move was saved.
  const stale = server.messages
  const slow = Promise.withResolvers<void>()
  server.beforeResponse.page = () => slow.promise
  // Not awaited, because the poll can't finish before the held list request does.
  const polled = clock.advance(10_000)
  await flushPromises()
  await mail().moveToRole('archive', 'm3')
  expect(ids()).toEqual(['m1', 'm2', 'm4', 'm5'])
  server.messages = stale
  slow.resolve()
  await polled
  // The late list is used for what it adds, m9, but not for m3, which was moved after the request
  // started. Discarding the response completely would hide the new message, and applying it
  // completely would bring m3 back.
  expect(ids()).toEqual(['m9', 'm1', 'm2', 'm4', 'm5'])
})

test('without an archive folder, messages are archived to the folder for all mail', async () => {
  const server = new TestServer(2)
  server.folders = server.folders.map((box) => (box.id === 'archive' ? { ...box, id: 'all', role: 'all' } : box))
  const { mail } = await openMailbox(server)
  await mail().moveToRole('archive', 'm1')
  expect(server.messages[0]?.mailboxIds).toEqual({ all: true })
  // The existing folder is used, so no request to create an archive folder may be sent.
  expect(server.requests).not.toContain('manageMailbox')

  // In Gmail, archiving a message in the "starred" folder or in a label would only remove its star or label. Outlook
  // creates a label "Archive" there.
  for (const role of ['flagged', null, 'archive', null]) {
    // Folders add up over the rounds, which is why null occurs twice: the first time without a
    // folder whose role is `archive`, the second time with one. In both cases the folder for all
    // mail exists, and archiving from a label stays unavailable.
    server.folders = [...server.folders, { ...server.folders[0]!, id: `gmail ${role}`, role }]
    server.messages = server.messages.map((message) => ({ ...message, mailboxIds: { [`gmail ${role}`]: true } }))
    const { mail: otherMail } = await openMailbox(server)
    otherMail().changeFolder(`gmail ${role}`)
    await flushPromises()
    expect(otherMail().canRoleMove('archive', server.messages[0])).toBe(false)
  }
})

// The columns are the role, the folders before and the folders after, where null means that the
// move isn't offered. The first folder before is the open one. For example, archiving from the
// inbox a message that is also in bills drops the inbox, adds the archive and keeps bills:
// archive, bills. If the archive itself is open, there is nothing to do.
test.each([
  ['trash', ['bills'], ['trash']],
  ['junk', ['bills'], ['junk']],
  ['archive', ['bills'], ['archive']],
  ['archive', ['junk'], ['archive']],
  ['archive', ['inbox', 'archive'], ['archive']],
  ['archive', ['inbox', 'bills'], ['archive', 'bills']],
  ['trash', ['inbox', 'bills'], ['trash', 'bills']],
  ['trash', ['drafts'], ['trash']],
  ['archive', ['drafts'], null],
  ['archive', ['archive', 'bills'], null],
] as const)('"%s" moves a message from %j to %j', async (role, before, after) => {
  const server = new TestServer(1)
  server.folders = ['inbox', 'archive', 'trash', 'junk', 'drafts', 'bills'].map((id) => ({
    ...server.folders[0]!,
    id,
    role: id === 'bills' ? null : id,
  }))
  const mailboxIdsOf = (ids: readonly string[]) => Object.fromEntries(ids.map((id) => [id, true]))
  server.messages = server.messages.map((message) => ({ ...message, mailboxIds: mailboxIdsOf(before) }))
  const { mail } = await openMailbox(server)
  mail().changeFolder(before[0])
  await flushPromises()
  expect(mail().canRoleMove(role, mail().rows[0])).toBe(after !== null)
  await mail().moveToRole(role, 'm1')
  // For the cases with null, the move is still called, and the folders have to be the same as
  // before: the method has to refuse by itself, not just the check that enables the button.
  expect(server.messages[0]?.mailboxIds).toEqual(mailboxIdsOf(after ?? before))
})

// The message m2 is in the trash from the start and needs no move, but for the user both messages
// end up where they were sent. Leaving it out would give a count of 1 of 2 and look like a
// failure.
test('checked messages that are already in the folder count as moved', async () => {
  const server = new TestServer(2)
  server.messages = server.messages.map((one) => (one.id === 'm2' ? { ...one, mailboxIds: { trash: true } } : one))
  // As in search results.
  server.conversations = () => server.messages
  const { mail, notices } = await openMailbox(server)
  mail().selectLoaded()
  await mail().bulkAction('trash')
  expect(notices.state).toMatchObject({ error: '', undo: { text: '2 of 2 messages processed.' } })
})

// The keys come at 0, 100 and 200 ms. At 300 ms nothing has been sent, which shows that a key
// restarts the delay, and by 450 ms there is one list request, followed by the first message of
// the result.
test('typing in the search field sends one request after the last key', async () => {
  const server = new TestServer(3)
  const { clock, mail } = await openMailbox(server)
  server.requests.length = 0
  for (const text of ['a', 'ab', 'abc']) {
    mail().setQuery(text)
    await clock.advance(100)
  }
  expect(server.requests).toEqual([])
  await clock.advance(150)
  expect(server.requests).toEqual(['page', 'message'])
})

test('undo restores archived messages in their original order', async () => {
  const server = new TestServer(6)
  const { mail, ids, notices, undo } = await openMailbox(server)
  for (const id of ['m2', 'm3', 'm5']) mail().toggleChecked(id)
  // The hook replaces itself before it throws, so only the first request fails, which is the one
  // for m2. The moves of m3 and m5 go through.
  server.beforeResponse.membership = () => {
    server.beforeResponse.membership = () => {}
    throw new Error('Folders or labels changed in another session. Refresh before trying again.')
  }
  const archived = mail().bulkAction('archive')
  // Clears the selection while the action is still running. The failed m2 is nevertheless checked
  // at the end, so the user can see which message is left and try again.
  mail().clearChecked()
  await archived
  expect(ids()).toEqual(['m1', 'm2', 'm4', 'm6'])
  expect(mail().checked).toEqual(['m2'])
  expect(notices.state.undo?.text).toBe('2 of 3 messages processed.')
  expect(notices.state.error).toMatch(/^1 message could not be confirmed\. Folders or labels changed/)
  await undo()
  // The restored rows go back between their former neighbors: m3 after m2 and m5 after m4, not to
  // the top of the list.
  expect(ids()).toEqual(['m1', 'm2', 'm3', 'm4', 'm5', 'm6'])
  expect(mail().total).toBe(6)
  expect(notices.state).toMatchObject({ notice: 'Undone.', undo: null })
})

test('undo also restores a message whose request was repeated by the browser', async () => {
  const server = new TestServer(2)
  const source = server.source()
  const { membership } = source
  // Performs the move twice and returns the second answer, which says that nothing changed because
  // the first one already did it. Undo must not conclude from `unchanged` that the message was in
  // the archive before.
  source.membership = async (actions) => {
    await membership!(actions)
    return (await membership!(actions)).map((outcome) => ({ ...outcome, unchanged: true }))
  }
  // Makes `openMailbox` use the patched object. As the same object stays in use, replacing its
  // methods later in a test also takes effect in the open store.
  server.source = () => source
  const { mail, ids, undo } = await openMailbox(server)
  await mail().moveToRole('archive', 'm1')
  source.membership = membership
  await undo()
  expect([ids(), server.messages[0]?.mailboxIds]).toEqual([['m1', 'm2'], { inbox: true }])
})

// A search isn't tied to one folder, so the moved message stays in the results, now under a new
// id. Undo knows it as m1 and must recognize that the list already shows it, instead of adding a
// second row.
test('undo does not list a search result twice that has a new id since it was moved', async () => {
  const server = new TestServer(2)
  server.conversations = () => server.messages
  const { clock, mail, ids, undo } = await openMailbox(server)
  mail().setQuery('letter')
  await clock.advance(1000)
  await mail().moveToRole('archive', 'm1')
  server.conversations = () => server.messages.map((one) => ({ ...one, id: one.id.replace('m1', 'moved') }))
  await clock.advance(10_000)
  expect(ids()).toEqual(['moved', 'm2'])
  await undo()
  expect(ids()).toEqual(['moved', 'm2'])
})

test.each([
  ['keeps its id', 'm90', 'm90'],
  ['has a new id, as at IMAP providers', 'm2', 'moved'],
])('undo lists a message once if the first response was lost and it %s', async (_, id, newId) => {
  const server = new TestServer(100)
  const source = server.source()
  const { membership } = source
  server.source = () => source
  const { clock, mail, ids, loadAll, notices, undo } = await openMailbox(server)
  await loadAll()
  // The expected rows are computed before the move: the same order as at the start, with the id
  // replaced where the server assigns a new one. m90 lies on the second page, which makes sure
  // that rows further down are handled too.
  const idsAfterUndo = ids().map((one) => (one === id ? newId : one))
  await mail().moveToRole('archive', id)

  // The first undo succeeds on the server, but its answer is lost. From then on, the server lists
  // the message under its new id, and the next attempt gets the same outcomes marked as unchanged
  // without moving anything again.
  source.membership = async (actions) => {
    const outcomes = await membership!(actions)
    source.membership = async () => outcomes.map((outcome) => ({ ...outcome, unchanged: true }))
    const { conversations } = server
    server.conversations = (...args) =>
      conversations.apply(server, args).map((one) => (one.id === id ? { ...one, id: newId } : one))
    throw new Error('The connection was lost.')
  }
  await undo()
  // After a lost answer the change counts as not undone, so undo stays available. The second run
  // has to accept that the message is already back, list it once and keep the total at 100.
  expect(notices.state.error).toContain('0 of 1 changes undone.')
  await clock.advance(10_000)
  await undo()
  await clock.advance(10_000)
  expect([ids(), mail().total]).toEqual([idsAfterUndo, 100])
})

test('people learn that a message whose delivery they have canceled did not return to Drafts', async () => {
  const server = new TestServer(3)
  const source = server.source()
  server.source = () => source
  const { mail, notices } = await openMailbox(server)
  const warning = 'Copy its text into a new message.'
  // The server refuses to move a message that is scheduled for sending. The notice then offers to
  // cancel the delivery, for which the store has to find the scheduled item by its `emailId`, m2.
  source.membership = async () => {
    throw new ApiError(409, 'SEND_SCHEDULED', 'Cancel it first.')
  }
  const sendAt = '2031-03-03T10:00:00Z'
  const item = { id: 's1', emailId: 'm2', draftId: 'd', sendAt, status: 'pending', subject: '' } as const
  source.scheduled = async () => ({
    items: [{ ...item, to: [], editable: false }],
    queryState: 's',
    nextPosition: null,
  })
  // The delivery is canceled, but no draft comes back. The text would be lost without notice if
  // the warning in this answer didn't reach the user.
  source.cancelScheduled = async ({ emailId }) => ({ status: 'canceled', id: emailId, restoredDraft: false, warning })
  await mail().moveToRole('trash', 'm2')
  notices.state.fix?.run()
  await flushPromises()
  expect(notices.state.warnings).toEqual([{ text: warning }])
})

test('a message that was moved elsewhere in the meantime leaves the list, with an error', async () => {
  const server = new TestServer(3)
  const { mail, ids, notices } = await openMailbox(server)
  // The message moves to the trash while the request to archive it is on its way, and the request
  // fails. Putting the row back as after other failures would be wrong, so the list has to be
  // loaded again, while the error stays visible.
  server.beforeResponse.membership = () => {
    server.change((messages) =>
      messages.map((one) => (one.id === 'm2' ? { ...one, mailboxIds: { trash: true } } : one)),
    )
    throw new Error('Folders or labels changed in another session. Refresh before trying again.')
  }
  await mail().moveToRole('archive', 'm2')
  await flushPromises()
  expect(notices.state.error).toMatch(/^Folders or labels changed/)
  expect(ids()).toEqual(['m1', 'm3'])
})

// The range runs upwards: m4 is checked first, and Shift with m2 adds m2 and m3. Archiving has to
// be offered although the folder doesn't exist yet, because the action creates it.
test('archiving creates a missing archive folder, and Shift selects a range of messages', async () => {
  const server = new TestServer(6)
  server.folders = server.folders.filter(({ role }) => role !== 'archive')
  const { mail, ids, notices } = await openMailbox(server)
  mail().toggleChecked('m4')
  mail().toggleChecked('m2', true)
  expect(mail().checkedRows.map(({ id }) => id)).toEqual(['m2', 'm3', 'm4'])
  expect(mail().canBulk('archive')).toBe(true)
  await mail().bulkAction('archive')
  expect(notices.state.error).toBeFalsy()
  expect(ids()).toEqual(['m1', 'm5', 'm6'])
  expect(mail().mailboxes.map(({ role }) => role)).toContain('archive')
})

test('other messages can be archived and read while the archive folder is being created', async () => {
  const server = new TestServer(4, true)
  server.folders = server.folders.filter(({ role }) => role !== 'archive')
  const { mail, ids, notices } = await openMailbox(server)
  const slow = Promise.withResolvers<void>()
  const changes: Promise<void>[] = []
  // The first request for folders starts another change, marking m4 as read, in the middle of the
  // archiving. The following ones are held, so both moves are still waiting for the new folder
  // while that change runs.
  server.beforeResponse.mailboxes = () => {
    server.beforeResponse.mailboxes = () => slow.promise
    changes.push(mail().setFlag('$seen', true, 'm4'))
    return flushPromises()
  }
  changes.push(mail().moveToRole('archive', 'm1'), mail().moveToRole('archive', 'm2'))
  await flushPromises()
  await flushPromises()
  slow.resolve()
  await Promise.all(changes)
  expect(notices.state.error).toBeFalsy()
  expect(ids()).toEqual(['m3', 'm4'])
  // Two moves need the missing folder at the same time. They have to share one creation, as a
  // second one would fail or leave a duplicate.
  expect(server.requests.filter((name) => name === 'manageMailbox')).toHaveLength(1)
})

test('a warning stays if others cannot see a new folder, since the dialog that creates it covers notices', async () => {
  const server = new TestServer(1)
  const source = server.source()
  server.source = () => source
  const { mail, notices } = await openMailbox(server)
  source.manageMailbox = async () => ({ id: 'bills', isHiddenFromOthers: true })
  await mail().manageMailbox({ kind: 'create', name: 'Bills', parentId: 'archive' })
  // The text is expected among the warnings, not as an ordinary notice, so it is still there when
  // the dialog has closed.
  expect(notices.state.warnings).toMatchObject([{ text: expect.stringContaining('“Bills” is not shared') }])
})

test('a folder stays open when it is renamed, even if that changes its id, as at IMAP providers', async () => {
  const server = new TestServer(1)
  const { mail } = await openMailbox(server)
  mail().changeFolder('archive')
  const inbox = server.folders.find(({ role }) => role === 'inbox')!
  const [folder] = server.folders.filter(({ id }) => id === 'archive')
  server.beforeResponse.mailboxes = () => {
    // A folder of the same name from another account comes first in the list, so a search by name
    // alone would open the wrong one. The renamed folder also differs from the request: the server
    // drops the trailing space and reports the inbox as its parent.
    const other = { ...folder!, id: 'a', name: 'B', originKey: 'another account' }
    server.folders = [other, inbox, { ...folder!, id: 'b', name: 'B', parentId: inbox.id }]
  }
  const expected = { expectedName: 'archive', expectedParentId: null }
  await mail().manageMailbox({ kind: 'update', id: 'archive', name: 'B ', parentId: null, ...expected })
  expect(mail().folder).toBe('b')
})

// The ids are paths, so renaming Years to Old turns `years/2023` into `old/2023`. The open
// subfolder wasn't part of the request and has to be found again by its own name inside the
// renamed folder.
test('a subfolder stays open when the folder around it is renamed, which changes both ids at IMAP providers', async () => {
  const server = new TestServer(1)
  const archive = server.folders.find(({ id }) => id === 'archive')!
  const foldersIn = (id: string, name: string) => [
    { ...archive, id, name },
    { ...archive, id: `${id}/2023`, name: '2023', parentId: id },
  ]
  server.folders = foldersIn('years', 'Years')
  const { mail } = await openMailbox(server)
  mail().changeFolder('years/2023')
  server.beforeResponse.mailboxes = () => {
    server.folders = foldersIn('old', 'Old')
  }
  const expected = { expectedName: 'Years', expectedParentId: null }
  await mail().manageMailbox({ kind: 'update', id: 'years', name: 'Old', parentId: null, ...expected })
  expect(mail().folder).toBe('old/2023')
})

test('searches in a folder keep finding its mail when it is renamed, which changes its id at IMAP providers', async () => {
  // Saved searches need browser storage and events, which are replaced by a map and a plain event
  // target. They have to be in place before the mailbox is opened.
  vi.stubGlobal('window', new EventTarget())
  const stored = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => void stored.set(key, text),
  })
  // Registered right after the stubs are set, so they are removed even if an assertion fails and
  // can't leak into the following tests.
  onTestFinished(() => void vi.unstubAllGlobals())
  const server = new TestServer(1)
  const { workspace, mail } = await openMailbox(server)
  mail().saveSearch('Deadlines', '', { mailboxId: 'archive' })
  mail().applySearch('', { mailboxId: 'archive' })
  server.beforeResponse.mailboxes = () => {
    server.folders = server.folders.map((folder) =>
      folder.id === 'archive' ? { ...folder, id: 'b', name: 'B' } : folder,
    )
  }
  const expected = { expectedName: 'archive', expectedParentId: null }
  await mail().manageMailbox({ kind: 'update', id: 'archive', name: 'B', parentId: null, ...expected })
  // The folder id is kept in two places, the search that is open and the one in storage. If either
  // kept the old id, it would look in a folder that no longer exists.
  expect(mail().searchCriteria).toEqual({ mailboxId: 'b' })
  const [search] = readSavedSearches(currentScope(workspace.account.state.source))
  expect(search).toMatchObject({ name: 'Deadlines', criteria: { mailboxId: 'b' } })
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
  onTestFinished(() => void vi.unstubAllGlobals())
  const scope = currentScope(workspace.account.state.source)
  const [key, message] = ['reply', mail().message!]
  // A reply with text is what keeps the folder and the message open when both are gone from the
  // server. Leaving them would take away the place where the user is writing.
  writeQuickReplyDraft(key, { scope, viewScope: scope, message, body: 'Thanks' })
  const archive = server.folders.find(({ id }) => id === 'archive')!
  // In the second case the folder is still listed but can't be read, so checking whether it exists
  // isn't enough: a folder without the right to read has to be treated like a deleted one.
  const unreadable = { ...archive, myRights: { ...archive.myRights, mayReadItems: false } }
  server.folders = [...server.folders.filter((folder) => folder !== archive), ...(isListed ? [unreadable] : [])]
  server.remove('m1')
  await clock.advance(20_000)
  expect(mail()).toMatchObject({ folder: 'archive', message: { id: 'm1' } })
  writeQuickReplyDraft(key, { scope, viewScope: scope, message, body: '' })
  // With the reply emptied, nothing holds the folder any longer. The arrival gives the next poll a
  // change to react to, and the store falls back to the inbox.
  server.arrive(100)
  await clock.advance(20_000)
  expect(mail().folder).toBe('inbox')
})

// On a narrow screen the open message covers the list, so an action on checked rows would change
// messages the user can't see. The check on m4 is hidden, not deleted, and counts again after the
// reader is closed.
test('on phones, the buttons of an open message do not change checked messages, which it covers', async () => {
  const { workspace, mail } = await openMailbox(new TestServer(5))
  workspace.environment.isNarrow = () => true
  mail().toggleChecked('m4')
  mail().select('m2')
  expect(mail().checkedRows).toEqual([])
  mail().closeReader()
  expect(mail().checkedRows).toMatchObject([{ id: 'm4' }])
})

test('undo restores the last loaded row, and closes the message if its current folder is open', async () => {
  const server = new TestServer(60)
  const { mail, ids, loadAll, undo } = await openMailbox(server)
  await mail().moveToRole('archive', 'm50')
  await undo()
  // The row m50 is the last of the first page. After the undo it has no loaded row below it that
  // could mark its place, but it must still be listed, and loading the remaining pages must
  // neither repeat nor skip it.
  expect([ids().at(-1), mail().total]).toEqual(['m50', 60])
  await loadAll()
  expect(ids()).toEqual(server.conversations().map(({ id }) => id))

  await mail().moveToRole('archive', 'm50')
  // Undo runs while the folder that the message is leaving is open. The row has to disappear
  // there, and the message has to close, because its place is the inbox again.
  mail().changeFolder('archive')
  await flushPromises()
  await undo()
  expect(mail()).toMatchObject({ rows: [], selected: null, total: 0 })
})

test('undo removes a message from its current folder also if it has a new id there, as at IMAP providers', async () => {
  const server = new TestServer(2)
  const { conversations } = server
  // Reports archived messages under a new id. Undo refers to m1, while the open archive shows
  // `moved`, so removing the row by the old id would leave it there.
  server.conversations = (...args) =>
    conversations.apply(server, args).map((one) => (one.mailboxIds.archive ? { ...one, id: 'moved' } : one))
  const { clock, mail, ids, undo } = await openMailbox(server)
  await mail().moveToRole('archive', 'm1')
  mail().changeFolder('archive')
  await clock.advance(0)
  expect(ids()).toEqual(['moved'])
  await undo()
  await clock.advance(100)
  expect(ids()).toEqual([])
})

// The messages are in the inbox and the archive at the same time. The move starts in the inbox, so
// the folder to remove has to be fixed at that moment. If it were read later, the messages would
// be taken out of the archive.
test('messages are moved out of the folder that was open at the start', async () => {
  const server = new TestServer(3)
  server.change((messages) => messages.map((one) => ({ ...one, mailboxIds: { inbox: true, archive: true } })))
  const { mail } = await openMailbox(server)
  mail().selectLoaded()
  const move = mail().bulkOrganize('move', 'trash')
  mail().changeFolder('archive')
  await move
  expect(server.conversations('archive')).toHaveLength(3)
  expect(server.conversations('inbox')).toEqual([])
})

test('undo sorts rows by date if others have disappeared in the meantime', async () => {
  const server = new TestServer(6)
  const { clock, mail, ids, undo } = await openMailbox(server)
  for (const id of ['m1', 'm2', 'm3', 'm4', 'm5']) mail().toggleChecked(id)
  server.beforeResponse.membership = () => {
    // A request is recorded before its hook runs, so the count includes the current one. With one
    // request per message, the third is the one for m3, which therefore stays in the inbox.
    if (server.requests.filter((request) => request === 'membership').length === 3)
      throw new Error('Folders or labels changed in another session. Refresh before trying again.')
  }
  await mail().bulkAction('archive')
  // Removes the message that stood between the archived ones. Undo can't place m2 and m4 by this
  // neighbor any more and has to fall back to their dates.
  server.remove('m3')
  await clock.advance(10_000)
  expect(ids()).toEqual(['m6'])
  await undo()
  expect(ids()).toEqual(['m1', 'm2', 'm4', 'm5', 'm6'])
})

test('changing many messages waits for rate limits and continues while another folder is open', async () => {
  const server = new TestServer(100)
  const { clock, mail, ids, notices, undo } = await openMailbox(server)
  let requests = 0
  server.beforeResponse.membership = () => {
    // Refuses one request in twenty. Archiving 50 messages takes 52 requests, of which the 20th
    // and the 40th are refused, and the undo takes 53, as the count goes on and reaches 60, 80 and
    // 100. The refused ones have to be repeated after a wait and must not count as failures.
    if (++requests % 20 === 0) throw new ApiError(429, 'RATE_LIMITED', 'Too many requests.')
  }
  mail().selectLoaded()
  const slow = Promise.withResolvers<void>()
  const archived = mail().bulkAction('archive')
  await flushPromises()
  // Keeps the list of the other folder loading while the messages are being moved. The action must
  // neither wait for it nor stop because of the change of folder.
  server.beforeResponse.page = () => slow.promise
  mail().changeFolder('archive')
  await clock.advance(15_000)
  slow.resolve()
  await archived
  await flushPromises()
  expect(notices.state).toMatchObject({ error: '', undo: { text: '50 of 50 messages processed.' } })
  expect(server.conversations('archive')).toHaveLength(50)

  mail().changeFolder('inbox')
  await flushPromises()
  const undone = undo()
  await clock.advance(60_000)
  await undone
  expect(server.conversations('archive')).toEqual([])
  expect(ids().slice(0, 50)).toEqual(
    server
      .conversations()
      .slice(0, 50)
      .map(({ id }) => id),
  )
})

test('changing many messages stops when the session expires, and only confirmed changes are shown', async () => {
  const server = new TestServer(100)
  const { mail, ids, notices } = await openMailbox(server)
  await mail().loadMore()
  let requests = 0
  server.beforeResponse.membership = () => {
    // From the 51st request on, the session has expired. Unlike a rate limit, waiting can't help,
    // so the action has to stop there instead of sending the other 49 requests. The 50 messages
    // without confirmation stay listed and checked.
    if (++requests > 50) throw new ApiError(401, 'SIGNED_OUT', 'Sign in again.')
  }
  mail().selectLoaded()
  await mail().bulkAction('archive')
  expect([requests, mail().checked.length, ids().length]).toEqual([51, 50, 50])
  expect(notices.state.error).toMatch(/^50 messages could not be confirmed\. Sign in again\./)
  expect(notices.state.undo?.text).toBe('50 of 100 messages processed.')
})

// The row already shows the tag when the request is refused. Comparing the row with the wanted
// state would count this as completed, although the server has just said that the message isn't as
// the row shows it.
test('a tag only counts as applied if the server confirms it, not because an outdated row shows it', async () => {
  const server = new TestServer(2)
  const { mail } = await openMailbox(server)
  await mail().setTag('work', true, 'm1')
  server.beforeResponse.tag = () => {
    throw new ApiError(409, 'MESSAGE_CHANGED', 'The message changed in another session.')
  }
  expect(await mail().bulkTag('work', true, ['m1'])).toEqual({ completed: 0, failed: ['m1'] })
})

test('archives and restores all messages of a conversation', async () => {
  const server = new TestServer(4)
  // Puts m9 and m3 into one conversation, which the list shows as the single row m9. Moving that
  // row has to take m3 along, which explains the count of 2 messages in the notice while the total
  // drops by one, from 4 to 3.
  server.arrive(9, 't3')
  const { mail, ids, notices, undo } = await openMailbox(server)
  const before = mail().rows
  await mail().moveToRole('archive', 'm9')
  expect(ids()).toEqual(['m1', 'm2', 'm4'])
  expect(server.conversations('archive').map(({ threadSize }) => threadSize)).toEqual([2])
  expect(mail().total).toBe(3)
  expect(notices.state.undo?.text).toBe('Archived: 2 messages.')
  await undo()
  expect(mail().rows).toMatchObject(before)
  expect(server.conversations('archive')).toEqual([])
})

// The message m3 is opened from within its conversation and has no row. After the undo, the rows
// have to equal those from before: m3 belongs under m9 again, and a row of its own would list the
// conversation twice.
test('undo returns an older message to its conversation, not to a row of its own', async () => {
  const server = new TestServer(4)
  server.arrive(9, 't3')
  const { mail, undo } = await openMailbox(server)
  const before = mail().rows
  mail().select('m3')
  await flushPromises()
  await mail().moveToRole('trash', 'm3')
  await undo()
  expect(mail().rows).toMatchObject(before)
})

// The user acts while the list doesn't know yet which other messages belong to m9. The row changes
// at once, but nothing may be sent until the conversation has loaded, as otherwise m3 would be
// left behind.
test.each([
  ['archived', (mail: MailController) => mail.moveToRole('archive', 'm9')],
  ['archived with others', (mail: MailController) => mail.bulkAction('archive')],
  ['moved with others', (mail: MailController) => mail.bulkOrganize('move', 'archive')],
  ['marked read', (mail: MailController) => mail.setFlag('$seen', true, 'm9')],
])('a conversation is %s completely, even if its other messages were not loaded yet', async (action, change) => {
  const server = new TestServer(4, true)
  server.arrive(9, 't3')
  const loaded = Promise.withResolvers<void>()
  server.beforeResponse.conversations = () => loaded.promise
  const { mail, ids, workspace } = await openMailbox(server)
  const changed = () =>
    server.messages
      .filter((one) => (action === 'marked read' ? !one.unread : one.mailboxIds.archive))
      .map(({ id }) => id)
  expect(ids()).toEqual(['m9', 'm1', 'm2', 'm4'])

  mail().toggleChecked('m9')
  const done = change(mail())
  await flushPromises()
  expect(changed()).toEqual([])
  // Depending on the case, the row is gone or still there but read. A missing row gives undefined,
  // which counts as not unread, so one assertion covers the four cases.
  expect(mail().rows.find(({ id }) => id === 'm9')?.unread ?? false).toBe(false)
  // It continues after the user has opened another folder.
  mail().changeFolder('trash')
  await flushPromises()
  loaded.resolve()
  await done
  expect(changed()).toEqual(['m9', 'm3'])
  // The action waits for the request that the list has already started and doesn't send a second
  // one for the same conversation.
  expect(server.requests.filter((request) => request === 'conversations')).toHaveLength(1)
  expect(workspace.notices.state.error).toBe('')
})

test('a checked conversation that looks unread is offered to be marked read', async () => {
  const server = new TestServer(4, true)
  server.arrive(9, 't3')
  const { mail } = await openMailbox(server)
  await mail().setFlag('$seen', true, 'm1')
  // Leaves m9 itself read while the older m3 is still unread. The row looks unread because of m3,
  // so the offer has to depend on the whole conversation. For m1, which is read completely, the
  // opposite is offered.
  server.change((messages) => messages.map((one) => (one.id === 'm9' ? { ...one, unread: false } : one)))
  mail().retry()
  await flushPromises()
  const kinds = ['m9', 'm1'].map((id) => {
    mail().clearChecked()
    mail().toggleChecked(id)
    return mail().bulkReadKind
  })
  expect(kinds).toEqual(['read', 'unread'])
})

// Moving just the known part of a conversation would split it, so the move is given up with the
// server's error and the row stays. Loading is repeated by itself within three seconds, after
// which the same move takes both messages.
test('a conversation that fails to load is not moved, and is loaded again', async () => {
  const server = new TestServer(4)
  server.arrive(9, 't3')
  server.beforeResponse.conversations = () => {
    throw new ApiError(502, 'METHOD_FAILED', 'The mail server could not complete this read operation.')
  }
  const { clock, mail, ids, notices } = await openMailbox(server)
  await mail().moveToRole('archive', 'm9')
  expect(notices.state.error).toBe('The mail server could not complete this read operation.')
  expect(ids()).toEqual(['m9', 'm1', 'm2', 'm4'])
  expect(server.conversations('archive')).toEqual([])
  server.beforeResponse = {}
  await clock.advance(3000)
  expect(mail().rows[0]).toMatchObject({ threadSize: 2, threadMembers: [{ id: 'm3' }] })
  await mail().moveToRole('archive', 'm9')
  expect(server.conversations('archive')).toMatchObject([{ id: 'm9', threadSize: 2 }])
})

/**
 * A mailbox that lists m9 while the other message of its conversation, m3, isn't loaded yet. Resolve `loaded` to load
 * it.
 */
async function openWhileLoading(server = new TestServer(4, true)) {
  server.arrive(9, 't3')
  const loaded = Promise.withResolvers<void>()
  server.beforeResponse.conversations = () => loaded.promise
  const opened = await openMailbox(server)
  // Returns ids in the order of the server's messages, with arrivals first, which is why the tests
  // below expect m9 before m3. The match may be any truthy value, since a missing folder entry is
  // undefined, not false.
  const idsOf = (matches: (message: MailMessage) => unknown) => server.messages.filter(matches).map(({ id }) => id)
  return {
    ...opened,
    server,
    loaded,
    archived: () => idsOf(({ mailboxIds }) => mailboxIds.archive),
    read: () => idsOf(({ unread }) => !unread),
  }
}

test('a conversation is exported completely, even if its other messages were not loaded yet', async () => {
  const { mail, loaded } = await openWhileLoading()
  mail().toggleChecked('m9')
  // The export is prepared from the group as it was before loading, and its result still has to
  // contain m3. It must wait for the conversation instead of using the single message known at the
  // time of the call.
  const early = mail().exportGroups[0]?.prepare()
  loaded.resolve()
  expect(await early).toMatchObject({ name: 'm9,m3.zip' })
  expect(mail().exportGroups[0]?.count).toBe(2)
})

test('undo restores a complete conversation to its folder, even if it was archived before it was loaded', async () => {
  const server = new TestServer(4)
  // Without an archive folder, the move has to wait for two things, the new folder and the
  // conversation, while the user is already looking at another folder. Undo then has to know both
  // messages, although the row had just m9 when the move began.
  server.folders = server.folders.filter(({ role }) => role !== 'archive')
  const { mail, ids, loaded, archived, undo } = await openWhileLoading(server)
  const done = mail().moveToRole('archive', 'm9')
  mail().changeFolder('trash')
  await flushPromises()
  loaded.resolve()
  await done
  expect(archived()).toEqual(['m9', 'm3'])
  mail().changeFolder('inbox')
  await flushPromises()
  await undo()
  expect(archived()).toEqual([])
  expect(ids()).toEqual(['m9', 'm1', 'm2', 'm4'])
  expect(mail().rows[0]?.threadMembers).toMatchObject([{ id: 'm3' }])
})

test('a message that arrives after a conversation was archived is not archived with it', async () => {
  const { server, mail, loaded, archived } = await openWhileLoading()
  const done = mail().moveToRole('archive', 'm9')
  // Arrives between the click and the loaded conversation, so the response contains m10 as well.
  // The user hasn't seen it when archiving, so it must stay in the inbox.
  server.arrive(10, 't3')
  loaded.resolve()
  await done
  expect(archived()).toEqual(['m9', 'm3'])
})

test('a conversation that was merged with another one in the meantime is not moved until it is shown as such', async () => {
  const { server, mail, ids, notices, loaded, archived } = await openWhileLoading()
  const done = mail().moveToRole('archive', 'm9')
  // Moves both messages into the conversation of m1. Archiving now would affect m1 too, which the
  // user saw as a separate row. The move is therefore refused until the list shows the merged
  // conversation, and then it takes its three messages.
  server.change((messages) => messages.map((one) => (one.threadId === 't3' ? { ...one, threadId: 't1' } : one)))
  loaded.resolve()
  await done
  expect(archived()).toEqual([])
  expect(notices.state.error).toBe('This conversation could not load. Try again.')
  await flushPromises()
  expect(ids()).toEqual(['m9', 'm2', 'm4'])
  await mail().moveToRole('archive', 'm9')
  expect(archived()).toEqual(['m9', 'm1', 'm3'])
})

test('a message marked as unread stays unread, even if its conversation is still being marked as read', async () => {
  const { mail, loaded, read } = await openWhileLoading()
  // The second change is made while the first one still waits for the conversation. It applies to
  // m9 alone and has to win there, while m3 is still marked as read by the first one.
  const changes = [mail().setFlag('$seen', true, 'm9'), mail().setFlag('$seen', false, 'm9')]
  expect(mail().rows[0]?.unread).toBe(true)
  loaded.resolve()
  await Promise.all(changes)
  expect(read()).toEqual(['m3'])
  expect(mail().rows[0]?.unread).toBe(true)
})

test('an opened conversation is marked as read, even if it only loads after the user has left it', async () => {
  const { clock, mail, loaded, read } = await openWhileLoading()
  mail().select('m9')
  await flushPromises()
  await clock.advance(0)
  expect(mail().rows[0]?.unread).toBe(false)
  // Leaves the folder before the conversation has loaded. Marking m9 as read already started with
  // opening it, so it has to be finished for m3 as well, although neither the message nor its list
  // is shown any more.
  mail().changeFolder('trash')
  await flushPromises()
  loaded.resolve()
  await flushPromises()
  expect(read()).toEqual(['m9', 'm3'])
})

test('a message marked as unread stays unread when a new one of its conversation is opened', async () => {
  const { server, clock, mail, loaded, read } = await openWhileLoading()
  // Marking as read starts from a timer, so the clock has to run after the message has loaded,
  // even if by 0 ms. The last flush lets the resulting requests finish.
  const open = async (id: string) => {
    mail().select(id)
    await flushPromises()
    await clock.advance(0)
    await flushPromises()
  }
  loaded.resolve()
  await open('m3')
  // This is a decision about one message. When m10 arrives later and is opened, the rest of the
  // conversation is marked as read, but m3 has to be left out.
  await mail().setFlag('$seen', false, 'm3')
  server.arrive(10, 't3')
  mail().retry()
  await flushPromises()
  await open('m10')
  expect(read()).toEqual(['m10', 'm9'])
})

test('a message that is shown without being opened is marked as read when the user replies', async () => {
  const { clock, mail, loaded, read } = await openWhileLoading()
  loaded.resolve()
  await clock.advance(10_000)
  // The first message is shown by itself, which doesn't count as reading it, however long it stays
  // there. A reply does, and then the whole conversation is marked, as if it had been opened.
  expect([mail().message?.id, read()]).toEqual(['m9', []])
  mail().respond('reply')
  await clock.advance(0)
  expect(read()).toEqual(['m9', 'm3'])
})

// Marking the conversation is tied to opening an unread message. As m9 is already read, opening it
// changes nothing, and m3 keeps its unread state.
test('opening a message that has been read leaves the others of its conversation unread', async () => {
  const { server, clock, mail, loaded, read } = await openWhileLoading()
  server.change((messages) => messages.map((one) => (one.id === 'm9' ? { ...one, unread: false } : one)))
  loaded.resolve()
  mail().retry()
  await flushPromises()
  mail().select('m9')
  await flushPromises()
  await clock.advance(0)
  expect(read()).toEqual(['m9'])
})

test('deleting a conversation keeps its draft reply, unless the draft itself is selected', async () => {
  const server = new TestServer(2)
  server.arrive(7, 't1')
  // Turns m1 into a draft in the conversation of m7. Deleting the row m7 must not take it along,
  // since unsent text would be lost, and the notice therefore has no count. Deleting m1 by its own
  // id does move it.
  server.messages = server.messages.map((one) =>
    one.id === 'm1' ? { ...one, isDraft: true, keywords: { $draft: true } } : one,
  )
  const { mail, notices } = await openMailbox(server)
  const trashed = () => server.messages.filter(({ mailboxIds }) => mailboxIds.trash).map(({ id }) => id)
  await mail().moveToRole('trash', 'm7')
  expect([trashed(), notices.state.undo?.text]).toEqual([['m7'], 'Moved to Trash.'])
  mail().retry()
  await flushPromises()
  await mail().moveToRole('trash', 'm1')
  expect(trashed()).toEqual(['m7', 'm1'])
  // Undoes the last action, so m1 leaves the trash while m7, which was deleted before it, stays
  // there.
  await notices.state.undo?.run()
  expect(trashed()).toEqual(['m7'])
})

test('several stars set quickly are shown immediately, and one that fails is removed with an error', async () => {
  const server = new TestServer(12)
  const { mail, ids, notices } = await openMailbox(server)
  const slow = Promise.withResolvers<void>()
  server.beforeResponse.flag = () => slow.promise
  const starred = ids().slice(0, 10)
  const stars = () =>
    mail()
      .rows.filter(({ star }) => star)
      .map(({ id }) => id)
  const changes = starred.map((id) => mail().setFlag('$flagged', true, id))
  const archived = mail().moveToRole('archive', 'm2')
  // Ten stars are set and m2 is archived while the requests are held, so nine starred rows remain
  // visible. The undo is still null, because a move that hasn't been saved can't be undone yet.
  expect([stars(), notices.state.undo]).toEqual([starred.filter((id) => id !== 'm2'), null])
  // Deletes m5 before its star is saved. Only this star may be taken back: the failure must affect
  // neither the other stars nor the move of m2.
  server.change((messages) => messages.filter(({ id }) => id !== 'm5'))
  slow.resolve()
  await Promise.all([...changes, archived])
  expect(stars()).toEqual(starred.filter((id) => !['m2', 'm5'].includes(id)))
  expect(notices.state.error).toBe('This message is no longer available.')
  expect(server.messages[1]).toMatchObject({ id: 'm2', star: true, mailboxIds: { archive: true } })
})

test('after writing, the draft stays open, or else the next one is selected or its conversation opened', async () => {
  const server = new TestServer(4)
  server.folders = [...server.folders, { ...server.folders[0]!, id: 'drafts', role: 'drafts' }]
  const draft = { isDraft: true, mailboxIds: { drafts: true } }
  server.messages = server.messages.map((one) => (one.id === 'm4' ? one : { ...one, ...draft }))
  const { workspace, mail } = await openMailbox(server)
  const scope = currentScope(workspace.account.state.source)
  // Plays through one session in the editor: a draft is opened, edited and then either saved or
  // sent. Saving may keep the id or replace the message by one with a new id. Without `savedId`,
  // the draft is gone, as after sending. The old message is removed before the editor closes, so
  // the store can't load it again.
  const edit = async (id: string, savedId?: string) => {
    mail().select(id)
    await flushPromises()
    workspace.navigation.set({ isComposing: true })
    if (savedId !== id) server.remove(id)
    const savedDraft = savedId ? { scope, id: savedId, openedId: id } : undefined
    workspace.navigation.set({ isComposing: false, savedDraft })
    const { selected } = mail()
    await flushPromises()
    // The old version must not stay open until the list has loaded.
    if (savedDraft) expect(selected).toBe(mail().selected)
    return mail().selected
  }
  const reply = { ...server.messages[0]!, ...draft, id: 'reply' }
  server.messages.push({ ...reply, threadId: 't4' })
  // The draft isn't listed in the inbox, but its conversation is, as the row m4, so that is
  // opened. In the next case the conversation has no row either, and nothing stays selected.
  expect(await edit('reply', 'replaced')).toBe('m4')
  server.messages.push({ ...reply, threadId: 'unlisted' })
  expect(await edit('reply')).toBeNull()

  mail().changeFolder('drafts')
  await flushPromises()
  expect(await edit('m3', 'm3')).toBe('m3')
  // The saved draft has a new id that the list doesn't contain yet. It has to stay selected
  // anyway, since falling back to a neighbor would close what the user has just written.
  expect(await edit('m3', 'not listed yet')).toBe('not listed yet')
  expect(mail().mailOpen).toBe(true)
  // At this point the folder contains m1 and m2. Sending m2, the last one, leaves no next row, so
  // the selection goes back to m1.
  expect(await edit('m2')).toBe('m1')
  // On phones, it would look as if the message had not been sent.
  expect(mail().mailOpen).toBe(false)
})

test('the old version of a draft is not reported as deleted while people continue the draft', async () => {
  const server = new TestServer(3)
  server.messages = server.messages.map((one) => ({ ...one, isDraft: true }))
  const { workspace, clock, mail, ids } = await openMailbox(server)
  mail().select('m2')
  await clock.advance(1)
  // While the editor is open, a draft that disappears has normally been replaced by saving. The
  // row may leave the list, but reporting the message as gone would alarm the user about their own
  // change.
  workspace.navigation.set({ isComposing: true })
  server.remove('m2')
  await clock.advance(20_000)
  expect([ids(), mail().messageGone]).toEqual([['m1', 'm3'], false])
})

test('after signing in again, the same message is open', async () => {
  const server = new TestServer(5)
  const { workspace, mail } = await openMailbox(server)
  // Chooses a message that isn't the first, because m1 would be selected by default after
  // connecting and couldn't show whether the selection was kept.
  mail().select('m4')
  await flushPromises()
  workspace.account.connect(server.source())
  await flushPromises()
  expect(mail()).toMatchObject({ folder: 'inbox', selected: 'm4', mailOpen: true, message: { id: 'm4' } })
})
