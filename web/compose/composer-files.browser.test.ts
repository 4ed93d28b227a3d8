/*
 * Checks how adding files works together with saving, typing and pasting. `uploadDraftFile` is
 * replaced in every test to control the result, the failure or the duration of an upload. The
 * tests then compare the attachments in the draft with those in the recorded saves, mostly for
 * cases where an upload and a save overlap. Some calls of `addFiles` are deliberately not awaited,
 * so that the test can act while the files are being processed.
 */
import { expect, test, vi } from 'vitest'
import type { SavedDraft } from '../../shared/mail/drafts.ts'
import type { Composer } from './composer.ts'
import type { DraftRequest } from './composer-draft.ts'
import { addFiles } from './composer-files.ts'
import { pasteFiles } from './paste-files.ts'
import { openComposer, pass, refused } from './test-composer.ts'

test('an upload continues after a rate limit, and after a failed save', async () => {
  // `retryAfter` is in seconds: 1800 s are 1,800,000 ms. The first upload is rejected with this
  // error and later ones succeed.
  const busy = Object.assign(refused(429, 'RATE_LIMITED'), { retryAfter: 1800 })
  const upload = { blobId: 'b', uploadId: 'u', name: 'film.mov', type: 'video/quicktime', size: 3 }
  const uploadDraftFile = vi.fn().mockRejectedValueOnce(busy).mockResolvedValue(upload)
  const { composer, saves, failures } = await openComposer({}, { uploadDraftFile })
  await addFiles(composer, [new File(['abc'], 'film.mov', { type: 'video/quicktime' })])
  expect(composer.state.files).toMatchObject({
    work: null,
    error: expect.stringMatching(/until .+ will continue then/),
  })
  // This stops 5 s before the limit ends, so a second attempt by now would be too early.
  await pass(1_795_000)
  expect(uploadDraftFile).toHaveBeenCalledTimes(1)
  // The next save fails too. The 60 s below cover the rest of the rate limit, the 15 s until
  // saving is retried and the autosave delay.
  failures.push(refused(0, 'CONNECTION_FAILED'))
  composer.edit({ body: 'The film' })
  await pass(60_000)
  // The last save must contain both the text and the file, so neither failure may hold up the
  // other for good.
  expect(saves.at(-1)).toMatchObject({ body: 'The film', attachments: [upload] })
  expect(composer.state.files).toMatchObject({ queue: [], error: '' })
})

test('an image that was deleted from the text takes up no room for other files', async () => {
  const upload = { blobId: 'b', uploadId: 'u', name: 'film.mov', type: 'video/quicktime', size: 900 }
  const { composer } = await openComposer({}, { uploadDraftFile: async () => upload })
  // Both files have 900 bytes. Counting the deleted image would double the total to 1800.
  composer.edit({ attachments: [{ ...upload, uploadId: 'i', name: 'wrong.png', type: 'image/png', isDeleted: true }] })
  await addFiles(composer, [new File(['a'.repeat(900)], 'film.mov', { type: 'video/quicktime' })])
  expect(composer.state.files.error).toBe('')
  // The deleted image may remain in the list, where undo needs it, so this looks for the new file
  // instead of comparing the whole list.
  expect(composer.state.record!.draft.attachments).toContainEqual(upload)
})

test('a picture that waits for the end of a word is in the text although the draft was saved meanwhile', async () => {
  const upload = { blobId: 'b', uploadId: 'u', name: 'hull.gif', type: 'image/gif', size: 12 }
  const saveDraft = async (draft: DraftRequest) => {
    // The stored file comes back with `sourceId` and `partId` instead of its `uploadId`. That
    // changes its `attachmentKey`, so the key from the time of the upload no longer finds it.
    const attachments = draft.attachments.map(({ uploadId: _, ...file }) => ({ ...file, sourceId: 'r1', partId: '2' }))
    return { ...draft, id: 'r1', requiresNewRevision: false, attachments } as unknown as SavedDraft
  }
  const { composer } = await openComposer({}, { uploadDraftFile: async () => upload, saveDraft })
  composer.edit({ html: '<p>The hul</p>' })
  // `composing` stands for a word that is still being entered with an input method. The picture
  // may not be inserted until it is false.
  const editor = { composing: true, insertImage: vi.fn(() => true) }
  composer.editor = editor as unknown as Composer['editor']
  // Not awaited, because the insertion waits for `composing`, which is changed further down. The
  // content begins with the signature of a GIF, so that it passes as an image.
  addFiles(composer, [new File(['GIF89a-hull-'], 'hull.gif', { type: 'image/gif' })], 'image')
  // `sourceId` shows that the response to the save has been merged while the picture is still
  // waiting.
  await vi.waitFor(() => expect(composer.state.record?.draft.attachments).toMatchObject([{ sourceId: 'r1' }]))
  editor.composing = false
  await vi.waitFor(() => expect(editor.insertImage).toHaveBeenCalled())
  // The content id must end up on the attachment as the server returned it. Otherwise the picture
  // in the text would have no file.
  expect(composer.state.record?.draft.attachments).toMatchObject([{ cid: expect.any(String) }])
})

test('text that is typed during a long upload is saved meanwhile', async () => {
  const upload = { blobId: 'b', uploadId: 'u', name: 'film.mov', type: 'video/quicktime', size: 3 }
  const uploadDraftFile = async (_file: File, _signal?: AbortSignal, onProgress?: (bytes: number) => void) => {
    // The upload takes 60 steps of one second, so it is still running when the text is typed after
    // 5 s and when the saves are checked after 10 s.
    for (let second = 0; second < 60; second++) {
      await new Promise((resolve) => setTimeout(resolve, 1000))
      onProgress?.(second / 60)
    }
    return upload
  }
  const { composer, saves } = await openComposer({}, { uploadDraftFile })
  addFiles(composer, [new File(['abc'], 'film.mov', { type: 'video/quicktime' })])
  await pass(5000)
  composer.edit({ body: 'The film' })
  await pass(5000)
  // The first save carries the text without the file, which isn't available yet.
  expect(saves).toMatchObject([{ body: 'The film', attachments: [] }])
  await pass(60_000)
  expect(saves).toHaveLength(2)
  // The id from the first save is used again, so the file is added to the same draft instead of
  // creating a second one.
  expect(saves[1]).toMatchObject({ id: 'r1', body: 'The film', attachments: [upload] })
})

test('files that are added one after another during a save are all uploaded', async () => {
  const uploadDraftFile = async ({ name, type, size }: File) => ({ blobId: 'b', uploadId: name, name, type, size })
  const { composer } = await openComposer({}, { uploadDraftFile })
  composer.edit({ body: 'one' })
  // The autosave starts after 1000 ms, so 50 ms later its request is still under way. The next
  // line makes sure of that.
  await pass(1050)
  expect(composer.state.busy).toBe(true)
  // The second call comes while the first file is still waiting for the save. It must add to the
  // queue, not replace it, and the order must be kept.
  for (const name of ['plan.txt', 'bill.txt']) addFiles(composer, [new File(['abc'], name, { type: 'text/plain' })])
  await pass(1000)
  expect(composer.state.record?.draft.attachments).toMatchObject([{ name: 'plan.txt' }, { name: 'bill.txt' }])
})

test('a file that was added during a save with a lost response is uploaded automatically', async () => {
  const upload = { blobId: 'b', uploadId: 'u', name: 'plan.txt', type: 'text/plain', size: 3 }
  const { composer, failures } = await openComposer({}, { uploadDraftFile: async () => upload })
  // The save is answered as uncertain: it may or may not have been stored. The file is added
  // before that answer arrives.
  failures.push(refused(409, 'SAVE_UNCERTAIN'))
  composer.edit({ body: 'one' })
  await pass(1050)
  addFiles(composer, [new File(['abc'], 'plan.txt', { type: 'text/plain' })])
  // Nothing is edited or added again here, so the upload has to start without help from the user.
  await pass(1000)
  expect(composer.state.files).toMatchObject({ queue: [], error: '' })
  expect(composer.state.record?.draft.attachments).toMatchObject([{ name: 'plan.txt' }])
})

// The last column lists the names of the files that should be attached. Copied cells come with a
// picture of themselves, which isn't wanted, whereas in the other two cases the file is what the
// user copied.
test.each([
  ['cells', { 'text/plain': 'Boots\t20', 'text/html': '<style>td {}</style><table><tr><td>Boots<td>20</table>' }, []],
  ['a picture of a web page', { 'text/html': '<img src="https://a.test/a.png" alt="A pond">' }, ['a.png']],
  ['a file of a folder', { 'text/plain': 'a.png' }, ['a.png']],
])('pasting %s attaches only the intended files', async (_, texts, expected) => {
  const uploadDraftFile = vi.fn(async ({ name, type, size }: File) => ({
    uploadId: 'u',
    blobId: 'b',
    name,
    type,
    size,
  }))
  const { composer } = await openComposer({}, { uploadDraftFile })
  const body = document.createElement('textarea')
  body.ariaLabel = 'Message body'
  body.addEventListener('paste', (event) => pasteFiles(composer, event))
  const clipboardData = new DataTransfer()
  for (const [type, text] of Object.entries(texts)) clipboardData.setData(type, text)
  // The clipboard holds the same picture in every case, so the accompanying texts alone decide
  // whether it is attached.
  clipboardData.items.add(new File(['x'], 'a.png', { type: 'image/png' }))
  // A dispatched paste event inserts nothing by itself. It just runs the listener above.
  body.dispatchEvent(new ClipboardEvent('paste', { clipboardData }))
  await pass(100)
  expect(composer.state.record?.draft.attachments.map(({ name }) => name)).toEqual(expected)
})
