/*
 * Loads, saves, sends and schedules the messages of one account, as a part of its live source. Two
 * things are kept between calls: the last writing options, and the attachment size of each draft.
 * Loading or saving a draft notes that size, and saving and sending derive their timeout from it.
 * Uploaded files are remembered by id, so that a save can upload them again if the server has lost
 * them.
 */
import type { PublicSession } from '../../shared/accounts/session.ts'
import { ATTACHMENT_LIMIT } from '../../shared/lib/attachment-limit.ts'
import { isNonEmptyString, isObject } from '../../shared/lib/json.ts'
import { transferTimeout } from '../../shared/lib/transfer-time.ts'
import type { DraftUpload } from '../../shared/mail/drafts.ts'
import type { WritingOptions } from '../../shared/mail/mail.ts'
import { accountApi } from './account-api.ts'
import { rememberUpload, saveWithReuploads } from './draft-uploads.ts'
import type { LiveSource } from './source.ts'
import { uploadWithProgress } from './upload.ts'

const MESSAGE_TIMEOUT_MS = 60_000

/** Saves and sends messages. */
export function drafts(session: PublicSession, accountId: string) {
  const { connection, path, get, post, action, read } = accountApi(session, accountId)

  let writingOptions: WritingOptions | undefined
  /** The total size of the attachments of each draft, by `draftId`. */
  const attachmentBytes = new Map<string, number>()
  // A draft without attachments is noted as 0, which is not the same as an unknown draft: 0 gives
  // the shortest timeout of 60 seconds, while an unknown draft is treated as if it had
  // `ATTACHMENT_LIMIT` bytes.
  const noteAttachments = (draftId: string, files: readonly { size: number }[] = []) =>
    attachmentBytes.set(
      draftId,
      files.reduce((sum, { size }) => sum + size, 0),
    )
  /** If the connection stalls, the composer can't be closed for this long. So it depends on the size of the message. */
  const draftTimeout = (draftId?: string) =>
    transferTimeout(2 * (attachmentBytes.get(draftId ?? '') ?? ATTACHMENT_LIMIT), MESSAGE_TIMEOUT_MS)

  const uploadFile: NonNullable<LiveSource['uploadDraftFile']> = (file, signal, onProgress) => {
    // Drops parameters and evens out the case: `Text/Plain; charset=utf-8` becomes `text/plain`.
    // Browsers leave the type empty for files they don't recognize, hence the fallback.
    const type = file.type.split(';')[0]!.trim().toLowerCase() || 'application/octet-stream'
    const url = connection.url(path('draft-upload', { name: file.name, type }))
    // Ties the check to this file, because the receipt has to state the same size as the file that
    // was sent.
    const isReceipt = (value: unknown) => isDraftUpload(value, file.size)
    return uploadWithProgress(url, file, session.csrf, isReceipt, signal, onProgress)
  }

  return {
    async writingOptions(signal) {
      writingOptions = await get('writing-options', {}, signal)
      return writingOptions
    },
    lastWritingOptions: () => writingOptions,
    async loadDraft(id, signal) {
      // The size isn't known until the draft has arrived, so this waits as long as for the largest
      // message. The sizes noted next serve later saves and sends.
      const draft = await get('draft', { id }, signal, draftTimeout())
      noteAttachments(draft.draftId, draft.attachments)
      return draft
    },
    loadCurrentDraft: (draftId) => get('draft', { draftId }, undefined, draftTimeout()),
    saveDraft(draft) {
      // Has to come before the timeout is computed, so that files added since the last save count.
      // The timeout applies to each attempt to save, not to the uploads in between.
      noteAttachments(draft.draftId, draft.attachments)
      const timeoutMs = draftTimeout(draft.draftId)
      return saveWithReuploads(
        draft,
        (currentDraft) => post('draft-save', { accountId, draft: currentDraft }, undefined, timeoutMs),
        uploadFile,
      )
    },
    // Remembered under the id from the receipt, which is what `saveDraft` later uses to find the
    // file again.
    uploadDraftFile: async (file, signal, onProgress) =>
      rememberUpload(file, await uploadFile(file, signal, onProgress)),
    // The size comes from an earlier load or save with the same `draftId`. Without one, the
    // longest timeout applies.
    sendDraft: (draft) => post('send', { accountId, draft }, undefined, draftTimeout(draft.draftId)),
    sendStatus: ({ id, draftId }) => get('send-status', { id, draftId }),
    scheduled: ({ status, position = 0, queryState }, signal) =>
      get('scheduled', { status, position, queryState }, signal),
    cancelScheduled: action('scheduled-cancel'),
    ...(session.templatesAvailable && {
      templates: { list: read('mail-templates'), act: action('mail-templates') },
    }),
    createIdentity: action('identity-create'),
    saveIdentity: action('identity-save'),
  } satisfies Partial<LiveSource>
}

function isDraftUpload(value: unknown, size: number): value is DraftUpload {
  if (!isObject(value) || value.size !== size) return false
  return (
    isNonEmptyString(value.uploadId) &&
    isNonEmptyString(value.blobId) &&
    isNonEmptyString(value.name) &&
    isNonEmptyString(value.type)
  )
}
