import { type ImportReceipt, isSettled } from '../../../shared/mail/mail-transfer.ts'
import { isSessionExpired } from '../../api/request.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { FALLBACK_ERROR, hasCode, isServerError, retryTime } from './import-errors.ts'
import type { ImportRow, RowState } from './import-row.ts'
import type { ImportStore } from './import-store.ts'

/** Delays in milliseconds before checking whether a message was imported although the server's response was lost. */
const CHECK_DELAYS_MS = [500, 3000, 15_000]

/** Imports a reviewed message. Returns whether the import can continue with the next one. */
export async function importMessage(store: ImportStore, receipt: ImportReceipt): Promise<boolean> {
  const hasReceipt = (row: ImportRow) => row.receipt?.id === receipt.id
  store.update(hasReceipt, { state: 'importing' })
  try {
    const result = await confirmImport(store, await store.api.execute(receipt))
    const uploads = store.state.rows.filter(hasReceipt).flatMap(({ upload }) => upload ?? [])
    // The server may return the receipt of an earlier import of the same message instead, with another id.
    store.update(hasReceipt, { receipt: result })
    store.updateReceipt(result)
    if (isSettled(result.phase)) for (const { uploadId } of uploads) void store.api.release(uploadId).catch(() => {})
    if (result.phase !== 'pending') return true
    store.set({ notice: 'An import is unconfirmed. Check its status before continuing.' })
    return false
  } catch (error) {
    return handleError(store, receipt, error)
  }
}

/** Finds out what has become of the message. Returns whether the import can continue with the next one. */
async function handleError(store: ImportStore, receipt: ImportReceipt, error: unknown): Promise<boolean> {
  const setState = (state: RowState, errorText: string) =>
    store.update((row) => row.receipt?.id === receipt.id, { state, error: errorText })
  const isReloaded = await store.canReloadHistory()
  const isUnavailable = isServerError(error) && !isReloaded
  const saved = store.state.options?.items.find(({ id }) => id === receipt.id)
  const latest = saved && isReloaded ? await confirmImport(store, saved) : saved
  if (latest) store.updateReceipt(latest)
  if (isSettled(latest?.phase)) return true
  // Trying again is safe: if the import has already started, the server only returns its status.
  if (store.state.isImportingAll && latest?.phase !== 'pending')
    store.set({ resumeTime: retryTime(store, error, isUnavailable) })
  // An error with one message doesn't stop the others if it is certain that this message was not imported.
  const canSkip = isReloaded && latest?.phase === 'prepared' && store.state.resumeTime === undefined
  if (latest?.phase === 'prepared' && hasCode(error, 'IMPORT_UPLOAD_EXPIRED')) {
    const errorText = 'The temporary upload expired. Refresh reviews, then confirm the import again.'
    // After a restart, the server has lost all uploads.
    store.update((row) => row.receipt?.phase === 'prepared', { state: 'expired', needsReview: true })
    setState('expired', errorText)
  } else
    setState(latest?.phase === 'prepared' ? 'ready' : (latest?.phase ?? 'pending'), errorMessage(error, FALLBACK_ERROR))
  return store.state.isImportingAll && canSkip && !isSessionExpired(error)
}

/** Checks an unconfirmed import several times and returns its latest receipt. */
async function confirmImport(store: ImportStore, receipt: ImportReceipt): Promise<ImportReceipt> {
  let latest = receipt
  for (const delay of CHECK_DELAYS_MS) {
    if (latest.phase !== 'pending' || !store.isRunning) break
    await new Promise<void>((resolve) => store.clock.after(delay, resolve))
    latest = await store.api.check(receipt.id).catch(() => latest)
  }
  return latest
}
