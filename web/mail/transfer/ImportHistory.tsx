/*
 * Lists receipts of imports that are not in the current queue, newest first and a page at a time.
 * Pending entries get the same check and review buttons as the queue; the others can be dropped.
 * The receipts come from the caller and changes go through the store, so the one state held here
 * is how many entries are visible.
 */
import { useState } from 'react'
import type { ImportReceipt } from '../../../shared/mail/mail-transfer.ts'
import { isSettled } from '../../../shared/mail/mail-transfer.ts'
import { PendingButtons } from './ImportQueue.tsx'
import { formatImportSize, type ImportRow, stateLabel } from './import-row.ts'
import type { ImportStore } from './import-store.ts'

const PAGE_SIZE = 20

interface ImportHistoryProps {
  store: ImportStore
  items: readonly ImportReceipt[]
  rows: readonly ImportRow[]
  busy: boolean
  onReview(receipt: ImportReceipt): void
}

/** The results of earlier imports, on all devices. */
export function ImportHistory({ store, items, rows, busy, onReview }: ImportHistoryProps) {
  // Must stay above the early return, since React needs the same hooks on each render. With 45
  // entries the list shows 20, then 40, then 45, and the "Show more" button disappears.
  const [visibleCount, setVisibleCount] = useState(PAGE_SIZE)
  // Rows without a receipt add `undefined`, which matches no real id.
  const queuedIds = new Set(rows.map(({ receipt }) => receipt?.id))
  // A receipt in the queue is left out so that it doesn't appear twice. `filter` returns a new
  // array, so sorting leaves the caller's `items` untouched. The clear button passes on this full
  // list, including entries beyond the visible page, and is enabled once one of them is settled.
  const earlierItems = items.filter(({ id }) => !queuedIds.has(id)).sort((a, b) => b.createdAt - a.createdAt)
  if (earlierItems.length === 0) return null
  return (
    <section className="transfer-part" aria-labelledby="import-history">
      <header className="transfer-head">
        <h3 id="import-history">Import history</h3>
        <button
          type="button"
          className="link"
          disabled={busy || !earlierItems.some(({ phase }) => isSettled(phase))}
          onClick={() => void store.clearCompleted(earlierItems)}
        >
          Clear completed
        </button>
      </header>
      <p className="note">Unconfirmed imports stay here across sign-in and restart.</p>
      <ul className="transfer-list">
        {earlierItems.slice(0, visibleCount).map((item) => (
          <li key={item.id} data-state={item.phase}>
            <div className="transfer-entry">
              <strong>{item.name}</strong>
              <small>
                {stateLabel({ state: item.phase })} · {formatImportSize(item.size)}
              </small>
              {item.lostKeywords && (
                <small className="transfer-error">Not saved by the mail server: {item.lostKeywords.join(', ')}</small>
              )}
            </div>
            <div className="transfer-buttons">
              {item.phase === 'pending' ? (
                <PendingButtons store={store} receipt={item} busy={busy} onReview={onReview} />
              ) : (
                <button type="button" className="link" disabled={busy} onClick={() => void store.drop(item)}>
                  {item.phase === 'prepared' ? 'Discard review' : 'Clear'}
                </button>
              )}
            </div>
          </li>
        ))}
      </ul>
      {earlierItems.length > visibleCount && (
        <button type="button" onClick={() => setVisibleCount(visibleCount + PAGE_SIZE)}>
          Show more history
        </button>
      )}
    </section>
  )
}
