import { expect, test, vi } from 'vitest'
import type { LiveSource, MailFolder } from '../api/source.ts'
import { moveToTrash } from './move-to-trash.ts'
import { openComposer, pass } from './test-composer.ts'

test('a message with an unfinished recipient can be thrown away, also after an earlier error', async () => {
  const membership = vi.fn(async () => [{}])
  const mailboxes = async () => [{ id: 'trash', role: 'trash', myRights: { mayAddItems: true } }] as MailFolder[]
  const { composer, saves } = await openComposer({}, { membership, mailboxes } as unknown as Partial<LiveSource>)
  composer.edit({ to: 'jonas@tavro.test, astr', body: 'The pond is frozen.' })
  const { notices } = composer.writing.workspace
  notices.showError('An earlier message could not be moved.')
  moveToTrash(composer)
  await pass(3000)
  expect(notices.state).toMatchObject({ error: '', undo: { text: 'Moved to Trash.' } })
  expect(saves.map(({ to }) => to)).toEqual(['jonas@tavro.test'])
  expect(membership).toHaveBeenCalledOnce()
  expect(composer.state.open).toBe(false)
})
