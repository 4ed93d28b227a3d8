/*
 * Turns the import state into the buttons that can move an import forward. Files still waiting for
 * a format choice take over: then just cancelling or reading them is offered. Otherwise the rows
 * decide between refreshing, reviewing and importing, and a click calls the shared store. The
 * component keeps no state of its own.
 */
import { isImportable, needsUpload } from './import-row.ts'
import type { ImportState, ImportStore } from './import-store.ts'

interface ImportButtonsProps {
  store: ImportStore
  state: ImportState
}

/** The buttons for the next steps, shown while nothing is running. */
export function ImportButtons({ store, state }: ImportButtonsProps) {
  const { options, rows, waiting, filesWithoutFormat, backups, restoring, destinations, preparing } = state
  if (filesWithoutFormat)
    return (
      <>
        <button type="button" onClick={() => store.set({ filesWithoutFormat: undefined, notice: '' })}>
          Cancel selection
        </button>
        <button type="button" className="primary" onClick={() => void store.add(filesWithoutFormat, state.format)}>
          Read selected files
        </button>
      </>
    )
  const uploadBytes = options?.uploadBytes ?? 0
  // Until the options have loaded, the size limit passed here is 0.
  const importable = rows.filter(({ file }) => isImportable(file, uploadBytes))
  const now = Date.now()
  const hasExpired = importable.some((row) => needsUpload(row, now))
  // Restoring a backup needs destinations first. Importing files already reviewed checks
  // `preparing` alone, so missing destinations don't disable that button.
  const isBlocked = preparing || (backups.length > 0 && restoring && !destinations)
  const ready = store.reviewed().length
  const hasReviewed = rows.some(({ receipt }) => receipt)
  // Zero hides "Import all" and lets "Import reviewed" appear, so the two never show together.
  // With 3 ready and 0 remaining the button reads "Import 3 reviewed"; with 50 remaining, "Import
  // all 50" replaces it. Waiting files count here once some row has a receipt, or during a full
  // import.
  const remaining = state.isImportingAll || (waiting.length > 0 && hasReviewed) ? store.remaining() : 0
  return (
    <>
      {state.resumeTime !== undefined && (
        <button type="button" onClick={() => store.set({ resumeTime: undefined })}>
          Stop waiting
        </button>
      )}
      {hasExpired && (
        <button type="button" disabled={isBlocked} onClick={() => void store.review('expired')}>
          Refresh reviews
        </button>
      )}
      {importable.some(({ receipt }) => !receipt) && (
        <button
          type="button"
          className={ready || remaining ? undefined : 'primary'}
          disabled={isBlocked}
          onClick={() => void store.review()}
        >
          Review files
        </button>
      )}
      {remaining > 0 && (
        <button type="button" className="primary" disabled={isBlocked} onClick={() => void store.importAll()}>
          Import all {remaining.toLocaleString()}
        </button>
      )}
      {ready > 0 && remaining === 0 && (
        <button type="button" className="primary" disabled={preparing} onClick={() => void store.importReviewed()}>
          Import {ready} reviewed
        </button>
      )}
    </>
  )
}
