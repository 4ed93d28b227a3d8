import type { DraftSaveInput, DraftUpload } from '../../shared/mail/drafts.ts'
import { ApiError } from './request.ts'

/** The server remembers no more of a sign-in either. */
const MOST_FILES = 100

/** What this page has uploaded for drafts, by the id that each file got first, and as the server knows it now. */
const uploaded = new Map<string, { file: File; now: DraftUpload }>()

export function rememberUpload(file: File, upload: DraftUpload): DraftUpload {
  uploaded.set(upload.uploadId, { file, now: upload })
  const [oldest] = uploaded.keys()
  if (uploaded.size > MOST_FILES) uploaded.delete(oldest!)
  return upload
}

/**
 * Saves a draft. After its restart, and under a new sign-in, the server no longer knows files that no draft had yet: it
 * gets them once more, while the draft goes on with the ids that it has.
 */
export async function saveWithReuploads<Saved>(
  draft: DraftSaveInput,
  save: (draft: DraftSaveInput) => Promise<Saved>,
  upload: (file: File) => Promise<DraftUpload>,
): Promise<Saved> {
  try {
    return await save(asKnown(draft))
  } catch (error) {
    const own = (draft.attachments ?? []).flatMap(({ uploadId = '' }) => uploaded.get(uploadId) ?? [])
    if (!(error instanceof ApiError) || error.code !== 'ATTACHMENT_CHANGED' || own.length === 0) throw error
    for (const each of own) each.now = await upload(each.file)
    return save(asKnown(draft))
  }
}

function asKnown(draft: DraftSaveInput): DraftSaveInput {
  const attachments = draft.attachments?.map((attachment) => {
    const now = uploaded.get(attachment.uploadId ?? '')?.now
    return now ? { ...attachment, blobId: now.blobId, uploadId: now.uploadId } : attachment
  })
  return attachments ? { ...draft, attachments } : draft
}
