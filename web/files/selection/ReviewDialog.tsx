import type { ReactNode } from 'react'
import type { ReviewedRow } from '../../api/write-sequentially.ts'
import { RunDialog } from '../../ui/RunDialog.tsx'
import type { ReviewedRun } from '../../ui/use-reviewed-run.ts'
import { AccountLine } from '../AccountLine.tsx'

interface Step {
  label: string
  allowed: boolean
  danger?: boolean
  run(): void
}

interface ReviewDialogProps {
  title: string
  closeLabel: string
  accountId: string
  /** The number of selected items. */
  count: number
  run: ReviewedRun<ReviewedRow>
  /** The form that is shown before the review. */
  choice: ReactNode
  review: Step
  /** The list of reviewed items, later with their results. */
  reviewed: ReactNode
  write: Step
  stopping: string
  /** The question before closing if results are still unconfirmed. */
  unconfirmed: string
  onClose(): void
}

/** The frame of a dialog that changes several files in three steps: choose what to do, review it, and apply it. */
export function ReviewDialog(props: ReviewDialogProps) {
  const { accountId, count, run, choice, review, reviewed, write, stopping, unconfirmed, ...frame } = props
  const { rows, busy, hasStarted, hasUnconfirmed, selectedCount } = run
  const isReviewed = rows.length > 0
  const isFinished = hasStarted && !busy && selectedCount === 0
  const step = isReviewed ? write : review
  return (
    <RunDialog
      {...frame}
      area={`${count} SELECTED`}
      className="file-review"
      run={run}
      stopLabel={hasStarted ? 'Stop after current item' : 'Stop review'}
      stoppingStatus={stopping}
      closeButton={hasStarted ? 'Done' : 'Cancel'}
      progressLabel="Items settled"
      discardPrompt={
        hasUnconfirmed
          ? {
              label: 'Unconfirmed items',
              question: unconfirmed,
              keep: 'Keep reviewing',
              leave: 'Close without resolving',
            }
          : undefined
      }
      actions={
        <>
          {isReviewed && !hasStarted && (
            <button type="button" disabled={busy} onClick={run.clear}>
              Back
            </button>
          )}
          {!isFinished && (
            <button
              type="button"
              className={step.danger ? 'danger' : 'primary'}
              aria-busy={busy}
              disabled={busy || !step.allowed}
              // The second click of a double click was meant for the previous button in this place.
              onClick={({ detail }) => detail < 2 && step.run()}
            >
              {step.label}
            </button>
          )}
        </>
      }
    >
      <AccountLine accountId={accountId} />
      {isReviewed ? reviewed : choice}
    </RunDialog>
  )
}
