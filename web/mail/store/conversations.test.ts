/*
 * Checks that a command on a conversation row reaches the other messages of its thread, even if
 * these are still loading when it starts. Most tests put m9 into thread t3 beside m3, so the list
 * shows the rows m9, m1, m2 and m4. To act while loading, a test holds back the conversations
 * response, starts the command without awaiting it, changes something, and only then resolves the
 * response and awaits the command. Awaiting it earlier would never finish. Results are read from
 * the server's messages as well as from the controller.
 */
import { expect, test } from 'vitest'
import { ApiError } from '../../api/request.ts'
import { TestServer } from '../../api/test-server.ts'
import { flushPromises } from '../../lib/test-clock.ts'
import type { MailController } from './mail-controller.ts'
import { openMailbox, openWhileLoading } from './test-mail-store.ts'

test('archives and restores all messages of a conversation', async () => {
  const server = new TestServer(4)
  // m9 shares its thread with m3, so one row stands for both. Archiving it therefore leaves three
  // rows, while the undo notice counts two messages.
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

test('undo returns an older message to its conversation, not to a row of its own', async () => {
  const server = new TestServer(4)
  server.arrive(9, 't3')
  const { mail, undo } = await openMailbox(server)
  const before = mail().rows
  // m3 has no row, as it is only a member of m9's conversation. If undo added it to the list as a
  // fifth row, the comparison with the earlier rows would fail.
  mail().select('m3')
  await flushPromises()
  await mail().moveToRole('trash', 'm3')
  await undo()
  expect(mail().rows).toMatchObject(before)
})

test.each([
  ['archived', (mail: MailController) => mail.moveToRole('archive', 'm9')],
  ['archived with others', (mail: MailController) => mail.bulkAction('archive')],
  ['moved with others', (mail: MailController) => mail.bulkOrganize('move', 'archive')],
  ['marked read', (mail: MailController) => mail.setFlag('$seen', true, 'm9')],
])('a conversation is %s completely, even if its other messages were not loaded yet', async (action, change) => {
  // The messages have to start unread, or the "marked read" case would already find changed ids
  // before the response arrives.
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

  // The two bulk cases pass no id and work on the checked rows. The other two name m9 themselves.
  mail().toggleChecked('m9')
  const done = change(mail())
  await flushPromises()
  // The server has no change yet, because the work waits for m3, but the user already sees one. In
  // the move cases the row is gone, which the fallback to false covers. In the "marked read" case
  // it stays and no longer looks unread.
  expect(changed()).toEqual([])
  expect(mail().rows.find(({ id }) => id === 'm9')?.unread ?? false).toBe(false)
  // It continues after the user has opened another folder.
  mail().changeFolder('trash')
  // Lets the effect of loadConversations clean up for the old folder. The waiting command has set
  // `needed` on the load, so the request is not aborted and m3 can still arrive.
  await flushPromises()
  loaded.resolve()
  await done
  expect(changed()).toEqual(['m9', 'm3'])
  // The command joins the request that the list had already started. A second one here would mean
  // that restOf did not find it.
  expect(server.requests.filter((request) => request === 'conversations')).toHaveLength(1)
  expect(workspace.notices.state.error).toBe('')
})

test('a checked conversation that looks unread is offered to be marked read', async () => {
  const server = new TestServer(4, true)
  server.arrive(9, 't3')
  const { mail } = await openMailbox(server)
  await mail().setFlag('$seen', true, 'm1')
  // Only m9 becomes read on the server, and m3 in the same thread stays unread. The conversation
  // must thus still offer "read", while m1, which is read and alone, offers "unread".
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

test('a conversation that fails to load is not moved, and is loaded again', async () => {
  const server = new TestServer(4)
  server.arrive(9, 't3')
  server.beforeResponse.conversations = () => {
    throw new ApiError(502, 'METHOD_FAILED', 'The mail server could not complete this read operation.')
  }
  const { clock, mail, ids, notices } = await openMailbox(server)
  // The load started by the list has failed too, so the move makes its own attempt and fails with
  // the server's message. The row, hidden while waiting, must come back.
  await mail().moveToRole('archive', 'm9')
  expect(notices.state.error).toBe('The mail server could not complete this read operation.')
  expect(ids()).toEqual(['m9', 'm1', 'm2', 'm4'])
  expect(server.conversations('archive')).toEqual([])
  server.beforeResponse = {}
  // The retry in the background waits on the test clock. Advancing it completes the row without
  // another command.
  await clock.advance(3000)
  expect(mail().rows[0]).toMatchObject({ threadSize: 2, threadMembers: [{ id: 'm3' }] })
  await mail().moveToRole('archive', 'm9')
  expect(server.conversations('archive')).toMatchObject([{ id: 'm9', threadSize: 2 }])
})

test('a conversation is exported completely, even if its other messages were not loaded yet', async () => {
  const { mail, loaded } = await openWhileLoading()
  mail().toggleChecked('m9')
  // Called while m3 is missing, so the promise has to wait for the response before it can name
  // both messages.
  const early = mail().exportGroups[0]?.prepare()
  loaded.resolve()
  expect(await early).toMatchObject({ name: 'm9,m3.zip' })
  expect(mail().exportGroups[0]?.count).toBe(2)
})

test('undo restores a complete conversation to its folder, even if it was archived before it was loaded', async () => {
  const server = new TestServer(4)
  server.folders = server.folders.filter(({ role }) => role !== 'archive')
  const { mail, ids, loaded, archived, undo } = await openWhileLoading(server)
  const done = mail().moveToRole('archive', 'm9')
  // In another folder, loadRest no longer updates the list. The members reach the move, and the
  // earlier rows kept for undo, only through the function it returns.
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
  // m10 joins the thread after the command but before the response. It is newer than the row m9,
  // so cameLater keeps it out of the members, and only m9 and m3 move.
  server.arrive(10, 't3')
  loaded.resolve()
  await done
  expect(archived()).toEqual(['m9', 'm3'])
})

test('a conversation that was merged with another one in the meantime is not moved until it is shown as such', async () => {
  const { server, mail, ids, notices, loaded, archived } = await openWhileLoading()
  const done = mail().moveToRole('archive', 'm9')
  // Moves m9 and m3 into the thread of m1. The reply for the old conversation then has no
  // threadSize, which makes the waiting move fail and the list refresh. The next move acts on the
  // row as now shown, with three messages.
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

test('deleting a conversation keeps its draft reply, unless the draft itself is selected', async () => {
  const server = new TestServer(2)
  server.arrive(7, 't1')
  server.messages = server.messages.map((one) =>
    one.id === 'm1' ? { ...one, isDraft: true, keywords: { $draft: true } } : one,
  )
  const { mail, notices } = await openMailbox(server)
  const trashed = () => server.messages.filter(({ mailboxIds }) => mailboxIds.trash).map(({ id }) => id)
  await mail().moveToRole('trash', 'm7')
  expect([trashed(), notices.state.undo?.text]).toEqual([['m7'], 'Moved to Trash.'])
  // Reloads the list after m7 has left it, so that the draft m1 can be named itself. The last undo
  // reverts only that second move, and m7 stays in the trash.
  mail().retry()
  await flushPromises()
  await mail().moveToRole('trash', 'm1')
  expect(trashed()).toEqual(['m7', 'm1'])
  await notices.state.undo?.run()
  expect(trashed()).toEqual(['m7'])
})
