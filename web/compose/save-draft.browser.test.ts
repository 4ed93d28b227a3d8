/*
 * Drives the composer through autosaves, refusals and closing, and checks which request is sent
 * next, what the state says and whether the composer stays open. A refusal pushed to `failures`
 * answers an upcoming save. Waiting 1200 ms covers a whole autosave, while 1050 ms stops with the
 * request still under way.
 */
import { expect, test } from 'vitest'
import { forgetInTabDrafts, IN_TAB_DRAFTS, isSaved } from './in-tab-drafts.ts'
import { close } from './save-draft.ts'
import { openComposer, pass, refused } from './test-composer.ts'

// A kept request is sent again as it is; a dropped one is built anew from the current text.
// SESSION_EXPIRED proves that a first attempt saved nothing, but after an uncertain attempt it
// says nothing about that earlier one, so the request stays. DRAFT_REJECTED settles both cases.
test.each([
  ['SAVE_UNCERTAIN', 409, 'kept', 'kept'],
  ['CONNECTION_FAILED', 503, 'kept', 'kept'],
  ['SESSION_EXPIRED', 401, 'dropped', 'kept'],
  ['INVALID_CSRF', 403, 'dropped', 'kept'],
  ['RATE_LIMITED', 429, 'dropped', 'kept'],
  ['DRAFT_REJECTED', 400, 'dropped', 'dropped'],
])(
  'the request of a save that fails with %s (%i) is %s after a first attempt, and %s after an uncertain one',
  async (code, status, first, again) => {
    const { composer, failures } = await openComposer()
    const outcome = () => (composer.state.record?.save.request ? 'kept' : 'dropped')
    composer.edit({ body: 'one' })
    failures.push(refused(status, code))
    await pass(1200)
    expect(composer.state.error).toBe(code)
    expect(outcome()).toBe(first)

    failures.push(refused(409, 'SAVE_UNCERTAIN'))
    // Clearing the error lets the next save run without another edit.
    composer.set({ error: '' })
    await pass(1200)
    failures.push(refused(status, code))
    composer.set({ error: '' })
    await pass(1200)
    expect(outcome()).toBe(again)
  },
)

test('an uncertain save is repeated unchanged before newer text is saved', async () => {
  const { composer, saves, failures } = await openComposer()
  failures.push(refused(503, 'CONNECTION_FAILED'))
  composer.edit({ body: 'one' })
  await pass(1200)
  composer.edit({ body: 'one two' })
  composer.set({ error: '' })
  await pass(3000)
  expect(saves.map(({ body }) => body)).toEqual(['one', 'one', 'one two'])
  // Equality includes `operationId`, so this is the same operation, not a new save of the same
  // text.
  expect(saves[1]).toEqual(saves[0])
  // The newer text replaces the draft that the repeated save returned, instead of creating
  // another.
  expect(saves[2]).toMatchObject({ id: 'r2' })
  expect(isSaved(composer.state.record!)).toBe(true)
})

test('closing the composer during a save waits until it has finished', async () => {
  const { composer, saves } = await openComposer()
  composer.edit({ body: 'one' })
  await pass(1050)
  // While a save is running, `close` only sets `closing`. The composer ends once the response has
  // been applied and nothing is unsaved.
  close(composer)
  expect(composer.state.open).toBe(true)
  await pass(100)
  expect(composer.state.open).toBe(false)
  expect(saves).toHaveLength(1)
})

test('pending files prevent the composer from closing after a save', async () => {
  const { composer } = await openComposer()
  composer.edit({ body: 'one' })
  await pass(1050)
  // Added during the save, so the check has to happen when `close` is called again after the
  // response.
  composer.setRecord({ ...composer.state.record!, pendingFileNames: ['pond.png'] })
  close(composer)
  await pass(200)
  expect(composer.state).toMatchObject({ open: true, closing: false })
  expect(composer.state.files.error).toMatch('Some files have not uploaded.')
})

test('a save waits while another tab is saving the draft', async () => {
  const { composer, saves, failures } = await openComposer()
  failures.push(refused(409, 'DRAFT_BUSY'))
  composer.edit({ body: 'one' })
  await pass(5000)
  // The retry comes 3000 ms after the refusal, within the 5000 ms, and no error is shown in
  // between.
  expect(saves).toHaveLength(2)
  expect(composer.state).toMatchObject({ error: '', status: 'Saved to Drafts' })
})

test('a text that was too long is saved after it was changed', async () => {
  const { composer, saves, failures } = await openComposer()
  failures.push(refused(400, 'INVALID_DRAFT'))
  composer.edit({ body: 'too long' })
  await pass(5000)
  // Only one request in 5000 ms: the same invalid text isn't sent over and over.
  expect([composer.state.error, saves.length]).toEqual(['INVALID_DRAFT', 1])
  composer.edit({ body: 'long' })
  await pass(5000)
  expect([composer.state.error, saves.at(-1)?.body]).toEqual(['', 'long'])
})

test('editing a message that was sent from another device explains that', async () => {
  const { composer, failures } = await openComposer()
  composer.edit({ body: 'one' })
  // This save has to succeed first, because the send status is only requested for a draft with an
  // id.
  await pass(1200)
  failures.push(refused(409, 'DRAFT_CHANGED'))
  composer.edit({ body: 'one two' })
  await pass(1200)
  expect(composer.state).toMatchObject({ canCopy: true, error: expect.stringMatching(/^This message was sent/) })
})

test('a response after signing out changes nothing, and no text is kept', async () => {
  const { composer } = await openComposer()
  composer.edit({ body: 'secret' })
  await pass(1050)
  forgetInTabDrafts('mail', 'mira')
  await pass(5000)
  // Both a saved draft and a failed save would have replaced this status.
  expect(composer.state.status).toBe('Saving to Drafts…')
  expect(IN_TAB_DRAFTS.size).toBe(0)
})
