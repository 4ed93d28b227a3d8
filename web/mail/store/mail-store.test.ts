import { expect, test } from 'vitest'
import type { MessageFilter } from '../../../shared/mail/mail.ts'
import type { MailMessage } from '../../api/message.ts'
import { MessageDisplayError } from '../../api/message-display-error.ts'
import { ApiError } from '../../api/request.ts'
import { TestServer } from '../../api/test-server.ts'
import { flushPromises, TestClock } from '../../lib/test-clock.ts'
import type { MailController } from './mail-controller.ts'
import { openMailStore } from './test-mail-store.ts'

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
    undo: () => notices.state.undo?.run(),
    mail: () => store.read(),
    ids: () => store.read().rows.map(({ id }) => id),
    async loadAll() {
      for (let pages = 0; store.read().hasMore && pages < 100; pages++) await store.read().loadMore()
    },
  }
}

test('every conversation appears once, whatever happens elsewhere while the list is scrolled', async () => {
  const server = new TestServer(1200)
  const { clock, mail, ids, loadAll } = await openMailbox(server)
  for (let page = 1; page < 4; page++) await mail().loadMore()
  expect(ids()).toHaveLength(200)

  server.arrive(2000, 't150')
  server.remove('m170')
  await clock.advance(10_000)
  expect(ids()[0]).toBe('m2000')
  expect(ids()).not.toContain('m150')

  server.arrive(2001)
  await clock.advance(10_000)
  await loadAll()
  expect(ids()).toEqual(server.conversations().map(({ id }) => id))
  expect(mail().total).toBe(1200)
})

test.each([
  ['new mail', (server: TestServer) => server.arrive(500)],
  ['mail deleted at the top', (server: TestServer) => server.remove('m3')],
])('a poll after %s needs no reload: the next page goes on below', async (_, happen) => {
  const server = new TestServer(300)
  const { clock, mail, ids, loadAll } = await openMailbox(server)
  await mail().loadMore()
  await flushPromises()
  const held = mail().rows[60]
  happen(server)
  await clock.advance(10_000)
  expect(mail().rows).toContain(held)
  server.requests.length = 0
  await mail().loadMore()
  expect(server.requests).toEqual(['page', 'conversations'])
  await loadAll()
  expect(ids()).toEqual(server.conversations().map(({ id }) => id))
})

test('a list that was complete stays so when mail comes, and repairs itself when some of it went', async () => {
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

test('what has just been read is not read again before something changes', async () => {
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

test('mail that came before the server could tell its state is not missed', async () => {
  const server = new TestServer(3)
  server.before.mailState = () => {
    throw new Error('Offline.')
  }
  const { clock, ids } = await openMailbox(server)
  server.arrive(9)
  server.before = {}
  await clock.advance(10_000)
  expect(ids()).toEqual(['m9', 'm1', 'm2', 'm3'])
})

test('a start without a connection shows why, and the mail as soon as there is one', async () => {
  const server = new TestServer(3)
  server.before.mailboxes = () => {
    throw new Error('Offline.')
  }
  const { clock, mail, ids } = await openMailbox(server)
  await clock.advance(20_000)
  expect(mail()).toMatchObject({ error: 'Offline.', loading: false, rows: [] })
  server.before = {}
  await clock.advance(30_000)
  expect(mail().error).toBe('')
  expect(ids()).toEqual(['m1', 'm2', 'm3'])
})

test('a folder that could not be listed is listed as soon as the mail server answers', async () => {
  const server = new TestServer(3)
  const { clock, mail, ids } = await openMailbox(server)
  server.change((messages) => messages.map((one) => ({ ...one, mailboxIds: { archive: true } })))
  const fail = () => {
    throw new Error('Offline.')
  }
  server.before = { page: fail, mailState: fail }
  mail().changeFolder('archive')
  await clock.advance(20_000)
  expect(mail()).toMatchObject({ error: 'Offline.', loading: false })
  server.before = {}
  await clock.advance(10_000)
  expect([mail().error, mail().selected, ids()]).toEqual(['', 'm1', ['m1', 'm2', 'm3']])
})

test('whoever goes from letter to letter keeps the place when others take the open one out of the list', async () => {
  const server = new TestServer(6)
  const { clock, mail, ids } = await openMailbox(server)
  mail().select('m3')
  server.change((messages) =>
    messages.map((one) => (one.id === 'm3' ? { ...one, mailboxIds: { archive: true } } : one)),
  )
  await clock.advance(20_000)
  expect(ids()).not.toContain('m3')
  mail().navigate(1)
  expect(mail().selected).toBe('m4')
  server.arrive(2000, 't4')
  await clock.advance(20_000)
  expect(ids()[0]).toBe('m2000')
  mail().navigate(-1)
  expect(mail().selected).toBe('m2')
})

test('a message that could not be read is read when the network comes back', async () => {
  const server = new TestServer(3)
  const { clock, mail } = await openMailbox(server)
  server.before.message = () => {
    throw new Error('Offline.')
  }
  mail().select('m2')
  await flushPromises()
  expect(mail().detailError).toBe('Offline.')
  server.before = {}
  await clock.triggerReturn()
  expect(mail()).toMatchObject({ detailError: '', message: { id: 'm2' } })
})

test('a message that cannot be shown can be moved away, and is read again only for who asks', async () => {
  const server = new TestServer(3)
  const { clock, mail, ids } = await openMailbox(server)
  server.before.message = () => {
    throw new ApiError(502, 'RESPONSE_TOO_LARGE', 'Too large.')
  }
  mail().select('m2')
  await flushPromises()
  server.before = {}
  await clock.triggerReturn()
  expect(mail()).toMatchObject({ detailUnshowable: true, message: undefined, selectedMessage: { id: 'm2' } })
  mail().retryDetail()
  await flushPromises()
  expect(mail()).toMatchObject({ detailUnshowable: false, message: { id: 'm2' } })

  server.before.message = () => {
    throw new MessageDisplayError()
  }
  mail().select('m3')
  await flushPromises()
  expect(mail().canRoleMove('trash')).toBe(true)
  await mail().moveToRole('trash')
  expect(ids()).not.toContain('m3')
})

test('mail that the server lists only a moment after it told of a change is not missed', async () => {
  const server = new TestServer(3)
  const { clock, ids } = await openMailbox(server)
  const before = server.messages
  server.arrive(9)
  const { messages } = server
  server.messages = before
  await clock.advance(10_000)
  server.messages = messages
  await clock.advance(10_000)
  expect(ids()).toEqual(['m9', 'm1', 'm2', 'm3'])
})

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

test('a message read in the list of unread mail stays until another is selected', async () => {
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
  expect(new Set(ids()).size).toBe(81)
  expect(mail()).toMatchObject({ selected: 'm2', total: 80, message: { id: 'm2' } })

  await mail().setFlag('$flagged', true)
  expect(mail()).toMatchObject({ selected: 'm2', total: 80, message: { id: 'm2', star: true } })
  mail().navigate(1)
  expect(mail().selected).toBe('m3')
  expect(ids()).not.toContain('m2')
  expect(server.requests.filter((request) => request === 'flag')).toHaveLength(2)
})

test('a message that is archived while it is being marked read leaves the list at once, and is both in the end', async () => {
  const server = new TestServer(3, true)
  const { clock, mail, ids } = await openMailbox(server)
  const marking = Promise.withResolvers<void>()
  server.before.flag = () => marking.promise
  mail().select('m2')
  await clock.advance(1)
  const archived = mail().moveToRole('archive')
  expect([ids(), mail().selected]).toEqual([['m1', 'm3'], null])
  marking.resolve()
  await archived
  expect(server.messages[1]).toMatchObject({ unread: false, mailboxIds: { archive: true } })
  expect([ids(), mail().total]).toEqual([['m1', 'm3'], 2])
})

test('what was found by its files stays in the list when it is starred, whatever its row knows of them', async () => {
  const { clock, mail, ids } = await openMailbox(new TestServer(2))
  mail().applySearch('', { attachments: true })
  await clock.advance(1000)
  await mail().setFlag('$flagged', true, 'm2')
  expect(ids()).toEqual(['m1', 'm2'])
})

test('an open message follows what happens to it elsewhere, and stays unread when somebody wants it so', async () => {
  const server = new TestServer(3)
  const { clock, mail } = await openMailbox(server)
  mail().select('m2')
  await clock.advance(1)
  await mail().setFlag('$seen', false)
  await clock.advance(60_000)
  expect(mail().message?.unread).toBe(true)

  await server.source().flag?.([{ id: 'm2', keyword: '$flagged', value: true, expectedValue: false }])
  await clock.advance(10_000)
  await mail().setFlag('$flagged', false, 'm2')
  expect(server.messages.map(({ star, unread }) => [star, unread])[1]).toEqual([false, true])
})

test('a message closes when its id is that of another one, as after a mail server was restored from a backup', async () => {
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

test('whoever goes from message to message finds the next one read, as it is by then', async () => {
  const server = new TestServer(6)
  const { clock, mail } = await openMailbox(server)
  const asked = () => server.requests.filter((request) => request === 'message').length
  mail().select('m1')
  await clock.advance(1000)
  expect(asked()).toBe(1)
  mail().navigate(1)
  await clock.advance(1000)
  expect([mail().message?.id, asked()]).toEqual(['m2', 3])

  await mail().setFlag('$flagged', true, 'm3')
  server.before.message = () => new Promise(() => {})
  mail().navigate(1)
  await flushPromises()
  expect(mail().message).toMatchObject({ id: 'm3', star: true })
  server.before.message = () => {
    throw new Error('Offline.')
  }
  await clock.advance(1000)
  server.before = {}
  mail().navigate(1)
  await flushPromises()
  expect(mail().message?.id).toBe('m4')
})

test('a message that is read ahead is dropped with its mailbox', async () => {
  const clock = new TestClock()
  const server = new TestServer(3).source()
  const asked: (AbortSignal | undefined)[] = []
  const message: typeof server.message = (id, signal) => {
    asked.push(signal)
    return server.message(id, signal)
  }
  const { workspace, store } = openMailStore({ ...server, message }, clock)
  await flushPromises()
  store.read().select('m1')
  store.read().navigate(1)
  await clock.advance(1000)
  store.read().deselect()
  expect(asked.map((signal) => signal?.aborted)).toEqual([true, true, false])
  workspace.account.set({ source: new TestServer(3).source() })
  expect(asked.at(-1)?.aborted).toBe(true)
})

test('an answer for a view that was left is not shown', async () => {
  const server = new TestServer(60, true)
  const { mail, ids } = await openMailbox(server)
  const slow = Promise.withResolvers<void>()
  server.before.page = () => slow.promise
  const more = mail().loadMore()
  server.before.page = () => {}
  mail().changeFolder('archive')
  await flushPromises()
  slow.resolve()
  await more
  expect([ids(), mail().loadingMore, mail().hasMore]).toEqual([[], false, false])
})

test('a change confirmed while a list is on its way is not undone by it', async () => {
  const server = new TestServer(5, true)
  const { clock, mail, ids } = await openMailbox(server)
  server.arrive(9)
  const stale = server.messages
  const slow = Promise.withResolvers<void>()
  server.before.page = () => slow.promise
  const polled = clock.advance(10_000)
  await flushPromises()
  await mail().moveToRole('archive', 'm3')
  expect(ids()).toEqual(['m1', 'm2', 'm4', 'm5'])
  server.messages = stale
  slow.resolve()
  await polled
  expect(ids()).toEqual(['m9', 'm1', 'm2', 'm4', 'm5'])
})

test('where one folder shows all mail and takes more, a message is archived there, and no folder is made', async () => {
  const server = new TestServer(2)
  server.folders = server.folders.map((box) => (box.id === 'archive' ? { ...box, id: 'all', role: 'all' } : box))
  const { mail } = await openMailbox(server)
  await mail().moveToRole('archive', 'm1')
  expect(server.messages[0]?.mailboxIds).toEqual({ all: true })
  expect(server.requests).not.toContain('manageMailbox')

  // Among the starred ones it would only lose its star.
  const starred = { ...server.folders[0]!, id: 'starred', role: 'flagged' }
  server.folders = [...server.folders, starred]
  server.messages = server.messages.map((message) => ({ ...message, mailboxIds: { starred: true } }))
  const { mail: again } = await openMailbox(server)
  again().changeFolder('starred')
  await flushPromises()
  expect(again().canRoleMove('archive', server.messages[0])).toBe(false)
})

test('typing asks once, for what was typed in the end', async () => {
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

test('undo puts archived messages back in their places', async () => {
  const server = new TestServer(6)
  const { mail, ids, notices, undo } = await openMailbox(server)
  for (const id of ['m2', 'm3', 'm5']) mail().toggleChecked(id)
  server.before.membership = () => {
    server.before.membership = () => {}
    throw new Error('Folders or labels changed in another session. Refresh before trying again.')
  }
  const archived = mail().bulkAction('archive')
  mail().clearChecked()
  await archived
  expect(ids()).toEqual(['m1', 'm2', 'm4', 'm6'])
  expect(mail().checked).toEqual(['m2'])
  expect(notices.state.undo?.text).toBe('2 of 3 messages processed.')
  expect(notices.state.failure).toMatch(/^1 message could not be confirmed\. Folders or labels changed/)
  await undo()
  expect(ids()).toEqual(['m1', 'm2', 'm3', 'm4', 'm5', 'm6'])
  expect(mail().total).toBe(6)
  expect(notices.state).toMatchObject({ notice: 'Undone.', undo: null })
})

test('a message that somebody else has moved first leaves the list with the word of it', async () => {
  const server = new TestServer(3)
  const { mail, ids, notices } = await openMailbox(server)
  server.before.membership = () => {
    server.change((messages) =>
      messages.map((one) => (one.id === 'm2' ? { ...one, mailboxIds: { trash: true } } : one)),
    )
    throw new Error('Folders or labels changed in another session. Refresh before trying again.')
  }
  await mail().moveToRole('archive', 'm2')
  await flushPromises()
  expect(notices.state.failure).toMatch(/^Folders or labels changed/)
  expect(ids()).toEqual(['m1', 'm3'])
})

test('the first message that is archived makes the archive, and shift ticks the rows between', async () => {
  const server = new TestServer(6)
  server.folders = server.folders.filter(({ role }) => role !== 'archive')
  const { mail, ids, notices } = await openMailbox(server)
  mail().toggleChecked('m4')
  mail().toggleChecked('m2', true)
  expect(mail().checkedRows.map(({ id }) => id)).toEqual(['m2', 'm3', 'm4'])
  expect(mail().canBulk('archive')).toBe(true)
  await mail().bulkAction('archive')
  expect(notices.state.failure).toBeFalsy()
  expect(ids()).toEqual(['m1', 'm5', 'm6'])
  expect(mail().mailboxes.map(({ role }) => role)).toContain('archive')
})

test('undo brings back the last loaded row, and closes the message in the folder that it leaves', async () => {
  const server = new TestServer(60)
  const { mail, ids, loadAll, undo } = await openMailbox(server)
  await mail().moveToRole('archive', 'm50')
  await undo()
  expect([ids().at(-1), mail().total]).toEqual(['m50', 60])
  await loadAll()
  expect(ids()).toEqual(server.conversations().map(({ id }) => id))

  await mail().moveToRole('archive', 'm50')
  mail().changeFolder('archive')
  await flushPromises()
  await undo()
  expect(mail()).toMatchObject({ rows: [], selected: null, total: 0 })
})

test('messages are moved out of the folder that was shown when that began', async () => {
  const server = new TestServer(3)
  server.change((messages) => messages.map((one) => ({ ...one, mailboxIds: { inbox: true, archive: true } })))
  const { mail } = await openMailbox(server)
  mail().selectLoaded()
  const moved = mail().bulkOrganize('move', 'trash')
  mail().changeFolder('archive')
  await moved
  expect(server.conversations('archive')).toHaveLength(3)
  expect(server.conversations('inbox')).toEqual([])
})

test('undo goes by the dates of the rows when others left meanwhile', async () => {
  const server = new TestServer(6)
  const { clock, mail, ids, undo } = await openMailbox(server)
  for (const id of ['m1', 'm2', 'm3', 'm4', 'm5']) mail().toggleChecked(id)
  server.before.membership = () => {
    if (server.requests.filter((request) => request === 'membership').length === 3)
      throw new Error('Folders or labels changed in another session. Refresh before trying again.')
  }
  await mail().bulkAction('archive')
  server.remove('m3')
  await clock.advance(10_000)
  expect(ids()).toEqual(['m6'])
  await undo()
  expect(ids()).toEqual(['m1', 'm2', 'm4', 'm5', 'm6'])
})

test('many changes wait for a server that takes no more requests, whatever is looked at meanwhile', async () => {
  const server = new TestServer(100)
  const { clock, mail, ids, notices, undo } = await openMailbox(server)
  let requests = 0
  server.before.membership = () => {
    if (++requests % 20 === 0) throw new ApiError(429, 'RATE_LIMITED', 'Too many requests.')
  }
  mail().selectLoaded()
  const slow = Promise.withResolvers<void>()
  const archived = mail().bulkAction('archive')
  await flushPromises()
  server.before.page = () => slow.promise
  mail().changeFolder('archive')
  await clock.advance(15_000)
  slow.resolve()
  await archived
  await flushPromises()
  expect(notices.state).toMatchObject({ failure: '', undo: { text: '50 of 50 messages processed.' } })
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

test('many changes stop when the sign-in has ended, and none is shown as done', async () => {
  const server = new TestServer(100)
  const { mail, ids, notices } = await openMailbox(server)
  await mail().loadMore()
  let requests = 0
  server.before.membership = () => {
    if (++requests > 50) throw new ApiError(401, 'SIGNED_OUT', 'Sign in again.')
  }
  mail().selectLoaded()
  await mail().bulkAction('archive')
  expect([requests, mail().checked.length, ids().length]).toEqual([51, 50, 50])
  expect(notices.state.failure).toMatch(/^50 messages could not be confirmed\. Sign in again\./)
  expect(notices.state.undo?.text).toBe('50 of 100 messages processed.')
})

test('a tag counts as applied when the server says so, not when a row that may be old shows it', async () => {
  const server = new TestServer(2)
  const { mail } = await openMailbox(server)
  await mail().setTag('work', true, 'm1')
  server.before.tag = () => {
    throw new ApiError(409, 'MESSAGE_CHANGED', 'The message changed in another session.')
  }
  expect(await mail().bulkTag('work', true, ['m1'])).toEqual({ completed: 0, failed: ['m1'] })
})

test('a conversation is archived whole, and comes back whole', async () => {
  const server = new TestServer(4)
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

test.each([
  ['archived', (mail: MailController) => mail.moveToRole('archive', 'm9')],
  ['archived with others', (mail: MailController) => mail.bulkAction('archive')],
  ['moved with others', (mail: MailController) => mail.bulkOrganize('move', 'archive')],
  ['marked read', (mail: MailController) => mail.setFlag('$seen', true, 'm9')],
])('a row is %s as a whole also before its conversation is known', async (what, change) => {
  const server = new TestServer(4, true)
  server.arrive(9, 't3')
  const known = Promise.withResolvers<void>()
  server.before.conversations = () => known.promise
  const { mail, ids, workspace } = await openMailbox(server)
  const changed = () =>
    server.messages.filter((one) => (what === 'marked read' ? !one.unread : one.mailboxIds.archive)).map(({ id }) => id)
  expect(ids()).toEqual(['m9', 'm1', 'm2', 'm4'])

  mail().toggleChecked('m9')
  const done = change(mail())
  await flushPromises()
  expect(changed()).toEqual([])
  expect(mail().rows.find(({ id }) => id === 'm9')?.unread ?? false).toBe(false)
  // Nobody has to stay for it.
  mail().changeFolder('trash')
  await flushPromises()
  known.resolve()
  await done
  expect(changed()).toEqual(['m9', 'm3'])
  expect(server.requests.filter((request) => request === 'conversations')).toHaveLength(1)
  expect(workspace.notices.state.failure).toBe('')
})

test('a checked conversation that looks unread is offered to be marked read', async () => {
  const server = new TestServer(4, true)
  server.arrive(9, 't3')
  const { mail } = await openMailbox(server)
  await mail().setFlag('$seen', true, 'm1')
  server.change((messages) => messages.map((one) => (one.id === 'm9' ? { ...one, unread: false } : one)))
  mail().retry()
  await flushPromises()
  const offered = ['m9', 'm1'].map((id) => {
    mail().clearChecked()
    mail().toggleChecked(id)
    return mail().bulkReadKind
  })
  expect(offered).toEqual(['read', 'unread'])
})

test('where a conversation cannot be read, nothing of it is moved, and it is asked for again', async () => {
  const server = new TestServer(4)
  server.arrive(9, 't3')
  server.before.conversations = () => {
    throw new ApiError(502, 'METHOD_FAILED', 'The mail server could not complete this read operation.')
  }
  const { clock, mail, ids, notices } = await openMailbox(server)
  await mail().moveToRole('archive', 'm9')
  expect(notices.state.failure).toBe('The mail server could not complete this read operation.')
  expect(ids()).toEqual(['m9', 'm1', 'm2', 'm4'])
  expect(server.conversations('archive')).toEqual([])
  server.before = {}
  await clock.advance(3000)
  expect(mail().rows[0]).toMatchObject({ threadSize: 2, threadMembers: [{ id: 'm3' }] })
  await mail().moveToRole('archive', 'm9')
  expect(server.conversations('archive')).toMatchObject([{ id: 'm9', threadSize: 2 }])
})

/** A mailbox whose rows are there before it is known that m3 belongs to m9. */
async function openEarly(server = new TestServer(4, true)) {
  server.arrive(9, 't3')
  const known = Promise.withResolvers<void>()
  server.before.conversations = () => known.promise
  const opened = await openMailbox(server)
  const idsOf = (isOne: (message: MailMessage) => unknown) => server.messages.filter(isOne).map(({ id }) => id)
  return {
    ...opened,
    server,
    known,
    archived: () => idsOf(({ mailboxIds }) => mailboxIds.archive),
    read: () => idsOf(({ unread }) => !unread),
  }
}

test('a conversation that was not known yet comes back whole to the folder that it left', async () => {
  const server = new TestServer(4)
  server.folders = server.folders.filter(({ role }) => role !== 'archive')
  const { mail, ids, known, archived, undo } = await openEarly(server)
  const done = mail().moveToRole('archive', 'm9')
  mail().changeFolder('trash')
  await flushPromises()
  known.resolve()
  await done
  expect(archived()).toEqual(['m9', 'm3'])
  mail().changeFolder('inbox')
  await flushPromises()
  await undo()
  expect(archived()).toEqual([])
  expect(ids()).toEqual(['m9', 'm1', 'm2', 'm4'])
  expect(mail().rows[0]?.threadMembers).toMatchObject([{ id: 'm3' }])
})

test('what came into a conversation before it was known is not archived unseen', async () => {
  const { server, mail, known, archived } = await openEarly()
  const done = mail().moveToRole('archive', 'm9')
  server.arrive(10, 't3')
  known.resolve()
  await done
  expect(archived()).toEqual(['m9', 'm3'])
})

test('a conversation that became one with another before it was known is moved as what it is now', async () => {
  const { server, mail, ids, notices, known, archived } = await openEarly()
  const done = mail().moveToRole('archive', 'm9')
  server.change((messages) => messages.map((one) => (one.threadId === 't3' ? { ...one, threadId: 't1' } : one)))
  known.resolve()
  await done
  expect(archived()).toEqual([])
  expect(notices.state.failure).toBe('This conversation could not load. Try again.')
  await flushPromises()
  expect(ids()).toEqual(['m9', 'm2', 'm4'])
  await mail().moveToRole('archive', 'm9')
  expect(archived()).toEqual(['m9', 'm1', 'm3'])
})

test('a message set unread stays so when its conversation was to be marked read before', async () => {
  const { mail, known, read } = await openEarly()
  const changes = [mail().setFlag('$seen', true, 'm9'), mail().setFlag('$seen', false, 'm9')]
  expect(mail().rows[0]?.unread).toBe(true)
  known.resolve()
  await Promise.all(changes)
  expect(read()).toEqual(['m3'])
  expect(mail().rows[0]?.unread).toBe(true)
})

test('a message that was opened is marked read also when its conversation is known only after it was left', async () => {
  const { clock, mail, known, read } = await openEarly()
  mail().select('m9')
  await flushPromises()
  await clock.advance(0)
  expect(mail().rows[0]?.unread).toBe(false)
  mail().changeFolder('trash')
  await flushPromises()
  known.resolve()
  await flushPromises()
  expect(read()).toEqual(['m9', 'm3'])
})

test('a conversation that is thrown away leaves its half-written answer, which goes when it is chosen', async () => {
  const server = new TestServer(2)
  server.arrive(7, 't1')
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
  await notices.state.undo?.run()
  expect(trashed()).toEqual(['m7'])
})

test('ten stars pressed in a row are shown at once and all set; a refused one is put back and told', async () => {
  const server = new TestServer(12)
  const { mail, ids, notices } = await openMailbox(server)
  const slow = Promise.withResolvers<void>()
  server.before.flag = () => slow.promise
  const starred = ids().slice(0, 10)
  const stars = () =>
    mail()
      .rows.filter(({ star }) => star)
      .map(({ id }) => id)
  const pressed = starred.map((id) => mail().setFlag('$flagged', true, id))
  const archived = mail().moveToRole('archive', 'm2')
  expect([stars(), notices.state.undo]).toEqual([starred.filter((id) => id !== 'm2'), null])
  server.change((messages) => messages.filter(({ id }) => id !== 'm5'))
  slow.resolve()
  await Promise.all([...pressed, archived])
  expect(stars()).toEqual(starred.filter((id) => !['m2', 'm5'].includes(id)))
  expect(notices.state.failure).toBe('This message is no longer available.')
  expect(server.messages[1]).toMatchObject({ id: 'm2', star: true, mailboxIds: { archive: true } })
})

test('a new sign-in goes on where the old one was', async () => {
  const server = new TestServer(5)
  const { workspace, mail } = await openMailbox(server)
  mail().select('m4')
  await flushPromises()
  workspace.account.connect(server.source())
  await flushPromises()
  expect(mail()).toMatchObject({ folder: 'inbox', selected: 'm4', mailOpen: true, message: { id: 'm4' } })
})
