/*
 * Runs a real composer against scripted server answers and checks what `saveAsCopy` sends and
 * leaves in the state. Three of the tests reach the copy through a save refused with
 * DRAFT_CHANGED, which sets `canCopy`; the last gets there through an unconfirmed sending.
 * Refusals are queued or built into fake source methods, `pass` lets timers and requests proceed,
 * and the recorded requests are then compared. The order matters: without `canCopy`, `saveAsCopy`
 * returns without doing anything.
 */
import { expect, test, vi } from 'vitest'
import type { SavedDraft } from '../../shared/mail/drafts.ts'
import type { DraftRequest } from './composer-draft.ts'
import { saveAsCopy } from './save-as-copy.ts'
import { send } from './send-message.ts'
import { identity, openComposer, pass, refused, type Sending, writingOptions } from './test-composer.ts'

test('a draft that was changed elsewhere can be saved as a copy', async () => {
  const { composer, saves, failures } = await openComposer()
  failures.push(refused(409, 'DRAFT_CHANGED'))
  composer.edit({ body: 'one' })
  await pass(1200)
  expect(saves).toHaveLength(1)
  expect(composer.state).toMatchObject({ canCopy: true, error: 'DRAFT_CHANGED' })
  // The copy takes over the caret position before its body is mounted again, so there has to be a
  // text field to read it from.
  composer.fields.body = Object.assign(document.createElement('textarea'), { value: 'one' })
  saveAsCopy(composer)
  await pass(200)
  expect(composer.caret).toBe('one'.length)
  expect(saves[1]?.draftId).not.toBe(saves[0]?.draftId)
  expect(composer.state).toMatchObject({ title: 'New draft copy', error: '', status: 'Saved to Drafts' })
})

test('such a copy keeps its images, which the other draft no longer provides', async () => {
  const uploadDraftFile = async ({ name, type, size }: File) => ({ blobId: 'b', uploadId: 'u', name, type, size })
  const sender = { ...identity, htmlSignature: `<img src="data:image/gif;base64,${btoa('GIF89a-pond-')}">` }
  const saves: DraftRequest[] = []
  const saveDraft = async (draft: DraftRequest) => {
    saves.push(draft)
    // The first save has no id and succeeds. It gives the draft the id 'r', so the save of 'two'
    // is the one that conflicts.
    if (draft.id) throw refused(409, 'DRAFT_CHANGED')
    // The copy has no id, but its files still point to 'r' and have no upload id. This refusal
    // makes `save` fill in upload ids and send once more.
    if (draft.attachments.some(({ uploadId }) => !uploadId)) throw refused(409, 'ATTACHMENT_CHANGED')
    const attachments = draft.attachments.map(({ uploadId: _, ...file }) => ({ ...file, sourceId: 'r', partId: '2' }))
    return { ...draft, attachments, id: 'r', requiresNewRevision: false } as unknown as SavedDraft
  }
  const options = { ...writingOptions, identities: [sender] }
  const { composer } = await openComposer({}, { uploadDraftFile, saveDraft }, options)
  await expect.poll(() => composer.state.record?.draft.attachments).toHaveLength(1)
  const photo = new File(['GIF89a-wall'], 'wall.gif', { type: 'image/gif' })
  composer.localImages.set('wall', photo)
  const image = { ...(await uploadDraftFile(photo)), cid: 'wall' }
  composer.edit({ attachments: [...composer.state.record!.draft.attachments, image] })
  for (const body of ['one', 'two']) {
    composer.edit({ body })
    await pass(1200)
  }
  expect(saves.at(-1)?.attachments).toMatchObject([{ sourceId: 'r' }, { sourceId: 'r' }])
  await saveAsCopy(composer)
  expect(saves.at(-1)?.attachments).toMatchObject([{ uploadId: 'u' }, { uploadId: 'u', cid: 'wall' }])
})

test.each([
  ['was edited', ['plan.txt'], /again: bill.txt$/],
  ['no longer exists', [], /again: plan.txt, bill.txt$/],
])('if the other draft %s, such a copy has its files, and names those that are missing', async (_, kept, missing) => {
  const file = { blobId: 'b', partId: '2', type: 'text/plain', size: 3 }
  const attachments = kept.map((name) => ({ ...file, name, sourceId: 'new' }))
  const loadDraft = async () => {
    // `loadOther` takes this code to mean that the draft is gone and returns an empty file list.
    // After another error, the copy would keep its file references as they are.
    if (!kept.length) throw refused(409, 'DRAFT_CHANGED')
    return { id: 'new', attachments } as unknown as SavedDraft
  }
  // Both loaders are needed, because `loadOther` falls back to `loadDraft` when `loadCurrentDraft`
  // fails.
  const { composer, saves, failures } = await openComposer({}, { loadDraft, loadCurrentDraft: loadDraft })
  failures.push(refused(409, 'DRAFT_CHANGED'))
  composer.edit({ attachments: ['plan.txt', 'bill.txt'].map((name) => ({ ...file, name, sourceId: 'old' })) })
  await pass(1200)
  saveAsCopy(composer)
  await pass(200)
  // plan.txt now refers to 'new' instead of 'old'. bill.txt has neither an upload nor a local
  // image, so it is omitted and named in the error.
  expect(saves.at(-1)?.attachments).toEqual(attachments)
  expect(composer.state.files.error).toMatch(missing)
})

test("a message whose sending was never confirmed can be saved as a copy once it certainly isn't being sent", async () => {
  const sendDraft = vi.fn<Sending>().mockRejectedValueOnce(refused(503, 'CONNECTION_FAILED'))
  const sendStatus = vi.fn<Sending>().mockResolvedValue({ status: 'unknown' })
  const { composer, saves } = await openComposer({}, { sendDraft, sendStatus })
  composer.edit({ to: 'jonas@tavro.test', subject: 'Pond', body: 'one' })
  send(composer)
  await pass(2000)
  await send(composer)
  expect(composer.state.canCopy).toBe(false)
  sendStatus.mockResolvedValue({ status: 'unknown', isOver: true })
  await send(composer)
  saveAsCopy(composer)
  await pass(200)
  expect(saves.at(-1)?.draftId).not.toBe(saves[0]?.draftId)
  // `save` returns early while `submissionPending` is set, so a copy that kept the flag could not
  // be stored.
  expect(composer.state.record?.draft).toMatchObject({ body: 'one', submissionPending: undefined })
})
