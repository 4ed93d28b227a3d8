import { type ReactNode, useId, useRef, useState } from 'react'
import type { ReviewedRow } from '../api/write-sequentially.ts'
import { Alert } from './Alert.tsx'
import { type Aside, AsideBar } from './AsideBar.tsx'
import { Confirmation } from './Confirmation.tsx'
import { Dialog } from './Dialog.tsx'
import { ProgressLine } from './ProgressLine.tsx'
import { useRestoreFocus } from './use-restore-focus.ts'
import type { ReviewedRun } from './use-reviewed-run.ts'
import './run-dialog.css'

type DisplayedRun = Pick<
  ReviewedRun<ReviewedRow>,
  'busy' | 'hasStarted' | 'pausing' | 'progress' | 'error' | 'status' | 'stop'
>

interface RunDialogProps {
  area?: string
  title: string
  /** The accessible name of the close button: "Close calendar import". */
  closeLabel: string
  className?: string
  run: DisplayedRun
  /** The label of the stop button: "Stop after current entry". */
  stopLabel: string
  /** The status text after the user has pressed the stop button, until the current row is complete. */
  stoppingStatus: string
  /** The label of the button that closes the dialog. By default "Close", and "Done" once something was written. */
  closeButton?: string
  /** The accessible name of the progress bar. */
  progressLabel?: string
  /** Shown before the dialog is closed, if something would be lost. */
  discardPrompt?: { label: string; question: string; keep: string; leave: string }
  /**
   * Whether closing the page would lose something. This is always the case while rows are written, and if there is a
   * `discardPrompt`.
   */
  hasUnsavedWork?: boolean
  /** Allows hiding the dialog. For runs that can take hours. */
  aside?: Aside
  /** The run is paused and continues automatically later. */
  isWaiting?: boolean
  onClose(): void
  /** The buttons that continue, the main one last. */
  actions: ReactNode
  children: ReactNode
}

/** A dialog for a list that the user reviews before it is written row by row. */
export function RunDialog(props: RunDialogProps) {
  const { className = '', run, stopLabel, stoppingStatus, progressLabel, discardPrompt, aside, isWaiting } = props
  const { busy, hasStarted, pausing, progress, error, status } = run
  const closeLabel = props.closeButton ?? (hasStarted ? 'Done' : 'Close')
  const [isConfirming, setConfirming] = useState(false)
  const [hasTriedToLeave, setTriedToLeave] = useState(false)
  const dialog = useRef<HTMLElement>(null)
  const statusId = useId()
  // The button that has started the run often stays disabled.
  useRestoreFocus(dialog, busy, () => () => dialog.current!.querySelector('.dialog-foot > button:enabled'))
  const show = (isLeaving: boolean) => {
    setTriedToLeave(isLeaving)
    aside?.setHidden(false)
  }
  const hide = aside && ((busy && hasStarted) || isWaiting) ? () => aside.setHidden(true) : undefined
  const leave = () => {
    if (hide) hide()
    else if (discardPrompt) setConfirming(true)
    else props.onClose()
  }
  const hasUnsavedWork = props.hasUnsavedWork || (busy && hasStarted) || discardPrompt !== undefined
  const progressLine = {
    status: pausing ? stoppingStatus : status,
    progress: busy ? progress : undefined,
    label: progressLabel,
  }
  return (
    <>
      <Dialog
        area={props.area}
        title={props.title}
        closeLabel={props.closeLabel}
        className={`run-dialog ${className}`}
        busy={busy && !hide}
        hasUnsavedWork={hasUnsavedWork}
        isHidden={aside?.isHidden}
        onClose={leave}
        bodyRef={(body) => {
          dialog.current = body?.closest('dialog') ?? null
        }}
        footer={
          isConfirming && discardPrompt ? (
            <Confirmation label={discardPrompt.label} question={discardPrompt.question}>
              <button type="button" onClick={() => setConfirming(false)}>
                {discardPrompt.keep}
              </button>
              <button type="button" className="danger" onClick={props.onClose}>
                {discardPrompt.leave}
              </button>
            </Confirmation>
          ) : (
            <>
              <ProgressLine {...progressLine} statusId={statusId} />
              {hide && (
                <button type="button" onClick={hide}>
                  Continue in background
                </button>
              )}
              {busy && (
                <button type="button" disabled={pausing} onClick={run.stop}>
                  {stopLabel}
                </button>
              )}
              {!busy && !hide && (
                // The button gets the focus at the end, which keeps some screen readers from announcing the result.
                <button
                  type="button"
                  data-autofocus={(hasStarted && !aside) || undefined}
                  aria-describedby={statusId}
                  onClick={leave}
                >
                  {closeLabel}
                </button>
              )}
              {props.actions}
            </>
          )
        }
      >
        {props.children}
        {error && <Alert>{error}</Alert>}
        {hide && hasTriedToLeave && <Alert>You can leave this mailbox as soon as this is done or stopped.</Alert>}
      </Dialog>
      {aside?.isHidden && (
        <AsideBar
          {...progressLine}
          status={error || progressLine.status || 'Stopped.'}
          hasUnsavedWork={hasUnsavedWork}
          showLabel={aside.showLabel}
          onShow={() => show(false)}
          onLeave={() => show(true)}
        />
      )}
    </>
  )
}
