import type { ReactNode } from 'react'
import './alert.css'

interface AlertProps {
  className?: string
  children: ReactNode
  /** Offers to try again. */
  onRetry?: () => void
  /** What that is called here. */
  retryLabel?: string
  /** It has to wait. */
  disabled?: boolean
  /** Another button that helps. */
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
