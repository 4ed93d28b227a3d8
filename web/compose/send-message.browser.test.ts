/*
 * Checks sending from the outside: a composer is opened with a faked mail source, text is edited,
 * `send` is called, and the tests then look at the calls that reached the source and at the
 * composer's state. Time stands still until `pass` moves it on, so `send` is mostly started
 * without waiting for its promise, which would otherwise hang on a timer. Errors pushed to
 * `failures` make coming saves fail. The undo time is stored per scope and outlives a composer, so
 * a test that sets it puts it back to 0; the others count on sending without a countdown.
 */
import { expect, test, vi } from 'vitest'
import type { SavedDraft } from '../../shared/mail/drafts.ts'
import { ApiError } from '../api/request.ts'
import { pageClock } from '../lib/clock.ts'
import { changeSender } from './composer-sender.ts'
import { send, sendWithout } from './send-message.ts'
import { identity, openComposer, pass, refused, SCOPE, type Sending, writingOptions } from './test-composer.ts'
import { writeUndoSendSeconds } from './undo-send.ts'

// The first save fails with its outcome open, so the same request has to be settled before newer
// text may follow. That gives three saves: 'one', 'one' again, then 'one two', and the id sent is
// that of the third, r3. The `draftId` stays the same through all of them.
test('after a lost response, the current text is sent, not the one before', async () => {
  const { composer, saves, failures, mail } = await openComposer()
  failures.push(refused(503, 'CONNECTION_FAILED'))
  composer.edit({ subject: 'Pond', body: 'one' })
  await pass(1200)
  composer.edit({ body: 'one two' })
  send(composer)
  await pass(1000)
  expect(saves.map(({ body }) => body)).toEqual(['one', 'one', 'one two'])
  expect(mail.sendDraft).toHaveBeenCalledExactlyOnceWith({ id: 'r3', draftId: saves[0]?.draftId })
})

test('a message can be sent while it is being saved', async () => {
  const { composer, mail } = await openComposer()
  composer.edit({ subject: 'Pond', body: 'one' })
  // Autosave starts after one quiet second, so 50 ms later the first save is still on its way.
  await pass(1050)
  composer.edit({ body: 'one two' })
  send(composer)
  // `send` sets `sending` before it first waits, so this edit already meets a message that is
  // being sent. Two saves are expected, hence r2.
  composer.edit({ body: 'too late' })
  await pass(500)
  expect(mail.sendDraft).toHaveBeenCalledExactlyOnceWith({ id: 'r2', draftId: expect.any(String) })
})

test('a missing attachment is asked about only once per text', async () => {
  const sendDraft = vi.fn<Sending>().mockResolvedValue({ status: 'accepted' })
  const { composer } = await openComposer({}, { sendDraft })
  composer.edit({ to: 'jonas@tavro.test', body: 'The plan is attached.' })
  const prompts = async (run: () => unknown) => {
    run()
    await pass(2000)
    return composer.state.prompt
  }
  // The first real attempt is rejected and the next one accepted. This code means that nothing was
  // sent, so the draft is editable again, and a second `send` submits it instead of asking for the
  // status.
  sendDraft.mockRejectedValueOnce(refused(422, 'INVALID_RECIPIENTS'))
  expect(await prompts(() => send(composer))).toBe('subject')
  expect(await prompts(() => sendWithout(composer, 'subject'))).toBe('attachment')
  expect(await prompts(() => sendWithout(composer, 'attachment'))).toBe(null)
  expect(composer.state.error).toBe('INVALID_RECIPIENTS')
  // The text is unchanged since the user agreed, so its fingerprint still matches and neither
  // question comes back. An edit would change the fingerprint and bring them back.
  expect(await prompts(() => send(composer))).toBe(null)
  expect(sendDraft).toHaveBeenCalledTimes(2)
})

test("the status of a message is checked after the connection is back, and it isn't sent twice", async () => {
  const sendDraft = vi.fn<Sending>().mockRejectedValueOnce(refused(503, 'CONNECTION_FAILED'))
  const sendStatus = vi.fn<Sending>().mockRejectedValueOnce(refused(503, 'CONNECTION_FAILED'))
  sendStatus.mockResolvedValue({ status: 'accepted' })
  const { composer } = await openComposer({}, { sendDraft, sendStatus })
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  send(composer)
  // The status is asked for every 15 seconds. The first check, soon after 15 s, fails as well, so
  // at 20 s the error still stands; the second, soon after 30 s, finds the message accepted and
  // closes the composer.
  await pass(20_000)
  expect(composer.state).toMatchObject({ open: true, error: expect.stringMatching(/could not be confirmed/) })
  await pass(15_000)
  expect(composer.state.open).toBe(false)
  expect(sendDraft).toHaveBeenCalledTimes(1)
})

test('the status of a message is also checked after signing in again', async () => {
  const fail = vi.fn<Sending>().mockRejectedValue(refused(401, 'SESSION_EXPIRED'))
  const { composer } = await openComposer({}, { sendDraft: fail, sendStatus: fail })
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  send(composer)
  await pass(1000)
  const sendStatus: Sending = async () => ({ status: 'accepted' })
  // Each check reads the source afresh, so replacing it while the loop waits is enough. A loop
  // that held on to the first `sendStatus` would go on getting 401.
  composer.writing.workspace.account.set({ source: { ...composer.source!, sendStatus } })
  await pass(15_000)
  expect(composer.state.open).toBe(false)
})

test('the status of a message is also checked if the sign-in has ended while it was being sent', async () => {
  const sendDraft = vi.fn<Sending>().mockRejectedValue(refused(401, 'SESSION_EXPIRED'))
  const { composer, stop } = await openComposer({}, { sendDraft })
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  send(composer)
  await pass(1000)
  // `submissionPending` was set before the request left, so the recovered draft knows that it may
  // have been sent. It must come back as unconfirmed, not as ready to send.
  stop()
  composer.start()
  await pass(1000)
  const error = expect.stringMatching(/could not be confirmed/)
  expect(composer.state).toMatchObject({ title: 'Recovered draft', error })
  await pass(15_000)
  expect(composer.state.open).toBe(false)
})

test('after sending, people see that it worked, not an earlier error', async () => {
  const { composer } = await openComposer()
  const { notices } = composer.writing.workspace
  notices.showError('Tavro could not connect.')
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  send(composer)
  await pass(1000)
  expect(notices.state).toMatchObject({ error: '', notice: 'Submitted to your mail server.' })
})

test('people can still undo what they did during the countdown', async () => {
  const { composer, mail } = await openComposer()
  const { notices } = composer.writing.workspace
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  writeUndoSendSeconds(SCOPE, 5)
  send(composer)
  await pass(3000)
  // The composer is hidden during the countdown, so another action can offer its own undo. The
  // confirmation of sending then gives way, because it would replace that offer.
  notices.offerUndo({ text: 'Archived.', run: async () => {} })
  await pass(5000)
  writeUndoSendSeconds(SCOPE, 0)
  expect(mail.sendDraft).toHaveBeenCalledOnce()
  expect(notices.state.undo?.text).toBe('Archived.')
})

test('a message whose countdown was interrupted by an expired sign-in opens again', async () => {
  const { composer, mail, stop } = await openComposer()
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  writeUndoSendSeconds(SCOPE, 10)
  send(composer)
  await pass(500)
  writeUndoSendSeconds(SCOPE, 0)
  // The countdown is still running, and the draft is marked as submitted only after it. It
  // therefore has to come back visible and editable, and nothing may leave even once the 10
  // seconds are over.
  stop()
  composer.start()
  await pass(10_000)
  expect(mail.sendDraft).not.toHaveBeenCalled()
  expect([composer.state.title, composer.writing.state.isHidden]).toEqual(['Recovered draft', false])
})

test('the time for a message is kept if the sign-in ends before it is scheduled', async () => {
  const { composer, stop } = await openComposer()
  // The chosen time is held in the composer's state and gets into the draft only when sending
  // starts, so it has to be recovered separately from the text.
  const time = { sendLater: true, sendAt: '2031-03-03T08:00' }
  composer.chooseSendTime(time)
  stop()
  composer.start()
  await pass(0)
  expect(composer.state).toMatchObject({ title: 'Recovered draft', ...time })
})

test('a message without a recipient is rejected immediately, not after the countdown', async () => {
  const sendDraft = vi.fn().mockRejectedValue(refused(400, 'INVALID_RECIPIENTS'))
  const { composer } = await openComposer({}, { sendDraft })
  composer.edit({ subject: 'Pond', body: 'one' })
  writeUndoSendSeconds(SCOPE, 10)
  send(composer)
  // Half a second is enough although 10 seconds are set: without a recipient, the countdown is
  // skipped.
  await pass(500)
  writeUndoSendSeconds(SCOPE, 0)
  expect(composer.state).toMatchObject({ open: true, sending: false, error: 'INVALID_RECIPIENTS' })
})

test('people who look away during the countdown learn that the server has canceled the message', async () => {
  const warning = 'The server canceled this submission.'
  const { composer } = await openComposer({}, { sendDraft: async () => ({ status: 'canceled', warning }) })
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  send(composer)
  // A warning has to be still there after a minute.
  await pass(60_000)
  expect(composer.writing.workspace.notices.state.warnings).toEqual([{ text: warning }])
})

test('a message has the date of sending, even if it was written before lunch', async () => {
  const { composer, saves, mail } = await openComposer()
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  // Autosave stores r1 after a second. After 40 minutes it is older than the five allowed, so the
  // unchanged text is saved again as r2; otherwise r1 would go out with its old date.
  await pass(40 * 60_000)
  send(composer)
  await pass(1000)
  expect(mail.sendDraft).toHaveBeenCalledExactlyOnceWith({ id: 'r2', draftId: saves[0]?.draftId })
})

test('a message has the date of sending, even if the computer slept while sending could be undone', async () => {
  const { composer, saves, mail } = await openComposer()
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  writeUndoSendSeconds(SCOPE, 10)
  send(composer)
  await pass(5000)
  // Moves the date without running timers. The age of the draft is checked again after the
  // countdown, and eight hours call for a new revision, r2.
  vi.setSystemTime(Date.now() + 8 * 3_600_000)
  await pass(6000)
  writeUndoSendSeconds(SCOPE, 0)
  expect(mail.sendDraft).toHaveBeenCalledExactlyOnceWith({ id: 'r2', draftId: saves[0]?.draftId })
})

test('a message leaves on time from a background tab, where Safari slows down all timers', async () => {
  // No timer fires in under 8 seconds. The countdown goes by elapsed time, so 30 becomes 22, 14, 6
  // and then less than 0, and the message leaves after about 32 seconds. Counting one second per
  // timer would take 240.
  const clock = { after: (delay: number, run: () => void) => pageClock.after(Math.max(delay, 8000), run) }
  const { composer, mail } = await openComposer({}, {}, writingOptions, { clock })
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  writeUndoSendSeconds(SCOPE, 30)
  send(composer)
  await pass(34_000)
  writeUndoSendSeconds(SCOPE, 0)
  expect(mail.sendDraft).toHaveBeenCalledOnce()
})

test('a phone saves or sends the message as soon as the page is in the background', async () => {
  let suspend = () => {}
  const onSuspend = (run: () => void) => {
    // Keeps the callback, so that the test can play the page going to the background.
    suspend = run
    return () => {}
  }
  const { composer, saves, failures, mail } = await openComposer({}, {}, writingOptions, { onSuspend })
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  suspend()
  expect(saves).toHaveLength(1)
  await pass(500)
  // A moment ago, there was no connection.
  failures.push(refused(503, 'CONNECTION_FAILED'))
  composer.edit({ body: 'one two' })
  await pass(1200)
  // The save after the quiet time has failed. Going to the background tries again at once, without
  // the usual wait after a failure.
  suspend()
  expect(saves.map(({ body }) => body)).toEqual(['one', 'one two', 'one two'])
  writeUndoSendSeconds(SCOPE, 10)
  send(composer)
  await pass(500)
  expect(mail.sendDraft).not.toHaveBeenCalled()
  // Ends the countdown early, since a suspended page might not get to finish it.
  suspend()
  await pass(0)
  writeUndoSendSeconds(SCOPE, 0)
  expect(mail.sendDraft).toHaveBeenCalledOnce()
})

test('a draft whose sender was removed can be sent after choosing another one', async () => {
  const draft = { id: 'd', draftId: 'd', identityId: '', to: 'jonas@tavro.test', cc: '', bcc: '', replyTo: '' }
  const loadDraft = async () => ({ ...draft, subject: 'Pond', body: 'one', attachments: [] }) as unknown as SavedDraft
  const { composer, mail } = await openComposer({ draftId: 'd' }, { loadDraft })
  // Can be awaited, because without a sender `send` returns before it saves or starts a timer.
  await send(composer)
  expect(composer.state).toMatchObject({ error: 'Choose a sender.', sending: false })
  changeSender(composer, identity.id)
  expect(composer.state.error).toBe('')
  send(composer)
  await pass(2000)
  expect(mail.sendDraft).toHaveBeenCalledOnce()
})

test('a message can be sent from the new address of a group that was renamed meanwhile', async () => {
  const renamed = { ...writingOptions, identities: [{ ...identity, id: 'new', email: 'office@tavro.test' }] }
  const { composer, saves, failures } = await openComposer({}, { writingOptions: async () => renamed })
  // The composer starts with the old list of senders, while the source already returns the renamed
  // one.
  composer.writing.set({ chosenAccount: { source: composer.source!, options: writingOptions } })
  // A refusal settles the save, so the next one is built from the current draft and can carry the
  // new sender.
  failures.push(refused(403, 'DRAFT_PERMISSION'))
  composer.edit({ body: 'one' })
  await pass(1200)
  changeSender(composer, 'new')
  await pass(1200)
  expect(saves.at(-1)).toMatchObject({ identityId: 'new', body: 'one' })
  expect(composer.state.error).toBe('')
})

test('all rejected recipients are reported, even when the status is checked later', async () => {
  const reason = 'no such user'
  const [sendDraft, sendStatus] = [vi.fn<Sending>(), vi.fn<Sending>()]
  const { composer } = await openComposer({}, { sendDraft, sendStatus })
  const { notices } = composer.writing.workspace
  composer.edit({ to: 'ben@pond.test, cy@pond.test', subject: 'Pond' })
  sendDraft.mockRejectedValueOnce(refused(503, 'CONNECTION_FAILED'))
  send(composer)
  await pass(2000)
  sendStatus.mockRejectedValueOnce(new ApiError(409, 'SEND_REJECTED', 'Nobody was reached.'))
  // The draft is still marked as submitted, so this asks for the status and sends nothing. The
  // rejection it brings back takes the mark away, and the next `send` submits again.
  await send(composer)
  expect(composer.state).toMatchObject({
    error: 'Nobody was reached.',
    record: { draft: { submissionPending: false } },
  })

  const names = ['ben', 'cy', 'dan', 'eve', 'fay', 'gil', 'hal']
  const refusedRecipients = names.map((name) => ({ email: `${name}@pond.test`, reason }))
  sendDraft.mockResolvedValueOnce({ status: 'accepted', refused: refusedRecipients })
  send(composer)
  await pass(2000)
  expect(composer.state.open).toBe(false)
  const [warning] = notices.state.warnings
  // All seven addresses count, so the last one must be named too; it stands without a reason after
  // it.
  expect(warning?.text).toMatch(/It does not reach ben@pond\.test \(no such user\), .*, and hal@pond\.test\.$/)
})
