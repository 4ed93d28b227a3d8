/*
 * Checks when the composer saves by itself, and what it sends. Each test edits a composer from
 * `openComposer`, lets time go by with `pass`, and then looks at the recorded saves and the
 * composer's state. Entries in `failures` decide in turn how the following saves are answered.
 */
import { expect, test } from 'vitest'
import { close } from './save-draft.ts'
import { message, openComposer, pass, refused } from './test-composer.ts'

test('saving is retried after a lost connection, even while the user keeps typing', async () => {
  const { composer, saves, failures } = await openComposer()
  failures.push(refused(503, 'CONNECTION_FAILED'))
  composer.edit({ body: 'one' })
  await pass(1200)
  // 40 edits, 500 ms apart, take 20 s, which is longer than the retry delay of 15 s. After 21 of
  // them, 10.5 s have gone by, so the refused save is still the only one.
  for (let wordCount = 0; wordCount < 40; wordCount++) {
    composer.edit({ body: `${composer.state.record!.draft.body} more` })
    await pass(500)
    if (wordCount === 20) expect(saves).toHaveLength(1)
  }
  // The error has been cleared by now, but each edit restarted the autosave delay of 1000 ms. This
  // pause lets it run out.
  await pass(3000)
  expect(composer.state).toMatchObject({ error: '', status: 'Saved to Drafts' })
  expect(saves.at(-1)?.body).toBe(composer.state.record?.draft.body)
})

test('the text is saved without unfinished addresses, which are reported when the composer is closed', async () => {
  const { composer, saves, failures } = await openComposer()
  // Without the unfinished address the draft equals its saved state, so there is nothing to save.
  composer.edit({ to: 'astr' })
  await pass(3000)
  expect(saves).toHaveLength(0)
  composer.edit({ to: 'jonas@tavro.test; astr', body: 'The pond is frozen.' })
  await pass(5000)
  expect(saves.map(({ to, body }) => [to, body])).toEqual([['jonas@tavro.test', 'The pond is frozen.']])
  expect(composer.state).toMatchObject({ error: '', record: { draft: { to: 'jonas@tavro.test; astr' } } })

  composer.edit({ subject: 'Pond' })
  await pass(1050)
  // `undefined` lets one save through, and the next one is refused. Closing sends the recipients
  // as typed, including "astr", so the refusal reaches the user and the composer stays open.
  failures.push(undefined, refused(400, 'INVALID_RECIPIENTS'))
  close(composer)
  await pass(3000)
  expect(saves.at(-1)?.to).toBe('jonas@tavro.test; astr')
  expect(composer.state).toMatchObject({ open: true, error: 'INVALID_RECIPIENTS' })
})

test('an untouched reply to an address without a dot is not saved', async () => {
  const reply = {
    mode: 'reply' as const,
    message: { ...message, addresses: { ...message.addresses, from: ['root@server'] } },
  }
  // Dropping the address as unfinished would make the draft differ from its saved state.
  // `shouldSave` therefore compares the unfiltered draft first.
  const { composer, saves } = await openComposer({ reply })
  expect(composer.state.record?.draft.to).toBe('root@server')
  await pass(5000)
  expect(saves).toHaveLength(0)
})

test('a draft is shown as saved after a letter was typed and deleted again', async () => {
  const { composer, saves } = await openComposer()
  for (const body of ['one', 'onex', 'one']) {
    composer.edit({ body })
    // "onex" gets no pause, so it is replaced before the autosave delay ends. The second pause
    // reaches the branch of `saveChanges` that corrects the status without saving.
    if (body === 'one') await pass(2000)
  }
  expect(composer.state.status).toBe('Saved to Drafts')
  expect(saves).toHaveLength(1)
})

test.each([
  ['reply', '', 0],
  ['forward', '', 0],
  ['reply', 'The long one.', 1],
] as const)('an untouched %s with the quick reply %j is saved %i times', async (mode, body, times) => {
  const { composer, saves } = await openComposer({
    reply: { mode, message, quick: { body, send: false, onTaken: () => {} } },
  })
  await pass(5000)
  // Time passes before and after closing, so that a second save from either the autosave or the
  // closing would be counted.
  close(composer)
  await pass(5000)
  expect(composer.state.open).toBe(false)
  expect(saves).toHaveLength(times)
})
