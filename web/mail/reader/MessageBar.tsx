import type { ReactNode } from 'react'

/** A line above the message that says what is missing from it. */
export function MessageBar({ children }: { children: ReactNode }) {
  return (
    <div className="message-bar" role="status">
      {children}
    </div>
  )
}
