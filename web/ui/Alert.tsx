import type { ReactNode } from 'react'
import './alert.css'

interface AlertProps {
  className?: string
  children: ReactNode
  /** What helps: usually a button that tries again. */
  action?: ReactNode
}

export function Alert({ className = '', children, action }: AlertProps) {
  return (
    <div role="alert" className={`alert ${className}`.trimEnd()}>
      <p>{children}</p>
      {action}
    </div>
  )
}
