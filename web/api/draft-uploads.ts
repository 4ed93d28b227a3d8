import type { DraftSaveInput, DraftUpload } from '../../shared/mail/drafts.ts'
import { ApiError } from './request.ts'

/** The server's limit for each sign-in is the same. */
const MAX_FILES = 200

/**
 * The uploads of this page, by the id that each file got first, with the id that the server uses now. It is undefined
 * until the file is uploaded.
 */
const uploads = new Map<string, { file: File; current?: DraftUpload }>()

/** Lets a draft contain a file that is only uploaded when the draft is saved. */
export function uploadLater(file: File): DraftUpload {
  const id = crypto.randomUUID()
  remember(id, { file })
  return { uploadId: id, blobId: id, name: file.name, type: file.type, size: file.size }
}

export function rememberUpload(file: File, upload: DraftUpload): DraftUpload {
  remember(upload.uploadId, { file, current: upload })
  return upload
}

function remember(uploadId: string, upload: { file: File; current?: DraftUpload }): void {
  uploads.set(uploadId, upload)
  const [oldest] = uploads.keys()
  if (uploads.size > MAX_FILES) uploads.delete(oldest!)
}

/**
 * Saves a draft. After a restart or a new sign-in, the server no longer knows uploads that weren't part of a saved
 * draft. They are uploaded again, while the composer keeps using the original ids.
 */
export async function saveWithReuploads<Saved>(
  draft: DraftSaveInput,
  save: (draft: DraftSaveInput) => Promise<Saved>,
  upload: (file: File) => Promise<DraftUpload>,
): Promise<Saved> {
  const ownUploads = (draft.attachments ?? []).flatMap(({ uploadId = '' }) => uploads.get(uploadId) ?? [])
  for (const each of ownUploads) each.current ??= await upload(each.file)
  try {
    return await save(withCurrentIds(draft))
  } catch (error) {
    if (!(error instanceof ApiError) || error.code !== 'ATTACHMENT_CHANGED' || ownUploads.length === 0) throw error
    for (const each of ownUploads) each.current = await upload(each.file)
    return save(withCurrentIds(draft))
  }
}

function withCurrentIds(draft: DraftSaveInput): DraftSaveInput {
  const attachments = draft.attachments?.map((attachment) => {
    const current = uploads.get(attachment.uploadId ?? '')?.current
    return current ? { ...attachment, blobId: current.blobId, uploadId: current.uploadId } : attachment
  })
  return attachments ? { ...draft, attachments } : draft
}
