import type { ReactNode } from 'react'
import './alert.css'

interface AlertProps {
  className?: string
  children: ReactNode
  /** Adds a retry button. */
  onRetry?: () => void
  /** The label of the retry button. */
  retryLabel?: string
  /** Disables the retry button. */
  disabled?: boolean
  /** Another button that helps with the problem. */
  action?: ReactNode
}

export function Alert(props: AlertProps) {
  const { className = '', children, onRetry, retryLabel = 'Try again', disabled, action } = props
  return (
    <div role="alert" className={`alert ${className}`.trimEnd()}>
      <p>{children}</p>
      {onRetry && (
        <button type="button" disabled={disabled} onClick={onRetry}>
          {retryLabel}
        </button>
      )}
      {action}
    </div>
  )
}
