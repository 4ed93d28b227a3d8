/*
 * Shows the current batch as a list, one entry per file, with its state, upload details, planned
 * organization and errors. The list passes its shared props down to the entries, which act through
 * the store or the caller's `onReview`. The buttons for unconfirmed results are exported so that
 * the import history can offer the same actions.
 */
import type { ImportFolder, ImportReceipt } from '../../../shared/mail/mail-transfer.ts'
import { formatDateTime } from '../../lib/local-date-time.ts'
import { flagLabels, formatImportSize, type ImportRow, stateLabel } from './import-row.ts'
import type { ImportStore } from './import-store.ts'

interface ImportQueueProps {
  store: ImportStore
  rows: readonly ImportRow[]
  folders: readonly ImportFolder[]
  busy: boolean
  onReview(receipt: ImportReceipt): void
}

/** The messages of the current batch. */
export function ImportQueue({ rows, ...shared }: ImportQueueProps) {
  // An empty batch renders nothing, not even an empty labelled list.
  if (rows.length === 0) return null
  return (
    <ul className="transfer-list" aria-label="Selected message files">
      {rows.map((row) => (
        <QueueEntry key={row.key} row={row} {...shared} />
      ))}
    </ul>
  )
}

/**
 * Draws one row, with its parts depending on `state` and on which data the row already has.
 * Progress runs from 0 to the file size, so 1,000 of 4,000 bytes loaded fills a quarter of the
 * bar. Pending buttons need a receipt as well as the state, because both of their actions use it.
 * Removal is offered in any state unless `busy` is set.
 */
function QueueEntry({ row, store, folders, busy, onReview }: Omit<ImportQueueProps, 'rows'> & { row: ImportRow }) {
  const { file, state, upload, receipt, loaded, error } = row
  // `location` falls back to the name when it is undefined. The default can use `name` because
  // that is bound earlier in the same pattern.
  const { name, location = name, size } = file
  return (
    <li data-state={state}>
      <div className="transfer-entry">
        <strong>{upload?.subject ?? name}</strong>
        <span className="transfer-state">{stateLabel(row)}</span>
        <small>
          {location} · {formatImportSize(size)}
        </small>
        {upload && (
          <small>
            From: {upload.from}
            {upload.sentAt && ` · ${formatDateTime(upload.sentAt)}`}
            {upload.hasAttachment && ' · Includes attachments'}
          </small>
        )}
        {receipt && <Organization row={row} receipt={receipt} folders={folders} />}
        {state === 'uploading' && <progress aria-label={`Uploading ${name}`} max={size} value={loaded} />}
        {state === 'reviewing' && <small>Checking original bytes against existing mail...</small>}
        {state === 'pending' && (
          <small>The result is unconfirmed. Check it before starting another import of this file.</small>
        )}
        {error && <small className="transfer-error">{error}</small>}
      </div>
      <div className="transfer-buttons">
        {state === 'pending' && receipt && (
          <PendingButtons store={store} receipt={receipt} busy={busy} onReview={onReview} />
        )}
        <button type="button" className="link" disabled={busy} onClick={() => void store.remove(row)}>
          Remove from queue
        </button>
      </div>
    </li>
  )
}

/**
 * Shows what the receipt says about folders, flags and date. The duplicate note depends on the
 * row, not on the receipt.
 */
function Organization({
  row,
  receipt,
  folders,
}: {
  row: ImportRow
  receipt: ImportReceipt
  folders: readonly ImportFolder[]
}) {
  const { organization, receivedAt, lostKeywords } = receipt
  // Without an organization the whole block is left out, including the received date and lost
  // keywords.
  if (!organization) return null
  // A receipt can name a folder that is no longer in the list; a placeholder then stands in for
  // its name.
  const getFolderName = (id: string) => folders.find((folder) => folder.id === id)?.name ?? 'Unavailable folder'
  return (
    <>
      <small>Destinations: {organization.mailboxIds.map(getFolderName).join(', ')}</small>
      <small>Saved status: {flagLabels(organization.keywords)}</small>
      {receivedAt && <small>Received: {formatDateTime(receivedAt)}</small>}
      {row.duplicate && <small>Already present. Its current folders, flags and dates will stay unchanged.</small>}
      {lostKeywords && (
        <small className="transfer-error">Not saved by the mail server: {lostKeywords.join(', ')}</small>
      )}
    </>
  )
}

interface PendingButtonsProps {
  store: ImportStore
  receipt: ImportReceipt
  busy: boolean
  onReview(receipt: ImportReceipt): void
}

/**
 * Offers two ways to settle an unconfirmed import. Checking needs just the id and goes to the
 * store, while reviewing hands the whole receipt to the caller.
 */
export function PendingButtons({ store, receipt, busy, onReview }: PendingButtonsProps) {
  return (
    <>
      <button type="button" className="link" disabled={busy} onClick={() => void store.check(receipt.id)}>
        Check status
      </button>
      <button type="button" className="link" disabled={busy} onClick={() => onReview(receipt)}>
        Review result
      </button>
    </>
  )
}
