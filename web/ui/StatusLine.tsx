import type { ReactNode } from 'react'
import './status-line.css'

interface StatusLineProps {
  busy?: boolean
  error?: string
  /** Whether screen readers shouldn't announce the status. */
  isSilent?: boolean
  children?: ReactNode
}

/**
 * A line with a status or an error. It is rendered even while it is empty, because screen readers only announce changes
 * of existing elements.
 */
export function StatusLine({ busy = false, error, isSilent = false, children }: StatusLineProps) {
  if (error) {
    return (
      <p role="alert" className="status-line error">
        {error}
      </p>
    )
  }
  return (
    <>
      <p role="status" className="status-line" aria-busy={busy}>
        {!isSilent && children}
      </p>
      {/* Some screen readers don't notice when an element becomes silent, so this is another one. */}
      {isSilent && (
        <p role="status" aria-live="off" className="status-line" aria-busy={busy}>
          {children}
        </p>
      )}
    </>
  )
}
