/*
 * Checks which message is open after the composer closes, and that a draft being continued is not
 * taken for a deleted one. The tests stand in for the composer: they switch `isComposing` in the
 * navigation state on and off and change the server's messages in between, as saving or sending a
 * draft would.
 */
import { expect, test } from 'vitest'
import { TestServer } from '../../api/test-server.ts'
import { flushPromises } from '../../lib/test-clock.ts'
import { currentScope } from '../../workspace/account.ts'
import { openMailbox } from './test-mail-store.ts'

test('after writing, the draft stays open, or else the next one is selected or its conversation opened', async () => {
  const server = new TestServer(4)
  server.folders = [...server.folders, { ...server.folders[0]!, id: 'drafts', role: 'drafts' }]
  const draft = { isDraft: true, mailboxIds: { drafts: true } }
  // Only m4 stays an ordinary message in the inbox. The others become drafts in the added folder.
  server.messages = server.messages.map((one) => (one.id === 'm4' ? one : { ...one, ...draft }))
  const { workspace, mail } = await openMailbox(server)
  const scope = currentScope(workspace.account.state.source)
  // Opens a message, composes, and closes the composer again. With a new `savedId` the old version
  // is replaced, with the same id it is kept, and without one it is gone, as after sending.
  const edit = async (id: string, savedId?: string) => {
    mail().select(id)
    await flushPromises()
    workspace.navigation.set({ isComposing: true })
    if (savedId !== id) server.remove(id)
    const savedDraft = savedId ? { scope, id: savedId, openedId: id } : undefined
    workspace.navigation.set({ isComposing: false, savedDraft })
    // Read before promises are flushed, to compare the selection right after closing with the
    // settled one.
    const { selected } = mail()
    await flushPromises()
    // The old version must not stay open until the list has loaded.
    if (savedDraft) expect(selected).toBe(mail().selected)
    return mail().selected
  }
  const reply = { ...server.messages[0]!, ...draft, id: 'reply' }
  server.messages.push({ ...reply, threadId: 't4' })
  expect(await edit('reply', 'replaced')).toBe('m4')
  // No listed row belongs to this conversation, so nothing can take the place of the reply.
  server.messages.push({ ...reply, threadId: 'unlisted' })
  expect(await edit('reply')).toBeNull()

  mail().changeFolder('drafts')
  await flushPromises()
  expect(await edit('m3', 'm3')).toBe('m3')
  expect(await edit('m3', 'not listed yet')).toBe('not listed yet')
  expect(mail().mailOpen).toBe(true)
  // m3 was replaced above and m2 is removed here, so m1 is the only draft left to select.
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
  workspace.navigation.set({ isComposing: true })
  server.remove('m2')
  // Long enough for the list to notice the removal: the row of m2 disappears, but `messageGone`
  // must stay false.
  await clock.advance(20_000)
  expect([ids(), mail().messageGone]).toEqual([['m1', 'm3'], false])
})
