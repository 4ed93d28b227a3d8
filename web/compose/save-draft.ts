import type { DraftUpload, SavedDraft } from '../../shared/mail/drafts.ts'
import { ApiError, isSessionExpired } from '../api/request.ts'
import { UnconfirmedWrite } from '../api/unconfirmed-write.ts'
import { pause } from '../lib/clock.ts'
import { errorMessage } from '../lib/error-message.ts'
import { attachmentKey, composerImageKey, mergeSavedAttachments } from './attachments.ts'
import type { Composer, ComposerState } from './composer.ts'
import {
  type ComposerAttachment,
  type ComposerDraft,
  type DraftRequest,
  draftFingerprint,
  withoutDeleted,
} from './composer-draft.ts'
import { senderOf, sendingAddress } from './composer-sender.ts'
import { isTextChanging, setFiles } from './file-work.ts'
import { IN_TAB_DRAFTS, isSaved } from './in-tab-drafts.ts'
import { forgetUploads } from './signatures/signature-uploads.ts'

/** How often a save is repeated while another tab is saving the same draft. */
const BUSY_RETRIES = 2
const BUSY_RETRY_DELAY_MS = 3000

/** After these errors, the draft may have been saved, or can be saved later. */
const UNCERTAIN_CODES = ['SAVE_UNCERTAIN', 'CONNECTION_FAILED', 'DRAFT_BUSY', 'REQUEST_FAILED', 'NOT_CONFIGURED']
/** The saved draft can no longer be replaced. Its text can only be saved as a new draft. */
export const CONFLICT_CODES = ['DRAFT_CHANGED', 'UNSUPPORTED_DRAFT']
/** The request was rejected before the server could look for an earlier attempt. */
const EARLY_REJECTIONS = ['INVALID_CSRF', 'INVALID_ORIGIN', 'CONNECTION_CHANGED', 'DRAFT_CHANGED']

const EDITS_KEPT = 'Your edits are kept in this tab.'
const SEND_PENDING = 'Check send status before editing or sending again.'
const SENT_ELSEWHERE = 'This message was sent from another window or device. Your text is still in this tab.'

export function newSave(): UnconfirmedWrite<DraftRequest, SavedDraft> {
  return new UnconfirmedWrite(({ status, code }, isRetry) => {
    if (UNCERTAIN_CODES.includes(code)) return false
    return !isRetry || !(EARLY_REJECTIONS.includes(code) || status === 401 || status === 429 || status >= 500)
  })
}

/** Saves the current text. If the outcome of an earlier save is unknown, that one is repeated first. */
export async function saveAll(composer: Composer): Promise<void> {
  const isRepeated = composer.state.record?.save.request !== undefined
  await save(composer)
  if (isRepeated && !composer.state.error) await save(composer)
}

/** Saves the current text, or `savedDraft` instead. */
export async function save(composer: Composer, savedDraft?: ComposerDraft): Promise<void> {
  const { record, busy } = composer.state
  const saveDraft = composer.source?.saveDraft
  if (!record || !saveDraft || busy || isTextChanging(composer) || record.draft.submissionPending) return
  const { draft, save: attempt } = record
  if (draft.id && !draft.requiresNewRevision && isSaved(record)) return closeIfRequested(composer)
  if (!attempt.request && !hasSender(composer)) return
  const isAutosaved = savedDraft !== undefined
  composer.set({ busy: true, isAutosaved, error: '', saveFailure: null, canCopy: false, status: 'Saving to Drafts…' })
  const send = (request: DraftRequest) =>
    retryWhileBusy(composer, () => attempt.send(request, (draft) => composer.whileOpen(saveDraft(draft))))
  let request = attempt.request ?? newRequest(savedDraft ?? draft)
  try {
    const saved = await send(request).catch(async (error) => {
      request = await withMissingFiles(composer, request, error)
      return send(request)
    })
    applySavedDraft(composer, request, saved)
  } catch (error) {
    showSaveError(composer, await withSendStatus(composer, error))
  }
}

/** Deleted images are only kept for undo. On another device, they would look like attachments, and be sent. */
function newRequest(draft: ComposerDraft): DraftRequest {
  return { ...draft, attachments: withoutDeleted(draft.attachments), operationId: crypto.randomUUID() }
}

/**
 * Uploads the files again that the saved draft no longer has: images that were deleted and restored, or files that were
 * removed on another device. Throws the error if there are none.
 */
async function withMissingFiles(composer: Composer, request: DraftRequest, error: unknown): Promise<DraftRequest> {
  const upload = composer.source?.uploadDraftFile
  if (!(error instanceof ApiError) || error.code !== 'ATTACHMENT_CHANGED' || !upload) throw error
  const uploads = new Map<string, Partial<DraftUpload>>()
  for (const attachment of request.attachments) {
    const { uploadId, firstUploadId, sourceId, name, type } = attachment
    const image = composer.localImages.get(composerImageKey(attachment) ?? '')
    if (uploadId || sourceId === request.id) continue
    if (image) {
      const file = new File([image], name, { type })
      uploads.set(attachmentKey(attachment), await composer.whileOpen(upload(file, composer.signal)))
    } else if (firstUploadId) uploads.set(attachmentKey(attachment), { uploadId: firstUploadId })
  }
  if (uploads.size === 0) throw error
  const replace = (attachments: ComposerAttachment[]) =>
    attachments.map((attachment) => ({ ...attachment, ...uploads.get(attachmentKey(attachment)) }))
  composer.changeDraft({ attachments: replace(composer.state.record!.draft.attachments) })
  return newRequest({ ...request, attachments: replace(request.attachments) })
}

/** Whether the message has a complete sender. Otherwise says what is missing. */
export function hasSender(composer: Composer): boolean {
  if (sendingAddress(composer)) return true
  const error = senderOf(composer) ? 'Finish the sender address for the selected domain.' : 'Choose a sender.'
  composer.set({ error, saveFailure: 'sender', closing: false })
  return false
}

/** Explains the error if the message was sent from another window or device: otherwise, people would send it again. */
async function withSendStatus(composer: Composer, error: unknown): Promise<unknown> {
  const { id, draftId } = composer.state.record!.draft
  const sendStatus = composer.source?.sendStatus
  if (!(error instanceof ApiError) || error.code !== 'DRAFT_CHANGED' || !id || !sendStatus) return error
  const { status } = await composer.whileOpen(sendStatus({ id, draftId })).catch(() => ({ status: 'unknown' }))
  if (status !== 'accepted' && status !== 'scheduled') return error
  return new ApiError(error.status, error.code, SENT_ELSEWHERE)
}

async function retryWhileBusy<T>(composer: Composer, send: () => Promise<T>): Promise<T> {
  for (let retries = BUSY_RETRIES; ; retries--) {
    try {
      return await send()
    } catch (error) {
      if (retries === 0 || !(error instanceof ApiError) || error.code !== 'DRAFT_BUSY') throw error
    }
    await composer.whileOpen(pause(composer.clock, BUSY_RETRY_DELAY_MS, composer.signal))
  }
}

/** Keeps what the user has typed in the meantime. It is saved next. */
function applySavedDraft(composer: Composer, request: DraftRequest, response: SavedDraft): void {
  const record = composer.state.record!
  const { id, requiresNewRevision, submissionPending, warning } = response
  const files = mergeSavedAttachments(request.attachments, response.attachments, record.draft.attachments)
  const draft = { ...record.draft, id, requiresNewRevision, submissionPending, attachments: files.current }
  const saved = draftFingerprint({ ...request, attachments: files.saved })
  const status = draftFingerprint(draft) === saved ? 'Saved to Drafts' : 'Unsaved changes'
  const isAutosaved = composer.state.isAutosaved && !request.attachments.some(({ uploadId }) => uploadId)
  const changes = { busy: false, isAutosaved, status: warning ?? status }
  composer.setRecord({ ...record, draft, saved, savedAt: Date.now() }, changes)
  closeIfRequested(composer)
}

function showSaveError(composer: Composer, error: unknown): void {
  const code = error instanceof ApiError ? error.code : ''
  if (composer.state.closing && isSessionExpired(error)) {
    closeForSignIn(composer)
    return
  }
  if (code === 'SEND_UNCERTAIN') composer.changeDraft({ submissionPending: true })
  if (code === 'ATTACHMENT_CHANGED') forgetUploads(composer.source?.uploadDraftFile)
  const saveFailure = saveFailureOf(error)
  // The address of a group may have changed, for example.
  if (saveFailure === 'sender') composer.writing.refreshOptions().catch(() => {})
  composer.set({
    busy: false,
    closing: false,
    canCopy: CONFLICT_CODES.includes(code),
    status: EDITS_KEPT,
    error: errorMessage(error, 'The draft could not save. Your text is kept in this tab.'),
    saveFailure,
  })
}

function saveFailureOf(error: unknown): ComposerState['saveFailure'] {
  const { status, code } = error instanceof ApiError ? error : { status: 0, code: '' }
  if (!code || UNCERTAIN_CODES.includes(code) || status === 429 || status >= 500) return 'temporary'
  if (isSessionExpired(error)) return 'signedOut'
  if (code === 'DRAFT_PERMISSION') return 'sender'
  return status === 400 || status === 413 ? 'invalid' : 'other'
}

/** Closes the composer when everything is saved. */
export async function close(composer: Composer): Promise<void> {
  const { busy, sending, files } = composer.state
  if (sending || files.work) return
  if (busy) {
    if (composer.state.record) composer.set({ closing: true })
    return
  }
  const { record } = composer.state
  if (record?.pendingFileNames.length) {
    const error = 'Some files have not uploaded. Retry or remove the pending files before closing.'
    composer.set({ closing: false })
    setFiles(composer, { error })
    return
  }
  if (!record || isSaved(record)) {
    const id = record?.draft.id
    const { account, navigation } = composer.writing.workspace
    navigation.set({ savedDraft: id ? { scope: composer.scope, id, openedId: composer.intent.draftId } : undefined })
    const { source } = account.state
    const ownAccount = source.mode === 'live' ? source.ownAccount : undefined
    // People would look for it in the Drafts folder of the shared mailbox, which they see.
    if (id && ownAccount?.draftScope === composer.scope)
      composer.notify(`Saved to Drafts of ${ownAccount.accountName}.`)
    return discard(composer)
  }
  if (record.draft.submissionPending) {
    // Edits that can't be saved are discarded only by the button beside the error.
    composer.set({ error: composer.state.error || SEND_PENDING })
    return
  }
  composer.set({ closing: true })
  await save(composer)
}

/** Closes the composer without saving. The draft on the server stays. */
export function discard(composer: Composer): void {
  IN_TAB_DRAFTS.delete(composer.scope)
  composer.end()
  composer.writing.close()
}

/** Closes the composer so that the user can sign in again. The text is kept until then. */
function closeForSignIn(composer: Composer): void {
  composer.end()
  composer.writing.close()
  composer.notify(EDITS_KEPT)
}

function closeIfRequested(composer: Composer): void {
  const { record, closing } = composer.state
  if (closing && record && isSaved(record)) close(composer)
}
