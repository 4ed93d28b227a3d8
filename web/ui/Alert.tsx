import type { ReactNode, Ref } from 'react'
import './alert.css'

interface AlertProps {
  ref?: Ref<HTMLDivElement>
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
  const { ref, className = '', children, onRetry, retryLabel = 'Try again', disabled, action } = props
  return (
    <div ref={ref} role="alert" className={`alert ${className}`.trimEnd()}>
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
