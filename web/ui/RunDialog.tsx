import { type ReactNode, useState } from 'react'
import type { ReviewedRow } from '../api/write-sequentially.ts'
import { Alert } from './Alert.tsx'
import { type Aside, AsideBar } from './AsideBar.tsx'
import { Confirmation } from './Confirmation.tsx'
import { Dialog } from './Dialog.tsx'
import { ProgressLine } from './ProgressLine.tsx'
import type { ReviewedRun } from './use-reviewed-run.ts'
import './run-dialog.css'

type DisplayedRun = Pick<
  ReviewedRun<ReviewedRow>,
  'busy' | 'hasStarted' | 'pausing' | 'progress' | 'error' | 'status' | 'stop'
>

interface RunDialogProps {
  area?: string
  title: string
  /** Names the close button: "Close calendar import". */
  closeLabel: string
  className?: string
  run: DisplayedRun
  /** The button that ends what runs: "Stop after current entry". */
  stopLabel: string
  /** Told until the present row has ended. */
  stoppingStatus: string
  /** The button that closes, where it is not "Close" and, once something was written, "Done". */
  closeButton?: string
  /** Names the bar that shows how far it is. */
  progressLabel?: string
  /** Asked before the list is closed while something would be lost with it. */
  discardPrompt?: { label: string; question: string; keep: string; leave: string }
  /** The browser asks before the page is left; it always does while rows are written, or something would be lost. */
  hasUnsavedWork?: boolean
  /** For runs that can take hours. */
  aside?: Aside
  /** The run has been paused, and continues by itself later. */
  isWaiting?: boolean
  onClose(): void
  /** The buttons that go on: the main one last. */
  actions: ReactNode
  children: ReactNode
}

/** The frame of a dialog in which a list is reviewed and then written row by row. */
export function RunDialog(props: RunDialogProps) {
  const { className = '', run, stopLabel, stoppingStatus, progressLabel, discardPrompt, aside, isWaiting } = props
  const { busy, hasStarted, pausing, progress, error, status } = run
  const closeLabel = props.closeButton ?? (hasStarted ? 'Done' : 'Close')
  const [isConfirming, setConfirming] = useState(false)
  const hide = aside && ((busy && hasStarted) || isWaiting) ? () => aside.setHidden(true) : undefined
  const leave = () => {
    if (hide) hide()
    else if (discardPrompt) setConfirming(true)
    else props.onClose()
  }
  const holdsWork = props.hasUnsavedWork || (busy && hasStarted) || discardPrompt !== undefined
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
        hasUnsavedWork={holdsWork}
        isHidden={aside?.isHidden}
        onClose={leave}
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
              <ProgressLine {...progressLine} />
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
                <button type="button" onClick={leave}>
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
      </Dialog>
      {aside?.isHidden && (
        <AsideBar
          {...progressLine}
          status={error || progressLine.status || 'Stopped.'}
          hasUnsavedWork={holdsWork}
          showLabel={aside.showLabel}
          onShow={() => aside.setHidden(false)}
        />
      )}
    </>
  )
}
