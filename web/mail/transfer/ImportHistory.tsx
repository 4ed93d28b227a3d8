import { useState } from 'react'
import type { ImportReceipt } from '../../../shared/mail/mail-transfer.ts'
import { isSettled } from '../../../shared/mail/mail-transfer.ts'
import { PendingButtons } from './ImportQueue.tsx'
import { formatImportSize, type ImportRow, stateLabel } from './import-row.ts'
import type { ImportStore } from './import-store.ts'

const PAGE = 20

interface ImportHistoryProps {
  store: ImportStore
  items: readonly ImportReceipt[]
  rows: readonly ImportRow[]
  busy: boolean
  onReview(receipt: ImportReceipt): void
}

/** What became of earlier imports, on any device. */
export function ImportHistory({ store, items, rows, busy, onReview }: ImportHistoryProps) {
  const [shown, setShown] = useState(PAGE)
  const queued = new Set(rows.map(({ receipt }) => receipt?.id))
  const earlier = items.filter(({ id }) => !queued.has(id)).sort((a, b) => b.createdAt - a.createdAt)
  if (earlier.length === 0) return null
  return (
    <section className="transfer-part" aria-labelledby="import-history">
      <header className="transfer-head">
        <h3 id="import-history">Import history</h3>
        <button
          type="button"
          className="link"
          disabled={busy || !earlier.some(({ phase }) => isSettled(phase))}
          onClick={() => void store.clearCompleted(earlier)}
        >
          Clear completed
        </button>
      </header>
      <p className="note">Unconfirmed imports stay here across sign-in and restart.</p>
      <ul className="transfer-list">
        {earlier.slice(0, shown).map((item) => (
          <li key={item.id} data-state={item.phase}>
            <div className="transfer-entry">
              <strong>{item.name}</strong>
              <small>
                {stateLabel({ state: item.phase })} · {formatImportSize(item.size)}
              </small>
              {item.lostKeywords && (
                <small className="transfer-error">Not kept by the mail server: {item.lostKeywords.join(', ')}</small>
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
      {earlier.length > shown && (
        <button type="button" onClick={() => setShown(shown + PAGE)}>
          Show more history
        </button>
      )}
    </section>
  )
}
