/*
 * Checks that text moved to another mailbox arrives there or stays available, and that it is
 * adapted to its new place. The other mailbox is announced through `otherSenders`, because
 * `changeMailbox` looks up its key there. Some tests replace `switchAccount` to inspect or block
 * the move, while the last ones let it run against a second source.
 */
import { expect, test, vi } from 'vitest'
import { draftScope } from '../api/draft-scope.ts'
import type { LiveSource } from '../api/source.ts'
import { changeMailbox } from './change-mailbox.ts'
import { IN_TAB_DRAFTS } from './in-tab-drafts.ts'
import { load } from './open-draft.ts'
import { identity, openComposer, pass, SCOPE, writingOptions } from './test-composer.ts'

test("text can't be moved to a mailbox that has an unsaved draft", async () => {
  const key = draftScope('mail', 'jonas', 'b')
  const { composer } = await openComposer()
  composer.writing.set({ otherSenders: [{ key, name: 'Jonas', username: 'jonas', identities: [] }] })
  const switchAccount = vi.spyOn(composer.writing, 'switchAccount')
  composer.edit({ body: 'mine' })
  await pass(2000)
  // Any record under the other mailbox's key will do as its unsaved draft, so the composer's own
  // record is reused.
  IN_TAB_DRAFTS.set(key, composer.state.record!)
  await changeMailbox(composer, key, 'j')
  expect(switchAccount).not.toHaveBeenCalled()
  expect(composer.state).toMatchObject({
    error: 'That mailbox could not be used. Your text is kept here.',
    record: { draft: { body: 'mine' } },
  })
})

test('a message takes no formatted signature to another mailbox', async () => {
  // The signature has one line break between its lines, but the body below has a blank line there,
  // because its paragraphs come from the HTML. The signature must be found despite that
  // difference.
  const sender = { ...identity, textSignature: 'Mira\nTavro', htmlSignature: '<p>Mira</p><p>Tavro</p>' }
  const { composer } = await openComposer({}, {}, { ...writingOptions, identities: [sender] })
  const key = draftScope('mail', 'jonas', 'b')
  composer.writing.set({ otherSenders: [{ key, name: 'Jonas', username: 'jonas', identities: [] }] })
  const switchAccount = vi.spyOn(composer.writing, 'switchAccount').mockResolvedValue()
  const html = '<p>Dear all</p><p>Mira</p><p>Tavro</p><p>Ben wrote:</p><blockquote><p>Hi</p></blockquote>'
  composer.edit({ html, body: 'Dear all\n\nMira\n\nTavro\n\nBen wrote:\n\n> Hi' })
  await pass(2000)
  await changeMailbox(composer, key, 'j')
  // The third argument of `switchAccount` holds the fields that are carried over. The quoted
  // message below the signature must survive its removal.
  expect(switchAccount.mock.calls[0]?.[2].body).toBe('Dear all\n\nBen wrote:\n\n> Hi')
})

test('text is not lost if the mailbox that it is moved to never opens', async () => {
  const key = draftScope('mail', 'jonas', 'b')
  const { composer } = await openComposer()
  composer.writing.set({ otherSenders: [{ key, name: 'Jonas', username: 'jonas', identities: [] }] })
  // The promise never settles, so the move stays halfway: the record has been taken out of the
  // composer and neither success nor failure follows.
  vi.spyOn(composer.writing, 'switchAccount').mockReturnValue(new Promise(() => {}))
  composer.edit({ body: 'mine' })
  await pass(2000)
  // Awaiting this would block the test forever. `pass(0)` lets it get as far as the pending
  // switch.
  changeMailbox(composer, key, 'j')
  await pass(0)
  composer.end()
  // Not even when another message is written there.
  composer.scope = key
  // Loading under the other key must not claim the text, which is expected under the scope that it
  // came from.
  await load(composer)
  expect(IN_TAB_DRAFTS.get(SCOPE)?.draft.body).toBe('mine')
})

test.each([
  ['is still sent at the chosen time', 86_400, { sendLater: true, sendAt: '2031-03-03T08:00' }],
  ['says if it cannot be sent later', 0, { sendLater: false, notice: expect.stringContaining('cannot be sent later') }],
])('a message that moves to another mailbox %s', async (_, maxDelayedSend, expected) => {
  const key = draftScope('mail', 'jonas', 'b')
  // Only the longest allowed delay differs between the cases: 86,400 keeps the chosen time, and 0
  // turns it off and leaves a notice.
  const source = { draftScope: key, writingOptions: async () => ({ ...writingOptions, maxDelayedSend }) } as LiveSource
  const { composer } = await openComposer({}, { peers: [{ key, source }] as LiveSource['peers'] })
  const stop = composer.writing.start()
  composer.writing.set({ otherSenders: [{ key, name: 'Jonas', username: 'jonas', identities: [] }] })
  composer.edit({ body: 'mine' })
  composer.chooseSendTime({ sendLater: true, sendAt: '2031-03-03T08:00' })
  await pass(2000)
  changeMailbox(composer, key, identity.id)
  await pass(0)
  expect(composer.state).toMatchObject({ record: { draft: { body: 'mine' } }, ...expected })
  stop()
})
