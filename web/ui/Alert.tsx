import type { ReactNode } from 'react'
import './alert.css'

interface AlertProps {
  className?: string
  children: ReactNode
  /** Offers to try again. */
  onRetry?: () => void
  /** Another button that helps. */
  action?: ReactNode
}

export function Alert({ className = '', children, onRetry, action }: AlertProps) {
  return (
    <div role="alert" className={`alert ${className}`.trimEnd()}>
      <p>{children}</p>
      {onRetry && (
        <button type="button" onClick={onRetry}>
          Try again
        </button>
      )}
      {action}
    </div>
  )
}
