/*
 * Shows the dialog for merging contacts in one of three views: the progress of a merge, the review
 * of the selected contacts, or the saved merges. One run object holds the state and the task for
 * as long as the dialog is mounted, and the views receive it or its methods to act on. A current
 * merge takes precedence over the history, and the history over the review. On closing, the run
 * tells whether contacts were changed.
 */
import { useEffect, useState } from 'react'
import type { MergeView } from '../../../shared/contacts/contact-merges.ts'
import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import { formatDateTime } from '../../lib/local-date-time.ts'
import { useStore } from '../../lib/use-store.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { AccountLine } from '../AccountLine.tsx'
import { useContactAccount, useContacts } from '../use-contacts.ts'
import { MergeProgress } from './MergeProgress.tsx'
import { MergeReviewForm } from './MergeReviewForm.tsx'
import { MERGE_PHASE_LABELS } from './merge-phases.ts'
import { MergeRun, mergeOptions } from './merge-run.ts'
import './merge.css'

interface MergeDialogProps {
  /** If empty, the dialog shows the merge history. */
  selection?: ContactSummary[]
  onClose(changed: boolean): void
}

/** Merges contacts and shows the status of earlier merges. */
export function MergeDialog({ selection = [], onClose }: MergeDialogProps) {
  const contacts = useContacts()
  const { source, accountId } = useContactAccount()
  // Created once, so the run keeps the account and selection of the first render even if they
  // change later. The source must support merging, as the assertion presumes it.
  const [run] = useState(() => new MergeRun(source.merge!, accountId, selection))
  const state = useStore(run, (current) => current)
  const { busy, pausing, error } = useStore(run.task, (current) => current)
  const { merge, history, status } = state
  const { writable } = contacts
  const options = mergeOptions(state, writable)
  const hasSelection = selection.length > 0
  // The source can be replaced while the dialog is open. Only the interface of the run is
  // exchanged then, so its state and progress are kept.
  useEffect(() => {
    run.api = source.merge!
  }, [run, source])
  // Without a selection there is nothing to review, so the history is opened right away. The
  // cleanup asks the task to pause when the dialog goes away. `pause` is handed over as a bare
  // function here and to the button, so it must not depend on `this`.
  useEffect(() => {
    if (!hasSelection) run.openHistory()
    return run.task.pause
  }, [run, hasSelection])

  // The contacts store handles a bulk change only if the run changed something, so merely looking
  // at the history does not trigger it.
  const close = () => {
    onClose(run.changed)
    if (run.changed) contacts.handleBulkChange()
  }
  // Two selected contacts lead to the review first. Opening the history ends it, because `history`
  // is then set, and so does a merge.
  const isReviewing = !merge && !history && hasSelection
  const progressText = merge ? 'Checking and saving one step at a time...' : 'Preparing contact records...'
  // While a merge is running, the button for closing is replaced by one that stops after the
  // current step. During other work it is only disabled. A status that equals the notice of the
  // merge is left out of the status line.
  return (
    <Dialog
      title={merge ? 'Contact merge' : isReviewing ? 'Review contact merge' : 'Merge history'}
      closeLabel="Close contact merge"
      className="merge-dialog"
      busy={busy}
      hasUnsavedWork={busy}
      onClose={close}
      footer={
        <>
          {(merge || !history) && (
            <button type="button" disabled={busy} onClick={run.openHistory}>
              Open recovery history
            </button>
          )}
          {busy && merge ? (
            <button type="button" disabled={pausing} onClick={run.task.pause}>
              Stop after current step
            </button>
          ) : (
            <button type="button" disabled={busy} onClick={close}>
              {merge?.phase === 'complete' ? 'Done' : 'Close'}
            </button>
          )}
        </>
      }
    >
      <AccountLine />
      {!writable && (
        <p className="note">
          Contact changes are disabled for this account. You can check saved merges and download their original records.
        </p>
      )}
      {merge ? (
        <MergeProgress run={run} merge={merge} options={options} busy={busy} />
      ) : isReviewing ? (
        <MergeReviewForm run={run} selection={selection} options={options} busy={busy} />
      ) : (
        history && <MergeHistory items={history} busy={busy} onCheck={run.check} />
      )}
      {error && <Alert>{error}</Alert>}
      <StatusLine busy={busy}>{busy ? progressText : status !== merge?.notice && status}</StatusLine>
    </Dialog>
  )
}

interface MergeHistoryProps {
  items: MergeView[]
  busy: boolean
  onCheck(id: string): void
}

/**
 * Each entry is named after the contact that is kept, or "Contact merge" if that contact is not
 * among the records. Entries are disabled while the task is busy, so no second check can be
 * started from here.
 */
function MergeHistory({ items, busy, onCheck }: MergeHistoryProps) {
  return (
    <>
      <p>
        Saved separately for this account. Check a merge to see its current server status. Original records remain
        available until you remove its history.
      </p>
      {items.length === 0 && <p>No saved merges.</p>}
      <div>
        {items.map(({ id, keeperId, contacts, phase, updatedAt }) => (
          <button key={id} type="button" className="button related-item" disabled={busy} onClick={() => onCheck(id)}>
            <strong>{contacts.find((contact) => contact.id === keeperId)?.name ?? 'Contact merge'}</strong>
            <small>
              {MERGE_PHASE_LABELS[phase]} · {formatDateTime(updatedAt)}
            </small>
          </button>
        ))}
      </div>
    </>
  )
}
