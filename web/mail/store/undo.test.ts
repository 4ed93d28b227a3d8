/*
 * Checks that undoing a move lists each message once, at its proper place and with the right
 * total. Most tests replace a method or hook of the test server to imitate a failed or repeated
 * request, a lost response, or a provider that gives moved messages a new id. They advance the
 * clock where the list has to refresh by itself, and compare the rows before and after the undo.
 */
import { expect, test } from 'vitest'
import { TestServer } from '../../api/test-server.ts'
import { flushPromises } from '../../lib/test-clock.ts'
import { openMailbox } from './test-mail-store.ts'

test('undo returns a message to the unread list that was read before it was deleted', async () => {
  const { clock, mail, ids, undo } = await openMailbox(new TestServer(3, true), 'unread')
  mail().select('m2')
  // Gives the store time to mark the open message as read, which alone would exclude it from the
  // unread list.
  await clock.advance(1)
  await mail().moveToRole('trash')
  expect(ids()).toEqual(['m1', 'm3'])
  await undo()
  expect(ids()).toEqual(['m1', 'm2', 'm3'])
  // A read message stays in this list only while it is open, so m2 leaves as soon as m3 is
  // selected.
  mail().select('m3')
  expect(ids()).toEqual(['m1', 'm3'])
})

test('undo restores archived messages in their original order', async () => {
  const server = new TestServer(6)
  const { mail, ids, notices, undo } = await openMailbox(server)
  for (const id of ['m2', 'm3', 'm5']) mail().toggleChecked(id)
  server.beforeResponse.membership = () => {
    // The hook disarms itself before it throws. So only the first request fails, the one for m2,
    // and m3 and m5 are archived.
    server.beforeResponse.membership = () => {}
    throw new Error('Folders or labels changed in another session. Refresh before trying again.')
  }
  const archived = mail().bulkAction('archive')
  // The selection is cleared while the requests are still running. m2 is checked again afterwards,
  // because its change failed.
  mail().clearChecked()
  await archived
  expect(ids()).toEqual(['m1', 'm2', 'm4', 'm6'])
  expect(mail().checked).toEqual(['m2'])
  expect(notices.state.undo?.text).toBe('2 of 3 messages processed.')
  expect(notices.state.error).toMatch(/^1 message could not be confirmed\. Folders or labels changed/)
  await undo()
  expect(ids()).toEqual(['m1', 'm2', 'm3', 'm4', 'm5', 'm6'])
  expect(mail().total).toBe(6)
  expect(notices.state).toMatchObject({ notice: 'Undone.', undo: null })
})

test('undo also restores a message whose request was repeated by the browser', async () => {
  const server = new TestServer(2)
  const source = server.source()
  const { membership } = source
  // The change is sent twice, and the outcome of the second request is the one returned. By then
  // the message has already moved, so it is reported as unchanged, and undo must not conclude that
  // there is nothing to restore.
  source.membership = async (actions) => {
    await membership!(actions)
    return (await membership!(actions)).map((outcome) => ({ ...outcome, unchanged: true }))
  }
  // The mailbox has to use this very object, so that its `membership` can be exchanged later.
  server.source = () => source
  const { mail, ids, undo } = await openMailbox(server)
  await mail().moveToRole('archive', 'm1')
  source.membership = membership
  await undo()
  expect([ids(), server.messages[0]?.mailboxIds]).toEqual([['m1', 'm2'], { inbox: true }])
})

test('undo does not list a search result twice that has a new id since it was moved', async () => {
  const server = new TestServer(2)
  // Returns messages from all folders, as a search does, so m1 remains a result after it was
  // archived.
  server.conversations = () => server.messages
  const { clock, mail, ids, undo } = await openMailbox(server)
  mail().setQuery('letter')
  await clock.advance(1000)
  await mail().moveToRole('archive', 'm1')
  server.conversations = () => server.messages.map((one) => ({ ...one, id: one.id.replace('m1', 'moved') }))
  // Lets the list refresh, after which the row of m1 has the id "moved".
  await clock.advance(10_000)
  expect(ids()).toEqual(['moved', 'm2'])
  await undo()
  // Undo still knows the message as m1, but must not add a second row for it.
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
  // All 100 messages are loaded, so that m90 has a row too and the whole order can be compared.
  await loadAll()
  // The order must be the original one, with only the id exchanged where the message gets a new
  // one.
  const idsAfterUndo = ids().map((one) => (one === id ? newId : one))
  await mail().moveToRole('archive', id)

  // The first undo does reach the server, but its response is lost. From then on, requests report
  // the same outcomes as unchanged, and the list shows the message under its new id.
  source.membership = async (actions) => {
    const outcomes = await membership!(actions)
    source.membership = async () => outcomes.map((outcome) => ({ ...outcome, unchanged: true }))
    const { conversations } = server
    server.conversations = (...args) =>
      conversations.apply(server, args).map((one) => (one.id === id ? { ...one, id: newId } : one))
    throw new Error('The connection was lost.')
  }
  await undo()
  expect(notices.state.error).toContain('0 of 1 changes undone.')
  // The list refreshes between the two attempts, so the message may already be back when undo is
  // repeated. It must not be inserted or counted again.
  await clock.advance(10_000)
  await undo()
  await clock.advance(10_000)
  expect([ids(), mail().total]).toEqual([idsAfterUndo, 100])
})

test('undo restores the last loaded row, and closes the message if its current folder is open', async () => {
  const server = new TestServer(60)
  const { mail, ids, loadAll, undo } = await openMailbox(server)
  // With 60 messages, m50 is the last row of the first page. Its place borders on rows that aren't
  // loaded yet, so there is no later row to insert it before.
  await mail().moveToRole('archive', 'm50')
  await undo()
  expect([ids().at(-1), mail().total]).toEqual(['m50', 60])
  await loadAll()
  // Loading the rest must neither repeat m50 nor skip a row after it.
  expect(ids()).toEqual(server.conversations().map(({ id }) => id))

  await mail().moveToRole('archive', 'm50')
  mail().changeFolder('archive')
  await flushPromises()
  // Undo takes the message out of the archive, which is the open folder now, so its row and the
  // selection disappear.
  await undo()
  expect(mail()).toMatchObject({ rows: [], selected: null, total: 0 })
})

test('undo removes a message from its current folder also if it has a new id there, as at IMAP providers', async () => {
  const server = new TestServer(2)
  const { conversations } = server
  // The message has another id as long as it is in the archive, and gets its old one back in the
  // inbox.
  server.conversations = (...args) =>
    conversations.apply(server, args).map((one) => (one.mailboxIds.archive ? { ...one, id: 'moved' } : one))
  const { clock, mail, ids, undo } = await openMailbox(server)
  await mail().moveToRole('archive', 'm1')
  mail().changeFolder('archive')
  await clock.advance(0)
  expect(ids()).toEqual(['moved'])
  // Undo was recorded for m1, while the open folder lists the same message as "moved".
  await undo()
  await clock.advance(100)
  expect(ids()).toEqual([])
})

test('undo sorts rows by date if others have disappeared in the meantime', async () => {
  const server = new TestServer(6)
  const { clock, mail, ids, undo } = await openMailbox(server)
  for (const id of ['m1', 'm2', 'm3', 'm4', 'm5']) mail().toggleChecked(id)
  server.beforeResponse.membership = () => {
    // The third request fails, so m3 stays in the inbox while the other four are archived.
    if (server.requests.filter((request) => request === 'membership').length === 3)
      throw new Error('Folders or labels changed in another session. Refresh before trying again.')
  }
  await mail().bulkAction('archive')
  // With m3 gone as well, only m6 is left after the refresh. The former row numbers no longer fit,
  // so the dates have to decide the order.
  server.remove('m3')
  await clock.advance(10_000)
  expect(ids()).toEqual(['m6'])
  await undo()
  expect(ids()).toEqual(['m1', 'm2', 'm4', 'm5', 'm6'])
})
