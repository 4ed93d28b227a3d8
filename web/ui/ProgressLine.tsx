import type { ReactNode } from 'react'
import type { Progress } from '../lib/task.ts'
import './progress-line.css'

interface ProgressLineProps {
  status: string
  /** The id of the element with the status. */
  statusId?: string
  progress?: Progress
  /** The accessible name of the progress bar: "Attachment upload progress". */
  label?: string
  /** The progress as text, for screen readers. */
  valueText?: string
  /** More information in small print below. */
  detail?: string
  /** Buttons, such as "Cancel". */
  children?: ReactNode
}

/** Shows the status and progress of a task, with buttons to stop it. */
export function ProgressLine({ status, statusId, progress, label, valueText, detail, children }: ProgressLineProps) {
  return (
    <div className="progress-line">
      <span id={statusId} role="status">
        {status}
      </span>
      {children}
      {progress && (
        <progress
          className="progress-bar"
          aria-label={label}
          aria-valuetext={valueText}
          // An empty task is complete.
          max={progress.total || 1}
          value={progress.total ? progress.done : 1}
        />
      )}
      {detail && <small>{detail}</small>}
    </div>
  )
}
