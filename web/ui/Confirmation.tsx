import { type ReactNode, useEffect, useRef } from 'react'
import { focusReturnTarget } from './focus-return-target.ts'
import './confirmation.css'

interface ConfirmationProps {
  /** The accessible name. */
  label: string
  question: ReactNode
  /** The buttons. The first one must be the safe choice, because it gets the focus. */
  children: ReactNode
}

/**
 * A question inside a dialog that the user has to confirm. It takes the focus, which also scrolls it into view, and
 * returns it afterwards.
 */
export function Confirmation({ label, question, children }: ConfirmationProps) {
  const group = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const findReturnTarget = focusReturnTarget(document.activeElement)
    group.current?.querySelector('button')?.focus()
    return () => {
      if (document.activeElement === document.body) findReturnTarget()?.focus()
    }
  }, [])
  return (
    <div ref={group} role="group" aria-label={label} className="confirmation">
      <p role="alert">{question}</p>
      {children}
    </div>
  )
}
