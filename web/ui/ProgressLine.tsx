import type { ReactNode } from 'react'
import type { Progress } from '../lib/task.ts'
import './progress-line.css'

interface ProgressLineProps {
  status: string
  progress?: Progress
  /** Names the bar: "Attachment upload progress". */
  label?: string
  /** How far it is, for who does not see the bar. */
  valueText?: string
  /** More about it, in small letters below. */
  detail?: string
  /** Buttons: the way to stop it. */
  children?: ReactNode
}

/** What runs, how far it is, and the way to stop it. */
export function ProgressLine({ status, progress, label, valueText, detail, children }: ProgressLineProps) {
  return (
    <div className="progress-line">
      <span role="status">{status}</span>
      {children}
      {progress && (
        <progress
          className="progress-bar"
          aria-label={label}
          aria-valuetext={valueText}
          // Nothing of nothing is all of it.
          max={progress.total || 1}
          value={progress.total ? progress.done : 1}
        />
      )}
      {detail && <small>{detail}</small>}
    </div>
  )
}
