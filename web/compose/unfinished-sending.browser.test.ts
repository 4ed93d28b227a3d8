/*
 * Tests how a message is remembered in `localStorage` while it is being sent, and what the user is
 * told at the next start. A closed page is imitated by storing an entry whose `pageId` is
 * `closed`. An undo time keeps a message in the sending state for as long as a test needs, and
 * `pass` moves the fake clock past it. As the storage outlasts a test, the undo time is set back
 * to 0 and entries are cleared.
 */
import { expect, test, vi } from 'vitest'
import { draftScope } from '../api/draft-scope.ts'
import { pageId } from '../lib/crash-detection.ts'
import { testWorkspace } from '../workspace/test-workspace.ts'
import { send, undoSend } from './send-message.ts'
import { openComposer, pass, SCOPE, writingOptions } from './test-composer.ts'
import { writeUndoSendSeconds } from './undo-send.ts'
import { reportUnsent, unfinishedMessage } from './unfinished-sending.ts'
import { Writing } from './writing.ts'

test.each([
  ['is only a draft', 'not-started', 1],
  ['was sent', 'accepted', 0],
] as const)('after a page was closed while sending, a message that %s gives %i warnings', async (_, status, count) => {
  const { composer } = await openComposer()
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  writeUndoSendSeconds(SCOPE, 10)
  send(composer)
  await pass(500)
  writeUndoSendSeconds(SCOPE, 0)
  const key = 'tavro.sending.v1'
  // Copies the entry as a page that was closed at this moment would have left it.
  const closedPage = localStorage.getItem(key)!.replace(pageId, 'closed')
  undoSend(composer)
  await pass(9000)
  // The page may only have stopped because it is being reloaded.
  expect(localStorage.getItem(key)).toContain(pageId)
  // Completes the 10 seconds after “Undo”, when the entry is forgotten.
  await pass(1000)
  expect(localStorage.getItem(key)).not.toContain(pageId)

  localStorage.setItem(key, closedPage)
  const sendStatus = vi.fn(async () => ({ status }))
  const workspace = testWorkspace({ draftScope: SCOPE, sendStatus })
  const stop = new Writing(workspace).start()
  await vi.waitFor(() => expect(sendStatus).toHaveBeenCalled())
  await pass(0)
  stop()
  const { warnings } = workspace.notices.state
  expect(warnings).toHaveLength(count)
  // Dismissing the warning removes the entry. For the sent message there is no warning, and the
  // check itself has already removed it.
  warnings[0]?.ignore?.()
  expect(localStorage.getItem(key)).not.toContain('closed')
})

test('a message that another mailbox sends after "Undo" is not reported at the next start', async () => {
  const { composer, mail } = await openComposer()
  const message = { to: 'jonas@tavro.test', subject: 'Pond', body: 'one' }
  composer.edit(message)
  writeUndoSendSeconds(SCOPE, 10)
  send(composer)
  await pass(500)
  writeUndoSendSeconds(SCOPE, 0)
  undoSend(composer)
  await pass(0)
  const other = draftScope('mail', 'ben', 'b')
  const source = { ...composer.source!, draftScope: other }
  // Moves the same composer to another account while the entry of the first one still waits to be
  // forgotten.
  composer.writing.set({ intent: {}, chosenAccount: { source, options: writingOptions } })
  await pass(0)
  composer.edit(message)
  send(composer)
  await pass(500)
  // The first attempt was undone within its 10 seconds, so only the second reached the server.
  expect(mail.sendDraft).toHaveBeenCalledOnce()
  // The composer closes once the message is sent, which clears this entry at once. The entry of
  // the first account goes only after its delay.
  expect(unfinishedMessage.read(other)).toBeNull()
  await pass(10_000)
  expect(unfinishedMessage.read(SCOPE)).toBeNull()
})

test('people are not sent to Drafts for a message of a group that was never saved', async () => {
  // Without an `id`, the message counts as unsent and the server is not asked. `sendStatus` must
  // exist all the same, because nothing is reported for a source that lacks it.
  unfinishedMessage.write(SCOPE, { pageId: 'closed' })
  const account = { username: 'anna@tavro.test', accountName: 'harbor@tavro.test' }
  const workspace = testWorkspace({ draftScope: SCOPE, sendStatus: vi.fn(), ...account })
  const stop = new Writing(workspace).start()
  await vi.waitFor(() =>
    expect(workspace.notices.state.warnings[0]?.text).toMatch(/from harbor@tavro.test .* write it again/),
  )
  stop()
  unfinishedMessage.write(SCOPE, null)
})

test('the warning about an unsent message disappears when the user sends it', async () => {
  const { composer } = await openComposer()
  const { workspace } = composer.writing
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  writeUndoSendSeconds(SCOPE, 10)
  send(composer)
  await pass(500)
  // Keeps `draftId`, by which the later attempt finds the warning to dismiss. With the changed
  // `pageId`, the entry no longer equals the one that “Undo” would forget, so it stays for the
  // report.
  unfinishedMessage.write(SCOPE, { ...unfinishedMessage.read(SCOPE), pageId: 'closed' })
  undoSend(composer)
  const source = { ...composer.source!, sendStatus: async () => ({ status: 'not-started' as const }) }
  await reportUnsent(workspace, source, new AbortController().signal)
  expect(workspace.notices.state.warnings).toHaveLength(1)
  writeUndoSendSeconds(SCOPE, 0)
  send(composer)
  await pass(500)
  expect(workspace.notices.state.warnings).toEqual([])
})

test('a message is remembered while it is being sent, even if the one before was sent a moment ago', async () => {
  // The first message is sent at once, the second waits 30 seconds. Both use the same entry, so
  // clearing up after the first must not remove that of the second.
  for (const undoSeconds of [0, 30]) {
    const { composer } = await openComposer()
    composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
    writeUndoSendSeconds(SCOPE, undoSeconds)
    send(composer)
    await pass(1000)
  }
  writeUndoSendSeconds(SCOPE, 0)
  // This is 16 seconds into the second attempt: past the 10 seconds after which an entry can be
  // forgotten, but before its undo time ends.
  await pass(15_000)
  expect(unfinishedMessage.read(SCOPE)).not.toBeNull()
  await pass(15_000)
  expect(unfinishedMessage.read(SCOPE)).toBeNull()
})
