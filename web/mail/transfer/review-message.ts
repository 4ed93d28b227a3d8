/*
 * Takes one row of the import list through extracting, uploading and the server's review, and
 * records each step in the store, which all functions here share. A row without a receipt gets a
 * new review. A row with one first gives up its old uploads, then renews the same receipt with a
 * new upload, and the result applies to all rows that share it. Errors become a row state and
 * message, and decide whether the next file can follow.
 */
import type { ImportReceipt, ImportReviewAction } from '../../../shared/mail/mail-transfer.ts'
import { ApiError, isSessionExpired } from '../../api/request.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { FALLBACK_ERROR, hasCode, isServerError, retryTime } from './import-errors.ts'
import type { ImportRow } from './import-row.ts'
import type { ImportStore } from './import-store.ts'
import { restoreAction } from './saved-folders.ts'

/** Uploads a file and has the server review it. Returns whether the next file can follow. */
export async function reviewMessage(store: ImportStore, row: ImportRow, signal: AbortSignal): Promise<boolean> {
  const { key, receipt, state } = row
  const isSameRow = (other: ImportRow) => other.key === key
  try {
    if (receipt) await releaseUploads(store, receipt)
    // `row` was passed in before the release and may still hold the released upload, so
    // `row.upload` is ignored in that case and the file is uploaded again.
    const isReleased = receipt !== undefined || state === 'rejected'
    const upload = (isReleased ? undefined : row.upload) ?? (await uploadFile(store, row, signal))
    // Storing the upload before the review lets a later attempt reuse it if only the review fails.
    store.update(isSameRow, { upload, state: 'reviewing', error: undefined })
    const { item, duplicate } = receipt
      ? await store.api.renew({ id: receipt.id, revision: receipt.revision, uploadId: upload.uploadId }, signal)
      : await store.api.review(reviewAction(store, row, upload.uploadId), signal)
    // The rows are read after the request, so receipts that arrived in the meantime count. A
    // renewed row is left out, because sharing its receipt with other rows is expected.
    const isInBatch = !receipt && store.state.rows.some((other) => other.key !== key && other.receipt?.id === item.id)
    // This has to come first: the next update finds rows by receipt, and a new row has none until
    // now.
    store.update(isSameRow, { receipt: item, duplicate: duplicate || isInBatch })
    // Rows that share a receipt contain identical messages, so one new upload is enough for all of them.
    store.update((other) => other.receipt?.id === item.id, { needsReview: false, ...(receipt && { upload }) })
    store.updateReceipt(item)
    if (item.phase !== 'prepared') void store.api.release(upload.uploadId).catch(() => {})
    return true
  } catch (error) {
    // The history is only checked after a server error. That takes time, so `isRunning` is read
    // afterwards.
    const isUnavailable = isServerError(error) && !(await store.canReloadHistory())
    const resumeTime = retryTime(store, error, isUnavailable)
    if (store.isRunning) showReviewError(store, row, error, signal.aborted, resumeTime !== undefined)
    // `stopsReview` comes last because it also sets the resume time, which must not happen after a
    // pause or once the import has ended.
    return !signal.aborted && store.isRunning && !stopsReview(store, error, resumeTime)
  }
}

async function uploadFile(
  store: ImportStore,
  { key, file }: ImportRow,
  signal: AbortSignal,
): Promise<NonNullable<ImportRow['upload']>> {
  const isSameRow = (other: ImportRow) => other.key === key
  store.update(isSameRow, { state: 'extracting', error: undefined })
  const bytes = await file.open(signal)
  store.update(isSameRow, { state: 'uploading', loaded: 0 })
  const upload = await store.api.upload(bytes, signal, (loaded) => store.update(isSameRow, { loaded }))
  return { ...upload, uploadedAt: Date.now() }
}

function reviewAction(store: ImportStore, { file }: ImportRow, uploadId: string): ImportReviewAction {
  const { restoring, destinations, choices } = store.state
  // Throws if a folder has no destination yet. The upload is already stored by then, so the next
  // attempt can use it.
  if (file.backup && restoring) return { uploadId, restore: restoreAction(file.backup, destinations) }
  return { uploadId, ...choices, fallbackDate: file.receivedAt }
}

async function releaseUploads(store: ImportStore, { id }: ImportReceipt): Promise<void> {
  for (const { receipt, upload } of store.state.rows)
    if (receipt?.id === id && upload) await store.api.release(upload.uploadId).catch(() => {})
  // Even if a release failed, no row may keep the old upload. The flag stays set until a renewal
  // succeeds.
  store.update(({ receipt }) => receipt?.id === id, { upload: undefined, needsReview: true })
}

function showReviewError(
  store: ImportStore,
  { key, receipt }: ImportRow,
  error: unknown,
  paused: boolean,
  willRetry: boolean,
): void {
  const isExpired = hasCode(error, 'IMPORT_UPLOAD_EXPIRED')
  const message = errorMessage(error, FALLBACK_ERROR)
  if (receipt) {
    // Rows with a receipt keep it and fail together, while a row without one returns to "selected"
    // below if it can be tried again.
    const state = isExpired || willRetry ? 'expired' : 'error'
    const errorText = paused ? 'Refresh paused. The saved import attempt was not reset.' : message
    store.update((other) => other.receipt?.id === receipt.id, { state, needsReview: true, error: errorText })
    return
  }
  const state = paused || isExpired || willRetry ? 'selected' : 'error'
  const errorText = paused ? 'Paused. This message has not been imported.' : message
  store.update((other) => other.key === key, {
    state,
    error: willRetry ? undefined : errorText,
    ...(isExpired && { upload: undefined, loaded: 0 }),
  })
}

/**
 * Whether every further file would fail with the same error. If the mail server limits uploads, the review continues
 * as soon as it accepts them again.
 */
function stopsReview(store: ImportStore, error: unknown, resumeTime: number | undefined): boolean {
  // A known resume time stops the review by itself. Status 429 without one stops it too, but
  // leaves nothing to wait for.
  if (resumeTime !== undefined) store.set({ resumeTime })
  return (
    resumeTime !== undefined ||
    isSessionExpired(error) ||
    hasCode(error, 'IMPORT_CHECK_CONTINUE') ||
    hasCode(error, 'IMPORT_HISTORY_FULL') ||
    (error instanceof ApiError && error.status === 429)
  )
}
