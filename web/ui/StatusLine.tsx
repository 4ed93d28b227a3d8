import type { ReactNode } from 'react'
import './status-line.css'

interface StatusLineProps {
  busy?: boolean
  error?: string
  children?: ReactNode
}

/** One line that says what happens or what went wrong. It stays in the page while empty, so that its words are read out. */
export function StatusLine({ busy = false, error, children }: StatusLineProps) {
  if (error) {
    return (
      <p role="alert" className="status-line error">
        {error}
      </p>
    )
  }
  return (
    <p role="status" className="status-line" aria-busy={busy}>
      {children}
    </p>
  )
}
