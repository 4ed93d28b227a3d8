import { type ReactNode, useEffect, useRef } from 'react'
import { focusReturnTarget } from './focusable.ts'
import './confirmation.css'

interface ConfirmationProps {
  /** What it is about, for who does not see it. */
  label: string
  question: ReactNode
  /** The answers; the first one changes nothing. */
  children: ReactNode
}

/**
 * A question that stands between the wish and the deed, inside a dialog. It takes the focus, and so comes into view, and
 * gives it back when it goes.
 */
export function Confirmation({ label, question, children }: ConfirmationProps) {
  const group = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const back = focusReturnTarget(document.activeElement)
    group.current?.querySelector('button')?.focus()
    return () => {
      if (document.activeElement === document.body) back()?.focus()
    }
  }, [])
  return (
    <div ref={group} role="group" aria-label={label} className="confirmation">
      <p role="alert">{question}</p>
      {children}
    </div>
  )
}
