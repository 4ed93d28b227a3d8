/*
 * Runs a scan for existing tags that can be stopped and continued. The progress object is both
 * what is displayed and the point to resume from: the scan reports each new state through it, so
 * stopping loses nothing already reported. Which buttons appear follows from whether a scan is
 * running, whether it has reached the end and how much was checked.
 */
import { useState } from 'react'
import type { LiveSource } from '../../api/source.ts'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useTask } from '../../ui/use-task.ts'
import type { TagCatalogStore } from './tag-catalog-store.ts'
import { emptyScanProgress, runTagDiscovery, type ScanProgress } from './tag-discovery.ts'

interface TagDiscoveryDialogProps {
  source: LiveSource
  catalog: TagCatalogStore
  disabled: boolean
}

/** Scans all mail of the account for tags, including messages that were never opened here. */
export function TagDiscoveryDialog({ source, catalog, disabled }: TagDiscoveryDialogProps) {
  const [progress, setProgress] = useState(emptyScanProgress)
  const { busy, error, run, cancel } = useTask()
  const { checked, position } = progress
  // Only a null position means the end. Any other position can be continued.
  const complete = position === null

  // Continuing passes the current progress, starting over passes the empty one. It is set right
  // away, so that a new scan does not show the old counts until its first report.
  const scan = (from: ScanProgress) => {
    setProgress(from)
    run(
      (signal) => runTagDiscovery(source, catalog, from, signal, setProgress),
      'Existing tags could not be discovered.',
    )
  }
  return (
    <section className="tag-discovery" aria-label="Discover existing tags">
      <h3>Find existing tags</h3>
      <p>
        Scan all folders in {source.accountName}, including Junk and Trash. This reads message summaries without
        changing mail.
      </p>
      <StatusLine busy={busy}>{(busy || checked > 0 || complete) && scanText(progress, busy)}</StatusLine>
      {!busy && !complete && checked > 0 && <p>Results are partial. Continue to check the remaining messages.</p>}
      {error && <StatusLine error={error} />}
      <div className="button-row">
        {busy && (
          <button type="button" onClick={cancel}>
            Stop scan
          </button>
        )}
        {!busy && !complete && (
          <button type="button" disabled={disabled} onClick={() => scan(progress)}>
            {checked > 0 ? 'Continue scan' : 'Scan this account'}
          </button>
        )}
        {!busy && (complete || checked > 0 || error) && (
          <button type="button" disabled={disabled} onClick={() => scan(emptyScanProgress)}>
            Start new scan
          </button>
        )}
      </div>
    </section>
  )
}

function scanText({ position, checked, total }: ScanProgress, busy: boolean): string {
  // The end is checked first, so a finished scan reads as complete even while the task is still
  // busy.
  const state = position === null ? 'Scan complete.' : busy ? 'Scanning.' : 'Paused.'
  // An unknown total is left out. With 40 of 90 checked and no scan running, the text is "Paused.
  // 40 of 90 messages checked."
  const ofTotal = total === null ? '' : ` of ${total.toLocaleString()}`
  return `${state} ${checked.toLocaleString()}${ofTotal} messages checked.`
}
