/*
 * Runs bulk changes of the mail store against a test server, then compares the notices, the
 * visible rows and the folders on the server. The `beforeResponse` hooks are set after the mailbox
 * has loaded, so that they do not disturb the first load. Where timing matters, a change is
 * started without waiting for it, so that another folder can be opened in between.
 */
import { expect, test } from 'vitest'
import { ApiError } from '../../api/request.ts'
import { TestServer } from '../../api/test-server.ts'
import { flushPromises } from '../../lib/test-clock.ts'
import { openMailbox } from './test-mail-store.ts'

test('checked messages that are already in the folder count as moved', async () => {
  const server = new TestServer(2)
  server.messages = server.messages.map((one) => (one.id === 'm2' ? { ...one, mailboxIds: { trash: true } } : one))
  // As in search results.
  server.conversations = () => server.messages
  const { mail, notices } = await openMailbox(server)
  mail().selectLoaded()
  await mail().bulkAction('trash')
  // A message that needs no request ends without an error, and every outcome without an error
  // counts as processed.
  expect(notices.state).toMatchObject({ error: '', undo: { text: '2 of 2 messages processed.' } })
})

test('on phones, the buttons of an open message do not change checked messages, which it covers', async () => {
  const { workspace, mail } = await openMailbox(new TestServer(5))
  workspace.environment.isNarrow = () => true
  mail().toggleChecked('m4')
  mail().select('m2')
  // The check on m4 is only hidden here. It has to stay in the state, or closing the reader could
  // not bring it back.
  expect(mail().checkedRows).toEqual([])
  mail().closeReader()
  expect(mail().checkedRows).toMatchObject([{ id: 'm4' }])
})

test('messages are moved out of the folder that was open at the start', async () => {
  const server = new TestServer(3)
  server.change((messages) => messages.map((one) => ({ ...one, mailboxIds: { inbox: true, archive: true } })))
  const { mail } = await openMailbox(server)
  mail().selectLoaded()
  // Not awaited, so that the folder changes while the move is still under way. With the archive as
  // its source, the messages would stay in the inbox.
  const move = mail().bulkOrganize('move', 'trash')
  mail().changeFolder('archive')
  await move
  expect(server.conversations('archive')).toHaveLength(3)
  expect(server.conversations('inbox')).toEqual([])
})

test('changing many messages waits for rate limits and continues while another folder is open', async () => {
  const server = new TestServer(100)
  const { clock, mail, ids, notices, undo } = await openMailbox(server)
  let requests = 0
  server.beforeResponse.membership = () => {
    if (++requests % 20 === 0) throw new ApiError(429, 'RATE_LIMITED', 'Too many requests.')
  }
  mail().selectLoaded()
  const slow = Promise.withResolvers<void>()
  const archived = mail().bulkAction('archive')
  await flushPromises()
  // Holds back the rows of the archive, so that the changes are confirmed while that list is still
  // loading.
  server.beforeResponse.page = () => slow.promise
  mail().changeFolder('archive')
  // The retries wait 5 and then 10 seconds, so this is enough for two rounds of rate limits.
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
  // Undoing must also restore the old positions, not just the folder.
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
  // With the second page, 100 messages are checked, which takes two batches of 50.
  await mail().loadMore()
  let requests = 0
  server.beforeResponse.membership = () => {
    if (++requests > 50) throw new ApiError(401, 'SIGNED_OUT', 'Sign in again.')
  }
  mail().selectLoaded()
  await mail().bulkAction('archive')
  // The first batch takes 50 calls. Call 51 fails the second batch, so its 50 messages stay
  // checked and return to the list.
  expect([requests, mail().checked.length, ids().length]).toEqual([51, 50, 50])
  expect(notices.state.error).toMatch(/^50 messages could not be confirmed\. Sign in again\./)
  expect(notices.state.undo?.text).toBe('50 of 100 messages processed.')
})

test('a tag only counts as applied if the server confirms it, not because an outdated row shows it', async () => {
  const server = new TestServer(2)
  const { mail } = await openMailbox(server)
  // The row shows the tag from here on, so looking at the row alone would count m1 as completed.
  await mail().setTag('work', true, 'm1')
  server.beforeResponse.tag = () => {
    throw new ApiError(409, 'MESSAGE_CHANGED', 'The message changed in another session.')
  }
  expect(await mail().bulkTag('work', true, ['m1'])).toEqual({ completed: 0, failed: ['m1'] })
})
