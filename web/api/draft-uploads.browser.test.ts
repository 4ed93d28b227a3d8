import { expect, test } from 'vitest'
import type { DraftSaveInput, DraftUpload } from '../../shared/mail/drafts.ts'
import { rememberUpload, saveWithReuploads } from './draft-uploads.ts'
import { ApiError } from './request.ts'

test('uploads a file again if the server no longer knows it, then saves the draft', async () => {
  let uploadedIds: string[] = []
  let uploads = 0
  const upload = async ({ name, type, size }: File): Promise<DraftUpload> => {
    const uploadId = `u${++uploads}`
    uploadedIds.push(uploadId)
    return { blobId: `b${uploads}`, name, type, size, uploadId }
  }
  const save = async ({ attachments = [] }: DraftSaveInput) => {
    const ids = attachments.map(({ uploadId }) => uploadId!)
    if (!ids.every((id) => uploadedIds.includes(id))) throw new ApiError(409, 'ATTACHMENT_CHANGED', 'Attach it again.')
    return ids
  }
  const file = new File(['abc'], 'a.txt')
  const draft = { attachments: [rememberUpload(file, await upload(file))] } as unknown as DraftSaveInput
  expect(await saveWithReuploads(draft, save, upload)).toEqual(['u1'])
  // Emptying the list acts as a server restart. Saving with u1 now fails once, the file is
  // uploaded as u2, and the second save succeeds. The draft itself still says u1, so the last call
  // shows that the new id is remembered without another upload.
  uploadedIds = []
  expect(await saveWithReuploads(draft, save, upload)).toEqual(['u2'])
  expect(await saveWithReuploads(draft, save, upload)).toEqual(['u2'])

  // The page has no file for this id, so nothing can be uploaded again and the error has to reach
  // the caller.
  const foreign = { attachments: [{ ...draft.attachments![0]!, uploadId: 'other' }] } as DraftSaveInput
  await expect(saveWithReuploads(foreign, save, upload)).rejects.toMatchObject({ code: 'ATTACHMENT_CHANGED' })
})
