/*
 * Checks which messages of a conversation end up read on the server after the user opens, leaves,
 * answers or re-marks one. Selecting a message triggers the effect in markOpenedRead, whose
 * delayed change runs when the test advances the clock, so promises are flushed before that to
 * load the message and afterwards to let the change finish. Tests built on openWhileLoading decide
 * with `loaded` when loading may continue, which leaves room for user actions in between.
 */
import { expect, test } from 'vitest'
import { TestServer } from '../../api/test-server.ts'
import { flushPromises } from '../../lib/test-clock.ts'
import { threadHasUnread } from '../threads.ts'
import { openMailbox, openWhileLoading } from './test-mail-store.ts'

test('a conversation opened in the unread list looks read', async () => {
  const server = new TestServer(4, true)
  server.arrive(9, 't3')
  const { clock, mail } = await openMailbox(server, 'unread')
  mail().select('m9')
  await flushPromises()
  await clock.advance(1)
  await flushPromises()
  // m3 is marked along with m9 because createShownCheck also accepts messages that the open one
  // refers to.
  expect(server.messages.filter(({ unread }) => !unread).map(({ id }) => id)).toEqual(['m9', 'm3'])
  expect(
    mail()
      .rows.filter(threadHasUnread)
      .map(({ id }) => id),
  ).toEqual(['m1', 'm2', 'm4'])
})

test('an open message shows changes made elsewhere, and stays unread if the user marks it so', async () => {
  const server = new TestServer(3)
  const { clock, mail } = await openMailbox(server)
  mail().select('m2')
  await clock.advance(1)
  // The effect has noted m2 in `read` by now. When the same message turns unread, its id goes into
  // `marked`, so no timer starts during the following minute.
  await mail().setFlag('$seen', false)
  await clock.advance(60_000)
  expect(mail().message?.unread).toBe(true)

  await server.source().flag?.([{ id: 'm2', keyword: '$flagged', value: true, expectedValue: false }])
  await clock.advance(10_000)
  await mail().setFlag('$flagged', false, 'm2')
  expect(server.messages.map(({ star, unread }) => [star, unread])[1]).toEqual([false, true])
})

test('a message marked as unread stays unread, even if its conversation is still being marked as read', async () => {
  const { mail, loaded, read } = await openWhileLoading()
  // Neither call is awaited, so the second overlaps the first. It wins for m9, while m3 is still
  // read through the first.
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
  // Leaving the folder can cancel a timer that is still waiting, but this one has already fired,
  // so the change must go on to m3 once the conversation loads.
  mail().changeFolder('trash')
  await flushPromises()
  loaded.resolve()
  await flushPromises()
  expect(read()).toEqual(['m9', 'm3'])
})

test('a message marked as unread stays unread when a new one of its conversation is opened', async () => {
  const { server, clock, mail, loaded, read } = await openWhileLoading()
  const open = async (id: string) => {
    mail().select(id)
    await flushPromises()
    await clock.advance(0)
    await flushPromises()
  }
  loaded.resolve()
  await open('m3')
  await mail().setFlag('$seen', false, 'm3')
  server.arrive(10, 't3')
  mail().retry()
  await flushPromises()
  await open('m10')
  // m3 was marked automatically before, so it is in `marked` and unreadIn leaves it out when m10
  // is opened.
  expect(read()).toEqual(['m10', 'm9'])
})

test('a message that is shown without being opened is marked as read when the user replies', async () => {
  const { clock, mail, loaded, read } = await openWhileLoading()
  loaded.resolve()
  await clock.advance(10_000)
  expect([mail().message?.id, read()]).toEqual(['m9', []])
  // Until here `mailOpen` is false and isOpenedByUser fails, however long the message is
  // displayed. Replying makes it the `respondedTo` message, which counts as opened.
  mail().respond('reply')
  await clock.advance(0)
  expect(read()).toEqual(['m9', 'm3'])
})

test('opening a message that has been read leaves the others of its conversation unread', async () => {
  const { server, clock, mail, loaded, read } = await openWhileLoading()
  server.change((messages) => messages.map((one) => (one.id === 'm9' ? { ...one, unread: false } : one)))
  loaded.resolve()
  mail().retry()
  await flushPromises()
  mail().select('m9')
  await flushPromises()
  await clock.advance(0)
  // m3 stays unread because the effect returns early when the open message is already read.
  expect(read()).toEqual(['m9'])
})

test('opening a message that arrived twice marks both copies as read', async () => {
  const server = new TestServer(1, true)
  server.arrive(9, 't1')
  // With `references` emptied, the shared message id is what links the two copies.
  server.change((messages) => messages.map((one) => ({ ...one, messageIds: ['same@test'], references: [] })))
  const { clock, mail } = await openMailbox(server)
  mail().select('m9')
  await flushPromises()
  await clock.advance(0)
  await flushPromises()
  expect(server.messages.filter(({ unread }) => unread)).toEqual([])
})

test('another answer to the same message stays unread until it is opened', async () => {
  const server = new TestServer(4, true)
  server.arrive(9, 't3')
  // Sharing a reference is not enough: createShownCheck looks for a message's own id among those
  // references, and no message here has the id of the sent one.
  server.change((messages) => messages.map((one) => ({ ...one, references: ['sent@test'] })))
  const { clock, mail } = await openMailbox(server)
  const unreadAfterOpening = async (id: string) => {
    mail().select(id)
    await flushPromises()
    await clock.advance(0)
    await flushPromises()
    const [conversation] = mail().rows
    return [threadHasUnread(conversation!), server.messages.filter(({ unread }) => unread).length]
  }
  // Of five unread messages, opening m9 leaves four, with m3 keeping the conversation unread.
  // Opening m3 leaves three, all in other conversations.
  expect(await unreadAfterOpening('m9')).toEqual([true, 4])
  expect(await unreadAfterOpening('m3')).toEqual([false, 3])
})

test('under "Unread", a conversation stays in the list until all its answers have been opened', async () => {
  const server = new TestServer(2, true)
  for (const number of [7, 8, 9]) server.arrive(number, 't1')
  server.change((messages) => messages.map((one) => ({ ...one, references: ['sent@test'] })))
  const { clock, ids, mail } = await openMailbox(server, 'unread')
  const idsAfterOpening = async (id: string) => {
    mail().select(id)
    await flushPromises()
    await clock.advance(0)
    await flushPromises()
    return ids()
  }
  expect(await idsAfterOpening('m9')).toEqual(['m9', 'm2'])
  // Selecting m8 drops the kept row of m9. Its conversation still has unread answers, so
  // loadSelected checks the mail again and m8 now stands for it.
  expect(await idsAfterOpening('m8')).toEqual(['m8', 'm2'])
})
