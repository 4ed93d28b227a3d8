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
  /** How many items were selected. */
  count: number
  run: ReviewedRun<ReviewedRow>
  /** What is chosen before the review. */
  choice: ReactNode
  review: Step
  /** What was found, and what became of it. */
  reviewed: ReactNode
  write: Step
  stopping: string
  /** Asked before a list with an open outcome is closed. */
  unconfirmed: string
  onClose(): void
}

/** The frame of a dialog that does something with several files: first it is chosen, then reviewed, then written. */
export function ReviewDialog(props: ReviewDialogProps) {
  const { accountId, count, run, choice, review, reviewed, write, stopping, unconfirmed, ...frame } = props
  const { rows, busy, hasStarted, hasUnconfirmed, selectedCount } = run
  const isReviewed = rows.length > 0
  const isOver = hasStarted && !busy && selectedCount === 0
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
          {!isOver && (
            <button
              type="button"
              className={step.danger ? 'danger' : 'primary'}
              aria-busy={busy}
              disabled={busy || !step.allowed}
              // The second click of two was meant for the button that stood here before.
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
