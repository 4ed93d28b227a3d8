import { type ReactNode, useState } from 'react'
import type { ReviewedRow } from '../api/write-in-turn.ts'
import { Alert } from './Alert.tsx'
import { AsideBar } from './AsideBar.tsx'
import { Confirmation } from './Confirmation.tsx'
import { Dialog } from './Dialog.tsx'
import { ProgressLine } from './ProgressLine.tsx'
import type { ReviewedRun } from './use-reviewed-run.ts'
import './run-dialog.css'

type ShownRun = Pick<ReviewedRun<ReviewedRow>, 'busy' | 'begun' | 'pausing' | 'progress' | 'error' | 'status' | 'stop'>

interface RunDialogProps {
  area?: string
  title: string
  /** Names the close button: "Close calendar import". */
  closeLabel: string
  className?: string
  run: ShownRun
  /** The button that ends what runs: "Stop after current entry". */
  stop: string
  /** Told until the present row has ended. */
  stopping: string
  /** The button that closes, where it is not "Close" and, once something was written, "Done". */
  close?: string
  /** Names the bar that shows how far it is. */
  progressLabel?: string
  /** Asked before the list is closed while something would be lost with it. */
  loss?: { label: string; question: string; keep: string; leave: string }
  /** The browser asks before the page is left; it always does while rows are written, or something would be lost. */
  holdsWork?: boolean
  /** Given where writing can take hours: the dialog can be put aside then. */
  besides?: {
    isAside: boolean
    /** It goes on by itself later. */
    isWaiting?: boolean
    /** The button that brings the dialog back: "Show import". */
    show: string
    set(isAside: boolean): void
  }
  onClose(): void
  /** The buttons that go on: the main one last. */
  actions: ReactNode
  children: ReactNode
}

/** The frame of a dialog in which a list is reviewed and then written row by row. */
export function RunDialog(props: RunDialogProps) {
  const { className = '', run, stop, stopping, progressLabel, loss, besides } = props
  const { busy, begun, pausing, progress, error, status } = run
  const close = props.close ?? (begun ? 'Done' : 'Close')
  const [asking, setAsking] = useState(false)
  const setAside = (busy && begun) || besides?.isWaiting ? besides?.set : undefined
  const leave = () => {
    if (setAside) setAside(true)
    else if (loss) setAsking(true)
    else props.onClose()
  }
  const holdsWork = props.holdsWork || (busy && begun) || loss !== undefined
  const line = { status: pausing ? stopping : status, progress: busy ? progress : undefined, label: progressLabel }
  return (
    <>
      <Dialog
        area={props.area}
        title={props.title}
        closeLabel={props.closeLabel}
        className={`run-dialog ${className}`}
        busy={busy && !setAside}
        holdsWork={holdsWork}
        isAside={besides?.isAside}
        onClose={leave}
        footer={
          asking && loss ? (
            <Confirmation label={loss.label} question={loss.question}>
              <button type="button" onClick={() => setAsking(false)}>
                {loss.keep}
              </button>
              <button type="button" className="danger" onClick={props.onClose}>
                {loss.leave}
              </button>
            </Confirmation>
          ) : (
            <>
              <ProgressLine {...line} />
              {setAside && (
                <button type="button" onClick={() => setAside(true)}>
                  Continue in background
                </button>
              )}
              {busy && (
                <button type="button" disabled={pausing} onClick={run.stop}>
                  {stop}
                </button>
              )}
              {!busy && !setAside && (
                <button type="button" onClick={leave}>
                  {close}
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
      {besides?.isAside && (
        <AsideBar
          {...line}
          status={error || line.status || 'Stopped.'}
          holdsWork={holdsWork}
          show={besides.show}
          onShow={() => besides.set(false)}
        />
      )}
    </>
  )
}
