/*
 * Follows the open message through the store while the server changes underneath it: it is moved,
 * deleted, replaced, starred or fails to load. Tests alter the TestServer directly to imitate
 * another device, then advance the clock so that the store notices, and compare the selection, the
 * loaded message and the listed ids. `selected`, `mailOpen` and `message` are separate states,
 * since a row can be selected without being opened, and a message can be open without having a
 * row.
 */
import { expect, test } from 'vitest'
import { MessageDisplayError } from '../../api/message-display-error.ts'
import { ApiError } from '../../api/request.ts'
import { TestServer } from '../../api/test-server.ts'
import { flushPromises } from '../../lib/test-clock.ts'
import { openMailbox } from './test-mail-store.ts'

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
  // m3 has no row any more, so navigate uses the neighbors stored while it had one: m2 before and
  // m4 after.
  mail().navigate(1)
  expect(mail().selected).toBe('m4')
  // The new message takes over the row of conversation t4, so m4 is no longer listed either. Going
  // back must use m4's stored neighbor m2 and not the new first row.
  server.arrive(2000, 't4')
  await clock.advance(20_000)
  expect(ids()[0]).toBe('m2000')
  mail().navigate(-1)
  expect(mail().selected).toBe('m2')
})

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
  // An ordinary error leaves `detailUnshowable` false, so loadSelected has registered a reload for
  // when the page returns.
  await clock.triggerReturn()
  expect(mail()).toMatchObject({ detailError: '', message: { id: 'm2' } })
})

test("a message that can't be displayed can be moved, and is only loaded again on request", async () => {
  const server = new TestServer(3)
  const { clock, mail, ids } = await openMailbox(server)
  server.beforeResponse.message = () => {
    throw new ApiError(502, 'RESPONSE_TOO_LARGE', 'Too large.')
  }
  mail().select('m2')
  await flushPromises()
  // The server would answer again from here on. The message still stays unloaded after the return,
  // because an unshowable one gets no automatic reload and waits for retryDetail.
  server.beforeResponse = {}
  await clock.triggerReturn()
  expect(mail()).toMatchObject({ detailUnshowable: true, message: undefined, selectedMessage: { id: 'm2' } })
  mail().retryDetail()
  await flushPromises()
  expect(mail()).toMatchObject({ detailUnshowable: false, message: { id: 'm2' } })

  server.beforeResponse.message = () => {
    throw new MessageDisplayError()
  }
  mail().select('m3')
  await flushPromises()
  // Moving needs the selected row and not the loaded message, so it remains possible after a
  // display error.
  expect(mail().canRoleMove('trash')).toBe(true)
  await mail().moveToRole('trash')
  expect(ids()).not.toContain('m3')
})

test('the first message is selected but not opened, and stays unread', async () => {
  const server = new TestServer(3, true)
  const { clock, mail } = await openMailbox(server)
  mail().select('m2')
  await clock.advance(1)
  expect(server.requests.filter((request) => request === 'flag')).toHaveLength(1)
  mail().setFilter('unread')
  await clock.advance(60_000)
  // The filter drops m2 and selects m1 without opening it. With `mailOpen` false, the minute that
  // passes must not mark m1 as read.
  expect(mail()).toMatchObject({ selected: 'm1', mailOpen: false, message: { id: 'm1', unread: true } })
  expect(server.messages.map(({ unread }) => unread)).toEqual([true, false, true])
})

test('a message opened in the unread list stays there until another one is selected', async () => {
  const server = new TestServer(80, true)
  const { clock, mail, ids } = await openMailbox(server, 'unread')
  mail().select('m2')
  await clock.advance(1)
  expect(server.requests.filter((request) => request === 'flag')).toHaveLength(1)
  // The total already excludes m2, although its row is kept: 80 unread messages minus one gives
  // 79.
  expect(mail()).toMatchObject({ total: 79, message: { id: 'm2', unread: false } })

  server.arrive(500)
  await clock.advance(20_000)
  expect(ids().slice(0, 4)).toEqual(['m500', 'm1', 'm2', 'm3'])
  await mail().loadMore()
  // These are the 80 unread messages, including the new m500, plus the kept row of m2. A set is
  // used so that a repeated row would show up as a lower count.
  expect(new Set(ids()).size).toBe(81)
  expect(mail()).toMatchObject({ selected: 'm2', total: 80, message: { id: 'm2' } })

  await mail().setFlag('$flagged', true)
  expect(mail()).toMatchObject({ selected: 'm2', total: 80, message: { id: 'm2', star: true } })
  mail().navigate(1)
  expect(mail().selected).toBe('m3')
  expect(ids()).not.toContain('m2')
  // One request marked m2 as read and the other starred it. The clock has not moved since m3 was
  // selected, so marking m3 is not due yet.
  expect(server.requests.filter((request) => request === 'flag')).toHaveLength(2)
})

test('a message from another folder stays open when it is marked as read or starred', async () => {
  const server = new TestServer(3, true)
  // In the archive, m2 has no row in the opened list, so flag changes must reach the open message
  // without one.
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

test('the list is updated as soon as one of its messages turns out to be gone', async () => {
  const server = new TestServer(3)
  const { mail, ids } = await openMailbox(server)
  server.remove('m2')
  // The clock is not advanced here. Failing to load a message that is gone makes loadMessage check
  // the mail at once.
  mail().select('m2')
  await flushPromises()
  expect(ids()).toEqual(['m1', 'm3'])
})

test('an open message shows its current folder when another device moves it several times', async () => {
  const server = new TestServer(3)
  const { clock, mail } = await openMailbox(server)
  mail().select('m2')
  await clock.advance(1)
  for (const folder of ['archive', 'trash', 'inbox']) {
    server.change((messages) =>
      messages.map((one) => (one.id === 'm2' ? { ...one, mailboxIds: { [folder]: true } } : one)),
    )
    // After the first move the row is gone and followRow asks the server for the message. The
    // second move repeats this because the list's state changed, and the third brings the row back
    // to copy from.
    await clock.advance(20_000)
    expect(mail().message?.mailboxIds).toEqual({ [folder]: true })
  }
})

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

test('after signing in again, the same message is open', async () => {
  const server = new TestServer(5)
  const { workspace, mail } = await openMailbox(server)
  mail().select('m4')
  await flushPromises()
  // A new source makes loadSelected clear and reload the message, while the selection itself has
  // to survive.
  workspace.account.connect(server.source())
  await flushPromises()
  expect(mail()).toMatchObject({ folder: 'inbox', selected: 'm4', mailOpen: true, message: { id: 'm4' } })
})
