/*
 * Runs a real `Writing` store against stubbed mail sources and triggers it through the workspace
 * commands that other sections would call. The cases cover which account a message ends up in,
 * what happens when a second message is requested before the first is sent, and how a draft left
 * in `IN_TAB_DRAFTS` comes back. Opening is asynchronous, so each step is followed by `pass`
 * before the state is checked. `IN_TAB_DRAFTS` is shared by the composers of a test, which some
 * cases rely on and one has to clear.
 */
import { expect, test } from 'vitest'
import { draftScope } from '../api/draft-scope.ts'
import type { MailMessage } from '../api/message.ts'
import type { LiveSource } from '../api/source.ts'
import { addBackgroundWork } from '../lib/unsaved-work.ts'
import { testWorkspace } from '../workspace/test-workspace.ts'
import { IN_TAB_DRAFTS } from './in-tab-drafts.ts'
import { close } from './save-draft.ts'
import { send } from './send-message.ts'
import { message, openComposer, pass, SCOPE, writingOptions } from './test-composer.ts'
import { writeUndoSendSeconds } from './undo-send.ts'
import { Writing } from './writing.ts'

test('a quick reply is sent even if another message is started while the one before is still being sent', async () => {
  const { composer, mail } = await openComposer()
  const { commands } = composer.writing.workspace
  const stop = composer.writing.start()
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  // Ten seconds keep the first message hidden and waiting while the next steps run. The period is
  // set to 0 afterwards, so that the quick reply isn't held back by a countdown of its own.
  writeUndoSendSeconds(SCOPE, 10)
  send(composer)
  await pass(500)
  writeUndoSendSeconds(SCOPE, 0)
  // An import that runs in the background doesn't matter, since the user stays in the mailbox.
  const release = addBackgroundWork(() => {})
  // Opening the reply first has to send the hidden message. The `compose` call right after it
  // arrives during that wait and is refused, because replacing the reply at that point would mean
  // that it is never sent.
  commands.state.reply!({ mode: 'reply', message, quick: { body: 'two', send: true, onTaken: () => {} } })
  commands.state.compose!()
  await pass(2000)
  release()
  stop()
  // One call is for the first message, the other for the quick reply.
  expect(mail.sendDraft).toHaveBeenCalledTimes(2)
})

test('in a shared mailbox, messages are written, answered and forwarded from the own account', async () => {
  const ownAccount = { draftScope: SCOPE, writingOptions: async () => writingOptions } as LiveSource
  const file = { sourceId: 'm', partId: '2', blobId: 'b', name: 'plan.pdf', type: 'application/pdf', size: 5 }
  const message = {
    id: 'm',
    mailboxIds: { sent: true },
    hasAttachment: true,
    forwardAttachments: [file],
  } as Partial<MailMessage> as MailMessage
  // With drafts disabled and an `ownAccount` present, `#openFor` doesn't open the composer
  // directly but looks for an account that can be written in.
  const nothing = { ...writingOptions, draftsEnabled: false }
  const shared = {
    ownAccount,
    writingOptions: async () => nothing,
    message: async () => message,
    // "Hello" has 5 bytes, the same as the declared size, so the check for `size: 5` below holds
    // for the loaded file.
    attachment: async () => ({ name: file.name, blob: new Blob(['Hello']) }),
  }
  const workspace = testWorkspace(shared, nothing)
  const writing = new Writing(workspace)
  const stop = writing.start()
  workspace.commands.state.reply!({ mode: 'reply', message })
  await pass(0)
  // An id of the other account can also be that of the own Sent folder.
  expect(writing.state.intent?.reply?.message.mailboxIds).toEqual({})
  // The reply is still open but not hidden, so the forward replaces it without sending anything.
  workspace.commands.state.reply!({ mode: 'forward', message })
  await pass(0)
  expect(workspace.notices.state.notice).toBe('Loading the attached files…')
  const { intent, chosenAccount } = writing.state
  expect(chosenAccount?.source).toBe(ownAccount)
  expect(intent?.files).toMatchObject([{ name: 'plan.pdf', size: 5 }])
  // The file has become part of `intent.files`. If it were still listed here, the message would
  // refer to it twice, once by a blob of the other account.
  expect(intent?.reply?.message.forwardAttachments).toEqual([])
  // Closing also clears `chosenAccount`, so the last check proves that `composeWithFile` picks the
  // own account by itself.
  writing.close()
  workspace.commands.state.composeWithFile!(new File([], 'talk.ics'), 'Fwd: Talk', '')
  await pass(0)
  expect(writing.state).toMatchObject({
    intent: { fields: { subject: 'Fwd: Talk' } },
    chosenAccount: { source: ownAccount },
  })
  stop()
})

test('in the combined inbox, people can reply without a connection, and after another device has moved the message', async () => {
  const message = { id: 'home m', subject: 'Saturday' } as MailMessage
  // There is no `writingOptions` or `message` method to load anything with. The reply has to work
  // with the options that were read last and the message that is already at hand.
  const source = { lastWritingOptions: () => writingOptions } as Partial<LiveSource> as LiveSource
  const owner = () => ({ source, id: 'm' })
  // The combined inbox uses its own ids. "home m" there is "m" in the account that owns the
  // message, and the reply must refer to the latter.
  const ownMessage = () => ({ ...message, id: 'm' })
  const newMessageAccount = () => ({ source, options: writingOptions })
  const unified = { owner, ownMessage, newMessageAccount } as unknown as LiveSource['unified']
  const workspace = testWorkspace({ unified }, writingOptions)
  const writing = new Writing(workspace)
  const stop = writing.start()
  workspace.commands.state.reply!({ mode: 'reply', message })
  await pass(0)
  expect(writing.state.intent?.reply?.message).toMatchObject({ id: 'm', subject: 'Saturday' })
  stop()
})

test('people learn that the draft of a reply is not in the Drafts folder of the shared mailbox', async () => {
  const ownAccount = { draftScope: SCOPE, accountName: 'Mira' } as LiveSource
  const { composer } = await openComposer({}, { ownAccount })
  composer.edit({ body: 'one' })
  close(composer)
  // The notice appears only once the draft is saved, which goes on after `close` has returned.
  await pass(500)
  expect(composer.writing.workspace.notices.state.notice).toBe('Saved to Drafts of Mira.')
})

test('a quick reply does not send an unfinished draft that was open before', async () => {
  // This composer is neither closed nor sent, so its draft stays in `IN_TAB_DRAFTS` and is what
  // the next composer finds.
  const before = await openComposer()
  before.composer.edit({ to: 'jonas@tavro.test', subject: 'Not yet', body: 'Half a thou' })
  const quick = { body: 'The long one.', send: true, onTaken: () => {} }
  const reply = { mode: 'reply' as const, message, quick }
  const met = await openComposer({ reply })
  await pass(5000)
  // The recovered draft takes precedence over the reply. Although `quick.send` is true, it must
  // not apply to this text.
  expect(met.composer.state).toMatchObject({ title: 'Recovered draft', record: { draft: { subject: 'Not yet' } } })
  expect(met.mail.sendDraft).not.toHaveBeenCalled()

  // Without this, the next composer would recover "Not yet" again, and the quick reply would have
  // no empty composer to go out from.
  IN_TAB_DRAFTS.clear()
  const free = await openComposer({ reply })
  await pass(5000)
  expect(free.mail.sendDraft).toHaveBeenCalledOnce()
  // Only the start is compared, since other text may follow the words of the user.
  expect(free.saves.at(-1)?.body).toMatch(/^The long one\./)
})

test('after signing in again, a message reopens in the group that it was written for', async () => {
  const group = {
    draftScope: draftScope('mail', 'mira', 'group'),
    writingOptions: async () => writingOptions,
  } as LiveSource
  const before = await openComposer({}, group)
  before.composer.edit({ subject: 'Roster' })
  // Stopping, unlike closing, leaves the draft under the scope of the group, as when a session
  // ends in the middle of writing.
  before.stop()

  const peers = [{ source: group }] as LiveSource['peers']
  // The main account has no draft in its scope, so `Writing` goes on to search the other sources
  // and finds the group among the peers.
  const writing = new Writing(testWorkspace({ peers }, writingOptions))
  const stop = writing.start()
  await pass(0)
  // The intent is empty but not null: the composer is open, and the text itself comes from
  // `IN_TAB_DRAFTS`.
  expect(writing.state.intent).toEqual({})
  expect(writing.source).toBe(group)
  stop()
})
