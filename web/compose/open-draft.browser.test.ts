import { expect, test } from 'vitest'
import { openComposer, refused } from './test-composer.ts'

test('a draft that another device has just saved again opens with the text of that device', async () => {
  const loadDraft = async () => Promise.reject(refused(409, 'DRAFT_CHANGED'))
  const loadCurrentDraft = async (draftId: string) =>
    ({ id: 'new', draftId, body: 'At home', attachments: [] }) as never
  const { composer } = await openComposer({ draftId: 'old', permanentDraftId: 'd' }, { loadDraft, loadCurrentDraft })
  expect(composer.state).toMatchObject({ error: '', record: { draft: { id: 'new', body: 'At home' } } })
})

test('people learn that the draft they open was sent or deleted on another device', async () => {
  const loadDraft = async () => Promise.reject(refused(409, 'DRAFT_CHANGED'))
  const loadCurrentDraft = async () => Promise.reject(refused(400, 'INVALID_ID'))
  const { composer } = await openComposer({ draftId: 'old', permanentDraftId: 'd' }, { loadDraft, loadCurrentDraft })
  expect(composer.state.error).toBe('This draft was sent or deleted on another device.')
})
